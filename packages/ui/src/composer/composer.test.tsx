/*
 * Tests the message composer the way a person uses it: by typing, pasting, clicking and pressing
 * keys, then looking at the box, the list of attachments, the alerts, the calls to the host and
 * the stored drafts. `open` renders it with defaults that work, which a test overrides, and
 * returns the handle and a way to change props later. `slowSend` keeps a message on its way until
 * the test answers, which opens up the time in which more is typed or the page ends. Storage is
 * cleared before each test and the rendered tree removed after it, since drafts would otherwise
 * leak from one test into the next.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { createRef } from 'react';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type ComposerDraft, readDraft, writeDraft } from '../chat/drafts';
import { keepClicks } from '../double-click';
import { Composer } from './composer';
import type { ComposerFile, ComposerHandle, ComposerProps } from './types';

type Message = { text: string; files: string[] };
const NOT_SENT = 'Your message was not sent. Your draft and attachments are still here.';
const HOUR = 3_600_000;

/**
 * The fixed time makes two files of equal name and length look the same, so that their bytes have
 * to decide.
 */
const file = (name: string, content = 'x') => new File([content], name, { lastModified: 1 });
const box = () => screen.getByLabelText<HTMLTextAreaElement>('Message Agent Vantle');
/**
 * Names in the order shown, and an empty array when there is no list at all.
 */
const attached = () => screen.queryAllByRole('listitem').map((row) => row.querySelector('strong')?.textContent);

function open(given: Partial<ComposerProps<Message>> = {}) {
  const handle = createRef<ComposerHandle>();
  const props: ComposerProps<Message> = {
    maxFiles: 10,
    validate: () => undefined,
    // Settles without a timer, so a file is ready soon after it is attached.
    upload: async ({ name }) => ({ saved: { path: `/files/${name}`, name } }),
    build: (text: string, files: ComposerFile[]) => ({ text, files: files.map(({ name }) => name) }),
    onSend: vi.fn(async () => true),
    onStop: vi.fn(),
    ...given,
  };
  const view = render(<Composer ref={handle} {...props} />);
  // Lays `next` over the props of `open`, not over an earlier change: whatever a previous call set
  // and this one leaves out goes back to its first value.
  const change = (next: Partial<ComposerProps<Message>>) => view.rerender(<Composer ref={handle} {...props} {...next} />);
  return { user: userEvent.setup(), handle: handle as { current: ComposerHandle }, change, props, unmount: view.unmount };
}

/** A send that the test answers. */
function slowSend() {
  let answer!: (sent: boolean) => void;
  // `answer` exists once a send has begun, and a further send would replace it, so a test answers
  // the latest one.
  const onSend = vi.fn(() => new Promise<boolean>((resolve) => (answer = resolve)));
  return { onSend, answer: (sent: boolean) => act(async () => answer(sent)) };
}

beforeEach(() => localStorage.clear());
afterEach(cleanup);

