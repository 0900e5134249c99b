/*
 * Sends messages through a whole opened window whose engine is a fake, then compares what the
 * store shows with what the engine was asked. `openWindow` gives each test its own `store`, `fake`
 * and `prompts()`. Tests replace entries of `fake.operations` to make the engine refuse, stall or
 * answer, and emit `engine.state` events to take it away and bring it back. Time is faked, so a
 * message that waits moves on when a test advances the clock. The groups follow a message through
 * its possible ends: a new chat, a topic hold, the wait for the engine, and an answer to an
 * approval.
 */
import type { Health } from '@agent-vantle/contract';
import { readDraft } from '@agent-vantle/ui/drafts';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Refusal } from '../dev/fake-engine';
import { answer, chat, FOLDER, person, says } from '../dev/fixtures/recording';
import { openWindow } from '../dev/open-window';
import type { Quote } from './state';

/**
 * Throws instead of returning a rejected promise. The call still counts in `prompts()`, which
 * therefore lists attempts, not accepted messages.
 */
const refused = () => {
  throw new Refusal('That item no longer exists.', 'not_found');
};
const file = { path: '/tmp/notes.txt', name: 'notes.txt' };
const seen = (list: readonly { text?: string }[] | undefined) => list?.map((message) => message.text);

// `Date` is faked together with the timers, so advancing the clock also ages whatever compares
// times, such as how long a card has been on screen. Promises aren't faked: a bare `await` still
// goes on by itself.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] }));
afterEach(() => void vi.useRealTimers());

describe('the first message of a new chat', () => {
  // The saved placement answers the folder question, so the chat is created before the prompt
  // fails. `send` then finds `restores` false and puts the words back under the new chat's id,
  // which `createChat` has made the active one.
  it('waits in the composer of its chat when the engine refuses it', async () => {
    const { fake, store } = await openWindow();
    store.setSavedPlacement('same');
    fake.operations.prompt = refused;
    // The new-chat screen and its composer are gone by the time the prompt fails.
    expect(await store.send('Make a page', [file], { restores: () => false })).toBe(false);
    const { draft, activeId, toast } = store.getState();
    expect(draft).toMatchObject({ text: 'Make a page', files: [file] });
    expect(store.chat(activeId)).toMatchObject({ busy: false, live: [] });
    expect(toast?.message).toBe('That item no longer exists.');
  });

  // Cancelling is no error, so `send` gives null instead of false. Because `restores` says the
  // composer keeps its words, no draft is written; with one, the text would be there twice.
  it('is kept once when the folder question is cancelled: by the composer that still is there', async () => {
    const { store } = await openWindow();
    const sent = store.send('Make a page', [], { restores: () => true });
    // Readable without waiting: `send` runs up to the folder question before its first real pause.
    expect(store.getState().folderAsk?.suggested).toBe('Make a page');
    store.answerFolder(null);
    expect(await sent).toBeNull();
    expect(store.getState().draft).toBeNull();
  });

  // The answer travels with the waiting message as its `place`. `createChat` uses that place when
  // the engine is ready, so `folderAsk` stays null and the person isn't asked a second time.
  it('asks for its folder while the engine still starts, and goes out with the answer', async () => {
    const { fake, store, prompts } = await openWindow();
    store.setState({ health: { state: 'starting' } });
    const sent = store.send('Make a page');
    const { folderAsk } = store.getState();
    store.answerFolder({ directory: folderAsk!.project, placement: 'new', folderName: 'Page' });
    expect([await sent, prompts()]).toEqual([true, []]);
    fake.emit({ type: 'engine.state', at: Date.now(), data: { ...store.getState().health, state: 'ready' } as Health });
    await vi.advanceTimersByTimeAsync(100);
    expect(store.getState().folderAsk).toBeNull();
    expect(fake.calls.find(({ name }) => name === 'createSession')?.args[0]).toMatchObject({ placement: 'new', folderName: 'Page' });
    expect(prompts()).toHaveLength(1);
  });

  // Picks of the new-chat screen are kept under null instead of a chat id. `createChat` moves
  // accept-all to the new session and clears it under null, so the next new chat starts without
  // it.
  it('takes over what was picked on the new-chat screen, and nothing of it reaches other chats', async () => {
    const old = chat('Old');
    const { store, prompts } = await openWindow({ chats: [{ session: old, messages: [] }] });
    store.setSavedPlacement('same');
    store.setAcceptAll(null, true);
    store.chooseWorkMode(null, 'research');
    await store.openSession(old.id);
    await store.send('Hello again, old chat');
    expect(prompts().at(-1)).toMatchObject({ id: old.id, acceptAll: false });
    store.chooseWorkMode(null, 'research');
    store.newChat();
    // Turns to the archived list first, so that the check below proves that creating a chat turns
    // back to the list that holds it.
    await store.toggleArchived();
    await store.send('Make a page');
    expect(store.getState().showArchived).toBe(false);
    expect(prompts().at(-1)).toMatchObject({ acceptAll: true, mode: 'research' });
    expect([store.acceptAllFor(null), store.workModeFor(null)]).toEqual([false, 'auto']);
  });
});

