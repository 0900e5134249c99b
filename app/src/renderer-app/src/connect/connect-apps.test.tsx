/*
 * Drives the connecting of apps through the rendered chat layout, with a fake host in place of the
 * real one. `open` builds a new fake, boots the store on it and renders, so a test replaces single
 * host methods only after calling it. The tests then act as a person would, by role and label, and
 * check the screen, the store or the calls that the host received.
 */
import { act, cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { createRef } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ChatLayout } from '../chat';
import { createFakeBridge, type FakeBridge } from '../dev/fake-bridge';
import { addConnections } from '../dev/fake-connections';
import { chat, person } from '../dev/fixtures/recording';
import { boot, getState, openSession, setState } from '../store';
import { INITIAL_STATE } from '../store/slices';

let fake: FakeBridge;
const user = userEvent.setup();

/**
 * With `words`, the one chat holds them as its message and is opened; without, it exists but stays
 * closed, which leaves the start screen where the banner belongs.
 */
async function open(words?: string): Promise<void> {
  const chats = [{ session: chat('Asks'), messages: [person(words ?? 'Hello')] }];
  fake = createFakeBridge({ pace: 0, chats });
  addConnections(fake);
  // Has to be in place before `boot`, which would otherwise start without this test's fake.
  globalThis.agentVantle = fake.bridge;
  await boot();
  if (words) await openSession(chats[0]!.session.id);
  render(<ChatLayout search={createRef()} />);
}

// Storage and the store outlive a single test, so a dismissed hint or an open settings page would
// leak into the next one.
beforeEach(() => {
  localStorage.clear();
  setState(INITIAL_STATE);
});
afterEach(cleanup);

it('invites to connect apps, and connects one', async () => {
  await open();
  const banner = await screen.findByRole('region', { name: 'Connect your apps' });
  await user.click(within(banner).getByRole('button', { name: 'Connect' }));
  const dialog = within(screen.getByRole('dialog', { name: 'Connect your apps' }));
  // The status changes only inside the start call, so Trello cannot look connected before the
  // sign-in began. The reading that follows the answer then finds it authorized.
  const start = vi.fn(async () => {
    fake.host.mcpOAuthStatus = async () => ({ ok: true, services: { trello: { authorized: true, signingIn: false, expired: false } } });
    return { ok: true as const, tools: 3, activated: true };
  });
  fake.host.mcpOAuthStart = start;
  // The search uses words other than the app's name, so it has to match on more than that.
  await user.type(dialog.getByRole('searchbox'), 'boards cards');
  await user.click(dialog.getByRole('button', { name: 'Connect Trello' }));
  await user.click(dialog.getByRole('button', { name: 'Continue to Trello' }));
  expect(start).toHaveBeenCalledWith('trello');
  // "Manage Trello" replaces the connect button only after the connections were read again, hence
  // the waiting `findByRole`.
  await user.click(await dialog.findByRole('button', { name: 'Manage Trello' }));
  expect(getState().view).toEqual({ name: 'settings', page: 'mcp' });
});

it('stays silent where the invitation was dismissed', async () => {
  await open();
  const dismiss = vi.fn(async () => ({ ok: true, show: false }));
  const banner = within(await screen.findByRole('region', { name: 'Connect your apps' }));
  // Put in place once the banner is up, so the mock does not answer the earlier question of
  // whether to show it.
  fake.host.connectBanner = dismiss;
  await user.click(banner.getByRole('button', { name: 'Dismiss' }));
  // One comparison covers both halves: the banner is gone, and the host was last called with true,
  // which means dismissed.
  expect([screen.queryByRole('region', { name: 'Connect your apps' }), dismiss.mock.lastCall]).toEqual([null, [true]]);
});

it('offers the app that a message asks for, unless it is connected', async () => {
  await open('connect my Notion and my Trello');
  // Waiting for this card first gives the later checks for absence their meaning, since by then
  // the message has been handled.
  await screen.findByRole('status', { name: 'Connect Trello' });
  // Where a sign-in expired, one card asks for it.
  act(() => setState({ reconnect: ['trello'] }));
  expect(screen.queryByRole('status', { name: 'Connect Trello' })).toBeNull();
  // Emptying the list brings Trello's card back, which the click on "Not now" below relies on.
  // Notion was asked for in the same message but gets no card, being connected.
  act(() => setState({ reconnect: [] }));
  expect(screen.queryByRole('status', { name: 'Connect Notion' })).toBeNull();
  await user.click(within(screen.getByRole('status', { name: 'Connect Trello' })).getByRole('button', { name: 'Not now' }));
  await waitFor(() => expect(screen.queryByRole('status', { name: 'Connect Trello' })).toBeNull());
});
