/*
 * Draws threads from plain rows and checks what a person can see and press: answers, messages, the
 * agent's work and files. Small builders make the rows, and `thread` wraps them in a `Thread` with
 * defaults that a test may replace. Many tests draw once and then rerender with a later state, so
 * what the components remember in between is tested too. Two tests draw the media row and the
 * download menu on their own. Stubs and fake timers are undone after each test, as they would
 * otherwise reach into the next.
 */
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ToolRow, UiFile, UiRow } from '../rows';
import { DownloadMenu } from './download';
import { MediaRow } from './file-views';
import { Thread } from './thread';

// Each media query is answered with yes, a wish for reduced motion included.
beforeEach(() => {
  // Text shows at once, and nothing lingers for an animation.
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
});
// The components are unmounted first, while the timers and globals they started with are still in
// place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const person = (id: string): UiRow => ({ kind: 'user', id, text: `Question ${id}`, images: [] });
const says = (id: string, text = `Answer ${id}`, streaming = false): UiRow => ({ kind: 'assistant', id, text, streaming });
const file = (name: string, more: Partial<UiFile> = {}): UiFile => ({ id: name, name, url: '', ...more });
/**
 * A finished step without files; `more` comes last and wins over these values.
 */
const tool = (id: string, more: Partial<ToolRow> = {}): ToolRow => ({ kind: 'tool', id, name: 'shell', status: 'ok', summary: '', files: [], ...more });

type Props = ComponentProps<typeof Thread>;
/**
 * Each file gets the same small data address here, which lets a test tell the page's copy from the
 * real file. `toolLabel` is a new function on each call, so this helper does not suit a test that
 * counts draws.
 */
const thread = (rows: UiRow[], more: Partial<Props> = {}) => (
  <Thread rows={rows} toolLabel={(name) => name} fileHref={() => 'data:image/png,small'} {...more} />
);
/**
 * Gives null for a button that is absent, so that absence can be asserted, but throws when several
 * have the name.
 */
const button = (name: string | RegExp) => screen.queryByRole('button', { name });
const press = (name: string | RegExp) => userEvent.click(button(name)!);