describe('keys', () => {
  it('sends with Enter, breaks the line with Shift+Enter, and leaves composing alone', async () => {
    const { user, props } = open();
    await user.type(box(), 'One{Shift>}{Enter}{/Shift}Two');
    // This Enter would confirm a word in an input method, so it must not send.
    fireEvent.keyDown(box(), { key: 'Enter', isComposing: true });
    expect(props.onSend).not.toHaveBeenCalled();
    await user.keyboard('{Enter}');
    expect(props.onSend).toHaveBeenCalledExactlyOnceWith({ text: 'One\nTwo', files: [] });
    expect(box()).toHaveProperty('value', '');
    expect(document.activeElement).toBe(box());
  });

  it('while the agent works, queues with Enter and stops with Escape, which goes no further', async () => {
    const { user, props } = open({ busy: true, queueWhileBusy: true });
    const outside = vi.fn();
    window.addEventListener('keydown', outside);
    // The first words are queued and the rest stays in the box, which shows later that Escape
    // stopped the agent without clearing the draft.
    await user.type(box(), 'More{Enter}Rest');
    // Forgets the letters typed so far, which did reach the window. From here on neither of the
    // two Escapes may.
    outside.mockClear();
    // Held down since it closed something else.
    fireEvent.keyDown(box(), { key: 'Escape', repeat: true });
    expect(props.onStop).not.toHaveBeenCalled();
    await user.keyboard('{Escape}');
    // Removed ahead of the expectations, so that a failing one does not leave the listener behind
    // for other tests.
    window.removeEventListener('keydown', outside);
    expect(props.onSend).toHaveBeenCalledOnce();
    expect(props.onStop).toHaveBeenCalledOnce();
    expect(outside).not.toHaveBeenCalled();
    expect(box().value).toBe('Rest');
  });

  it('does not stop the answer by the second click of a double click on the send button', async () => {
    const { user, change, props } = open();
    await user.type(box(), 'Go');
    await user.click(screen.getByRole('button', { name: 'Send message' }));
    // Being busy puts the stop button where the send button was, right under the pointer of
    // someone who clicks twice.
    change({ busy: true });
    // `detail` is the browser's count of clicks in a row: 2 is the tail of a double click, while
    // the 1 below is a click meant for this button.
    fireEvent.click(screen.getByRole('button', { name: 'Stop the reply' }), { detail: 2 });
    expect(props.onStop).not.toHaveBeenCalled();
    fireEvent.click(screen.getByRole('button', { name: 'Stop the reply' }), { detail: 1 });
    expect(props.onStop).toHaveBeenCalledOnce();
  });
});

describe('a message that could not be sent', () => {
  it('waits for words that are still to come, and stays where some of them do not', async () => {
    // Does nothing until `complete` is called and puts the real one in its place.
    let resolve = (_isWhole: boolean) => {};
    const complete = vi.fn(() => new Promise<boolean>((settle) => (resolve = settle)));
    const { user, handle, props } = open({ complete });
    await user.click(box());
    // The second Enter comes while the first still waits, and must not lead to a second message.
    await user.keyboard('{Enter}{Enter}');
    // The words arrive after Enter was pressed on an empty box; what goes out is the text at the
    // time of the answer.
    await act(async () => handle.current.setDraft('Said at last'));
    await act(async () => resolve(true));
    expect(props.onSend).toHaveBeenCalledExactlyOnceWith({ text: 'Said at last', files: [] });

    // Now some words are missing for good, so the half message stays in the box instead of being
    // sent.
    complete.mockResolvedValue(false);
    await user.type(box(), 'Half of{Enter}');
    expect(box().value).toBe('Half of');
  });

  it('comes back once, before what was typed since', async () => {
    const { onSend, answer } = slowSend();
    const { user, handle } = open({ onSend });
    act(() => handle.current.attach([file('a.txt')]));
    await screen.findByText('Saved to Files');
    // The second Enter does not send, because the first message has no answer yet and the agent is
    // not busy.
    await user.type(box(), 'First{Enter}Second{Enter}');
    expect(onSend).toHaveBeenCalledOnce();
    await answer(false);
    // The returned message goes first, with a blank line before the newer words, and its file is
    // back as well.
    expect(box().value).toBe('First\n\nSecond');
    expect(attached()).toEqual(['a.txt']);
    expect(screen.getByRole('alert').textContent).toBe(NOT_SENT);
  });

  it('is not doubled when the host has put it back as well', async () => {
    const { onSend, answer } = slowSend();
    const { user, handle } = open({ onSend });
    await user.type(box(), 'Make a page{Enter}');
    // The host returns the text before the failure is known, so the composer finds it in the box
    // already and must not add it again.
    act(() => handle.current.putBack('Make a page'));
    await answer(false);
    expect(box().value).toBe('Make a page');
  });

  it('can be followed by more while the agent works, without waiting for its way', async () => {
    const { onSend } = slowSend();
    const { user, change } = open({ onSend });
    await user.type(box(), 'First{Enter}');
    // Same open send as in the tests above, but a busy agent with a queue lets the next message
    // pass.
    change({ busy: true, queueWhileBusy: true });
    await user.type(box(), 'Second{Enter}');
    expect(onSend.mock.calls).toEqual([[{ text: 'First', files: [] }], [{ text: 'Second', files: [] }]]);
  });
});

