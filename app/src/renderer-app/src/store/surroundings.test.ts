/*
 * Runs a window store against a fake engine and fake host, and checks how it behaves when what
 * surrounds a chat changes: folders, the account, the list of chats, settings and drafts. A test
 * opens a window, replaces single operations of the engine or the host to refuse, hang or answer
 * late, calls the store, and then reads its state, its toast or the recorded calls. An override
 * counts only from the moment it is set, so its place among the steps is part of the test. Where a
 * second store is built on the same bridge, it is booted by hand, with the fake already changed
 * before that.
 */
import type { DeviceLoginUpdate } from '@agent-vantle/contract';
import { readDraft, writeDraft } from '@agent-vantle/ui/drafts';
import { describe, expect, it, vi } from 'vitest';
import { Refusal } from '../dev/fake-engine';
import { chat, FOLDER } from '../dev/fixtures/recording';
import { approvals } from '../dev/fixtures/waiting';
import { openWindow } from '../dev/open-window';
import { usageAlertOf } from './boot';
import { draftKey } from './drafts';
import { stableReader } from './reading';

const chats = (...sessions: ReturnType<typeof chat>[]) => sessions.map((session) => ({ session, messages: [] }));

describe('a project folder that moved', () => {
  // Built afresh for each call. The second chat works in a folder beneath FOLDER but is listed
  // under it by its project, which is why it has to move along.
  const within = () => [chat('In the project'), chat('In a folder of its own', { directory: `${FOLDER}/deep/poster`, project: FOLDER })];

  // `refuseAt` is the number of moves that succeed before one is refused. The default of -1 never
  // equals a length, so nothing is refused.
  async function relink(refuseAt = -1) {
    const [flat, deep] = within();
    const opened = await openWindow({ chats: chats(flat!, deep!, chat('Elsewhere', { directory: '/srv/other' })) });
    const { store, fake } = opened;
    const { moveSession } = fake.operations;
    const moved: string[] = [];
    fake.operations.pickFolder = () => '/home/sam/moved';
    // The check comes before the push, so `moved` holds accepted moves only. With `refuseAt` 1 the
    // first chat finds length 0 and moves, and the second finds length 1 and is refused.
    fake.operations.moveSession = (id, folder) => {
      if (moved.length === refuseAt) throw new Refusal('That item no longer exists.', 'not_found');
      moved.push(folder);
      return moveSession!(id, folder);
    };
    await store.refreshFolders();
    // Set after the folders were read, so the store has met the folder while it still existed.
    // From here on FOLDER alone counts as gone.
    fake.operations.folderExists = (folder) => folder !== FOLDER;
    await store.relinkFolder(FOLDER);
    // Reads the chats from the engine again, so that the assertions compare the directories it
    // really holds after the moves.
    await store.refreshSessions();
    return { store, fake, moved };
  }

  it('takes every chat listed under it along, each to its own place', async () => {
    const { store, fake, moved } = await relink();
    // The part below the old folder is kept: `/deep/poster` is hung under the new place. The chat
    // in `/srv/other` is not asked to move, hence two chats in the toast.
    expect(moved).toEqual(['/home/sam/moved', '/home/sam/moved/deep/poster']);
    expect(store.getState().toast?.message).toBe('2 chat(s) now use moved.');
    // The next start opens the new place and no longer misses the old one.
    const asked = (operation: string) => fake.calls.filter(({ name }) => name === operation).map(({ args }) => args[0]);
    // For the settings only the last call counts, while the whole list of disconnected folders is
    // compared, so a second disconnect would fail here.
    expect([asked('saveSettings').at(-1), asked('disconnectFolder')]).toEqual([{ lastFolder: '/home/sam/moved' }, [FOLDER]]);
  });

  it('shows where the chats really are when one can’t be moved', async () => {
    const { store, moved } = await relink(1);
    expect(moved).toHaveLength(1);
    // A refusal in the middle does not roll back the move before it. The first chat stays in the
    // new place and the second in the old one.
    expect(store.getState().sessions.map(({ directory }) => directory)).toEqual(['/home/sam/moved', `${FOLDER}/deep/poster`, '/srv/other']);
    expect(store.getState().toast?.message).toBe('That item no longer exists.');
  });
});

