/*
 * Plays recorded turns and single events into a window store with a fake engine behind it, and
 * checks what a person would then see. The first tests send messages and let the fake stream its
 * turns at a set pace, some with a subscriber that compares the rows after every change; the tests
 * under `events` mostly hand events straight to the store. Timers and the clock are faked, so
 * whatever waits for a timer stands still until a test advances the time. Operations of the fake
 * are replaced in mid-test to make answers late, empty or failing.
 */
import type { Approval, EngineEvent } from '@agent-vantle/contract';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Refusal } from '../dev/fake-engine';
import { answer, chat, FOLDER, person, says, step, thinks } from '../dev/fixtures/recording';
import { openWindow } from '../dev/open-window';
import { createRowBuilder } from '../thread/rows';
import { notesKey } from './page-notes';
import { isWorking } from './slices';

// Date is faked along with the timers, because some limits are measured by the clock and one case
// below sets it forward by itself.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] }));
afterEach(() => void vi.useRealTimers());

const options = { showReasoning: true, labels: { stopped: 'Stopped.', cutOff: 'Cut off.', failed: 'Failed.', resumed: 'Resumed.' } };
/**
 * A function, so that each turn gets steps of its own. Three of the four parts show as text; the
 * shell step makes a row without any.
 */
const turn = () => [
  thinks('Let me look.'),
  says('First I look around.'),
  step('shell', { command: 'ls' }, 'a.txt', { exit: 0 }),
  says('There is one file, and it is empty.'),
];

it.each([
  ['shows the page it has written', undefined, 'new.html'],
  ['leaves the page there on which the person is noting something', { comments: [], begun: { note: 'Make' } }, 'old.html'],
])('the end of a turn %s', async (_name, notes, shown) => {
  const session = chat('Pages');
  const { store } = await openWindow({
    chats: [{ session, messages: [], turns: [[step('write', { filePath: 'new.html', content: 'x' }), says('There.')]] }],
    pace: 1,
  });
  await store.openSession(session.id);
  store.openPreview({ directory: FOLDER, path: `${FOLDER}/old.html`, name: 'old.html' });
  // The key must name the same chat, folder and page as the open preview, with the page relative
  // to the folder, or the begun note would not count for it.
  if (notes) store.setState({ pageNotes: { [notesKey(session.id, FOLDER, 'old.html')]: notes as never } });
  await store.send('Another page');
  await vi.advanceTimersByTimeAsync(5_000);
  expect(store.getState().preview?.name).toBe(shown);
});

/** Follows every change of a chat and notes whatever a person would see vanish or stand twice. */
async function watched(pace: number, turns = [turn()]) {
  const session = chat('Watched');
  const opened = await openWindow({ chats: [{ session, messages: [], turns }], pace });
  const { store } = opened;
  await store.openSession(session.id);
  const build = createRowBuilder();
  const rows = () => build(store.chat(session.id).messages, store.chat(session.id).live, options);
  // Rows without text, such as the shell step, drop out here, so positions in this list are not
  // row positions.
  const texts = () => rows().flatMap((row) => ('text' in row ? [row.text] : []));
  const faults: string[] = [];
  let before: string[] = [];
  store.subscribe(() => {
    const now = texts();
    before.forEach((text, index) => {
      if (!now[index]?.startsWith(text)) faults.push(`vanished or moved: ${text}`);
    });
    // Doubles are looked for only among texts that begin with "Message", so a test that uses this
    // must word what it sends that way.
    const sent = now.filter((text) => text.startsWith('Message'));
    if (new Set(sent).size !== sent.length) faults.push(`twice: ${sent}`);
    // The right side counts all rows: those with text plus those without. A finished turn with its
    // message has 4 + 1 = 5 rows and needs 5 different ids.
    if (new Set(rows().map((row) => row.id)).size !== now.length + rows().filter((row) => !('text' in row)).length) faults.push('two rows with one id');
    before = now;
  });
  return { ...opened, session, texts, rows, faults };
}

