/*
 * Runs a window store against a fake bridge on a faked clock and checks what becomes of messages
 * that wait for a turn's end or for the engine. Most cases start from `working`, which leaves one
 * chat in a running turn with three messages queued. They then emit engine events, move the clock
 * past the pauses that the queue keeps, and compare the store's state with the prompts that
 * reached the fake engine. The reload cases build a second store on the same bridge and
 * `localStorage`, so what it shows must have outlived the first one.
 */
import type { Message } from '@agent-vantle/contract';
import { readDraft, writeDraft } from '@agent-vantle/ui/drafts';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { FakeBridge } from '../dev/fake-bridge';
import { Refusal } from '../dev/fake-engine';
import { chat } from '../dev/fixtures/recording';
import { openWindow } from '../dev/open-window';
import { createWindowStore } from './window-store';

// Just these are faked, so promises still settle by themselves. `Date` moves with the timers,
// because the copy of unsent words is judged by its time.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] }));
afterEach(() => void vi.useRealTimers());

/** A chat whose agent works until `end` is called, with three messages waiting. */
async function working(messages: Message[] = []) {
  const session = chat('Busy');
  const other = chat('Other');
  // Both chats get the same `messages`, so an ending that a test passes in stands in the other
  // chat too.
  const opened = await openWindow({ chats: [session, other].map((entry) => ({ session: entry, messages })) });
  const { store, fake } = opened;
  // The turn has to run before the messages are sent: in an idle chat they would not wait.
  fake.emit({ type: 'turn.started', sessionId: session.id, at: Date.now(), data: {} });
  await store.openSession(session.id);
  for (const text of ['One', 'Two', 'Three']) await store.send(text);
  const end = () => fake.emit({ type: 'turn.completed', sessionId: session.id, at: Date.now(), data: {} });
  // `waiting` and `idOf` read the first page's store. After `reloaded`, ask the store that it
  // returns instead.
  const waiting = () => store.chat(session.id).sendQueue.map(({ text }) => text);
  // Throws when no waiting message has this text, so take the id before the message leaves the
  // queue.
  const idOf = (text: string) => store.chat(session.id).sendQueue.find((item) => item.text === text)!.id;
  return { ...opened, session, other, end, waiting, idOf };
}

/** A new page on the same main process and storage. */
async function reloaded(fake: FakeBridge) {
  fake.endPage();
  // Bridge and `localStorage` stay as they are. No chat is opened here; a test that needs one on
  // screen opens it itself.
  const store = createWindowStore({ host: () => fake.bridge });
  await store.boot();
  return store;
}

it('sends the waiting messages one after the other, each once', async () => {
  const { end, waiting, prompts } = await working();
  expect(waiting()).toEqual(['One', 'Two', 'Three']);
  end();
  // Far less than the 1,000 ms before a first retry, so each message has to get through at its
  // first try.
  await vi.advanceTimersByTimeAsync(100);
  expect(prompts().map(({ text }) => text)).toEqual(['One', 'Two', 'Three']);
  expect(waiting()).toEqual([]);
});

it.each(['failed', 'interrupted'] as const)('keeps the waiting messages when a turn has %s, until one succeeds', async (kind) => {
  // A last message from the system that is no compaction is what `isQueueHeld` looks for once the
  // chat is no longer busy. It keeps the queue held even when the chat is read anew and its
  // `error` is gone.
  const last: Message = { id: 'end', role: 'system', kind, text: '', parts: [], createdAt: 1 };
  const { fake, store, session, other, end, waiting, prompts } = await working([last]);
  const error = { code: 'weekly_quota_exceeded', message: 'Used up.' };
  const ending = kind === 'failed' ? { type: 'turn.failed' as const, data: { error } } : { type: 'turn.interrupted' as const, data: { reason: 'user' } };
  fake.emit({ ...ending, sessionId: session.id, at: Date.now() });
  // Leaving the chat and coming back must not count as the person's word to go on.
  await store.openSession(other.id);
  await store.openSession(session.id);
  // Outlasts the 3,000 ms after which `continueQueue` would let a queue go on that is not held.
  await vi.advanceTimersByTimeAsync(10_000);
  expect([waiting(), prompts()]).toEqual([['One', 'Two', 'Three'], []]);
  end();
  await vi.advanceTimersByTimeAsync(100);
  expect(prompts()).toHaveLength(3);
});