it('keeps a refused message as the draft of its chat when the person has gone to another one', async () => {
  const [first, second] = [chat('First'), chat('Second')];
  const { fake, store } = await openWindow({ chats: [first, second].map((session) => ({ session, messages: [] })) });
  await store.openSession(first.id);
  let refuse = () => {};
  // The refusal waits until the test calls `refuse`, which gets its real body when the prompt is
  // made. Hence the zero-length advance after `send`: it lets the message reach the engine before
  // the other chat is opened.
  fake.operations.prompt = () => new Promise((_, reject) => (refuse = () => reject(new Refusal('', 'engine_error'))));
  const sent = store.send('For the first chat', [file], { restores: () => false });
  await vi.advanceTimersByTimeAsync(0);
  await store.openSession(second.id);
  refuse();
  expect(await sent).toBe(false);
  expect(store.getState().draft).toBeNull();
  expect(store.chat(first.id).drafted).toBe(true);
  // The words went to the saved draft of the first chat, as the open composer belongs to the
  // second one. `drafted` marks the chat they wait in.
  expect(readDraft(`desktop:sam@example.com:${first.id}`)).toMatchObject({ text: 'For the first chat', files: [{ saved: file }] });
});

it('sends the passage it replies to as a quote in the text and as a place in the answer', async () => {
  const session = chat('Quotes');
  const { store, prompts } = await openWindow({ chats: [{ session, messages: [] }] });
  await store.openSession(session.id);
  const quote: Quote = { text: 'one\ntwo', messageId: 'msg_7:t0', start: 3, end: 9 };
  // A passage of nothing but spaces is empty once trimmed, so the text goes out without quote
  // marks.
  expect(store.withQuote('Why?', { ...quote, text: '  ' })).toBe('Why?');
  await store.send(store.withQuote('Why?', quote), [], { quote });
  // The engine gets the message id up to the colon: `msg_7:t0` becomes `msg_7`. Each line of the
  // passage gets its own `> `.
  expect(prompts().at(-1)).toMatchObject({ text: '> one\n> two\n\nWhy?', quote: { messageId: 'msg_7', start: 3, end: 9 } });
});