describe('attachments', () => {
  it('refuses what the host refuses and what is too many, and takes a file once', async () => {
    const validate = ({ name }: File) => {
      if (name.endsWith('.exe')) throw new Error('Not this one.');
    };
    const { handle } = open({ maxFiles: 3, validate });
    // Of these four, the second `a` has the same bytes as the first and `b.exe` is refused, which
    // leaves `a` and `c`.
    act(() => handle.current.attach([file('a'), file('a'), file('b.exe'), file('c')]));
    expect(attached()).toEqual(['a', 'c']);
    expect(screen.getByRole('alert').textContent).toBe('Not this one.');
    // Two places of three are taken: `d` gets the last one, `e` meets the limit, and `f` is not
    // looked at any more.
    act(() => handle.current.attach([file('d'), file('e'), file('f')]));
    expect(attached()).toEqual(['a', 'c', 'd']);
    expect(screen.getByRole('alert').textContent).toBe('Attach up to 3 files per message.');
    // Lets the uploads finish within the test, so that no state changes after its end.
    await screen.findAllByText('Saved to Files');
  });

  it('takes another file that agrees in name, size and time', async () => {
    const { handle } = open();
    // All three agree in name, size and time. The second differs in its byte and joins; the third
    // equals the first and is left out.
    act(() => handle.current.attach([file('a', 'x'), file('a', 'y'), file('a', 'x')]));
    // Has to wait, because a lookalike joins after its bytes have been read.
    await waitFor(() => expect(attached()).toEqual(['a', 'a']));
  });

  it('holds the message until every file is ready, and offers a failed one again', async () => {
    // Read at each upload, so the test can let the first attempt fail and the retry succeed.
    let works = false;
    const upload = vi.fn(async ({ name }: File) => {
      if (!works) throw new Error('Too slow.');
      return { saved: { path: `/files/${name}`, name } };
    });
    const { user, handle, props } = open({ upload });
    act(() => handle.current.attach([file('a.pdf')]));
    await screen.findByText('Too slow.');
    await user.type(box(), 'Read it{Enter}');
    expect(props.onSend).not.toHaveBeenCalled();
    works = true;
    await user.click(screen.getByRole('button', { name: 'Retry' }));
    // The text is still there from the Enter that was held back, so a lone Enter is enough.
    await user.type(box(), '{Enter}');
    expect(props.onSend).toHaveBeenCalledWith({ text: 'Read it', files: ['a.pdf'] });
  });

  it('takes no text that would not arrive whole, and says so', async () => {
    const { user } = open();
    await user.type(box(), 'Why? ');
    // `fireEvent` gives false when a handler prevented the default. With the 5 characters in the
    // box the pastes come to 299,005, which is let through, and 300,005, which is not.
    const paste = (length: number) => fireEvent.paste(box(), { clipboardData: { files: [], getData: () => 'x'.repeat(length) } });
    expect(paste(299_000)).toBe(true);
    expect(paste(300_000)).toBe(false);
    expect(screen.getByRole('alert').textContent).toBe('This is too much text for one message. Save it as a file and attach it.');
    // Typing on clears the alert. The box holds no pasted text, as the simulated paste inserts
    // none by itself.
    await user.type(box(), 'See');
    expect(box().value).toBe('Why? See');
    expect(screen.queryByRole('alert')).toBeNull();
  });

  it('attaches pasted files instead of their text', async () => {
    const { user } = open();
    await user.click(box());
    // The clipboard offers text besides the file, and the empty box below shows that the file won.
    fireEvent.paste(box(), { clipboardData: { files: [file('shot.png')], getData: () => 'text' } });
    await screen.findByText('Saved to Files');
    expect([box().value, attached()]).toEqual(['', ['shot.png']]);
  });

  it.each([
    ['copied cells as their text', 'North\t12', true],
    ['a screenshot as a file', '', false],
  ])('takes %s', (_, copied, asText) => {
    open();
    const drawn = new File(['x'], 'image.png', { type: 'image/png' });
    // `asText` is expected twice: the browser's own paste is left to run, and no list of
    // attachments appears. The picture is the same in both rows, so the text beside it makes the
    // difference.
    expect(fireEvent.paste(box(), { clipboardData: { files: [drawn], getData: () => copied } })).toBe(asText);
    expect(screen.queryByRole('list', { name: 'Attachments' }) === null).toBe(asText);
  });
});