describe('an answer', () => {
  // `versions` belong to the newest turn. While that turn has no answer, the last answer on screen
  // is that of the turn before, which must not get the switch.
  it('keep the earlier versions of the newest turn to themselves while it has no answer yet', () => {
    render(thread([person('1'), says('a'), person('2')], { busy: true, versions: ['First try'] }));
    expect(button('Previous version')).toBeNull();
  });

  it('can be retried, undone and told apart by version only where it is the last and nothing works', async () => {
    const onRegenerate = vi.fn();
    const rows = [person('1'), says('a'), person('2'), says('b', 'Third try')];
    const props = { onRegenerate, versions: ['First try', 'Second try'], lastActions: <button type="button">Undo</button>, modelLabel: 'Deep' };
    const { rerender } = render(thread(rows, props));
    // Two questions and two answers can each be copied, while the actions after it belong to the
    // last answer alone.
    expect(screen.getAllByRole('button', { name: 'Copy message' })).toHaveLength(4);
    expect(screen.getAllByRole('button', { name: 'Undo' })).toHaveLength(1);
    await press('Previous version');
    expect(screen.getByText('Second try')).toBeTruthy();
    // Two earlier versions and the answer itself make three; one step back from the third is the
    // second.
    expect(screen.getByText('2/3')).toBeTruthy();
    // The person stood at 2 of 3. A further version makes four, and the switch goes to the newest
    // instead of staying where it was.
    rerender(thread(rows, { ...props, versions: ['First try', 'Second try', 'Third try'] }));
    expect(screen.getByText('4/4')).toBeTruthy();
    await press('Retry');
    expect(onRegenerate).toHaveBeenCalledOnce();
    rerender(thread(rows, { ...props, busy: true }));
    expect([button('Retry'), button('Undo')]).toEqual([null, null]);
  });

  it('has its turn undone and made again also where the person stopped the agent at work', () => {
    const stopped: UiRow = { kind: 'system', id: 's', message: 'Stopped.' };
    // The turn ends with a step and a system row instead of an answer, and the words of the agent
    // stand before the step.
    const rows = [person('1'), says('a', 'I will write it.'), tool('t', { name: 'write' }), stopped];
    render(thread(rows, { onRegenerate: () => {}, lastActions: <button type="button">Undo</button> }));
    expect([button('Retry'), button('Undo')]).not.toContain(null);
  });

  it('sends a rating, with a note only when the person wrote one', async () => {
    const onFeedback = vi.fn();
    const row = says('a');
    render(thread([row], { onFeedback }));
    await press('Bad answer');
    // The first press only opened the field for a note. Changing to the good rating closes it, and
    // nothing is sent for the bad one.
    await press('Good answer');
    expect(screen.queryByRole('textbox')).toBeNull();
    await press('Bad answer');
    // Typed without a click into the field, so it has to take the focus when it opens. The spaces
    // around the note are cut off.
    await userEvent.keyboard('  too long {Enter}');
    await press('Bad answer');
    // A note of spaces alone counts as none.
    await userEvent.keyboard('   {Enter}');
    await press('Bad answer');
    // Escape drops the half-written note, but the rating itself is still sent.
    await userEvent.keyboard('half{Escape}');
    expect(onFeedback.mock.calls).toEqual([
      [row, 1, undefined],
      [row, -1, 'too long'],
      [row, -1, undefined],
      [row, -1, undefined],
    ]);
    expect(button('Bad answer')!.getAttribute('aria-pressed')).toBe('true');
    expect(screen.queryByText(/Thanks for your feedback/)).toBeNull();
  });

  it('shows every file it names once, also after an earlier turn handed something over', () => {
    // `report.docx` in the text and `out/report.docx` from the step are one file, so it must
    // appear once, under its fuller name.
    const text = 'Done.\n\nreport.docx\nfilm.mp4\nother.png';
    // What this turn handed over must not decide which files show in the next one.
    const earlier = [person('0'), tool('m', { name: 'deliverables', files: [file('first.pdf')] }), says('b')];
    const rows = [...earlier, person('1'), tool('t', { files: [file('out/report.docx'), file('tables.xlsx')] }), says('a', text)];
    render(thread(rows, { onOpenFile: vi.fn() }));
    const names = screen.getAllByRole('button', { name: /^(?:Preview|Open|View) / }).map((found) => found.getAttribute('aria-label'));
    // The files known only from the text come before those of the steps within the same turn.
    expect(names).toEqual(['Preview first.pdf', 'Preview film.mp4', 'View other.png', 'Preview out/report.docx', 'Preview tables.xlsx']);
  });

  it('opens a file that it links to as the card of that file does', () => {
    const [onOpenFile, onPath] = [vi.fn(), vi.fn()];
    // Four of the six lead to files. The web address and the script address must open none, the
    // escaped space is decoded, and a drive letter loses the slash in front of it.
    const links = ['out/report.docx', 'https://a.example', 'C:/Users/ana/b%20c.pdf', 'file:///home/ana/d.pdf', 'file:///C:/e.pdf', 'javascript:alert(1)'];
    render(thread([says('a', links.map((link) => `[here](${link})`).join(' '))], { onOpenFile, onPath }));
    for (const link of screen.getAllByRole('link')) fireEvent.click(link);
    // With `onOpenFile` given, not one of the links falls back to `onPath`.
    expect([onOpenFile.mock.calls.map(([{ name }]) => name), onPath.mock.calls]).toEqual([
      ['out/report.docx', 'C:/Users/ana/b c.pdf', '/home/ana/d.pdf', 'C:/e.pdf'],
      [],
    ]);
  });

  it('shows each of several files with one name, and whose it is', () => {
    const [smith, ...others] = ['Smith', 'Jones', 'Miller'].map((client) => `${client}/quote.html`);
    const made = (names: string[]) => tool('t', { files: names.map((name) => file(name)) });
    // Reads the client's name out of each card, as the file name alone is the same on all three.
    const cards = () => screen.getAllByRole('button', { name: /quote/ }).map(({ textContent }) => /Smith|Jones|Miller/.exec(textContent ?? '')?.[0]);
    // Each file is both made by the step and named in the answer, and must still have only one
    // card.
    const { rerender } = render(thread([person('1'), made([smith!, ...others]), says('a', `Done.\n- ${smith}\n- ${others.join('\n- ')}`)]));
    expect(cards()).toEqual(['Smith', 'Jones', 'Miller']);
    // Two of them came from a script, so that only the answer tells of them.
    rerender(thread([person('1'), made([smith!]), says('a', `Done.\n- ${smith}\n- ${others.join('\n- ')}`)]));
    expect(screen.getAllByRole('button', { name: /quote/ })).toHaveLength(3);
  });

  it('saves the real file of a local picture, never the small copy that the page shows', async () => {
    const download = vi.fn();
    // The empty `url` marks a picture without an address of its own. What the page shows for it
    // comes from `fileHref`, so a plain link would save that small copy.
    const marks = (name: string) => tool('m', { name: 'deliverables', files: [file(name)] });
    const { rerender } = render(thread([marks('out/cover.png'), says('a')], { viewerHost: { download } }));
    expect(screen.queryByRole('link')).toBeNull();
    await press('Download');
    // The host is given the file itself, with its `url` still empty, and not the address of the
    // copy.
    expect(download.mock.calls[0]![0]).toMatchObject({ name: 'out/cover.png', url: '' });
    // The step has the same picture with its own address; there a download link leads to the real
    // file.
    const remote = tool('w', { name: 'x', files: [file('web.png', { url: 'https://x.example/web.png' })] });
    rerender(thread([marks('web.png'), remote, says('b')], { viewerHost: { download } }));
    expect(screen.getAllByRole('link')[0]!.getAttribute('download')).toBe('web.png');
  });

  it('offers to reply to what is selected inside it, and to nothing that reaches out of it', async () => {
    const onReply = vi.fn();
    render(thread([person('1'), says('a', 'Low water is at noon. High water is at six.'), person('2'), says('b', 'Another')], { onReply }));
    const select = async (from: Node, to: Node) => {
      getSelection()!.setBaseAndExtent(from, 0, to, to.textContent!.length);
      fireEvent.mouseUp(from.parentElement!);
      // The pill is looked for only after a pause in real time, inside `act`, so that what a timer
      // sets meanwhile is drawn.
      await act(() => new Promise((resolve) => setTimeout(resolve, 170)));
    };
    const first = screen.getByText(/Low water/).firstChild!;
    const pill = () => document.querySelector('.av-reply');
    // Begins in the first answer and ends in the second, so it belongs to no single message.
    await select(first, screen.getByText('Another').firstChild!);
    expect(pill()).toBeNull();
    // The first sentence and the space after it take 22 characters, and the second has 21, so it
    // reaches from 22 to 43. The reply must carry these offsets along with the words.
    getSelection()!.setBaseAndExtent(first, 22, first, 43);
    fireEvent.mouseUp(first.parentElement!);
    await act(() => new Promise((resolve) => setTimeout(resolve, 170)));
    fireEvent.click(pill()!);
    expect(onReply).toHaveBeenCalledWith({ text: 'High water is at six.', messageId: 'a', start: 22, end: 43 });
    // Using the pill removes it and clears the selection too.
    expect([pill(), getSelection()!.toString()]).toEqual([null, '']);
  });
});