it('gives messages for a chat that is not open the choices of their chat', async () => {
  const { store, session, other, end, prompts } = await working();
  store.chooseWorkMode(session.id, 'research');
  // `pickModel` names no chat, so it has to be called while the busy chat is still the open one.
  await store.pickModel('vantle-deep');
  store.setAcceptAll(session.id, true);
  await store.openSession(other.id);
  // The turn ends while the other chat is on screen, so choices read from the open chat would be
  // the wrong ones.
  end();
  await vi.advanceTimersByTimeAsync(10);
  expect(prompts()[0]).toMatchObject({ id: session.id, text: 'One', mode: 'research', model: 'vantle-deep', acceptAll: true });
});

it('tries again when the engine refuses a message just after the turn, and sends it once', async () => {
  const { fake, end, prompts, waiting } = await working();
  const accept = fake.operations.prompt!;
  let refusals = 3;
  // Refuses while the counter reads 3, 2 and 1; the fourth call finds 0 and goes through to the
  // fake's own operation.
  fake.operations.prompt = (request) => {
    if (refusals-- > 0) throw new Refusal('Busy.', 'engine_error');
    return accept(request);
  };
  end();
  // The pauses grow by a second each: after the refusal at 0 ms come tries at 1,000, 3,000 and
  // 6,000 ms. At 5,900 three have been refused and "One" is back at the front; the 200 ms that
  // follow bring the fourth, which is accepted.
  await vi.advanceTimersByTimeAsync(5_900);
  expect(waiting()).toEqual(['One', 'Two', 'Three']);
  await vi.advanceTimersByTimeAsync(200);
  // `prompts` lists refused calls too: "One" stands there three times refused and once accepted.
  expect(prompts().map(({ text }) => text)).toEqual(['One', 'One', 'One', 'One', 'Two', 'Three']);
});

it('leaves a message that stays refused at the front and says why', async () => {
  const { fake, store, end, waiting } = await working();
  fake.operations.prompt = () => {
    throw new Refusal('That item no longer exists.', 'not_found');
  };
  end();
  // Five retries wait 1 + 2 + 3 + 4 + 5 seconds, so the sixth and last refusal comes at 15,000 ms
  // and raises the toast. A short toast without an action goes after 3,500 ms, so a much longer
  // wait would miss it.
  await vi.advanceTimersByTimeAsync(15_100);
  expect(waiting()).toEqual(['One', 'Two', 'Three']);
  expect(store.getState().toast?.message).toBe('That item no longer exists.');
});

// The number picks the chat that the message is for; the first chat is the open one. `flushQueued`
// delivers to an open idle chat directly, but moves a message for another chat into that chat's
// own queue.
it.each([
  ['the open chat', 0],
  ['another chat', 1],
])('gives back what waited for the engine when %s refuses it', async (_which, index) => {
  const chats = [chat('One'), chat('Two')];
  const { store, fake } = await openWindow({ chats: chats.map((session) => ({ session, messages: [] })) });
  await store.openSession(chats[0]!.id);
  fake.operations.prompt = () => {
    throw new Refusal('That item no longer exists.', 'not_found');
  };
  const { health } = store.getState();
  // The engine has to be away before `queued` is filled, so that the change to `ready` is what
  // sets the message going.
  fake.emit({ type: 'engine.state', at: Date.now(), data: { ...health, state: 'starting' } } as never);
  store.setState({ queued: [{ sessionId: chats[index]!.id, text: 'Waits', files: [] }] });
  fake.emit({ type: 'engine.state', at: Date.now(), data: { ...health, state: 'ready' } } as never);
  // The message for the other chat goes through all its retries, which take 15,000 ms.
  await vi.advanceTimersByTimeAsync(20_000);
  const { draft, queued } = store.getState();
  // Refused in the open chat, the text comes back as a draft; refused in the other, it stays first
  // in that chat's queue.
  expect([queued, draft?.text ?? store.chat(chats[index]!.id).sendQueue[0]?.text]).toEqual([[], 'Waits']);
});

// "Yesterday" merely begins with the same letters, so both texts are kept, with a blank line
// between them. In the second row the message is already the draft's first paragraph and must not
// be doubled.
it.each([
  ['Yes', 'Yesterday was better', 'Yes\n\nYesterday was better'],
  ['Yes', 'Yes\n\nand more', 'Yes\n\nand more'],
])('a message "%s" that comes back to the draft "%s" is there whole, once', async (text, draft, whole) => {
  const { store, session, other } = await working();
  const key = `desktop:sam@example.com:${other.id}`;
  writeDraft(key, { text: draft, cursor: 0, files: [], at: Date.now() });
  await store.send(text);
  store.editQueued(session.id, store.chat(session.id).sendQueue.at(-1)!.id);
  // Set directly and not through `openSession`, so the text handed back is still pending when the
  // other chat, which has a stored draft, is the active one. Leaving that chat then has to join
  // the two.
  store.setState({ activeId: other.id });
  const { draft: back } = store.getState();
  expect(back?.text).toBe(text);
  await store.openSession(null);
  expect(readDraft(key)?.text).toBe(whole);
});