describe('drafts', () => {
  // `age` is in milliseconds before now, so 0 is a draft written just now.
  const draft = (text: string, age = 0): ComposerDraft => ({
    text,
    cursor: 2,
    files: [{ name: 'a.pdf', size: 1, saved: { path: '/files/a.pdf', name: 'a.pdf' } }],
    at: Date.now() - age,
  });

  it('keep each chat its own message, also when its files alone have changed', async () => {
    writeDraft('me:two', draft('Two'));
    const { user, change, props, handle } = open({ draftKey: 'me:one' });
    await user.type(box(), 'One');
    // Changing the key stores the words of the old chat at once and brings up the draft of the new
    // one, files included.
    change({ draftKey: 'me:two' });
    expect([box().value, attached()]).toEqual(['Two', ['a.pdf']]);
    expect(readDraft('me:one')?.text).toBe('One');
    await user.click(screen.getByRole('button', { name: 'Remove a.pdf' }));
    act(() => handle.current.attach([file('b.pdf')]));
    await screen.findByText('Saved to Files');
    // Leaving the box stores the draft without a wait. The text is still `Two`, so the changed
    // files alone must be reason enough.
    fireEvent.blur(box());
    expect(readDraft('me:two')?.files.map(({ name }) => name)).toEqual(['b.pdf']);
    await user.type(box(), '{Enter}');
    expect(props.onSend).toHaveBeenCalledWith({ text: 'Two', files: ['b.pdf'] });
    // A sent message leaves no draft behind that could come back later.
    expect(readDraft('me:two')).toBeNull();
  });

  it('lose one attachment at a double click, not the next one too', async () => {
    // `keepClicks` returns its own undoing, which is run at the end of this test so that others
    // are not affected.
    onTestFinished(keepClicks());
    const { user, handle } = open();
    await act(async () => handle.current.attach(['a.pdf', 'b.pdf', 'c.pdf'].map((name) => file(name))));
    fireEvent.click(screen.getByRole('button', { name: 'Remove a.pdf' }), { detail: 1 });
    // With `a.pdf` gone the next row moves up under the pointer, and the second half of the double
    // click lands on its button.
    fireEvent.click(screen.getByRole('button', { name: 'Remove b.pdf' }), { detail: 2 });
    expect(attached()).toEqual(['b.pdf', 'c.pdf']);
    await user.click(screen.getByRole('button', { name: 'Remove c.pdf' }));
    expect(attached()).toEqual(['b.pdf']);
  });

  it('stay, however old and long they are, and are sent only as far as they go whole', async () => {
    // The draft is 400 days old and, at 299,000 characters, still short enough to be sent.
    writeDraft('me:new', draft('x'.repeat(299_000), 400 * 24 * HOUR));
    const { user, handle, props } = open({ draftKey: 'me:new', maxFiles: 1 });
    expect(box().value).toHaveLength(299_000);
    // Taken back from the queue.
    act(() => handle.current.putBack('y'.repeat(2_000)));
    // Text put back is not cut: 299,000 and 2,000 characters stand together in the box, and the
    // refusal comes with sending.
    await user.click(screen.getByRole('button', { name: 'Send message' }));
    expect(screen.getByRole('alert').textContent).toMatch(/^This is too much text/);
    fireEvent.change(box(), { target: { value: 'Short' } });
    // Files put back may go over the limit of 1 too; they stand before the others, and sending is
    // what gets refused.
    act(() => handle.current.putBack('', [{ path: '/files/b.pdf', name: 'b.pdf' }]));
    await user.click(screen.getByRole('button', { name: 'Send message' }));
    expect(screen.getByRole('alert').textContent).toBe('Attach up to 1 files per message.');
    expect(attached()).toEqual(['b.pdf', 'a.pdf']);
    expect(props.onSend).not.toHaveBeenCalled();
  });

  it.each(['another chat opens', 'the screen closes'])('bring back an attachment that was still being read when %s', async (event) => {
    let reads = 0;
    // The first read never ends and later ones do at once, so the file can become ready through a
    // second read alone.
    const upload = ({ name }: File) => (++reads === 1 ? new Promise<never>(() => {}) : Promise.resolve({ saved: { path: `/files/${name}`, name } }));
    const { change, handle, unmount } = open({ draftKey: 'me:one', upload });
    act(() => handle.current.attach([file('slow.pdf')]));
    if (event === 'the screen closes') {
      unmount();
      open({ draftKey: 'me:one', upload });
    } else {
      // The slow file belongs to the first chat, so the second shows no attachments.
      change({ draftKey: 'me:two' });
      expect(attached()).toEqual([]);
      change({ draftKey: 'me:one' });
    }
    await screen.findByText('Saved to Files');
    // Two reads prove that the upload was started anew, and a single name that the file did not
    // come back twice.
    expect([attached(), reads]).toEqual([['slow.pdf'], 2]);
  });

  it('are saved a moment after the last key, and told to the host', async () => {
    const onDraft = vi.fn();
    const { user } = open({ draftKey: 'me:one', onDraft });
    await user.type(box(), 'Hi');
    await waitFor(() => expect(readDraft('me:one')?.text).toBe('Hi'));
    await user.clear(box());
    await waitFor(() => expect(readDraft('me:one')).toBeNull());
    // Two calls in all: the lone `H` was not announced, as saving waits for a pause, and an
    // emptied box is told as a draft that is gone.
    expect(onDraft.mock.calls.map(([key, kept]) => [key, kept?.text])).toEqual([
      ['me:one', 'Hi'],
      ['me:one', undefined],
    ]);
  });

  it('are not announced when the storage is full', async () => {
    const onDraft = vi.fn();
    open({ draftKey: 'me:one', onDraft });
    // Makes every write to storage fail, as a browser does when its quota is used up.
    const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new Error('full');
    });
    fireEvent.change(box(), { target: { value: 'Hi' } });
    fireEvent.blur(box());
    // The host hears null, so it does not list a draft that could not be kept.
    expect(onDraft.mock.calls.at(-1)).toEqual(['me:one', null]);
    full.mockRestore();
  });

  it('hold a message whose sending had no answer when the page ended', async () => {
    const { onSend, answer } = slowSend();
    const { user } = open({ draftKey: 'me:one', onSend });
    await user.type(box(), 'First{Enter}Second');
    // Stands for the page closing. As nobody knows yet whether `First` arrived, it is stored
    // together with the words typed after it.
    window.dispatchEvent(new Event('beforeunload'));
    expect(readDraft('me:one')?.text).toBe('First\n\nSecond');
    // The page stayed after all.
    await answer(true);
    expect(readDraft('me:one')?.text).toBe('Second');
  });

  it('take words typed during the first send along to the chat that it opened', async () => {
    // The send is never answered; `keyAfterSend` names the chat that the first message opens.
    const { user, unmount } = open({ draftKey: 'me:new', onSend: slowSend().onSend, keyAfterSend: () => 'me:chat' });
    await user.type(box(), 'First{Enter}Second');
    unmount();
    // What was typed after the send moves to the new chat's key, and nothing stays under the old
    // one to fill the next new chat.
    expect([readDraft('me:new'), readDraft('me:chat')?.text]).toEqual([null, 'Second']);
  });

  it('keep the words in the box when the account becomes known', async () => {
    const { user, change } = open({ draftKey: 'local:chat' });
    await user.type(box(), 'Typing');
    // Unlike a change to another chat, this one from `local:chat` to `me:chat` must leave the box
    // as it is.
    change({ draftKey: 'me:chat' });
    expect(box().value).toBe('Typing');
  });
});