describe('the rows', () => {
  it('let the person edit their own words, but neither an answered question nor a message on its way', () => {
    const asked: UiRow = {
      kind: 'user',
      id: 'q',
      text: 'Sand',
      images: [],
      answer: { question: 'Which colour?', options: [{ label: 'Sand' }], words: 'Sand' },
    };
    render(thread([person('1'), asked, person('pending-5')], { onEditMessage: vi.fn() }));
    // Of three messages by the person one carries an `answer` and one a `pending-` id, which
    // leaves one to edit.
    expect(screen.getAllByRole('button', { name: 'Edit message' })).toHaveLength(1);
    // The scrolling tests find the last sent message by this mark, so it must stand on one row
    // only.
    expect(document.querySelectorAll('[data-last-user]')).toHaveLength(1);
  });

  it('offer another try only under a failure that is last', () => {
    const failure = (id: string): UiRow => ({ kind: 'error', id, message: 'No answer.' });
    // Both failures stay visible, but a retry would repeat the newest turn, so only the last one
    // offers it.
    const { rerender } = render(thread([failure('1'), person('2'), failure('3')], { onRegenerate: vi.fn() }));
    expect(screen.getAllByRole('alert')).toHaveLength(2);
    expect(screen.getAllByRole('button', { name: 'Try again' })).toHaveLength(1);
    rerender(thread([failure('1'), person('2')], { onRegenerate: vi.fn() }));
    expect(button('Try again')).toBeNull();
  });

  it('are not drawn again while another one grows', () => {
    // Counts draws: it is asked for an address when files are drawn, so an unchanged count means
    // that the finished rows were passed over.
    const fileHref = vi.fn(() => '');
    const rows = [person('1'), tool('t', { files: [file('out/report.pdf'), file('out/a.png')], creations: [] }), says('a')];
    const toolLabel = (name: string) => name;
    // `Thread` is used directly, with the same functions and row objects in both draws; a new
    // function each time would have everything drawn again.
    const { rerender } = render(<Thread rows={[...rows, person('2'), says('b', 'One', true)]} busy fileHref={fileHref} toolLabel={toolLabel} />);
    const before = fileHref.mock.calls.length;
    // Without a call in the first draw, the comparison below would prove nothing.
    expect(before).toBeGreaterThan(0);
    rerender(<Thread rows={[...rows, person('2'), says('b', 'One two', true)]} busy fileHref={fileHref} toolLabel={toolLabel} />);
    expect(fileHref.mock.calls.length).toBe(before);
  });
});

