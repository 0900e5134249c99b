/*
 * Draws the real settings view over a fake bridge and works it as a person would, by roles and
 * visible names. Each test starts from a new fake and a reset store; open then signs in an
 * account, boots the store and shows one page. Results are read from three places: the screen, the
 * store with its toasts, and the calls that reached the fake host. Two tables drive the tests of
 * plain settings, and one test compares those tables with the contract. A host method that a page
 * uses while loading has to be replaced before open.
 */
import { CHOICES, type SkillRow, SWITCHES } from '@agent-vantle/contract';
import { cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakeBridge, type FakeBridge } from '../dev/fake-bridge';
import { addConnections } from '../dev/fake-connections';
import { ACCOUNTS } from '../dev/fixtures/accounts';
import { boot, getState, savedPlacement, setState, useStore } from '../store';
import { INITIAL_STATE } from '../store/slices';
import { SettingsView } from './settings-view';

/**
 * Made anew before each test, so a test may overwrite its host methods without touching the next
 * one.
 */
let fake: FakeBridge;
const user = userEvent.setup();

/**
 * Stands in for the app around the settings, so that leaving them can be seen on the screen.
 */
function View() {
  const view = useStore((state) => state.view);
  return view.name === 'settings' ? <SettingsView page={view.page} /> : <p>The chats</p>;
}

/**
 * The account is in place before boot, and the page is chosen after it, so the first render
 * already has both.
 */
async function open(page: string, account: (typeof ACCOUNTS)[keyof typeof ACCOUNTS] = ACCOUNTS.paid): Promise<void> {
  fake.host.accountStatus = async () => account;
  await boot();
  setState({ view: { name: 'settings', page } });
  render(<View />);
}
const title = () => screen.getByRole('heading', { level: 1 }).textContent;
/**
 * The arguments of all saveSettings calls in one flat list. Comparing it with [patch] therefore
 * also proves that there was exactly one save.
 */
const saved = () => fake.calls.flatMap(({ name, args }) => (name === 'saveSettings' ? args : []));

// The store and localStorage outlive a single test, so both are reset here; otherwise a page or a
// placement chosen earlier would leak into the next test.
beforeEach(() => {
  localStorage.clear();
  fake = createFakeBridge({ pace: 0, chats: [] });
  addConnections(fake);
  globalThis.agentVantle = fake.bridge;
  setState(INITIAL_STATE);
});
// A view left mounted would give the next test two matches for one role and name, and getByRole
// throws on that.
afterEach(cleanup);

it('opens the page that is asked for, by its old names too', async () => {
  await open('connections');
  expect(title()).toBe('Connectors');
  const nav = within(screen.getByRole('navigation', { name: 'Settings sections' }));
  // Every entry of PAGES, the one behind a feature included, because the paid account has it. A
  // new page changes this number.
  expect(nav.getAllByRole('button')).toHaveLength(11);
  await user.click(nav.getByRole('button', { name: 'Remote access' }));
  expect(title()).toBe('Remote access');
  // The view still asks for the remote page. Only the account changes, and that alone must lead to
  // General and take the button away.
  setState({ account: ACCOUNTS.trial });
  await waitFor(() => expect(title()).toBe('General'));
  expect(nav.queryByRole('button', { name: 'Remote access' })).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Back to chat' }));
  expect(screen.getByText('The chats')).toBeTruthy();
});

/**
 * Page, role, accessible name and the exact patch that one click must store. The model row uses a
 * pattern because its name only starts with that word, and its patch carries the mode too: picking
 * a model ends the automatic choice.
 */
const CONTROLS = [
  ['general', 'switch', 'Parallel agents', { parallelAgents: false }],
  ['general', 'switch', 'Team of agents', { agentsMode: 'team' }],
  ['general', 'switch', 'Remember me across chats', { accountMemory: false }],
  ['general', 'switch', 'Help improve Agent Vantle', { shareInsights: true }],
  ['privacy', 'switch', 'Help improve Agent Vantle', { shareInsights: true }],
  ['general', 'switch', 'Distinct brand books', { brandDistinct: true }],
  ['general', 'radio', 'Large', { textSize: 'large' }],
  ['models', 'switch', 'Automatic model selection', { mode: 'manual' }],
  ['models', 'radio', /^Standard/, { mode: 'manual', model: 'vantle-standard' }],
] as const;
/**
 * Here the third column is the option as it is read, the fourth what is stored: "Türkçe" becomes
 * tr.
 */
const LISTS = [
  ['general', 'App language', 'Türkçe', { language: 'tr' }],
  ['privacy', 'Approvals', 'Full access', { approval: 'full' }],
] as const;

// Collects the keys of all patches above and lists the contract's settings that are not among
// them. A new switch without a row turns the empty list into one with its name, which the failure
// then shows.
it('has a control for every setting that a person chooses', () => {
  const chosen = [...CONTROLS, ...LISTS].flatMap((row) => Object.keys(row[3]));
  expect(
    Object.keys({ ...SWITCHES, ...CHOICES }).filter((name) => !chosen.includes(name)),
    'Draw it on a page of the settings, and add that control to the rows above.',
  ).toEqual([]);
});

it.each(CONTROLS)('%s: the %s "%s" stores its setting', async (page, role, name, patch) => {
  await open(page);
  const control = await screen.findByRole<HTMLInputElement>(role, { name });
  // Read before the click, as the rows start from different states. A radio has to start
  // unchecked, since a click on a chosen one changes nothing.
  const before = control.checked;
  await user.click(control);
  await waitFor(() => expect(saved()).toEqual([patch]));
  expect(control.checked).toBe(!before);
});