it('goes on with older chats at the end of the list, and keeps them through the next reading', async () => {
  const all = [5, 4, 3, 2, 1].map((updatedAt) => chat(`Chat ${updatedAt}`, { updatedAt }));
  const { store, fake } = await openWindow();
  // Serves pages of two, strictly older than `before`; the default 9 lies above every chat here.
  // The first page is 5 and 4, `before` 4 gives 3 and 2, and `before` 2 gives the single chat 1.
  fake.operations.listSessions = ({ before = 9 } = {}) => all.filter(({ updatedAt }) => updatedAt < before).slice(0, 2);
  const titles = () =>
    store
      .getState()
      .sessions.map(({ title }) => title.at(-1))
      .join('');
  await store.refreshSessions();
  expect(titles()).toBe('54');
  // The third round finds nothing older and must neither drop nor repeat a chat.
  for (const expected of ['5432', '54321', '54321']) {
    await store.loadOlderChats();
    expect(titles()).toBe(expected);
  }
  // Takes out Chat 4. The newest page is now 5 and 3, so 4 has to go although it was loaded
  // before, while 2 and 1 lie beyond that page and have to stay.
  all.splice(1, 1);
  await store.refreshSessions();
  expect(titles()).toBe('5321');
  const asked = fake.calls.length;
  // The end of the list was reached before the refresh, and that is still known after it: no
  // further call goes to the engine.
  await store.loadOlderChats();
  expect(fake.calls.length).toBe(asked);
});

// Rows in turn: signs that trouble a path go and leave single spaces; six words are the most; a
// dot at the end of the shortened name goes, as 44 letters and ` no.` make 48 characters; and an
// emoji is not halved, as the wave takes the 48th and 49th UTF-16 unit and is left out whole.
it.each([
  ['Fix "a/b": why? <now>', 'Fix a b why now'],
  ['one two three four five six seven', 'one two three four five six'],
  [`${'long'.repeat(11)} no. way`, `${'long'.repeat(11)} no`],
  [`${'x'.repeat(47)}🌊`, 'x'.repeat(47)],
])('suggests a folder name for %j', async (text, name) => {
  const { store } = await openWindow();
  expect(store.suggestedFolderName(text)).toBe(name);
});