describe('the topic check of a long chat', () => {
  const long = (tokens: number) => ({ ...answer(says('Long ago.')), tokens: { input: tokens, output: 1, reasoning: 0, cacheRead: 0 } });

  async function openLong(tokens: number) {
    const session = chat('Tides');
    const opened = await openWindow({ chats: [{ session, messages: [person('Tides?'), long(tokens)] }] });
    await opened.store.openSession(session.id);
    return { ...opened, session };
  }

  // A held message counts as sent, since `topicHold` now keeps it, but its bubble is withdrawn and
  // the chat isn't busy. There is room for one: the second hold moves the first message into the
  // draft.
  it('holds a message on a new subject, and never loses an earlier held one', async () => {
    const { fake, store, session, prompts } = await openLong(40_000);
    fake.operations.topicCheck = () => true;
    expect(await store.send('A poem about bread')).toBe(true);
    expect(store.getState()).toMatchObject({ topicHold: { sessionId: session.id, text: 'A poem about bread' } });
    expect(store.chat(session.id).busy).toBe(false);
    expect(await store.send('A song about salt')).toBe(true);
    expect(store.getState()).toMatchObject({ topicHold: { text: 'A song about salt' }, draft: { text: 'A poem about bread' } });
    expect(prompts()).toEqual([]);
  });

  // Each case misses one condition: seven characters where eight are needed, 29,001 tokens where
  // 30,000 are, and an answer after 1,600 ms where the wait ends at 1,500.
  it.each([
    ['a short message', 40_000, 'Seven77', 0],
    ['a small chat', 29_000, 'A poem about bread', 0],
    ['a late answer', 40_000, 'A poem about bread', 1_600],
  ])('lets %s through', async (_case, tokens, text, delay) => {
    const { fake, store, prompts } = await openLong(tokens);
    // Answers true, which would hold the message. It gets through because the check was skipped or
    // came too late, not because the subject was found to be the same.
    fake.operations.topicCheck = () => new Promise((resolve) => setTimeout(resolve, delay, true));
    const sent = store.send(text);
    await vi.advanceTimersByTimeAsync(1_700);
    expect(await sent).toBe(true);
    expect(seen(prompts())).toEqual([text]);
  });
});

describe('a message written before the engine is ready', () => {
  async function restarting() {
    const [first, second] = [chat('First'), chat('Second')];
    const opened = await openWindow({ chats: [first, second].map((session) => ({ session, messages: [] })) });
    const state = (state: 'restarting' | 'ready') =>
      opened.fake.emit({ type: 'engine.state', at: Date.now(), data: { ...opened.store.getState().health, state } as never });
    state('restarting');
    return { ...opened, first, second, ready: () => state('ready') };
  }

  // Waiting messages are joined by chat and folder, with a blank line between the texts, so
  // "Three" stays apart from "One" and "Two".
  it('goes to the chat it was written in, joined only with others of that chat', async () => {
    const { store, first, second, ready, prompts } = await restarting();
    await store.openSession(first.id);
    await store.send('One');
    await store.send('Two', [file]);
    await store.openSession(second.id);
    await store.send('Three');
    ready();
    await vi.advanceTimersByTimeAsync(10);
    expect(prompts().map(({ id, text }) => [id, text])).toEqual([
      [first.id, 'One\n\nTwo'],
      [second.id, 'Three'],
    ]);
  });

  // The message waits with a null chat id, which means a new chat even if another is open later.
  // `createChat` changes `activeId` only while it is null, so the person stays in the first chat.
  it('of the new-chat screen starts a new chat, whichever one is open by then', async () => {
    const { store, first, ready, prompts } = await restarting();
    store.setSavedPlacement('same');
    await store.send('Something new');
    await store.openSession(first.id);
    ready();
    await vi.advanceTimersByTimeAsync(10);
    expect(prompts()).toHaveLength(1);
    expect(prompts()[0]!.id).not.toBe(first.id);
    expect(store.getState().activeId).toBe(first.id);
  });

  it('joins the queue of its chat when it is refused, and goes out from there', async () => {
    const { fake, store, first, second, ready, prompts } = await restarting();
    await store.openSession(first.id);
    await store.send('One');
    await store.openSession(second.id);
    const { prompt } = fake.operations;
    fake.operations.prompt = refused;
    ready();
    await vi.advanceTimersByTimeAsync(10);
    expect(seen(store.chat(first.id).sendQueue)).toEqual(['One']);
    fake.operations.prompt = prompt;
    await vi.advanceTimersByTimeAsync(1_000);
    // The first entry is the refused attempt, the second the one from the chat's queue.
    expect(seen(prompts())).toEqual(['One', 'One']);
    expect(store.chat(first.id).sendQueue).toEqual([]);
  });

  // Each half is below the limit of 400,000, but joined they make 250,000 + 2 + 250,000 = 500,002.
  // The length is checked before the engine is asked, so there is no prompt at all.
  it('comes back whole when it has grown longer than the engine takes', async () => {
    const { store, first, ready, prompts } = await restarting();
    await store.openSession(first.id);
    for (const letter of ['a', 'b']) await store.send(letter.repeat(250_000));
    ready();
    await vi.advanceTimersByTimeAsync(10);
    expect([prompts().length, store.getState().draft?.text.length]).toEqual([0, 500_002]);
    expect(store.getState().toast?.message).toMatch(/^This is too much text/);
  });

  it('can be taken back with its files', async () => {
    const { store, first } = await restarting();
    await store.openSession(first.id);
    await store.send('One', [file]);
    store.cancelQueued();
    expect(store.getState()).toMatchObject({ queued: [], draft: { text: 'One', files: [file] } });
  });

  // The first cancel must leave the message waiting, not drop it: the second one, back in its own
  // folder, still finds it.
  it('is not taken into the new chat of another folder', async () => {
    const { store } = await restarting();
    store.setState({ queued: [{ sessionId: null, text: 'For the tides', files: [], folder: FOLDER }], folder: '/srv/other', activeId: null });
    store.cancelQueued();
    expect(store.getState().draft).toBeNull();
    store.setState({ folder: FOLDER });
    store.cancelQueued();
    expect(store.getState().draft?.text).toBe('For the tides');
  });
});

