/*
 * Checks the ways back in a chat (undo, edit, retry and bringing back) through a window store and
 * a fake engine that plays its answers on a fake clock. A step that would cost something stops at
 * a question in the chat's `takeBack`, so a test starts it without awaiting it, answers the
 * question, and only then awaits the result. Awaiting it first would hang. Steps that cost nothing
 * run through when the clock is moved on.
 */
import { readDraft } from '@agent-vantle/ui/drafts';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Refusal } from '../dev/fake-engine';
import { answer, chat, person, says } from '../dev/fixtures/recording';
import { openWindow } from '../dev/open-window';
import { draftKey } from './drafts';

// Only these are faked, so promises still settle by themselves, while the pace of answers and the
// wait for a stopped turn move only as far as a test advances the clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] }));
afterEach(() => void vi.useRealTimers());

const photo = { name: 'photo.jpg', mime: 'image/jpeg', path: '/home/sam/photo.jpg' };
/**
 * Has the role of a person's message but comes from the application. It is not counted among the
 * messages that leave, and undo must not take it for the last thing the person said.
 */
const note = (text: string) => person(`<harness_note>${text}</harness_note>`);

/**
 * The person's last own message is `asked`, although a note and a second answer follow it. Its
 * text carries a `work_mode` block that must not come back into the composer.
 */
async function answered() {
  const session = chat('Turns');
  const asked = person('Describe the photo\n\n<work_mode>\nResearch.\n</work_mode>', [photo]);
  const messages = [person('Hello'), answer(says('Hello.')), asked, answer(says('A boat.')), note('Finish and answer.'), answer(says('A red boat.'))];
  const opened = await openWindow({ chats: [{ session, messages }], pace: 10 });
  await opened.store.openSession(session.id);
  const asks = () => opened.store.chat(session.id).takeBack;
  /** Lets the step come to its question, and answers it. */
  const choose = async (choice: 'restore' | 'keep' | null) => {
    // Moves no time, but lets the preview's promises settle so that the question is up. An answer
    // given before that would reach nobody, and the step would wait for good.
    await vi.advanceTimersByTimeAsync(0);
    expect(asks()).not.toBeNull();
    opened.store.answerTakeBack(session.id, choice);
  };
  const users = () => opened.store.chat(session.id).messages.flatMap((message) => (message.role === 'user' ? [message.text] : []));
  return { ...opened, id: session.id, asked, users, asks, choose };
}

/**
 * The step has already begun when it is passed in. Thirty seconds are more than the 8 seconds
 * allowed for stopping a turn, and leave time for the replies that follow. It does not help a step
 * that stands at a question.
 */
const wait = async <T>(promise: Promise<T>) => {
  await vi.advanceTimersByTimeAsync(30_000);
  return promise;
};

it('undo takes back the person’s own last message, not a follow-up of the application', async () => {
  const { store, fake, id, users, choose } = await answered();
  const { undo } = fake.operations;
  // The fake still takes the turn back; only the list of files is replaced, and its length gives
  // the 3 in the toast.
  fake.operations.undo = (...args) => ({ ...undo!(...args), files: [1, 2, 3].map((n) => ({ path: `${n}`, status: 'modified', additions: 1, deletions: 0 })) });
  const done = store.undoLastTurn(id);
  // An undo asks even where nothing would be lost, unlike the other reasons.
  await choose('restore');
  await done;
  expect(users()).toEqual(['Hello']);
  expect(store.getState().draft).toMatchObject({ text: 'Describe the photo', files: [{ name: 'photo.jpg', path: photo.path }] });
  expect(store.getState().toast?.message).toBe('Undone. 3 files restored.');
});

it('retry sends the same words and files, and keeps the last five earlier answers', async () => {
  const { store, id, prompts, choose } = await answered();
  // No question comes up: no files change, and the only later message in the person's role is the
  // application's note, so the step counts as harmless.
  for (let round = 1; round <= 6; round++) await wait(store.retryLast(id, `Answer ${round}`));
  expect(prompts()).toHaveLength(6);
  // A double click is one retry.
  await wait(Promise.all([store.retryLast(id, 'Answer 7'), store.retryLast(id, 'Answer 7')]));
  expect(prompts()).toHaveLength(7);
  expect(prompts()[0]).toMatchObject({ text: 'Describe the photo', files: [{ path: photo.path }] });
  // Seven answers were replaced and five are kept, so 1 and 2 have dropped out. Answer 7 is there
  // once although it was handed in twice.
  expect(store.answerVersions(id)).toEqual([3, 4, 5, 6, 7].map((round) => `Answer ${round}`));
  const done = store.undoLastTurn(id);
  await choose('restore');
  await done;
  expect(store.answerVersions(id)).toEqual([]);
});

