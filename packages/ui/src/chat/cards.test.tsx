/*
 * Renders the chat's cards, lists and dialogs into a test document, acts on them as a person
 * would, and checks what shows and what the handlers were given. The handlers are mocks, and
 * comparing their whole `mock.calls` makes a doubled call fail as much as a wrong one. Approval
 * and picture cards start with their buttons disabled, and a click on a disabled button does
 * nothing, so `seen` has to be awaited before a click that should count. `cleanup` empties the
 * shared document after each test, and within a test wherever an earlier render would be found
 * too.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { FileCard } from '../thread/file-views';
import { ActionCard, ImageChoiceCard } from './action-cards';
import { ApprovalCard } from './approval-card';
import { ConfirmDialog } from './confirm-dialog';
import { DiffList } from './diff';
import { foldBlanks } from './exact-command';
import { AnsweredQuestion, type BegunAnswer, QuestionCard } from './question-card';

afterEach(cleanup);
/** A card that gives leave takes no answer before it can have been seen. */
const seen = () => waitFor(() => expect(document.querySelector('.av-card button:not([disabled])')).toBeTruthy(), { timeout: 2000 });
/**
 * `getByRole` throws unless exactly one button fits, so each use also checks that it is there. A
 * string has to equal the whole name: 'Allow' does not find "Allow all".
 */
const button = (name: string | RegExp) => screen.getByRole('button', { name }) as HTMLButtonElement;

describe('approval card', () => {
  // Title and command disagree on purpose: the card has to show what would run, whatever the title
  // says.
  const request = { action: 'shell', title: 'List files', command: 'rm -rf ~/photos' };

  test('shows the exact command and answers once, always or not at all', async () => {
    const onReply = vi.fn();
    render(<ApprovalCard request={request} onReply={onReply} />);
    expect(screen.getByText('rm -rf ~/photos')).toBeTruthy();
    await seen();
    // One card takes all three clicks, since it does not lock itself after a reply; that is left
    // to `busy`.
    for (const name of ['Deny', 'Allow all', 'Allow once']) await userEvent.click(button(name));
    expect(onReply.mock.calls).toEqual([['reject'], ['always', 'all'], ['once']]);
  });

  test('folds what would push the rest of a command out of sight, and nothing else', () => {
    // An empty line, two spaces in a row and line ends at the close are ordinary in code and have
    // to stay unfolded.
    const code = 'if a\n\n    then b  # c\n\n';
    expect(foldBlanks(code)).toEqual([code]);
    // 41 line breaks make 40 blank lines, and the two spaces after the last break are the indent
    // of `curl x`, so they stay with it. The 900 spaces would push `| sh` out of view.
    expect(foldBlanks(`make${'\n  '.repeat(41)}curl x${' '.repeat(900)}| sh`)).toEqual(['make', { lines: 40 }, '  curl x', { spaces: 900 }, '| sh']);
  });

  test('is answered by nothing that was aimed at what stood there before', async () => {
    const onReply = vi.fn();
    render(<button type="button">Elsewhere</button>);
    // Puts the focus where a person might just be pressing a key as the card appears.
    button('Elsewhere').focus();
    const { container } = render(<ApprovalCard request={request} onReply={onReply} />);
    const card = container.querySelector('section');
    expect(document.activeElement).toBe(card);
    // No `seen` before this: the buttons are still disabled, and the clicks must come to nothing.
    for (const name of ['Deny', 'Allow all', 'Allow once']) await userEvent.click(button(name));
    await userEvent.keyboard('{Enter} ');
    await seen();
    // Now the buttons work, but the focus is on the section around them, so Enter and space still
    // press none.
    card!.focus();
    await userEvent.keyboard('{Enter} ');
    expect(onReply).not.toHaveBeenCalled();
  });

  test('leaves the focus with a person who is writing', async () => {
    const onReply = vi.fn();
    render(<textarea aria-label="message" />);
    // Unlike the button in the test before, a text field keeps its focus when the card comes, so
    // spaces and Enter go into the message.
    screen.getByLabelText('message').focus();
    render(<ApprovalCard request={{ ...request, connector: 'Notion' }} onReply={onReply} />);
    await userEvent.keyboard('yes please{Enter}');
    expect(onReply).not.toHaveBeenCalled();
    // With a connector the last button reads "Allow" instead of "Allow once".
    expect(button('Allow')).toBeTruthy();
  });
});

