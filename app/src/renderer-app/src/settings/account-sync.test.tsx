/*
 * Drives the account's tool list against a fake bridge to check that removing a skill needs a
 * confirmation. Cancelling the dialog must send nothing, and confirming must send a change that
 * marks the item as deleted and drops its descriptor.
 */
import type { CatalogView } from '@agent-vantle/contract';
import { cleanup, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { createFakeBridge } from '../dev/fake-bridge';
import { AccountSync } from './account-sync';

afterEach(() => {
  // Takes the rendered page down before the stubbed global goes, so that neither reaches a later
  // test.
  cleanup();
  vi.unstubAllGlobals();
});

it('removes a skill from all computers only when asked twice', async () => {
  const fake = createFakeBridge();
  const descriptor = { kind: 'skill', name: 'house-letters', source: { type: 'private-bundle', fileId: 'f', sha256: 's' } } as const;
  const items = [{ id: '1', deleted: false, enabled: true, revision: 1, descriptor }];
  const known = { accountId: 'a', revision: 1, phase: 'synced', items, wishes: {}, conflicts: [], applications: {}, changed: [], providers: [] };
  const change = vi.fn(async () => ({ ok: true as const }));
  fake.host.catalogView = async () => ({ ok: true, ...known }) as unknown as CatalogView & { ok: true };
  fake.host.catalogChange = change as never;
  vi.stubGlobal('agentVantle', fake.bridge);
  render(<AccountSync />);
  const bin = await screen.findByRole('button', { name: 'Remove house-letters' });
  await userEvent.click(bin);
  await userEvent.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Cancel' }));
  expect(change).not.toHaveBeenCalled();
  await userEvent.click(bin);
  await userEvent.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Remove' }));
  // Waits, because the change is sent only after the catalog has been read once more for its
  // newest revision.
  await vi.waitFor(() => expect(change).toHaveBeenCalledWith(expect.objectContaining({ item: { id: '1', deleted: true, enabled: false, descriptor: null } })));
});