describe.each([
  ['slow', 700],
  ['steady', 30],
  ['in one burst', 0],
])('a stream that comes %s', (_case, pace) => {
  it('shows everything once, and nothing vanishes from the first bubble to the stored answer', async () => {
    const { store, session, texts, faults } = await watched(pace);
    await store.send('Message 1');
    await vi.advanceTimersByTimeAsync(60_000);
    expect(faults).toEqual([]);
    expect(texts()).toEqual(['Message 1', 'Let me look.', 'First I look around.', 'There is one file, and it is empty.']);
    // An empty `live` shows that the stored history has taken over from the stream, which is the
    // moment when rows could vanish or double.
    expect(store.chat(session.id)).toMatchObject({ busy: false, live: [] });
  });

  it('keeps the next message on screen when the reload of the last turn arrives late', async () => {
    const { store, fake, session, texts, faults } = await watched(pace, [turn(), turn()]);
    const read = fake.operations.messages!;
    fake.operations.messages = async (...args) => {
      // The history is copied before the delay, so what arrives 400 ms later is as old as the
      // request. Without the copy, messages added meanwhile could slip into the answer and hide
      // the race.
      const answer = structuredClone(await read(...args));
      await new Promise((resolve) => setTimeout(resolve, 400));
      return answer;
    };
    await store.send('Message 1');
    // No time is advanced between the two sends, so this one is written before the first turn has
    // played out.
    await store.send('Message 2');
    // Summaries make the window read the history again in the middle of a turn.
    const summaries = setInterval(() => fake.emit({ type: 'context.compacted', sessionId: session.id, at: Date.now(), data: { handoffPath: null } }), 900);
    await vi.advanceTimersByTimeAsync(120_000);
    clearInterval(summaries);
    expect(faults).toEqual([]);
    expect(texts().filter((text) => text.startsWith('Message'))).toEqual(['Message 1', 'Message 2']);
    // Two turns, each with the sent message, one thought and two passages: 2 × 4 = 8 texts.
    expect(texts()).toHaveLength(8);
  });

  it('keeps what was there when the turn is cut off, and carries on with the next message', async () => {
    // The burst case streams at a pace of 1 here, while the wait below stays at 0 × 6 = 0 ms, so
    // its stop comes before any time has passed. The other two stop after 180 ms and 4,200 ms.
    const { store, rows, faults } = await watched(Math.max(pace, 1), [turn(), turn()]);
    await store.send('Message 1');
    await vi.advanceTimersByTimeAsync(pace * 6);
    await store.stop();
    await vi.advanceTimersByTimeAsync(5_000);
    await store.send('Message 2');
    await vi.advanceTimersByTimeAsync(60_000);
    // Rows may vanish or move when a turn is cut off, so only doubled messages and clashing ids
    // count as faults here.
    expect(faults.filter((fault) => !fault.startsWith('vanished or moved'))).toEqual([]);
    expect(
      rows()
        .filter(({ kind }) => kind === 'user' || kind === 'system')
        .map(({ kind }) => kind),
    ).toEqual(['user', 'system', 'user']);
  });
});

it('leaves the answer on screen when the reload after the turn fails', async () => {
  const { store, fake, texts } = await watched(10);
  await store.send('Message 1');
  // Replaced only after the chat was opened and the message sent, so the first reading of the
  // history succeeds and the later ones fail.
  fake.operations.messages = () => {
    throw new Error('The line is down.');
  };
  await vi.advanceTimersByTimeAsync(60_000);
  expect(texts()).toContain('There is one file, and it is empty.');
});