describe('question card', () => {
  const paper = { question: 'Paper?', options: [{ label: 'A4' }, { label: 'Letter' }] };
  const parts = { question: 'Parts?', multiple: true, options: [{ label: 'Summary' }, { label: 'Map' }] };

  // Each row has a name, what happens before the card goes, and what `onLeave` must be given. Null
  // stands for nothing to keep, once the answer was sent or skipped. The row's function is called
  // `act` in the test and hides the import of that name.
  test.each<[string, () => Promise<void>, BegunAnswer | null]>([
    ['hands over what was begun', async () => {}, { step: 0, picks: [], typed: ['A5, folded'] }],
    ['with the page hands over what was begun', async () => void fireEvent(window, new Event('beforeunload')), { step: 0, picks: [], typed: ['A5, folded'] }],
    ['keeps nothing that was sent', () => userEvent.click(button('Send')), null],
    ['keeps nothing that was skipped', () => userEvent.click(button('Skip')), null],
  ])('a card that goes %s', async (_, act, given) => {
    const onLeave = vi.fn();
    const { unmount } = render(<QuestionCard request={{ questions: [paper] }} onAnswer={() => true} onDismiss={() => {}} onLeave={onLeave} />);
    await userEvent.type(screen.getByRole('textbox'), 'A5, folded');
    await act();
    unmount();
    // Looks at the first call only, which for `beforeunload` is the one made while the card is
    // still mounted.
    expect(onLeave.mock.calls[0]).toEqual([given]);
  });

  describe('a single choice', () => {
    // The card sends a single choice after a short delay, which the tests step through by hand.
    // They use `fireEvent`, as `userEvent` waits on timers itself and would hang on the faked
    // ones.
    beforeEach(() => void vi.useFakeTimers());
    afterEach(() => void vi.useRealTimers());

    test('answers itself once, even after the card has gone', async () => {
      const onAnswer = vi.fn();
      const { unmount } = render(<QuestionCard request={{ questions: [paper] }} onAnswer={onAnswer} />);
      fireEvent.click(screen.getByRole('radio', { name: 'Letter' }));
      // A second pick within the delay neither replaces the first nor sends another answer.
      fireEvent.click(screen.getByRole('radio', { name: 'A4' }));
      unmount();
      // Unmounting must not send at once, and must not cancel what is under way either: the answer
      // follows when the delay is over.
      expect(onAnswer).not.toHaveBeenCalled();
      await vi.advanceTimersByTimeAsync(250);
      // The brackets from outside in: calls, arguments of a call, questions, and the labels chosen
      // for one question.
      expect(onAnswer.mock.calls).toEqual([[[['Letter']]]]);
    });

    test('takes along what was typed beside it, and says when that is too long to arrive whole', async () => {
      const onAnswer = vi.fn();
      render(<QuestionCard request={{ questions: [paper] }} onAnswer={onAnswer} />);
      const write = (value: string) => fireEvent.change(screen.getByRole('textbox'), { target: { value } });
      // One character past the limit of 2000.
      write('x'.repeat(2001));
      expect(screen.getByRole('alert').textContent).toBe('This field holds up to 2000 characters.');
      // With the text too long, neither a pick nor Enter may send. The single call at the end
      // proves it, as the clock has not moved until then.
      fireEvent.click(screen.getByRole('radio', { name: 'A4' }));
      fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' });
      expect(button('Send').disabled).toBe(true);
      write('in colour');
      expect(screen.queryByRole('alert')).toBeNull();
      fireEvent.click(screen.getByRole('radio', { name: 'Letter' }));
      await vi.advanceTimersByTimeAsync(250);
      expect(onAnswer.mock.calls).toEqual([[[['Letter', 'in colour']]]]);
    });
  });

  test('picks keep their order, with the typed answer last', async () => {
    const onAnswer = vi.fn();
    render(<QuestionCard request={{ questions: [parts] }} onAnswer={onAnswer} />);
    expect(button('Confirm').disabled).toBe(true);
    await userEvent.click(screen.getByRole('checkbox', { name: 'Map' }));
    await userEvent.click(screen.getByRole('checkbox', { name: 'Summary' }));
    // Enter in the field confirms, and the spaces around the typed words are dropped. "Map" comes
    // before "Summary" because it was clicked first, though the options list it second.
    await userEvent.type(screen.getByRole('textbox'), ' tides {Enter}');
    expect(onAnswer.mock.calls).toEqual([[[['Map', 'Summary', 'tides']]]]);
  });

  test('an answer that could not be sent can be given again', async () => {
    // Fails once and then succeeds. After the failure the button has to work again, or the second
    // click would add no call; after the success it stays disabled.
    const onAnswer = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue(undefined);
    render(<QuestionCard request={{ questions: [parts] }} onAnswer={onAnswer} />);
    await userEvent.click(screen.getByRole('checkbox', { name: 'Map' }));
    await userEvent.click(button('Confirm'));
    await userEvent.click(button('Confirm'));
    expect(onAnswer).toHaveBeenCalledTimes(2);
    expect(button('Confirm').disabled).toBe(true);
  });

  test('several questions need one click each, and are reviewed before they are sent', async () => {
    const onAnswer = vi.fn();
    const ink = { question: 'Ink?', options: [{ label: 'Black' }, { label: 'Blue' }] };
    // No options and not required, so this question can be passed without an answer.
    const optional = { question: 'Anything else?', header: 'Else', options: [], optional: true };
    render(<QuestionCard request={{ questions: [paper, ink, optional] }} onAnswer={onAnswer} />);
    expect(screen.getByText('1 of 3')).toBeTruthy();
    expect(button('Next').disabled).toBe(true);
    await userEvent.click(screen.getByRole('radio', { name: 'A4' }));
    // The pick itself leads on to the next question, so the test waits for "Blue" to appear
    // instead of clicking Next.
    await userEvent.click(await screen.findByRole('radio', { name: 'Blue' }));
    await screen.findByText('Anything else?');
    await userEvent.click(button('Next'));
    // The review comes before anything is sent and also names what was left open.
    expect(screen.getByText('No answer')).toBeTruthy();
    await userEvent.click(button('Submit'));
    // The skipped question keeps its place as an empty list, so answers and questions stay matched
    // by position.
    expect(onAnswer.mock.calls).toEqual([[[['A4'], ['Blue'], []]]]);
  });

  test('works by keyboard, and its Escape stays inside', async () => {
    // Stands for whatever surrounds the card and would close on Escape; it hears each Escape that
    // bubbles out.
    const outer = vi.fn();
    // Lets one animation frame pass inside `act`, so that state set in that frame is drawn before
    // the next check.
    const frame = () => act(() => new Promise((done) => requestAnimationFrame(() => done(undefined))));
    render(
      <div onKeyDown={(event) => event.key === 'Escape' && outer()}>
        <QuestionCard request={{ questions: [paper, parts] }} onAnswer={vi.fn()} />
      </div>,
    );
    await userEvent.tab();
    // Going up ends on the last of the two options, so the arrows wrap round.
    await userEvent.keyboard('{ArrowUp}');
    expect(document.activeElement?.textContent).toBe('Letter');
    await userEvent.keyboard(' ');
    // Escape leads from the options to the text field, where the letters then land; Enter goes on
    // to the next question.
    await userEvent.keyboard('{Escape}own{Enter}');
    await frame();
    expect(screen.getByText('Parts?')).toBeTruthy();
    // Leads back to the first question. Its field still holds "own", so moving between questions
    // loses no typed text.
    await userEvent.keyboard('{Escape}{Escape}');
    await frame();
    expect((screen.getByRole('textbox') as HTMLInputElement).value).toBe('own');
    expect(outer).not.toHaveBeenCalled();
  });

  test('a given answer opens to the card that marks it', async () => {
    render(<AnsweredQuestion question={parts} words="Map, Summary" />);
    await userEvent.click(button(/You chose: Map, Summary/));
    // The stored words are one string; both labels have to be found in it again and marked.
    expect(screen.getAllByRole('checkbox', { checked: true })).toHaveLength(2);
    // The opened card only shows the answer, so it has no field to write in.
    expect(screen.queryByRole('textbox')).toBeNull();
    cleanup();
    // One label begins with the other and has a comma inside: splitting at commas would mark "No"
    // as well, or the wrong one alone.
    const keep = { question: 'Delete the copies?', options: [{ label: 'No' }, { label: 'No, keep them' }] };
    render(<AnsweredQuestion question={keep} words="No, keep them" />);
    await userEvent.click(button(/You chose: No, keep them/));
    expect(screen.getAllByRole('radio', { checked: true }).map((one) => one.textContent)).toEqual(['No, keep them']);
    cleanup();
    // Words that fit no option count as typed, and the line says "answered" instead of "chose".
    render(<AnsweredQuestion question={parts} words="something else" />);
    expect(button(/You answered: something else/)).toBeTruthy();
    cleanup();
    render(<AnsweredQuestion question={parts} words="Map" automatic />);
    // An answer that the person did not give must not read as if they had.
    await userEvent.click(button(/Answered automatically: Map/));
    expect(screen.queryByText(/You chose/)).toBeNull();
  });
});