describe('after a reload of the page', () => {
  it('goes on, also when the turn ended in between', async () => {
    const { fake, store, session, prompts } = await working();
    const next = await reloaded(fake);
    expect(next.chat(session.id).sendQueue).toEqual(store.chat(session.id).sendQueue);
    await next.openSession(session.id);
    expect(prompts()).toEqual([]);
    // `end` is never called, so the new page hears of no turn's end. The queue goes on by
    // `continueQueue`, 3,000 ms after the chat was opened.
    await vi.advanceTimersByTimeAsync(3_100);
    expect(prompts().map(({ text }) => text)).toEqual(['One', 'Two', 'Three']);
  });

  it('has the notes on previewed pages, the edited proposal of a skill, and in the draft the answer that was being typed on a card', async () => {
    const { fake, store, other } = await working();
    // The key is built as `notesKey` does it: chat, folder and the page's path within the folder,
    // one to a line.
    const notes = { [`${other.id}\n/p\nindex.html`]: { comments: [{ selector: 'h1', text: '', width: 1, height: 1, dir: 'ltr', note: 'Smaller' }] } };
    const draft = { name: 'tides', description: 'For tides', instructions: 'Read.' };
    const proposal = { draft, editing: true, saving: 'busy', message: '' } as const;
    store.setState({ pageNotes: notes, designStyle: 'signal-ai', proposals: { [`${other.id}\nr`]: proposal } });
    store.setChat(other.id, { begun: { q: { step: 0, picks: [], typed: ['Light green'] } } });
    const next = await reloaded(fake);
    // The page ended while it was saving, so `busy` comes back as `ready`; otherwise the card
    // would wait for an answer that no page will hear.
    expect(next.getState()).toMatchObject({ designStyle: 'signal-ai', proposals: { [`${other.id}\nr`]: { ...proposal, saving: 'ready' } } });
    expect([next.getState().pageNotes, readDraft(`desktop:sam@example.com:${other.id}`)?.text]).toEqual([notes, 'Light green']);
  });

  it('sends what waited for the engine, holds what was held, and drafts what was on its way', async () => {
    const { fake, store, session, other, prompts } = await working();
    const file = { path: '/tmp/a.txt', name: 'a.txt' };
    store.setState({
      queued: [{ sessionId: other.id, text: 'Waits', files: [file] }],
      topicHold: { sessionId: session.id, text: 'Held', files: [], quote: null },
    });
    await store.openSession(null);
    // Not awaited: the page has to end while this message is still on its way.
    void store.send('Where to?', [file]);
    const next = await reloaded(fake);
    await vi.advanceTimersByTimeAsync(10);
    // The lengths must match as well, so neither the message that was on its way nor the busy
    // chat's queue may have been sent.
    expect(prompts()).toMatchObject([{ id: other.id, text: 'Waits', files: [file] }]);
    expect(next.getState()).toMatchObject({ queued: [], underway: [], topicHold: { text: 'Held' } });
    expect(readDraft('desktop:sam@example.com:new')).toMatchObject({ text: 'Where to?', files: [{ saved: file }] });
  });
});

it('comes back, and so do the drafts, when the browser was killed before it wrote its storage to disk', async () => {
  const { fake, store, session, other, waiting, idOf } = await working();
  const key = (id: string) => `desktop:sam@example.com:${id}`;
  writeDraft(key(other.id), { text: 'Sent soon after', cursor: 0, files: [], at: Date.now() });
  // Plays the part of the disk: all that is typed, sent or removed after this line is missing from
  // it.
  const onDisk = { ...localStorage };
  // Longer than the 200 ms that a copy of the words waits, so the main process has one before the
  // next changes; the same wait below lets it take the newest.
  await vi.advanceTimersByTimeAsync(1_000);
  writeDraft(key(other.id), null);
  writeDraft(key('new'), { text: 'Typed last', cursor: 0, files: [], at: Date.now() });
  store.removeQueued(session.id, idOf('Two'));
  await store.send('Four');
  await vi.advanceTimersByTimeAsync(1_000);
  const before = waiting();
  localStorage.clear();
  for (const [name, value] of Object.entries(onDisk)) localStorage.setItem(name, value);
  const next = await reloaded(fake);
  expect(next.chat(session.id).sendQueue.map(({ text }) => text)).toEqual(before);
  // The old storage still holds the first draft, but the newer copy does not, so `recover` has to
  // remove it as well as bring back what was typed last.
  expect([other.id, 'new'].map((id) => readDraft(key(id))?.text)).toEqual([undefined, 'Typed last']);
});