describe('events', () => {
  // `more` is spread beside `data`, not into it: `child` is a mark on the event itself.
  const event = (type: EngineEvent['type'], sessionId: string, data: object = {}, more: object = {}) =>
    ({ type, sessionId, at: Date.now(), data, ...more }) as EngineEvent;

  async function twoChats() {
    const [open, away] = [chat('Open'), chat('Away')];
    const opened = await openWindow({ chats: [open, away].map((session) => ({ session, messages: [] })) });
    await opened.store.openSession(open.id);
    return { ...opened, open: open.id, away: away.id };
  }

  it('mark a chat that ended elsewhere, once and until it is opened', async () => {
    const { store, open, away } = await twoChats();
    for (const id of [open, away]) store.handleEvent(event('turn.started', id));
    // With `step` the failure is that of one step, and the chat stays busy; the same event without
    // it ends the turn.
    store.handleEvent(event('turn.failed', away, { error: { code: 'x', message: 'One step.' }, step: true }));
    expect(store.chat(away).busy).toBe(true);
    store.handleEvent(event('turn.failed', away, { error: { code: 'x', message: 'No more.' } }));
    store.handleEvent(event('turn.completed', open));
    expect(store.chat(away)).toMatchObject({ unseen: 'error', error: 'No more.' });
    // The open chat's turn ended as well, yet the one bubble belongs to the chat that was not on
    // screen.
    expect(store.getState().bubbles).toMatchObject([{ chatId: away, kind: 'error' }]);
    await store.openSession(away);
    expect(store.chat(away).unseen).toBeNull();
  });

  it('leave the message box free while an answer is being looked at', async () => {
    const { store, open, fake } = await twoChats();
    const part = (messageId: string, part: object) => event('turn.part', open, { messageId, part });
    for (const each of [event('turn.started', open), part('m1', { kind: 'text', text: 'It is ready.', ordinal: 0, done: true })]) store.handleEvent(each);
    store.handleEvent(event('turn.checking', open));
    // The chat is still busy, but `checking` makes `isWorking` false, and `answered` holds the id
    // of the message whose text came last.
    expect([isWorking(store.chat(open)), store.chat(open).answered]).toEqual([false, 'm1']);
    await store.send('And this?');
    // Sent during the check, the message goes to the engine at once instead of into the queue.
    // That makes the chat work again, so the next one has to wait.
    expect([fake.calls.filter(({ name }) => name === 'prompt').length, store.chat(open).sendQueue]).toEqual([1, []]);
    expect(isWorking(store.chat(open))).toBe(true);
    await store.send('And that?');
    expect(store.chat(open).sendQueue).toMatchObject([{ text: 'And that?' }]);
  });

  it('of a helper agent change nothing in the window', async () => {
    const { store } = await twoChats();
    const before = store.getState();
    store.handleEvent(event('session.created', 'ses_helper', { session: { id: 'ses_helper', directory: FOLDER } }, { child: true }));
    store.handleEvent(event('turn.delta', 'ses_helper', { messageId: 'm', kind: 'text', ordinal: 0, delta: 'x' }, { child: true }));
    // Compares identity, not content: even a new state object with equal fields would fail, as
    // subscribers would be told of it.
    expect(store.getState()).toBe(before);
  });

  it('update a chat without blanking its title, and list only chats that are known by folder', async () => {
    const { store, open } = await twoChats();
    store.handleEvent(event('session.updated', open, { session: { id: open, title: '', model: null, agent: 'plan' } }));
    store.handleEvent(event('session.updated', 'ses_x', { session: { id: 'ses_x', title: 'Unknown' } }));
    // The list must match in length too, which proves that `ses_x`, sent without a directory, was
    // not added.
    expect(store.getState().sessions).toMatchObject([{ title: 'Open', agent: 'plan' }, { title: 'Away' }]);
  });

  it('ask for each step of an app, whatever was allowed before', async () => {
    const { store, open, fake } = await twoChats();
    const ask = (requestId: string) => store.handleEvent(event('approval.requested', open, { requestId, sessionId: open, action: 'google-drive_list_files' }));
    ask('1');
    await store.replyApproval(open, '1', 'once');
    ask('2');
    // The first card left with its reply, so the one that remains is the second request, and the
    // single reply is the person's own.
    expect(store.chat(open).approvals).toHaveLength(1);
    expect(fake.calls.filter(({ name }) => name === 'reply')).toHaveLength(1);
  });

  it('accept the next image within a minute of an edited description, once', async () => {
    const { store, open } = await twoChats();
    const ask = (requestId: string) =>
      store.handleEvent(event('approval.requested', open, { requestId, sessionId: open, action: 'agent-vantle-media_media_generate' }));
    const waiting = () => store.chat(open).approvals.length;
    ask('1');
    // The two descriptions differ, which is what lets the next image through. Request 2 comes 59 s
    // later and uses that up, so request 3 waits although the minute is not over; after the second
    // edit, 61 s are too long for request 4.
    await store.chooseImage(open, '1', 'generate', 'A red boat', 'A boat');
    vi.advanceTimersByTime(59_000);
    ask('2');
    expect(waiting()).toBe(0);
    ask('3');
    expect(waiting()).toBe(1);
    await store.chooseImage(open, '3', 'generate', 'A blue boat', 'A boat');
    vi.advanceTimersByTime(61_000);
    ask('4');
    expect(waiting()).toBe(1);
  });

  describe('that stop coming', () => {
    const MINUTE = 60_000;
    const running = step('shell', { command: 'npm test' }, '', { status: 'running' });
    const asked = { requestId: '1', action: 'shell' } as Approval;

    // Each case gives a reason to let a silent turn be. The helper's event at 8 minutes leaves
    // only 6 quiet ones by the 14th. The sleep sets the clock on by an hour after 5 minutes
    // without firing the timers in between, so the clock shows 74 minutes gone, of which just 9
    // follow the jump.
    it.each<[string, (opened: Awaited<ReturnType<typeof twoChats>>) => unknown]>([
      ['a command runs that began before the page', ({ fake, away }) => fake.engine.chatOf(away).messages.push(person('Test it'), answer(running))],
      ['a card waits for the person', ({ fake, away }) => fake.engine.chatOf(away).approvals.push({ ...asked, sessionId: away })],
      [
        'helpers still work',
        ({ store }) => setInterval(() => store.handleEvent(event('turn.part', 'ses_helper', { messageId: 'm', part: running }, { child: true })), 8 * MINUTE),
      ],
      ['the computer slept', () => setTimeout(() => vi.setSystemTime(Date.now() + 60 * MINUTE), 5 * MINUTE)],
    ])('end no turn while or because %s', async (_case, prepare) => {
      const opened = await twoChats();
      opened.store.handleEvent(event('turn.started', opened.away));
      prepare(opened);
      // Longer than the ten minutes after which a silent turn is stopped, so without the prepared
      // reason an abort would be among the calls.
      await vi.advanceTimersByTimeAsync(14 * MINUTE);
      expect(opened.fake.calls.filter(({ name }) => name === 'abort')).toEqual([]);
      expect(opened.store.chat(opened.away).busy).toBe(true);
    });
  });

  it('of an engine that is gone leave nothing that waits for it', async () => {
    const { store, open, away, fake } = await twoChats();
    store.handleEvent(event('turn.started', away));
    store.handleEvent(event('approval.requested', away, { requestId: '1', sessionId: away, action: 'shell' }));
    store.handleEvent(event('context.compacting', open));
    // Accepted without a `turn.started` to follow, so the chat is busy through the sending alone
    // and no event of its own would end that.
    fake.operations.prompt = () => ({ accepted: true });
    await store.send('Accepted, and never begun');
    expect(store.chat(open).busy).toBe(true);
    // The cards can't be read again from here on, so the window has to drop the old one without
    // the engine's help.
    fake.operations.approvals = () => {
      throw new Refusal('', 'not_started');
    };
    store.handleEvent(event('turn.interrupted', away, { reason: 'engine_restart' }));
    // Names no chat, and must still free the open one, which got no `turn.interrupted`.
    store.handleEvent({ type: 'engine.state', at: 0, data: { state: 'restarting' } as never });
    expect(store.chat(open)).toMatchObject({ busy: false, compacting: false });
    expect(store.chat(away)).toMatchObject({ busy: false, approvals: [] });
  });

  it('that arrive while the cards are read are not undone by the reading', async () => {
    const { store, fake, open } = await twoChats();
    const card = { requestId: '1', sessionId: open, action: 'shell' } as Approval;
    let asks = 0;
    fake.operations.approvals = async () => {
      // The first reading answers after 100 ms with an empty list, and the event brings the card
      // at 50 ms. Taking that list as it is would remove the card; any later reading includes it.
      if (asks++ > 0) return [card];
      await new Promise((resolve) => setTimeout(resolve, 100));
      return [];
    };
    // Not awaited yet, since the reading ends only when the time is advanced below.
    const opening = store.openSession(open);
    await vi.advanceTimersByTimeAsync(50);
    store.handleEvent(event('approval.requested', open, card));
    await vi.advanceTimersByTimeAsync(100);
    await opening;
    expect(store.chat(open).approvals).toEqual([card]);
  });

  it('that stop coming for ten minutes stop the turn in the engine, and what waits stays', async () => {
    const { store, open, fake } = await twoChats();
    store.handleEvent(event('turn.started', open));
    // The turn is running, so this goes into the queue and no prompt is sent.
    await store.send('Next');
    const order = () => fake.calls.flatMap(({ name }) => (name === 'abort' || name === 'prompt' ? [name] : []));
    await vi.advanceTimersByTimeAsync(9 * 60_000);
    expect(order()).toEqual([]);
    await vi.advanceTimersByTimeAsync(3 * 60_000);
    // After 9 + 3 = 12 minutes there is one abort and still no prompt: stopping a silent turn does
    // not send what is queued.
    expect([order(), store.chat(open).sendQueue]).toMatchObject([['abort'], [{ text: 'Next' }]]);
  });
});
