/*
 * Drives the whole dock as a person would, against a fake bridge whose engine operations can be
 * replaced by ones that refuse or wait. Most of the tests follow a message that cannot go out
 * straight away and check that its words, and any files, come back to the box exactly once. The
 * others cover the notices and pickers around the box. The store is shared by the tests, so each
 * one starts by resetting it and booting again from a new bridge.
 */
import type { ComposerHandle } from '@agent-vantle/ui';
import { act, cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useRef } from 'react';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createFakeBridge, type FakeBridge } from '../../dev/fake-bridge';
import { Refusal } from '../../dev/fake-engine';
import { chat } from '../../dev/fixtures/recording';
import { answerFolder, boot, getState, openSession, setChat, setSavedPlacement, setState, useStore } from '../../store';
import { INITIAL_STATE } from '../../store/slices';
import { Dock } from './dock';
import { teamHintDeclined, teamHintDue } from './team-toggle';

const [first, second] = [chat('First'), chat('Second')];
const file = { path: '/tmp/notes.txt', name: 'notes.txt' };
/**
 * Put in place of an engine operation, it makes that operation fail with a message meant for the
 * person.
 */
const refuse = () => {
  throw new Refusal('That item no longer exists.', 'not_found');
};

let fake: FakeBridge;
const box = () => screen.getByLabelText<HTMLTextAreaElement>('Message Agent Vantle');
const attached = () => within(screen.getByRole('list', { name: 'Attachments' })).getAllByRole('listitem');
/**
 * The texts of the prompts that reached the bridge, in order, so a test can see that one was sent
 * once and in what form.
 */
const prompts = () => fake.calls.flatMap(({ name, args }) => (name === 'prompt' ? [(args[0] as { text: string }).text] : []));

/** As the chat screen does: the new-chat screen and each chat have a dock of their own. */
function Screen() {
  const chatId = useStore((state) => state.activeId);
  const composer = useRef<ComposerHandle>(null);
  return <Dock key={chatId} composer={composer} large={chatId === null} />;
}

/**
 * The chat is opened before the first render, so the dock mounts straight into it. Null leaves the
 * new-chat screen.
 */
async function open(chatId: string | null = null) {
  if (chatId) await openSession(chatId);
  render(<Screen />);
  return userEvent.setup();
}

beforeEach(async () => {
  localStorage.clear();
  // Each session is copied, so that a test which changes one does not alter the constants shared
  // with the next.
  fake = createFakeBridge({ pace: 0, chats: [first, second].map((session) => ({ session: { ...session }, messages: [] })) });
  globalThis.agentVantle = fake.bridge;
  // The bridge and the clean state have to be in place before `boot`, which fills the store from
  // them.
  setState(INITIAL_STATE);
  // With this placement a first message goes out without the folder question; the test about that
  // question sets 'ask' itself.
  setSavedPlacement('same');
  await boot();
});
afterEach(cleanup);

it('has the first message of a new chat back, once, when the engine refuses it', async () => {
  fake.operations.prompt = refuse;
  const user = await open();
  await user.type(box(), 'Make a page{Enter}');
  await waitFor(() => expect(getState().activeId).not.toBeNull());
  await waitFor(() => expect(box().value).toBe('Make a page'));
  // The draft request is cleared once the box has taken it, or a later dock would put the same
  // words back again.
  expect(getState().draft).toBeNull();
});

it('has a message back, once, when the folder question is cancelled', async () => {
  setSavedPlacement('ask');
  const user = await open();
  await user.type(box(), 'Make a page{Enter}');
  await waitFor(() => expect(getState().folderAsk).not.toBeNull());
  await act(async () => answerFolder(null));
  await waitFor(() => expect(box().value).toBe('Make a page'));
  // Cancelling is the person's own choice, so no error is shown.
  expect(screen.queryByRole('alert')).toBeNull();
});