it('is forgotten with its chat, and so is everything else about it', async () => {
  const { fake, store, session, end, prompts } = await working();
  store.chooseWorkMode(session.id, 'research');
  await store.pickModel('vantle-deep');
  store.setAcceptAll(session.id, true);
  store.recordFeedback(session.id, 'msg_1', 1);
  writeDraft(`desktop:sam@example.com:${session.id}`, { text: 'Half', cursor: 0, files: [], at: Date.now() });
  fake.emit({ type: 'session.deleted', sessionId: session.id, at: Date.now(), data: {} });
  // Both events come after the deletion. `setChat` ignores a deleted chat, so neither may bring
  // its record back.
  end();
  fake.emit({ type: 'plan.updated', sessionId: session.id, at: Date.now(), data: { taskId: session.id, todos: [] } });
  await vi.advanceTimersByTimeAsync(20_000);
  expect([prompts(), store.getState().toast, store.getState().activeId]).toEqual([[], null, null]);
  // Searches keys and values alike, so any saved entry that still names the chat fails this,
  // whichever module wrote it.
  expect(JSON.stringify([store.getState().chats, { ...localStorage }])).not.toContain(session.id);
});

describe('the queue bar', () => {
  it('takes a message out and puts it back where it was', async () => {
    const { store, session, waiting, idOf } = await working();
    store.removeQueued(session.id, idOf('Two'));
    expect(waiting()).toEqual(['One', 'Three']);
    store.getState().toast!.onAction!();
    expect(waiting()).toEqual(['One', 'Two', 'Three']);
  });

  it('brings a cleared queue back without losing what was queued since', async () => {
    const { store, session, waiting } = await working();
    store.clearQueued(session.id);
    // Kept before the next send, so that the undo at hand is the one for the cleared queue
    // whatever toast shows later.
    const { onAction } = store.getState().toast!;
    await store.send('Four');
    onAction!();
    expect(waiting()).toEqual(['One', 'Two', 'Three', 'Four']);
  });

  it.each([
    ['one', 'removeQueued'],
    ['the whole queue', 'clearQueued'],
  ] as const)('sends %s that comes back after the turn has ended', async (_what, action) => {
    const { store, session, end, idOf, prompts, waiting } = await working();
    // With "One" and "Two" gone first, "Three" is the last to be removed, and the toast's undo
    // brings back that one alone. `clearQueued` makes no use of the id it is given below.
    if (action === 'removeQueued') for (const text of ['One', 'Two']) store.removeQueued(session.id, idOf(text));
    store[action](session.id, idOf('Three'));
    const { onAction } = store.getState().toast!;
    end();
    await vi.advanceTimersByTimeAsync(100);
    expect(prompts()).toEqual([]);
    // The turn's end found an empty queue, and no other end will come, so the undo itself has to
    // set the queue going.
    onAction!();
    await vi.advanceTimersByTimeAsync(100);
    expect([prompts().at(-1)?.text, waiting()]).toEqual(['Three', []]);
  });

  it('moves a message, and leaves the order alone for a place that holds none', async () => {
    const { store, session, waiting } = await working();
    store.moveQueued(session.id, 2, 0);
    // No message stands at place 7, so the queue stays as the first move left it.
    store.moveQueued(session.id, 7, 0);
    expect(waiting()).toEqual(['Three', 'One', 'Two']);
  });

  it('hands text and files to the composer for editing', async () => {
    const { store, session, idOf, waiting } = await working();
    const file = { path: '/tmp/a.txt', name: 'a.txt' };
    await store.send('With a file', [file]);
    store.editQueued(session.id, idOf('With a file'));
    expect(store.getState().draft).toMatchObject({ text: 'With a file', files: [file] });
    expect(waiting()).toEqual(['One', 'Two', 'Three']);
  });

  it('sends a message into the running turn, and puts it back when that fails', async () => {
    const { fake, store, session, idOf, waiting, prompts } = await working();
    fake.operations.prompt = () => ({ accepted: true });
    await store.runQueuedNow(session.id, idOf('Two'));
    expect(prompts()).toMatchObject([{ text: 'Two', now: true }]);
    fake.operations.prompt = () => {
      throw new Refusal('', 'engine_error');
    };
    await store.runQueuedNow(session.id, idOf('Three'));
    // What fails returns to the front, not to its old place: "One", "Three" becomes "Three",
    // "One".
    expect(waiting()).toEqual(['Three', 'One']);
    // The turn that was running goes on; a refused message must not mark the chat as idle.
    expect(store.chat(session.id).busy).toBe(true);
  });
});