it.each(LISTS)('%s: the list "%s" stores its setting', async (page, name, option, patch) => {
  await open(page);
  await user.selectOptions(screen.getByRole('combobox', { name }), option);
  await waitFor(() => expect(saved()).toEqual([patch]));
});

// This choice is read back through savedPlacement and not from the saved patches. "The project
// folder" is stored first, so the null at the end shows that asking every time clears it.
it('keeps where new chats work on this computer', async () => {
  await open('privacy');
  const list = screen.getByRole('combobox', { name: 'New chats' });
  await user.selectOptions(list, 'The project folder');
  expect(savedPlacement()).toBe('same');
  await user.selectOptions(list, 'Ask every time');
  expect(savedPlacement()).toBeNull();
});

it('takes back a preference that could not be stored, and says so', async () => {
  await open('privacy');
  const control = screen.getByRole<HTMLInputElement>('switch', { name: 'Notifications' });
  // The mock counts the running call as well: the first sees a length of 1 and succeeds, the
  // second sees 2 and is refused.
  const prefsSet = vi.fn(async () => ({ ok: prefsSet.mock.calls.length === 1 }));
  // Set after open, so that the count starts with the first click.
  fake.host.prefsSet = prefsSet;
  await user.click(control);
  expect([control.checked, prefsSet.mock.lastCall]).toEqual([false, [{ notifications: false }]]);
  // Tries to switch notifications on again. The refusal must bring the control back to off, the
  // last value that was stored.
  await user.click(control);
  await waitFor(() => expect(getState().toast?.message).toBe('That did not work.'));
  expect(control.checked).toBe(false);
});

it('goes on to install an update that was left half-way', async () => {
  const idle = await fake.host.updateState!();
  fake.host.updateState = async () => ({ ...idle, installFailed: '0.2.0' });
  // The check swaps the state to ready, as a finished download would. The page has to notice that
  // and restart by itself, after a single click.
  fake.host.updateCheck = async () => {
    fake.host.updateState = async () => ({ ...idle, phase: 'ready' });
    return { ok: true };
  };
  const restart = vi.fn(async () => ({ ok: true as const }));
  fake.host.updateRestart = restart;
  await open('updates');
  await user.click(await screen.findByRole('button', { name: 'Download and install again' }));
  await waitFor(() => expect(restart).toHaveBeenCalledTimes(1));
});

it('does not call itself up to date while an update is being installed', async () => {
  const idle = await fake.host.updateState!();
  // A check time of just now would suit an app that is up to date, so the phase has to win over
  // it.
  fake.host.updateState = async () => ({ ...idle, phase: 'installing', checkedAt: Date.now() });
  await open('updates');
  await screen.findByText('Installing...');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Check for updates' }).disabled).toBe(true);
});

it('signs out with the conversations only when that was asked for', async () => {
  const signOut = vi.fn(async () => ({ ok: true }));
  fake.host.accountSignOut = signOut;
  await open('account');
  await user.click(screen.getByRole('button', { name: 'Sign out' }));
  // Ticked and then cancelled: the tick must not survive into the next opening, or the
  // conversations would go without being asked about again.
  await user.click(screen.getByRole('checkbox'));
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  await user.click(screen.getByRole('button', { name: 'Sign out' }));
  expect(screen.getByRole<HTMLInputElement>('checkbox').checked).toBe(false);
  // Searched inside the dialog, because the page behind it has a button of the same name.
  await user.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Sign out' }));
  expect(signOut).toHaveBeenCalledWith({ removeData: false });
});

it('asks before it installs a dropped skill', async () => {
  const install = vi.fn(async () => ({ ok: true as const, name: 'letters' }));
  const discard = vi.fn(async () => ({ ok: true as const }));
  Object.assign(fake.host, {
    skillInspect: async () => ({ ok: true, name: 'letters', description: 'Writes letters', kind: 'zip', exists: false }),
    skillInstall: install,
    skillDiscard: discard,
  });
  fake.bridge.droppedPath = () => '/tmp/letters.zip';
  await open('skills');
  const drop = async () => {
    // A plain event with the file list attached. It has to bubble, since it is sent to the list
    // while the listener may sit further up.
    const event = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: { files: [new File([], 'letters.zip')] } });
    (await screen.findByRole('list', { name: 'Your skills' })).dispatchEvent(event);
    return within(await screen.findByRole('dialog', { name: 'Install the skill letters?' }));
  };
  await user.click((await drop()).getByRole('button', { name: 'Cancel' }));
  // Cancel installs nothing and gives the inspected path back to be discarded, once.
  expect([install.mock.calls, discard.mock.calls]).toEqual([[], [['/tmp/letters.zip']]]);
  await user.click((await drop()).getByRole('button', { name: 'Install' }));
  // The false is the exists value of the inspection: nothing of that name is replaced.
  expect(install).toHaveBeenCalledWith('/tmp/letters.zip', false);
});

it('removes a skill only after a yes, and says where its copy is', async () => {
  fake.host.skillsList = async () => ['one', 'two'].map((name) => ({ name, description: '', enabled: true, source: 'user' }) as SkillRow);
  const removed: string[] = [];
  fake.host.skillsRemove = async (name) => {
    removed.push(name);
    return { ok: true, kept: '/kept/one' };
  };
  await open('skills');
  // The second click of the pair comes after the dialog was asked for, and must not count as the
  // yes.
  await user.dblClick(await screen.findByRole('button', { name: 'Remove one' }));
  expect(removed).toEqual([]);
  await user.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Remove' }));
  await waitFor(() => expect(getState().toast?.message).toBe('Skill removed. A copy is kept in /kept/one.'));
  expect(removed).toEqual(['one']);
});