it('goes on with what is typed while the first message opens its chat', async () => {
  // Assigned when the fake operation is called. Until the test calls it, the chat stays unopened,
  // which gives time to type after sending.
  let create!: () => void;
  const { createSession } = fake.operations;
  fake.operations.createSession = async (request) => {
    await new Promise<void>((resolve) => (create = resolve));
    return createSession!(request);
  };
  const user = await open();
  await user.type(box(), 'First{Enter}');
  await waitFor(() => expect(box().value).toBe(''));
  await user.keyboard('and then');
  await act(async () => create());
  await waitFor(() => expect(getState().activeId).not.toBeNull());
  // The new chat's box is a different element. Both the focus and the unsent words have to move to
  // it, or ' more' would be typed nowhere.
  expect(document.activeElement).toBe(box());
  await user.keyboard(' more');
  expect(box().value).toBe('and then more');
});

it.each(['Start a new chat', 'Keep it in this chat'])('returns a held message with its files when "%s" fails', async (choice) => {
  const user = await open(first.id);
  act(() => setState({ topicHold: { sessionId: first.id, text: 'A poem', files: [file], quote: null } }));
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Start a new chat' }));
  // Set only after the card is shown, so that the refusal meets the choice and nothing before it.
  fake.operations.prompt = refuse;
  await user.click(screen.getByRole('button', { name: choice }));
  await waitFor(() => expect(box().value).toBe('A poem'));
  expect(attached()).toHaveLength(1);
  // Starting a new chat leaves the first one even though the prompt is then refused; keeping the
  // message stays where it was.
  expect(getState().activeId === first.id).toBe(choice === 'Keep it in this chat');
});

it('takes a waiting message up for editing with its files, before what was begun', async () => {
  const user = await open(first.id);
  act(() => setChat(first.id, { sendQueue: [{ id: 'q-1', text: 'Waiting', files: [file] }] }));
  await user.type(box(), 'Begun');
  await user.click(screen.getByRole('button', { name: 'Edit' }));
  // The returned words go in front, with a blank line between them and what was begun.
  expect(box().value).toBe('Waiting\n\nBegun');
  expect(attached()).toHaveLength(1);
  expect(screen.queryByRole('list', { name: 'Queued messages' })).toBeNull();
});

it('offers to run a waiting message at once only while the agent would read it', async () => {
  await open(first.id);
  const runs = () => screen.queryAllByRole('button', { name: 'Run now' }).length;
  act(() => setChat(first.id, { sendQueue: [{ id: 'q1', text: 'And then', files: [] }] }));
  expect(runs()).toBe(1);
  // An open question means that the agent is waiting for an answer, so the button must go while
  // the message stays queued.
  act(() => setChat(first.id, { questions: [{ questionId: 'q', sessionId: first.id, questions: [] }] }));
  expect(runs()).toBe(0);
});

it('sends a quoted passage once and lets it go', async () => {
  const user = await open(first.id);
  act(() => setState({ quote: { text: 'Spring tides', messageId: 'msg_1', start: 0, end: 4, sessionId: first.id } }));
  await user.type(box(), 'Why?{Enter}');
  // The quote goes out as a Markdown quotation above the question, inside the same text.
  await waitFor(() => expect(prompts()).toEqual(['> Spring tides\n\nWhy?']));
  expect(screen.queryByRole('group', { name: 'Quoted text' })).toBeNull();
});

it('keeps a message for the engine that still starts, and gives it back', async () => {
  const user = await open(first.id);
  act(() => setState({ health: { state: 'starting' } }));
  await user.type(box(), 'Early{Enter}');
  expect(await screen.findByText(/sends in a moment/)).toBeTruthy();
  act(() => setState({ health: { state: 'failed' } }));
  expect(screen.queryByText(/in a moment/)).toBeNull();
  // The message outlives the failed state: back at starting it is still held and can be taken up
  // for editing.
  act(() => setState({ health: { state: 'starting' } }));
  await user.click(await screen.findByRole('button', { name: 'Edit message' }));
  expect(box().value).toBe('Early');
  expect(screen.getByRole('status').textContent?.trim()).toBe('Starting…');
});