it.each([
  ['an undo that the person gives up', null],
  ['a comeback', 'restore'],
] as const)('what waited through %s goes out after it', async (_name, choice) => {
  const { store, fake, id, asked, prompts, choose } = await answered();
  if (choice) expect(await wait(store.editMessage(id, asked.id, 'Other words'))).toBe('');
  // Set after the first edit, which thus went through unasked. A file that would be deleted makes
  // the comeback ask as well, since it is harmless only when it merely adds files.
  fake.operations.undoPreview = () => ({ files: [{ path: 'report.md', status: 'deleted', additions: 0, deletions: 1 }] });
  const record = store.chat(id).messages.find((message) => message.role === 'system');
  const done = choice ? store.bringBack(id, record!.id) : store.undoLastTurn(id);
  await vi.advanceTimersByTimeAsync(0);
  // Sent while the question is open, so it has to wait in the queue. Both a refusal and a finished
  // step must let it go, or it would be stuck there.
  await store.send('And then?');
  expect(store.chat(id).sendQueue).toHaveLength(1);
  await choose(choice);
  await wait(done);
  expect([prompts().at(-1)?.text, store.chat(id).sendQueue]).toEqual(['And then?', []]);
});

describe('what going back would change', () => {
  const made = (path: string) => ({ path, status: 'deleted' as const, additions: 0, deletions: 1 });

  it('is shown before an edit or a retry, and nothing happens unless the person wants it', async () => {
    const { store, fake, id, asked, users, asks, choose, prompts } = await answered();
    fake.operations.undoPreview = () => ({ files: [made('report.md')] });
    const before = users();
    const edit = store.editMessage(id, asked.id, 'Describe it better');
    await vi.advanceTimersByTimeAsync(0);
    // `messages` is 0 because nothing the person wrote comes after `asked`; the note behind it
    // does not count.
    expect(asks()).toEqual({ reason: 'edit', undone: { files: [made('report.md')] }, messages: 0 });
    await choose(null);
    expect(await edit).toBe('Nothing was changed.');
    const retry = store.retryLast(id, 'A red boat.');
    await choose(null);
    await retry;
    // A refused step leaves no trace: no prompt, no earlier answer put aside, and nothing in
    // `underway` that would block the next step.
    expect([users(), prompts(), store.answerVersions(id), store.getState().underway]).toEqual([before, [], [], []]);

    const kept = store.editMessage(id, asked.id, 'Describe it better');
    await choose('keep');
    expect(await wait(kept)).toBe('');
    // The third argument tells the engine to keep the files. One entry in the list also shows that
    // the two refused steps never got as far as an undo.
    expect(fake.calls.filter(({ name }) => name === 'undo').map(({ args }) => args[2])).toEqual([true]);
  });

  it('is asked about again when the agent has made more until it was stopped', async () => {
    const { store, fake, id, asked, asks, choose } = await answered();
    let files = [made('one.md')];
    fake.operations.undoPreview = () => ({ files });
    await store.send('Go on');
    await vi.advanceTimersByTimeAsync(20);
    const edit = store.editMessage(id, asked.id, 'Other words');
    await choose('restore');
    // Changed after the consent and before the clock moves on. Once the turn has stopped, the
    // second look finds `two.md`, which the person has not seen, so the first answer no longer
    // covers it.
    files = [made('one.md'), made('two.md')];
    await vi.advanceTimersByTimeAsync(1_000);
    expect(asks()?.undone.files).toHaveLength(2);
    await choose(null);
    expect(await wait(edit)).toBe('Nothing was changed.');
  });

  it('remembers at the second question which files the person leaves as they are', async () => {
    const { store, fake, id, asked, asks } = await answered();
    let files = [made('mine.md')];
    fake.operations.undoPreview = () => ({ files });
    await store.send('Go on');
    await vi.advanceTimersByTimeAsync(20);
    const edit = store.editMessage(id, asked.id, 'Other words');
    await vi.advanceTimersByTimeAsync(0);
    // Answered directly, as `choose` can't pass on files to be left alone.
    store.answerTakeBack(id, 'restore', ['mine.md']);
    files = [made('mine.md'), made('two.md')];
    await vi.advanceTimersByTimeAsync(1_000);
    expect(asks()?.left).toEqual(['mine.md']);
    store.answerTakeBack(id, null);
    await wait(edit);
  });

  it('leaves no copy of its words in a chat that the person has left by then', async () => {
    const { store, id, choose } = await answered();
    const done = store.undoLastTurn(id);
    await choose('restore');
    await done;
    const record = store.chat(id).messages.find((message) => message.role === 'system')!;
    const back = store.bringBack(id, record.id);
    // The person leaves while the comeback is still under way, which moves the words from the
    // composer into the chat's saved draft. The comeback has to clear them there too, or they
    // would exist twice.
    void store.openSession(null);
    const key = draftKey(store.getState(), id);
    expect(readDraft(key)?.text).toBe('Describe the photo');
    await wait(back);
    expect([readDraft(key), store.chat(id).drafted]).toEqual([null, false]);
  });

  it('comes back, and what took its place after it', async () => {
    const { store, id, asked, users } = await answered();
    const before = users();
    expect(await wait(store.editMessage(id, asked.id, 'Other words'))).toBe('');
    // Looked up anew each time, since a comeback replaces the record with one of the turns that it
    // pushed out. That is what lets the second comeback return to the edited words.
    const record = () => store.chat(id).messages.find((message) => message.role === 'system' && message.kind === 'undone')!;
    const edited = users();
    expect(edited).toEqual(['Hello', 'Other words']);
    await wait(store.bringBack(id, record().id));
    expect(users()).toEqual(before);
    await wait(store.bringBack(id, record().id));
    expect(users()).toEqual(edited);
  });
});