describe('an answer typed while an approval waits', () => {
  async function asked() {
    const { id, ...session } = chat('Change it', { busy: true });
    const opened = await openWindow({ chats: [{ session: { id, ...session }, messages: [] }] });
    const { store, fake } = opened;
    await store.openSession(id);
    store.handleEvent({ type: 'approval.requested', sessionId: id, at: Date.now(), data: { requestId: 'r', sessionId: id, action: 'edit' } } as never);
    // Prompts and replies in the order they were made: a prompt as its request, a reply as its
    // decision. One list for both lets the tests check which came first.
    const done = () => fake.calls.filter(({ name }) => name === 'prompt' || name === 'reply').map(({ name, args }) => (name === 'reply' ? args[2] : args[0]));
    return { ...opened, id, done };
  }

  // The refusal is sent after the message because the agent acts on it at once. `now` takes the
  // words past the busy turn that the approval belongs to.
  it("that says more than no reaches the agent as the person's own words, before the refusal", async () => {
    const { store, id, done } = await asked();
    vi.advanceTimersByTime(1000);
    await store.send('No, just the file please');
    await vi.advanceTimersByTimeAsync(100);
    expect(done()).toEqual([expect.objectContaining({ text: 'No, just the file please', now: true }), 'reject']);
    const { messages, live } = store.chat(id);
    expect([...messages, ...live].map((message) => 'text' in message && message.text)).toContain('No, just the file please');
  });

  // The first "ok" may have been meant for something else, so it joins the queue of the busy chat.
  // A second later the same word allows the step once, and the queued one still hasn't gone out.
  it('allows nothing that has only just appeared', async () => {
    const { store, id, done } = await asked();
    await store.send('ok');
    expect([done(), store.chat(id).sendQueue.map(({ text }) => text)]).toEqual([[], ['ok']]);
    vi.advanceTimersByTime(1000);
    await store.send('ok');
    expect(done()).toEqual(['once']);
  });
});