test('the change list opens one diff at a time and leaves out bookkeeping', async () => {
  // The header lines and the first `@@` line tell the reader nothing and are left out. The second
  // `@@` line stays, since it marks a jump within the file.
  const patch = 'diff --git a/x b/x\nnew file mode 100644\nindex 0..1\n--- /dev/null\n+++ b/x\n@@ -0,0 +1 @@\n+one\n@@ -7 +8 @@\n+two\n';
  const file = (path: string) => ({ path, status: 'added' as const, additions: 1, deletions: 0, patch });
  // A single file stands open without a click.
  const { rerender } = render(<DiffList key="one" compact files={[file('a')]} />);
  expect([...document.querySelectorAll('.av-diff span:not([hidden])')].map((line) => line.textContent)).toEqual(['+one\n', '@@ -7 +8 @@\n', '+two\n']);
  // The new key mounts the list afresh, so nothing stays open from the first one. With three files
  // all start closed.
  rerender(<DiffList key="three" compact files={[file('a'), file('b'), { ...file('c'), patch: undefined }]} />);
  expect(document.querySelector('.av-diff')).toBeNull();
  await userEvent.click(button('a'));
  await userEvent.click(button('b'));
  // Opening `b` has closed `a`. The attribute is read where the test document does not offer
  // `ariaExpanded` as a property.
  expect([button('a'), button('b')].map((one) => one.ariaExpanded ?? one.getAttribute('aria-expanded'))).toEqual(['false', 'true']);
  // Without a patch there is nothing to open.
  expect(button('c').disabled).toBe(true);
});