describe('the account', () => {
  it('stays on screen when signing out fails', async () => {
    const { store, fake } = await openWindow({ chats: chats(chat('Mine')) });
    // The host answers with `ok: false` instead of throwing, so the store has to look at the
    // result before it clears anything.
    fake.host.accountSignOut = async () => ({ ok: false, error: 'The key could not be removed.' });
    await store.signOut();
    expect(store.getState()).toMatchObject({ account: { signedIn: true }, sessions: [{ title: 'Mine' }], toast: { message: 'The key could not be removed.' } });
  });

  it('leaves nothing behind, and says which chats could not be deleted', async () => {
    const mine = chat('Mine');
    const { store, fake } = await openWindow({ chats: chats(mine, chat('Other')) });
    await store.openSession(mine.id);
    // Makes the chat busy, so the words sent next wait in its queue instead of going to the
    // engine. That gives the sign-out both a turn to abort and a stored queue to empty.
    store.handleEvent({ type: 'turn.started', sessionId: mine.id, at: 0, data: {} });
    await store.send('Later');
    store.setState({ topicHold: { sessionId: mine.id, text: 'x', files: [], quote: null }, quote: { text: 'x', messageId: 'm', start: 0, end: 1 } });
    fake.host.accountSignOut = async () => ({ ok: true, chatsKept: 2 });
    // The fake engine does not delete chats through the replaced sign-out, so they are cleared by
    // hand; a later reading of the list would otherwise bring them back.
    fake.engine.chats.clear();
    store.setState({ pageNotes: { [`${mine.id}\n/p\na.html`]: { comments: [] } } });
    await store.signOut({ removeData: true });
    expect(store.getState().pageNotes).toEqual({});
    expect(fake.calls.some(({ name, args }) => name === 'abort' && args[0] === mine.id)).toBe(true);
    expect(store.getState()).toMatchObject({ sessions: [], activeId: null, chats: {}, topicHold: null, quote: null, bubbles: [] });
    expect(localStorage.getItem('av-send-queue')).toBe('{}');
    expect(store.getState().toast?.message).toBe('2 chats could not be deleted from this computer.');
  });

  it('keeps what waited for the person’s next sign-in', async () => {
    const mine = chat('Mine');
    const { store, fake } = await openWindow({ chats: chats(mine) });
    // Taken before the sign-out, because the key is built from the state and names the account
    // that is signed in at that moment.
    const key = draftKey(store.getState(), mine.id);
    await store.openSession(mine.id);
    store.handleEvent({ type: 'turn.started', sessionId: mine.id, at: 0, data: {} });
    await store.send('Later');
    fake.host.accountSignOut = async () => ({ ok: true });
    const notes = { [`${mine.id}\n/p\na.html`]: { comments: [] } };
    // The part before the first line break is the chat. Notes that belong to a chat outlast a
    // sign-out without `removeData`; those with an empty chat part do not.
    store.setState({ pageNotes: { ...notes, '\n/p\na.html': { comments: [] } } });
    await store.signOut();
    // The queued words have moved into the saved draft of their chat, where they wait without
    // being sent.
    expect([readDraft(key)?.text, store.getState().pageNotes]).toEqual(['Later', notes]);
  });

  it('is known from this computer while the service does not answer', async () => {
    const { fake } = await openWindow({ chats: chats(chat('Mine')) });
    // Neither promise ever settles, so a boot that awaited one of them would hang. `signedIn`
    // can't come from the host's answer here; it has to come from what was kept earlier.
    fake.host.accountStatus = () => new Promise(() => {});
    fake.operations.models = () => new Promise(() => {});
    const { createWindowStore } = await import('./window-store');
    const store = createWindowStore({ host: () => fake.bridge });
    await store.boot();
    expect(store.getState()).toMatchObject({ ready: true, account: { signedIn: true }, sessions: [{ title: 'Mine' }] });
  });

  it('stays signed out when an answer from before arrives late', async () => {
    const { store, fake } = await openWindow();
    const { account } = store.getState();
    let arrive = () => {};
    // Holds the answer back until `arrive` is called. The reading starts before the sign-out and
    // ends after it, with the old signed-in account, which must not overwrite the newer state.
    fake.host.accountStatus = () => new Promise((resolve) => (arrive = () => resolve(account!)));
    fake.host.accountSignOut = async () => ({ ok: true });
    const late = store.refreshAccount();
    await store.signOut();
    arrive();
    await late;
    expect(store.getState().account?.signedIn).toBe(false);
  });

  it('opens its models with its plan, and asks again for a list that could not be read', async () => {
    const { store, fake } = await openWindow();
    const account = store.getState().account!;
    const { models } = fake.operations;
    const asked = () => fake.calls.filter(({ name }) => name === 'models').length;
    // The first refresh brings the same plan and must not cost another reading of the models. Only
    // the changed plan below, and later the emptied list, are reasons to ask again.
    const before = asked();
    await store.refreshAccount();
    expect(asked()).toBe(before);
    fake.operations.models = async () => (await models!()).map((row) => ({ ...row, availability: { available: true } }));
    fake.host.accountStatus = async () => ({ ...account, plan: { id: 'pro', name: 'Pro' } }) as typeof account;
    await store.refreshAccount();
    // Polled, since the models may arrive after `refreshAccount` has resolved.
    await vi.waitFor(() => expect(store.getState().models.every(({ availability }) => availability.available)).toBe(true), 20_000);
    store.setState({ models: [] });
    await store.refreshAccount();
    await vi.waitFor(() => expect(store.getState().models).toHaveLength(2), 20_000);
  });

  it('changes when a sign-in is approved', async () => {
    // A placeholder until the store subscribes at boot; from then on the test calls the store's
    // own handler through it.
    let update = (_: DeviceLoginUpdate) => {};
    const { createWindowStore } = await import('./window-store');
    const { fake } = await openWindow({ chats: chats(chat('New account')) });
    const onDeviceLogin = (handler: typeof update) => {
      update = handler;
    };
    const bridge = { ...fake.bridge, onDeviceLogin };
    const store = createWindowStore({ host: () => bridge });
    await store.boot();
    update({ status: 'expired' });
    expect(store.getState().signIn).toEqual({ phase: 'error', error: 'Sign-in did not finish. Try again.' });
    // Leftovers of the former account. The list is emptied so that finding `New account` in it
    // later proves a new reading.
    store.setState({ sessions: [], action: { code: 'x', action: 'sign-in', message: '' } });
    store.setState({
      queued: [{ sessionId: null, text: 'Later', files: [] }],
    });
    store.setChat('a', { sendQueue: ['One', 'Two'].map((text) => ({ id: text, text, files: [] })) });
    update({ status: 'approved' } as DeviceLoginUpdate);
    // The handler returns nothing to await, so the change of account gets a moment of real time to
    // finish.
    await new Promise((resolve) => setTimeout(resolve, 10));
    expect(store.getState()).toMatchObject({ signIn: { phase: 'approved' }, action: null, sessions: [{ title: 'New account' }], chats: {}, queued: [] });
    // The former account's words are there for whoever signs in to it again.
    expect(['a', 'new'].map((id) => readDraft(`desktop:sam@example.com:${id}`)?.text)).toEqual(['One\n\nTwo', 'Later']);
  });
});

