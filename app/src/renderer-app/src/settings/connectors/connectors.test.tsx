/*
 * Drives the rendered connectors page as a person would, by clicks and typing, and checks both
 * what is shown and what the fake host has stored. Before each test a new fake bridge takes the
 * global place, the store goes back to its initial state and boots, and the page is rendered. Some
 * tests then replace single host methods to decide when and how a sign-in ends. Such a replacement
 * lasts until the next setup makes another fake.
 */
import type { McpServerConfig, OAuthStart } from '@agent-vantle/contract';
import { cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakeBridge, type FakeBridge } from '../../dev/fake-bridge';
import { addConnections } from '../../dev/fake-connections';
import { boot, setState } from '../../store';
import { INITIAL_STATE } from '../../store/slices';
import { ConnectorsPage } from '.';

let fake: FakeBridge;
const user = userEvent.setup();
/**
 * Queries within one connection's list item. The name is looked up in its `bdi`, since buttons and
 * notices may hold the same words. Call it anew after each step instead of keeping the result,
 * because a render may replace the item.
 */
const row = (name: string) => within(screen.getByText(name, { selector: 'bdi' }).closest('li')!);
/**
 * Reads from the host, not from the page, so it shows what was really saved. A refused read counts
 * as no servers.
 */
const servers = async () => {
  const answer = await fake.host.mcpGet!();
  return answer.ok ? (answer.mcpServers as Record<string, McpServerConfig>) : {};
};

beforeEach(async () => {
  localStorage.clear();
  fake = createFakeBridge({ pace: 0, chats: [] });
  addConnections(fake);
  globalThis.agentVantle = fake.bridge;
  setState(INITIAL_STATE);
  await boot();
  render(<ConnectorsPage />);
  // The servers are read asynchronously. Once `files` is there, the tests can look for rows
  // without waiting.
  await screen.findByText('files', { selector: 'bdi' });
});
afterEach(cleanup);

it('finds apps by their words and says when there are none', async () => {
  const search = screen.getByRole('searchbox', { name: 'Search connectors' });
  // Mixed case on purpose: Kling must be found although nothing says that its words are written
  // this way.
  await user.type(search, 'video CREATIVE');
  expect(screen.queryByText('Trello')).toBeNull();
  expect(screen.getByText('Kling')).toBeTruthy();
  // Typing goes on at the end of the field, so the message must quote `video CREATIVEx` with its
  // case as typed.
  await user.type(search, 'x');
  expect(screen.getByText('No connector matches “video CREATIVEx”.')).toBeTruthy();
});

it('tells at once that the browser is waited for, and what came of it', async () => {
  let end: (answer: OAuthStart) => void = () => {};
  // The promise stays open until the test calls `end`, which holds the page in its waiting state.
  // Each new sign-in puts its own resolver into `end`.
  fake.host.mcpOAuthStart = () => new Promise((resolve) => (end = resolve));
  await user.click(row('Canva').getByRole('button', { name: 'Connect Canva' }));
  await user.click(screen.getByRole('button', { name: 'Continue to Canva' }));
  expect(screen.getByText(/^Finish signing in to Canva/)).toBeTruthy();
  expect(row('Canva').getByRole<HTMLButtonElement>('button', { name: 'Waiting for the browser' }).disabled).toBe(true);
  end({ ok: false, code: 'registration-refused', reason: 'Closed.' });
  expect((await screen.findByRole('alert')).textContent).toMatch(/^Canva refused to register .* instead\. Canva said: Closed\.$/);
  await user.click(row('Canva').getByRole('button', { name: 'Connect Canva' }));
  await user.click(screen.getByRole('button', { name: 'Continue to Canva' }));
  // Cancelling makes the open sign-in answer with an error before the cancel itself succeeds. The
  // person caused that error, so the page must not report it.
  fake.host.mcpOAuthCancel = async () => {
    end({ ok: false, error: 'Authorization was declined.' });
    return { ok: true };
  };
  await user.click(row('Canva').getByRole('button', { name: 'Cancel' }));
  await row('Canva').findByRole('button', { name: 'Connect Canva' });
  expect(screen.queryByText(/declined|^Finish signing in/)).toBeNull();
});