it('trying again after a failure takes nothing back', async () => {
  const { store, fake, id, users, prompts } = await answered();
  const before = users();
  // Written straight into the engine's chat, so the messages must be loaded again before the store
  // knows of the failure. The retry then carries on from there, with neither an undo nor a new
  // prompt.
  fake.engine.chatOf(id).messages.push({ id: 'end', role: 'system', kind: 'failed', text: '', parts: [], createdAt: Date.now() });
  await store.loadMessages(id);
  await wait(store.retryLast(id, 'Half'));
  expect([users(), prompts()]).toEqual([before, []]);
  expect(fake.calls.flatMap(({ name }) => (name === 'undo' || name === 'carryOn' ? name : []))).toEqual(['carryOn']);
});

describe('an edit', () => {
  it('of a message that is not stored yet is refused without a word to the engine', async () => {
    const { store, fake, id } = await answered();
    expect(await store.editMessage(id, 'pending-1', 'New')).toBe('This message can no longer be edited.');
    expect(fake.calls.some(({ name }) => name === 'undo')).toBe(false);
  });

  it('while the agent works stops it first and holds the queue back until the new words are sent', async () => {
    const { store, id, asked, prompts, choose } = await answered();
    await store.send('Count to a hundred');
    await vi.advanceTimersByTimeAsync(20);
    await store.send('And then?');
    // The question comes because the message sent after `asked` would leave as well. After the
    // consent the running turn is stopped, and its end must not release `And then?` before the
    // edited words have gone out.
    const edit = store.editMessage(id, asked.id, 'Describe it in one word');
    await choose('restore');
    expect(await wait(edit)).toBe('');
    expect(prompts().map(({ text }) => text)).toEqual(['Count to a hundred', 'Describe it in one word', 'And then?']);
  });

  it('that can’t be sent leaves the words and files in the composer', async () => {
    const { store, fake, id, asked } = await answered();
    // Fails after the turn has already been taken back, so the new words exist nowhere else and
    // have to end up in the composer with their files.
    fake.operations.prompt = () => {
      throw new Refusal('', 'engine_error');
    };
    expect(await wait(store.editMessage(id, asked.id, 'Describe it better'))).toBe('Your edit was not sent. Try again.');
    expect(store.getState()).toMatchObject({ draft: { text: 'Describe it better', files: [{ path: photo.path }] } });
    expect(store.chat(id).busy).toBe(false);
  });

  it('that can’t take the turn back says why and changes nothing', async () => {
    const { store, fake, id, asked, users } = await answered();
    const before = users();
    // Fails one step earlier, at the undo itself. The old message is still in place, so the
    // refusal's own text is returned and no draft is left.
    fake.operations.undo = () => {
      throw new Refusal('Stop the reply before undoing.', 'invalid_argument');
    };
    expect(await wait(store.editMessage(id, asked.id, 'New'))).toBe('Stop the reply before undoing.');
    expect([users(), store.getState().draft]).toEqual([before, null]);
  });
});
