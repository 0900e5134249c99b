/*
 * Renders the chat layout, or one card of it, against a fake bridge and uses it as a person would,
 * by role, label and key. What comes of it is read in three places: the page, the store and the
 * list of calls that the fake bridge has recorded. The store and `localStorage` outlive a single
 * test, so both are reset and the app is booted again before the next one. Tests change the host's
 * answers by replacing functions on the fake, and do so before the step that asks for them. A few
 * tests at the end of a topic check plain functions, such as the status of a chat or the step
 * shown of a plan, from tables.
 */
import type { Question, Todo } from '@agent-vantle/contract';
import { act, cleanup, createEvent, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { createFakeBridge, type FakeBridge } from '../dev/fake-bridge';
import { chat, FOLDER } from '../dev/fixtures/recording';
import { handleShortcut } from '../frame/shortcuts';
import { boot, chatModelFor, getState, openSession, pickModel, setChat, setState } from '../store';
import { type ChatState, chatOf, INITIAL_STATE } from '../store/slices';
import { ChatLayout } from '.';
import { teamHintDeclined } from './dock/team-toggle';
import { chatStatus } from './sidebar/groups';
import { AccountActionCard } from './top-bar';
import { planStep } from './top-bar/plan-step';

const [first, second] = [chat('First'), chat('Second')];
let fake: FakeBridge;
/**
 * The argument lists of the calls to one operation, in order. One rename gives `[[first.id,
 * 'Tides']]`, and `[]` means that the host was never asked.
 */
const asked = (operation: string) => fake.calls.flatMap(({ name, args }) => (name === operation ? [args] : []));

// The order matters: the bridge has to be in place before `boot`, because `host()` throws without
// it, and the store is emptied first so that nothing of the last test is left. The sessions are
// copied to keep a change in the fake away from `first` and `second`, which the tests compare
// with.
beforeEach(async () => {
  localStorage.clear();
  fake = createFakeBridge({ pace: 0, chats: [first, second].map((session) => ({ session: { ...session }, messages: [] })) });
  globalThis.agentVantle = fake.bridge;
  setState(INITIAL_STATE);
  await boot();
});
afterEach(cleanup);

const open = () => render(<ChatLayout search={{ current: null }} />);

describe('the first minutes', () => {
  it('lead from a folder to the message box', async () => {
    setState({ folder: null, recentFolders: [] });
    open();
    expect(screen.queryByLabelText('Message Agent Vantle')).toBeNull();
    await userEvent.click(within(screen.getByRole('region', { name: 'Connect a folder' })).getByRole('button'));
    const box = await screen.findByLabelText<HTMLTextAreaElement>('Message Agent Vantle');
    expect(getState().folder).toBe(FOLDER);
    // The focus moves only after the box has been drawn, hence the wait.
    await waitFor(() => expect(document.activeElement).toBe(box));

    await userEvent.click(screen.getByRole('button', { name: 'Create a website' }));
    expect(box.value).toBe('Create a one-page website for ');
    await userEvent.type(box, 'my shop');
    // A second suggestion takes the place of the first one's opening words and keeps what the
    // person typed after them.
    await userEvent.click(screen.getByRole('button', { name: 'Create a presentation' }));
    expect(box.value).toBe('Create a presentation about my shop');
    fireEvent.change(box, { target: { value: 'A long message' } });
    await userEvent.click(screen.getByRole('button', { name: 'Create a website' }));
    // Text that starts with none of the suggestions is kept whole, with the opening words put
    // before it.
    expect(box.value).toBe('Create a one-page website for A long message');
    // Suggestions only fill the box; sending is left to the person.
    expect(asked('prompt')).toEqual([]);
  });

  it('bring one hint at a time, and none before the first chat', async () => {
    // The account may use remote access, so two hints are possible. The chats are moved to the
    // archive, which leaves the list empty, and are brought back from there below.
    setState(({ account, sessions }) => ({ account: account && { ...account, features: ['remote_desktop'] }, sessions: [], archived: sessions }));
    open();
    const hints = () => screen.queryAllByRole('button', { name: /^(?:Not now|Got it)$/ }).map(({ textContent }) => textContent);
    // Lets pending work finish, so that the empty list of hints isn't just a look taken too early.
    await act(async () => {});
    expect(hints()).toEqual([]);
    act(() => setState(({ archived }) => ({ sessions: archived ?? [] })));
    expect(hints()).toEqual(['Not now']);
    await userEvent.click(screen.getByRole('button', { name: 'Not now' }));
    // The second hint comes only once the first has been answered.
    expect(hints()).toEqual(['Got it']);
  });

  it('offer the folders used before', async () => {
    setState({ folder: null, recentFolders: [{ path: '/srv/reports', openedAt: 1 }] });
    open();
    await userEvent.click(screen.getByRole('button', { name: /reports/ }));
    expect(getState().folder).toBe('/srv/reports');
  });
});

test('an answer that was begun is there after a look at another chat, and in the message box once the question is settled', async () => {
  const question = { questionId: 'q', sessionId: first.id, questions: [{ question: 'Paper?', options: [{ label: 'A4' }] }] } as Question;
  // Only the first chat has an open question; the host is asked anew when a chat is opened.
  fake.operations.questions = (chatId) => (chatId === first.id ? [question] : []);
  // Looked up again after each visit, since the card is taken down with its chat and an element
  // found earlier would be a dead one.
  const box = () => screen.findByLabelText<HTMLInputElement>('Or type your own answer');
  const visit = (chatId: string) => act(() => openSession(chatId));
  open();
  await visit(first.id);
  await userEvent.type(await box(), 'A5, folded');
  await visit(second.id);
  await visit(first.id);
  expect((await box()).value).toBe('A5, folded');

  // The question is settled while the other chat is open. On the way back its card is no longer
  // there to hold the words, so `returnWords` hands them to the message box as a draft.
  await visit(second.id);
  fake.operations.questions = () => [];
  await visit(first.id);
  await waitFor(() => expect(screen.getByLabelText<HTMLTextAreaElement>('Message Agent Vantle').value).toBe('A5, folded'));
});

describe('the chats', () => {
  it('are deleted only after a question', async () => {
    open();
    await userEvent.click(screen.getByRole('button', { name: 'Actions for First' }));
    await userEvent.click(screen.getByRole('menuitem', { name: 'Delete' }));
    // The menu item only opens the dialog; the host hears of it after the dialog's own button.
    expect(asked('removeSession')).toEqual([]);
    await userEvent.click(within(screen.getByRole('dialog', { name: 'Delete this chat?' })).getByRole('button', { name: 'Delete' }));
    await waitFor(() => expect(screen.queryByRole('button', { name: 'First' })).toBeNull());
    expect(asked('removeSession')).toEqual([[first.id, []]]);
  });

  it('stay folded away under their folder, also in the next window', async () => {
    const { unmount } = open();
    // Asking for `expanded: true` also checks that the folder starts out open.
    await userEvent.click(screen.getByRole('button', { name: 'tides', expanded: true }));
    // The second render stands for the next window. Neither the store nor `localStorage` is reset
    // in between.
    unmount();
    open();
    expect(screen.queryByRole('button', { name: 'First' })).toBeNull();
  });

  it('name a folder that has gone as soon as the person is back', async () => {
    open();
    expect(screen.queryByLabelText(/not there any more/)).toBeNull();
    // The folder goes missing after the first look, and only the return of the focus makes the
    // page look again.
    fake.operations.folderExists = () => false;
    fireEvent.focus(window);
    expect((await screen.findAllByLabelText(/not there any more/)).length).toBe(2);
  });

  const approval = { requestId: 'r' } as ChatState['approvals'][number];
  // The rows give the order of precedence: a request that waits beats work under way, work beats
  // an old error, and an error beats an unseen answer. An approval in a chat that isn't busy shows
  // nothing, as the last row has it.
  it.each<[string | undefined, Partial<ChatState>]>([
    ['waiting', { busy: true, approvals: [approval] }],
    ['working', { busy: true, error: 'old' }],
    ['error', { error: 'No connection', unseen: 'done' }],
    ['done', { unseen: 'done' }],
    [undefined, { approvals: [approval] }],
  ])('show as %s', (status, state) => expect(chatStatus({ ...chatOf(INITIAL_STATE, null), ...state })).toBe(status));
});

it('lists the computers that can be seen now, for accounts that may', async () => {
  const connect = vi.fn();
  const device = { platform: 'darwin', canWake: true, lastSeenAt: null };
  const devices = [
    { ...device, agentId: 'a', name: 'Studio Mac', online: true },
    { ...device, agentId: 'b', name: 'Laptop', online: false },
  ];
  Object.assign(fake.bridge, { remoteConnect: connect, remoteDevices: async () => devices });
  // Replaces the whole list of features, so `allow()` without arguments takes them all away.
  const allow = (...features: string[]) => act(() => setState(({ account }) => ({ account: account && { ...account, features } })));
  allow('remote_desktop');
  // Only one hint shows at a time and the team's comes first; declining it makes room for the one
  // about remote access.
  teamHintDeclined();
  const { unmount } = open();
  const button = () => screen.queryByRole('button', { name: 'Remote access' });
  const hint = () => screen.queryByRole('button', { name: 'Got it' });
  await waitFor(() => expect(hint()).not.toBeNull());
  await userEvent.click(button()!);
  expect(await screen.findByRole('menuitem', { name: /Studio Mac/ })).toBeDefined();
  // The laptop is offline, so it is left out although it could be woken.
  expect(screen.queryByText('Laptop')).toBeNull();
  await userEvent.click(screen.getByRole('menuitem', { name: /Studio Mac/ }));
  expect([connect.mock.calls, screen.queryByRole('menu')]).toEqual([[['a', 'Studio Mac']], null]);
  unmount();
  open();
  // The hint was never dismissed by its button: using the remote menu was enough to keep it from
  // coming back.
  expect(hint()).toBeNull();
  allow();
  expect(button()).toBeNull();
});

it('renames the open chat once, and never after Escape', async () => {
  await openSession(first.id);
  open();
  const bar = within(screen.getByRole('banner'));
  const rename = async (text: string, key: string) => {
    await userEvent.click(bar.getByTitle('Rename'));
    const box = bar.getByRole('textbox', { name: 'Conversation name' });
    fireEvent.change(box, { target: { value: text } });
    // Key and blur come together, as they do when a box closes on a key and loses the focus. A
    // rename that saved on both would ask the host twice, and one that saved on any blur would
    // save after Escape.
    await act(async () => {
      fireEvent.keyDown(box, { key });
      fireEvent.blur(box);
    });
  };
  await rename('Nothing', 'Escape');
  await rename('Tides', 'Enter');
  // One call for two rounds: the text left with Escape never reached the host.
  expect(asked('renameSession')).toEqual([[first.id, 'Tides']]);
});

it('keeps the name that a chat gets while its untouched box is open', async () => {
  await openSession(first.id);
  open();
  await userEvent.click(within(screen.getByRole('banner')).getByTitle('Rename'));
  // The title changes from outside while the box still holds the old one.
  act(() => setState(({ sessions }) => ({ sessions: sessions.map((session) => ({ ...session, title: 'Summary' })) })));
  fireEvent.blur(screen.getByRole('textbox', { name: 'Conversation name' }));
  expect(within(screen.getByRole('banner')).getByTitle('Rename').textContent).toBe('Summary');
  // Leaving an untouched box must not save, or the old title would overwrite the new one.
  expect(asked('renameSession')).toEqual([]);
});

describe('a panel', () => {
  // The shortcuts don't come with `ChatLayout`, so they are added to the window here. It is one
  // named function because `removeEventListener` needs the same one that was added.
  const shortcuts = (event: KeyboardEvent) => handleShortcut(event, () => null);
  beforeEach(() => window.addEventListener('keydown', shortcuts));
  afterEach(() => window.removeEventListener('keydown', shortcuts));

  it('closes on Escape and leaves the agent at work, as a dialog does; typing leaves the panel open', async () => {
    await openSession(second.id);
    open();
    await userEvent.click(screen.getByRole('button', { name: 'Plan' }));
    fireEvent.keyDown(screen.getByLabelText('Message Agent Vantle'), { key: 'Escape' });
    expect(screen.getByRole('complementary', { name: 'Plan' })).toBeTruthy();
    // Now Escape has two things it could do, close the panel or stop the agent. One press may do
    // only the first.
    act(() => setChat(second.id, { busy: true }));
    fireEvent.keyDown(document.body, { key: 'Escape' });
    expect(screen.queryByRole('complementary', { name: 'Plan' })).toBeNull();
    const dialog = document.body.appendChild(document.createElement('dialog'));
    // The dialog is gone by the time the event reaches the window, since the path of an event is
    // fixed when it is sent. The shortcut still has to see that this press was the dialog's.
    dialog.addEventListener('keydown', () => dialog.remove());
    fireEvent.keyDown(dialog, { key: 'Escape' });
    // Held down a moment too long.
    fireEvent.keyDown(document.body, { key: 'Escape', repeat: true });
    expect(asked('abort')).toEqual([]);
    // With nothing left to close, a fresh press stops the agent, and just once.
    fireEvent.keyDown(document.body, { key: 'Escape' });
    expect(asked('abort')).toEqual([[second.id]]);
  });
});

/**
 * The content doubles as the id and is the status unless given, so two steps with the same status
 * in a plan that looks at ids need names of their own.
 */
const todo = (status: Todo['status'], content: string = status, sub?: boolean): Todo => ({ id: content, content, status, ...(sub && { sub }) });
// No step is shown for a plan of one or for one that is done. In the third row one of three steps
// is complete, so `n` is 2 even though the step under way stands third. In the last row the
// cancelled step and the helper's step don't count, which leaves two, and the first pending one is
// shown.
it.each([
  ['one step', [todo('in_progress')], null],
  ['all done', [todo('completed'), todo('completed')], null],
  ['a later step under way', [todo('completed'), todo('pending'), todo('in_progress')], { n: 2, total: 3, content: 'in_progress' }],
  [
    'skipped and helper steps',
    [todo('cancelled'), todo('completed', 'sub', true), todo('pending'), todo('pending', 'b')],
    { n: 1, total: 2, content: 'pending' },
  ],
])('the step shown of a plan with %s', (_name, plan, step) => expect(planStep(plan)).toEqual(step));

it('changes the model of the chat that could not use it, not of the one that is open', async () => {
  setState({ activeId: first.id });
  for (const { id } of [first, second]) await pickModel('vantle-deep', id);
  setState({ action: { code: 'x', action: 'upgrade', message: '', sessionId: second.id } });
  render(<AccountActionCard />);
  await userEvent.click(screen.getByRole('button', { name: 'Use Automatic' }));
  // `null` stands for Automatic. The first chat is the open one and keeps its model; only the chat
  // named by the action changes.
  expect([first, second].map(({ id }) => chatModelFor(id))).toEqual(['vantle-deep', null]);
});

it('compacts the chat that was too large, not the one that is open', async () => {
  setState({ activeId: first.id, action: { code: 'request_size_exceeded', action: 'compact', message: '', sessionId: second.id } });
  render(<AccountActionCard />);
  await userEvent.click(screen.getByRole('button', { name: 'Compact now' }));
  expect(asked('compact')).toEqual([[second.id]]);
  // The card goes away once its action has been taken.
  expect(getState().action).toBeNull();
});

describe('files dragged onto the window', () => {
  // The test sets `dataTransfer` on the event itself, with just the two fields needed here. The
  // event is returned so that a test can see whether its default was prevented.
  const drag = (type: 'dragEnter' | 'dragLeave' | 'drop', types: string[], { at = document.body, files = [] as File[] } = {}) => {
    const event = createEvent[type](at);
    Object.defineProperty(event, 'dataTransfer', { value: { types, files } });
    fireEvent(at, event);
    return event;
  };
  const covered = () => document.querySelector('.av-drop.is-visible') !== null;

  it('are attached to the message; dragged text changes nothing', async () => {
    fake.bridge.droppedPath = vi.fn(() => '/tmp/notes.txt');
    open();
    drag('dragEnter', ['text/plain']);
    expect(covered()).toBe(false);
    drag('dragEnter', ['Files']);
    drag('dragEnter', ['Files'], { at: screen.getByRole('main') });
    // Two enters and one leave: the pointer went from the page into an element within it, so the
    // files are still over the window and the cover stays.
    drag('dragLeave', ['Files']);
    expect(covered()).toBe(true);
    // Without `preventDefault` the browser would open the dropped file in place of the page.
    expect(drag('drop', ['Files'], { files: [new File(['x'], 'notes.txt')] }).defaultPrevented).toBe(true);
    expect(covered()).toBe(false);
    expect(await screen.findByText('notes.txt')).toBeTruthy();
  });

  it('uncover it when they leave, also after an element under them has gone', () => {
    open();
    const gone = document.body.appendChild(document.createElement('p'));
    drag('dragEnter', ['Files'], { at: gone });
    // An element that is removed under the pointer never sends its leave. Merely counting would
    // give 2 − 1 = 1 here and keep the window covered for good.
    gone.remove();
    drag('dragEnter', ['Files']);
    drag('dragLeave', ['Files']);
    expect(covered()).toBe(false);
  });
});