it('takes the skill whose whole name is written, whatever others hold it', async () => {
  const onSend = vi.fn(async () => true);
  // `monthly-report` contains the word too and stands first, yet Enter sends at once instead of
  // completing to it.
  const { user } = open({ onSend, slashItems: ['monthly-report', 'report'].map((key) => ({ key })) });
  await user.type(box(), '/report{Enter}');
  expect(onSend).toHaveBeenCalledOnce();
});

it('offers the skills that a lone slash word may mean', async () => {
  // Eleven of these twelve contain `pdf`, whatever the case or place; `slides` does not.
  const slashItems = ['pdf-report', 'Merge-PDF', 'slides', ...Array.from({ length: 9 }, (_, n) => `pdf${n}`)].map((key) => ({ key }));
  const { user } = open({ slashItems });
  await user.type(box(), '/pdf');
  // The list stops at 8 entries in the order given, which cuts off `pdf6` to `pdf8`.
  expect(screen.getAllByRole('option').map((option) => option.textContent)).toEqual([
    '/pdf-report',
    '/Merge-PDF',
    ...[0, 1, 2, 3, 4, 5].map((n) => `/pdf${n}`),
  ]);
  await user.click(screen.getByRole('option', { name: '/Merge-PDF' }));
  // The space after the name ends the lone slash word, so the list closes and the person can write
  // on.
  expect(box().value).toBe('/Merge-PDF ');
  expect(screen.queryByRole('listbox')).toBeNull();
});

