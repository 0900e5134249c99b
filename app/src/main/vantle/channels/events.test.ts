/*
 * Checks what name the desktop notice gives a chat whose turn has completed. A fake host keeps the
 * listener in a variable, so the test sends the events itself and compares the texts that come
 * out.
 */
import type { EngineEvent, Session } from '@agent-vantle/contract';
import { expect, it, vi } from 'vitest';
import { forwardEvents } from './events';

it('names the chat that is done, also one that was named before this start', async () => {
  let tell = (_: EngineEvent) => {};
  const on = (listener: typeof tell) => {
    tell = listener;
    return () => {};
  };
  // An empty title and a chat that is not stored must both end as "Your task".
  const stored: Record<string, Partial<Session>> = { ses_old: { title: 'Tide table' }, ses_new: { title: '' } };
  const get = async (chat: string) => {
    if (!stored[chat]) throw new Error('That item no longer exists.');
    return stored[chat] as Session;
  };
  const turnComplete = vi.fn();
  const notifications = { notify: vi.fn(), turnComplete, turnFailed: vi.fn(), needsApproval: vi.fn() };
  forwardEvents({ on, sessions: { get } }, { push: vi.fn(), notifications, report: vi.fn() });
  tell({ type: 'session.updated', sessionId: 'ses_named', at: 1, data: { session: { id: 'ses_named', title: 'Cover picture' } } } as EngineEvent);
  for (const sessionId of ['ses_old', 'ses_named', 'ses_new', 'ses_gone']) tell({ type: 'turn.completed', sessionId, at: 1, data: {} } as EngineEvent);
  // The titles are looked up without the listener waiting for them, so the notices arrive later
  // and in no fixed order, which is why they are sorted.
  await vi.waitFor(() => expect(turnComplete).toHaveBeenCalledTimes(4), 20_000);
  const told = turnComplete.mock.calls.map(([text]) => text).sort();
  expect(told).toEqual(['Cover picture is done.', 'Tide table is done.', 'Your task is done.', 'Your task is done.']);
});