it('removes a chat of another account from the window', async () => {
  const foreign = chat('Foreign');
  const { store, fake } = await openWindow({ chats: chats(foreign) });
  // It is the code `forbidden` that matters. The chat leaves the list, and the toast has the
  // store's wording, not that of the refusal.
  fake.operations.messages = () => {
    throw new Refusal('This conversation belongs to another account.', 'forbidden');
  };
  await store.openSession(foreign.id);
  expect(store.getState()).toMatchObject({ sessions: [], activeId: null, toast: { message: 'That conversation is not available in this account.' } });
});

it('knows at the start which chats wait for the person', async () => {
  // Cloned, so that what happens in this window can't alter the fixture that other tests share.
  const { store } = await openWindow({ chats: [structuredClone(approvals)] });
  const { id } = approvals.session;
  await vi.waitFor(() => expect(store.chat(id).approvals).toHaveLength(2), 20_000);
  expect([store.getState().activeId, store.chat(id).busy]).toEqual([null, true]);
});

it('takes an account problem off the screen when the next turn tries again', async () => {
  const [mine, other] = [chat('Mine'), chat('Other')];
  const { store } = await openWindow({ chats: chats(mine, other) });
  const begin = (sessionId: string) => store.handleEvent({ type: 'turn.started', sessionId, at: 0, data: {} });
  store.setState({ activeId: other.id });
  const problem = (action: 'billing' | 'compact') =>
    store.handleEvent({ type: 'account.action_required', sessionId: mine.id, at: 0, data: { code: 'x', action, message: '' } });
  // A billing problem concerns the whole account, so a turn in any chat lifts it. One with
  // `compact` concerns its own chat: a turn in the other leaves it, and only a start or an end in
  // `mine` takes it away.
  problem('billing');
  begin(other.id);
  expect(store.getState().action).toBeNull();
  problem('compact');
  begin(other.id);
  expect(store.getState().action).not.toBeNull();
  begin(mine.id);
  expect(store.getState().action).toBeNull();
  problem('compact');
  store.handleEvent({ type: 'turn.completed', sessionId: mine.id, at: 0, data: {} });
  expect(store.getState().action).toBeNull();
});

it('starts while the engine does, and lists the chats when it is ready', async () => {
  const { fake } = await openWindow({ chats: chats(chat('Mine')) });
  const { createWindowStore } = await import('./window-store');
  const { listSessions, state } = fake.operations;
  // Has to be in place before the second store boots, which then finds an engine that is still
  // starting. An empty list without a toast is right at that point.
  fake.operations.state = () => ({ ...(state!() as Awaited<ReturnType<NonNullable<typeof state>>>), health: { state: 'starting' } });
  const store = createWindowStore({ host: () => fake.bridge });
  await store.boot();
  expect(store.getState()).toMatchObject({ ready: true, sessions: [], toast: null });
  fake.operations.listSessions = listSessions;
  fake.emit({ type: 'engine.state', at: 0, data: { state: 'ready' } as never });
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(store.getState().sessions).toHaveLength(1);
});

it('opens an archived chat by its notification, and nothing for one that is gone', async () => {
  const archived = chat('Archived', { archived: true });
  const { store } = await openWindow({ chats: chats(chat('Mine'), archived) });
  await store.openSession(archived.id);
  expect(store.getState()).toMatchObject({ activeId: archived.id, archived: [{ title: 'Archived' }] });
  // An unknown id also closes the chat that was open, instead of leaving it there as if it were
  // the one asked for.
  await store.openSession('ses_gone');
  expect(store.getState().activeId).toBeNull();
});