describe('the work', () => {
  const running = (more: Partial<ToolRow> = {}) =>
    tool('t', { status: 'running', startedAt: Date.now() - 5_000, summary: 'npm test', command: 'npm test', ...more });

  it('shows what runs and for how long; the clock stands while the person is asked', () => {
    // Set before `running()` is called, so that its start and the clock on screen go by the same
    // faked time.
    vi.useFakeTimers();
    const rows = [person('1'), running()];
    const activityLabel = () => 'Running tests';
    const { rerender } = render(thread(rows, { busy: true, activityLabel }));
    const line = () => document.querySelector('.av-activity summary')!.textContent;
    // `textContent` puts no spaces between the label, the command and the time.
    expect(line()).toBe('Running testsnpm test5s');
    act(() => void vi.advanceTimersByTime(3_000));
    expect(line()).toBe('Running testsnpm test8s');
    rerender(thread(rows, { busy: true, activityLabel, waitingForYou: 'approval' }));
    // A whole minute passes, yet the time stays at the 8 seconds reached before the question.
    act(() => void vi.advanceTimersByTime(60_000));
    expect(line()).toBe('Needs your approval8s');
    expect(screen.queryByRole('status', { name: 'Working' })).toBeNull();
  });

  it('keeps what the agent said before it: in sight while the person is asked, in the list from then on', async () => {
    const words = says('w', 'Both logs are **older than a year**. I remove them now.');
    const step = (status: ToolRow['status']) => tool('t', { status });
    const { rerender } = render(thread([person('1'), words, step('running')], { busy: true, waitingForYou: 'approval' }));
    expect(screen.getByText('older than a year')).toBeTruthy();
    rerender(thread([person('1'), words, step('ok'), says('a', 'Done.')]));
    // The lookup also finds hidden text, so null means that the closed list does not hold the
    // words at all. They come into the page when it opens.
    expect(screen.queryByText('older than a year')).toBeNull();
    await userEvent.click(document.querySelector('.av-activity summary')!);
    expect(await screen.findByText('older than a year')).toBeTruthy();
  });

  it('still runs when something else stands below it', () => {
    const apart: UiRow = { kind: 'system', id: 's', message: 'Resumed', stays: true };
    // The `stays` row ends the run before it, so the step after it gets a card of its own.
    const rows = [person('0'), running(), says('old'), person('1'), running({ id: 'now' }), apart, tool('b')];
    render(thread(rows, { busy: true }));
    // A step left `running` in an earlier turn shows as failed, since only the newest turn can
    // still be at work. The one above the system row does run, although it is not last.
    expect([...document.querySelectorAll('.av-activity')].map((card) => card.getAttribute('data-state'))).toEqual(['error', 'running', 'done']);
  });

  it('does not come back when the person has written again', () => {
    // The only step is named `question`, and its turn is over. Being busy with a new message must
    // not bring up a card for it.
    const earlier = [person('1'), tool('q', { name: 'question' }), says('a')];
    const { container } = render(thread([...earlier, person('2')], { busy: true }));
    expect(container.querySelector('.av-activity')).toBeNull();
  });

  it('closes its list on Escape without stopping the agent', async () => {
    // Listens where an app could catch Escape to stop the agent; the key must not get that far
    // while it closes a list.
    const outer = vi.fn();
    window.addEventListener('keydown', outer);
    render(thread([running()], { busy: true }));
    const details = document.querySelector('details')!;
    details.open = true;
    await userEvent.keyboard('{Escape}');
    expect(details.open).toBe(false);
    expect(outer).not.toHaveBeenCalled();
    window.removeEventListener('keydown', outer);
  });

  it('stays to be looked at when it is over, also a single step, whose command opens without closing the list', async () => {
    const { container } = render(thread([person('1'), tool('a', { summary: 'Counts lines', command: 'wc -l notes.txt' }), says('b')]));
    const list = container.querySelector('details')!;
    await userEvent.click(list.querySelector('summary')!);
    // Opens the command of the step inside the list; the same click must not reach the list and
    // close it.
    await userEvent.click(within(list).getByText('Counts lines'));
    expect(list.open).toBe(true);
    expect(within(list).getByText('wc -l notes.txt')).toBeTruthy();
  });

  it('opens a thumbnail without opening the list under it', async () => {
    render(thread([running({ files: [file('/a/shot.png')] })], { busy: true }));
    await press('View shot.png');
    expect(screen.getByRole('dialog')).toBeTruthy();
    // One press does one thing: the picture opens, and the list stays as it was.
    expect(document.querySelector('details')!.open).toBe(false);
  });

  it('lists helper agents that work side by side', () => {
    const agent = (id: string, status: ToolRow['status']) =>
      tool(id, { name: 'subagent', status, agent: { agentId: id, title: `Agent ${id}`, status, startedAt: Date.now() } });
    const { rerender } = render(thread([agent('a', 'ok'), agent('b', 'running')], { busy: true }));
    // The element is kept across the rerender, so the checks below show that one and the same card
    // closes by itself.
    const card = document.querySelector<HTMLDetailsElement>('.av-agents')!;
    expect(card.textContent).toContain('1 of 2 agents working');
    expect(card.open).toBe(true);
    expect(within(card).getByText('Working')).toBeTruthy();
    // With one agent done and one failed, none is working any more. The card folds although the
    // thread is still busy, and its heading counts the failure.
    rerender(thread([agent('a', 'ok'), agent('b', 'error')], { busy: true }));
    expect(card.open).toBe(false);
    expect(card.querySelector('summary')!.textContent).toMatch(/^2 agents · 1 failed/);
  });

  it('tells that a picture will not come when the work is over', () => {
    // Null is what a canvas gives when it cannot offer a context, so the waiting picture has to
    // manage without one.
    vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
    const image = { count: 1, aspect: '1:1', etaMs: 10_000 };
    const onRetryImage = vi.fn();
    // The step stays `running` in each draw. Only the end of `busy` tells that its picture will
    // not come.
    const rows = [person('1'), tool('t', { name: 'media_generate', status: 'running', image }), says('a')];
    const { rerender } = render(thread(rows, { busy: true, onRetryImage }));
    expect(screen.queryByRole('alert')).toBeNull();
    rerender(thread(rows, { onRetryImage }));
    fireEvent.click(within(screen.getByRole('alert')).getByRole('button', { name: 'Retry' }));
    expect(onRetryImage).toHaveBeenCalledOnce();
    // What failed stays told; only a new try would repeat another message by then.
    rerender(thread([...rows, person('again')], { onRetryImage }));
    expect(within(screen.getByRole('alert')).queryByRole('button')).toBeNull();
  });
});