it.each([
  ['a'.repeat(180), false],
  ['a'.repeat(181), true],
  ['1\n2\n3\n4', true],
])('folds a long quote (%#)', (text, folds) => {
  // 180 characters stay open and 181 fold. Four lines fold as well, though they have 7 characters
  // in all.
  open({ quote: { text } });
  expect(screen.queryByRole('button', { name: 'Show more' }) !== null).toBe(folds);
});

it('works the list of skills from the text field', async () => {
  const onStop = vi.fn();
  const { user } = open({ busy: true, onStop, slashItems: [{ key: 'slides' }, { key: 'sheets' }, { key: 'letters' }] });
  const box = () => screen.getByLabelText<HTMLTextAreaElement>('Message Agent Vantle');
  // The focus stays in the text field, so the marked option is found through the id that the field
  // points to.
  const marked = () => document.getElementById(box().getAttribute('aria-activedescendant') ?? '')?.textContent;
  await user.type(box(), '/s');
  expect([box().getAttribute('role'), marked()]).toEqual(['combobox', '/slides']);
  // Up from the first option goes round to the last, which is `/letters`, as it contains an `s`
  // too.
  await user.keyboard('{ArrowUp}');
  expect(marked()).toBe('/letters');
  // The agent is busy, but an open list takes Escape for itself: it closes, the text stays and
  // nothing is stopped.
  await user.keyboard('{Escape}');
  expect([screen.queryByRole('listbox'), box().value, onStop.mock.calls.length]).toEqual([null, '/s', 0]);
  // Typing on opens the list again. `/sh` fits `sheets` alone, and Enter takes it instead of
  // sending.
  await user.keyboard('h{Enter}');
  expect([box().value, screen.queryByRole('listbox')]).toEqual(['/sheets ', null]);
});