it('signs in again without a question when a sign-in has expired', async () => {
  const start = vi.fn(async (): Promise<OAuthStart> => ({ ok: false, superseded: true }));
  fake.host.mcpOAuthStart = start;
  await user.click(row('Linear').getByRole('button', { name: 'Reconnect Linear' }));
  // The call has to follow directly from the click, with no dialog to confirm in between.
  expect(start).toHaveBeenCalledWith('linear');
});

it('changes a server in what is stored now, not in what was read earlier', async () => {
  await user.click(row('files').getByRole('button', { name: 'Edit files' }));
  // A sign-in finishes meanwhile.
  const before = await servers();
  // Saved through the host, past the page's own `save`, so the open form had no part in it.
  await fake.host.mcpSave!({
    mcpServers: { ...before, canva: { transport: 'streamable-http', url: 'https://x.example', oauthProvider: 'canva', disabled: false } },
  });
  const name = screen.getByRole('textbox', { name: 'Name' });
  await user.clear(name);
  await user.type(name, 'intranet');
  await user.click(screen.getByRole('button', { name: 'Save' }));
  // The clash is found before anything is saved, and the draft with the refused name remains.
  expect(screen.getByRole('alert').textContent).toBe('Another connection has this name.');
  // Asked for again, the form is there as it was left.
  await user.click(row('files').getByRole('button', { name: 'Edit files' }));
  expect(document.activeElement).toBe(name);
  expect(name).toHaveProperty('value', 'intranet');
  await user.clear(name);
  await user.type(name, 'notes');
  await user.click(screen.getByRole('button', { name: 'Save' }));
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Save' })).toBeNull());
  // The entry of `files` must come back unchanged under `notes`, next to the `canva` that was
  // stored while the form was open.
  const { files, ...rest } = before;
  expect(await servers()).toEqual({ ...rest, notes: files, canva: expect.anything() });
});

it('switches a server off, and removes it only when asked twice', async () => {
  await user.click(row('files').getByRole('checkbox', { name: 'Use in chat' }));
  await row('files').findByText('Off');
  expect(row('files').queryByRole('button', { name: 'Test connection' })).toBeNull();
  // Names match exactly here: `Remove files` opens the question, and the plain `Remove` inside it
  // confirms.
  await user.click(row('files').getByRole('button', { name: 'Remove files' }));
  await user.click(row('files').getByRole('button', { name: 'Remove' }));
  await waitFor(async () => expect(Object.keys(await servers())).not.toContain('files'));
});

it('shows GitHub’s code until it is cancelled', async () => {
  await user.click(row('GitHub').getByRole('button', { name: 'Connect GitHub' }));
  await user.click(screen.getByRole('button', { name: 'Continue to GitHub' }));
  await row('GitHub').findByText('WDJB-MJHT');
  await user.click(row('GitHub').getByRole('button', { name: 'Cancel' }));
  expect(await row('GitHub').findByRole('button', { name: 'Connect GitHub' })).toBeTruthy();
});

it('takes the credit limit only as a number in its bounds', async () => {
  const field = screen.getByRole<HTMLInputElement>('spinbutton');
  const saves = () => fake.calls.filter(({ name }) => name === 'saveSettings').map(({ args }) => args[0]);
  await user.clear(field);
  await user.tab();
  // Emptied and left, the field shows 0 again and nothing is saved.
  expect([field.value, saves()]).toEqual(['0', []]);
  // 2000000 is above the upper bound, so 1000000 is shown and stored. The single entry in
  // `saves()` also proves that the digits were not saved one by one.
  await user.type(field, '2000000{Tab}');
  await waitFor(() => expect([field.value, saves()]).toEqual(['1000000', [{ spendLimit: 1_000_000 }]]));
});