describe('files', () => {
  it('fold after eleven tiles when there are more than twelve', async () => {
    const files = Array.from({ length: 13 }, (_, index) => file(`${index}.png`));
    // Twelve files all fit. With one more, eleven tiles remain and the last place goes to the
    // button for the other two, so it never stands for a single file.
    const { rerender } = render(<MediaRow files={files.slice(1)} fileHref={() => ''} />);
    expect(screen.getAllByRole('listitem')).toHaveLength(12);
    rerender(<MediaRow files={files} fileHref={() => ''} />);
    await press('+ 2 more');
    expect(screen.getAllByRole('listitem')).toHaveLength(13);
  });

  it('open their menu on its first entry, and ask for its contents only then', async () => {
    const onOpenMenu = vi.fn();
    const onSelect = vi.fn();
    render(<DownloadMenu name="a.pdf" onDownload={vi.fn()} items={[{ label: 'Open', onSelect }]} onOpenMenu={onOpenMenu} />);
    await press('More for a.pdf');
    // The focus has moved into the menu, which is what lets Enter choose the entry further down.
    expect(document.activeElement).toBe(screen.getByRole('menuitem', { name: 'Open' }));
    await press('More for a.pdf');
    expect(screen.queryByRole('menu')).toBeNull();
    // Two presses opened and closed the menu, and closing it must not ask for the contents again.
    expect(onOpenMenu).toHaveBeenCalledOnce();
    await press('More for a.pdf');
    await userEvent.keyboard('{Enter}');
    expect(onSelect).toHaveBeenCalledOnce();
    expect(screen.queryByRole('menu')).toBeNull();
  });

  it('go into one archive, and a failed one can be tried again', async () => {
    const rows = [person('1'), tool('t', { files: [file('out/a.pdf'), file('out/b.pdf')] }), says('a')];
    const onDownloadAll = vi.fn().mockRejectedValue(new Error('disk full'));
    const { rerender } = render(thread(rows, { onDownloadAll, busy: true }));
    // While the agent works more files may still come, so the archive is offered only afterwards.
    expect(button('Download all')).toBeNull();
    rerender(thread(rows, { onDownloadAll }));
    await press('Download all');
    expect(onDownloadAll.mock.calls[0]![0]).toHaveLength(2);
    // The promise was rejected, and the button must not stay locked after that.
    expect(button('Download all')!.hasAttribute('disabled')).toBe(false);
  });

  it('are those that are there: a name that is only an idea stays in the text', async () => {
    // Only one of the two names is reported as there, and the reply comes later than the first
    // draw.
    const filesThere = vi.fn().mockResolvedValue(['out/a.pdf']);
    render(thread([says('a', 'Good names:\n- thesis.pdf\n\nout/a.pdf')], { filesThere, onOpenFile: vi.fn() }));
    // Until the reply arrives each name counts as a file, so the idea is first shown as a card.
    // Then it goes back to being an item of the list in the text.
    expect((await screen.findByText('thesis.pdf')).closest('.av-file')).toBeTruthy();
    await waitFor(() => expect(screen.getByText('thesis.pdf').closest('li')).toBeTruthy());
    expect(screen.getByText('a.pdf').closest('.av-file')).toBeTruthy();
    // Both names are asked for in one call, which the later draws must not repeat.
    expect(filesThere).toHaveBeenCalledExactlyOnceWith(['thesis.pdf', 'out/a.pdf']);
  });

  it('are made from an answer one at a time', async () => {
    const table = '| a | b |\n|---|---|\n| 1 | 2 |';
    // Fails on the first call and succeeds from the second on, so one test covers the failure and
    // the new attempt.
    const onCreateDocument = vi.fn().mockRejectedValueOnce(new Error('no')).mockResolvedValue(file('output/Table.xlsx'));
    const { unmount } = render(thread([says('a', table)], { onCreateDocument }));
    await press('Create a spreadsheet');
    // A failed attempt leaves no file behind, and the button is there to be pressed again.
    expect(screen.queryByText('Table.xlsx')).toBeNull();
    await press('Create a spreadsheet');
    expect(await screen.findByText('Table.xlsx')).toBeTruthy();
    expect(onCreateDocument.mock.calls[1]).toEqual([expect.objectContaining({ id: 'a' }), 'xlsx']);
    unmount();
    render(thread([says('a', table)], { onCreateDocument }));
    // The file is there in a newly mounted thread without a press, so it has to be remembered
    // outside the component that was unmounted.
    expect(screen.getByText('Table.xlsx')).toBeTruthy();
  });
});