it('shows the allowance notice in one chat only', async () => {
  await open(first.id);
  act(() => setState({ usageAlert: { level: 80, label: '' } }));
  expect(screen.getByText(/You have used 80% of your allowance/)).toBeTruthy();
  // Another chat must not show the notice, and coming back must, so it belongs to the chat that
  // showed it first rather than to whichever is open.
  await act(() => openSession(second.id));
  expect(screen.queryByText(/of your allowance/)).toBeNull();
  await act(() => openSession(first.id));
  expect(screen.getByText(/of your allowance/)).toBeTruthy();
});

it('explains a locked model instead of picking it', async () => {
  const user = await open(first.id);
  await user.click(screen.getByRole('button', { name: 'Automatic model choice' }));
  await user.click(screen.getByRole('menuitemradio', { name: /Deep/ }));
  expect(screen.getByText(/Available on a higher plan/)).toBeTruthy();
  // The menu is not opened again here: choosing the locked model has to leave it open, with the
  // explanation inside.
  await user.click(screen.getByRole('menuitemradio', { name: /Standard/ }));
  expect(screen.getByRole('button', { name: 'Standard' })).toBeTruthy();
  // The chosen model no longer has a label to show, so the button falls back to a general one.
  act(() => setState({ models: [] }));
  expect(screen.getByRole('button', { name: 'Model' })).toBeTruthy();
});

it('asks before the first Accept all on this computer, and warns where nothing asks any more', async () => {
  const user = await open(first.id);
  // Opens the approvals menu and presses Accept all. Depending on what was agreed before, this
  // either asks first or switches it on at once.
  const toggle = async () => {
    await user.click(screen.getByRole('button', { name: /^Approvals/ }));
    await user.click(screen.getByRole('menuitemcheckbox', { name: /Accept all/ }));
  };
  await toggle();
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  expect(screen.queryByRole('button', { name: 'Turn off Accept all' })).toBeNull();
  // A cancelled question does not count as an answer, so the second try asks again.
  await toggle();
  await user.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Accept all' }));
  await user.click(screen.getByRole('button', { name: 'Approvals: Read only' }));
  await user.click(screen.getByRole('menuitemradio', { name: /Full access/ }));
  await screen.findByRole('button', { name: 'Approvals: Full access, no confirmations' });
  await user.click(screen.getByRole('button', { name: 'Turn off Accept all' }));
  // Agreed to once, it now comes on without a dialog, even after having been turned off.
  await toggle();
  expect(screen.getByRole('button', { name: 'Turn off Accept all' })).toBeTruthy();
});

it('says that the team is on only when that was saved', async () => {
  const user = await open(first.id);
  fake.operations.saveSettings = refuse;
  await user.click(screen.getByRole('button', { name: 'Team' }));
  await waitFor(() => expect(getState().toast?.message).toBe('That item no longer exists.'));
  // The button shows the saved setting, so a refused save leaves it unpressed.
  expect(screen.getByRole('button', { name: 'Team' }).getAttribute('aria-pressed')).toBe('false');
});

it('offers the team twice at most, two weeks apart', () => {
  const day = 86_400_000;
  const now = 1_000 * day;
  expect(teamHintDue(now)).toBe(true);
  teamHintDeclined(now);
  // After the first refusal the offer rests: 13 days later it is still silent, 15 days later it is
  // due. The second refusal ends it, even 900 days on.
  expect([teamHintDue(now + 13 * day), teamHintDue(now + 15 * day)]).toEqual([false, true]);
  teamHintDeclined(now + 15 * day);
  expect(teamHintDue(now + 900 * day)).toBe(false);
});

it('leaves the choice of models and ways of working to an account that routes by itself', async () => {
  await open(first.id);
  act(() => setState(({ account }) => ({ account: account && { ...account, features: ['work_type_routing'] } })));
  // The pattern matches the labels of both pickers, in their automatic and their general form.
  expect(screen.queryByRole('button', { name: /model|Work mode/i })).toBeNull();
  expect(screen.getByRole('button', { name: /^Approvals/ })).toBeTruthy();
  expect(screen.getByRole('button', { name: 'Team' })).toBeTruthy();
});