test('no mark in the name of a file makes it read as another', () => {
  // U+202E turns the direction of what follows, so this name would be drawn as `notessh.txt` and
  // pass for a text file.
  const name = 'notes\u202etxt.hs';
  render(<DiffList files={[{ path: name, status: 'modified', additions: 0, deletions: 0 }]} />);
  render(<FileCard file={{ id: '1', name, url: '' }} />);
  // The mark is spelled out as six visible characters, once in the change list and once on the
  // file card.
  expect(screen.getAllByText('notes\\u202etxt.hs')).toHaveLength(2);
});

test('the picture request is passed on as typed', async () => {
  const onChoose = vi.fn();
  const labels = { title: 'Picture', describe: 'What', search: 'Search', generate: 'Generate' };
  render(<ImageChoiceCard description="" labels={labels} onChoose={onChoose} />);
  expect(button('Generate').disabled).toBe(true);
  await userEvent.type(screen.getByLabelText('What'), ' sea ');
  await seen();
  await userEvent.click(button('Search'));
  // The spaces around the word arrive too: the card trims only to see whether anything was
  // written.
  expect(onChoose.mock.calls).toEqual([['search', ' sea ']]);
  // Set in one event, as typing 2001 characters one by one would be slow.
  fireEvent.change(screen.getByLabelText('What'), { target: { value: 'x'.repeat(2001) } });
  expect([screen.getByRole('alert').textContent, button('Search').disabled]).toEqual(['This field holds up to 2000 characters.', true]);
});

test('an action card shows only the ways on it has', () => {
  const { container } = render(<ActionCard title="Title" message="Text" />);
  expect(container.querySelector('button')).toBeNull();
});

test('a confirm dialog starts on Cancel, and Escape only asks its host', async () => {
  const onCancel = vi.fn();
  const props = { title: 'Delete?', message: 'Gone for good.', confirm: 'Delete', danger: true, onConfirm: vi.fn(), onCancel };
  const { rerender } = render(<ConfirmDialog open={false} {...props} />);
  // While closed, the dialog leaves no title in the document.
  expect(document.getElementById('av-confirm-title')).toBeNull();
  rerender(<ConfirmDialog open {...props} />);
  // Starting on Cancel means that a hasty Enter does not delete.
  expect(document.activeElement?.textContent).toBe('Cancel');
  await userEvent.keyboard('{Escape}');
  expect(onCancel).toHaveBeenCalledTimes(1);
  // Escape calls `onCancel` and nothing more. The host here leaves `open` as it is, so the dialog
  // has to stay.
  expect(document.querySelector('dialog')?.open).toBe(true);
});