it('lists a chat that was begun while the list was read, and none that was deleted', async () => {
  const [first, second] = [chat('First'), chat('Second')];
  const { store, fake } = await openWindow({ chats: chats(first, second) });
  // The list as it was before the two events: it still has First and knows nothing of New.
  const stale = fake.operations.listSessions!();
  let answer = () => {};
  fake.operations.listSessions = () => new Promise((resolve) => (answer = () => resolve(stale)));
  const reading = store.refreshSessions();
  // Lets the store get as far as calling `listSessions`, which puts the real resolver into
  // `answer`. Called too early, `answer` would do nothing and `reading` would never end.
  await Promise.resolve();
  store.handleEvent({ type: 'session.created', sessionId: 'new', at: 0, data: { session: { ...first, id: 'new', title: 'New' } } });
  store.handleEvent({ type: 'session.deleted', sessionId: first.id, at: 0, data: {} });
  answer();
  await reading;
  // Events that came during the reading win over its older answer: New stays though the answer
  // lacks it, and First stays away though the answer has it.
  expect(store.getState().sessions.map(({ title }) => title)).toEqual(['New', 'Second']);
});

it('puts the text size back when it can’t be saved', async () => {
  const { store, fake } = await openWindow();
  fake.operations.saveSettings = () => {
    throw new Refusal('', 'engine_error');
  };
  const saved = store.setTextSize('large');
  // Checked before the promise is awaited: the new size shows at once, and only the refused save
  // turns it back.
  expect(store.getState().settings?.textSize).toBe('large');
  await saved;
  expect(store.getState().settings?.textSize).toBe('small');
});

it('keeps the identity of a list that a selector builds anew', () => {
  let source = ['a', 'b'];
  // `filter` returns a new array at each call. Equal contents must still give back the first
  // array, so that a comparison by identity sees no change.
  const read = stableReader(() => source.filter(Boolean));
  const first = read();
  source = ['a', 'b'];
  expect(read()).toBe(first);
  source = ['a'];
  expect(read()).toEqual(['a']);
});

it('opens payment pages of the own site only', () => {
  const alert = (url: string) => usageAlertOf({ id: 'payment', level: 0, label: '', action: 'payment', url });
  expect(alert('https://agentvantle.example/dashboard')).toMatchObject({ level: 80, action: 'payment' });
  // This address begins with the own host name but belongs to another host, so comparing
  // beginnings would let it through. The alert stays, raised from level 0 to 80, but loses its
  // action and its address.
  expect(alert('https://agentvantle.example.evil.test/')).toEqual({ level: 80, label: '' });
});

it('puts what the person noted in the docked preview into the draft of its chat', async () => {
  const [open, other] = [chat('Open'), chat('Other')];
  const { store } = await openWindow({ chats: chats(open, other) });
  await store.openSession(open.id);
  const { __avAttachPreviewFeedback: attach } = globalThis as unknown as Record<string, (feedback: { sessionId: string; text: string }) => unknown>;
  // Both are accepted, but they land in different places: the open chat's text in the state, where
  // the composer has it, the other's in its saved draft.
  expect([open, other].map(({ id }) => attach!({ sessionId: id, text: 'Make it green' }))).toEqual([{ ok: true }, { ok: true }]);
  expect(store.getState().draft?.text).toBe('Make it green');
  expect(readDraft(draftKey(store.getState(), other.id))?.text).toBe('Make it green');
});

it('says as long as unsent words have no copy on disk, and tries again by itself', async () => {
  const { store, fake } = await openWindow({ chats: chats(chat('Open')) });
  const host = fake.bridge as unknown as Record<string, unknown>;
  // Fails once and succeeds from then on. Nothing in the test asks for the second call, so the
  // message can only clear by the store's own retry, and the final count shows that it stops after
  // the success.
  const keep = vi.fn().mockResolvedValueOnce({ ok: false, error: 'ENOSPC: no space left on device' }).mockResolvedValue({ ok: true });
  host.keepDrafts = keep;
  writeDraft(draftKey(store.getState(), null), { text: 'Do not lose me', cursor: 0, files: [], at: 1 });
  await vi.waitFor(() => expect(store.getState().unsaved).toContain('ENOSPC'), 5_000);
  await vi.waitFor(() => expect(store.getState().unsaved).toBeNull(), 10_000);
  expect(keep).toHaveBeenCalledTimes(2);
});
