/*
 * Runs the banner against a fake bridge and a fake clock, so that hours pass at once and the state
 * of the update is whatever a test writes into `update`. The banner reads that state again every
 * five seconds, which is why a test changes `update` first and then waits before it looks. Put-off
 * times live in `localStorage`, and one test writes them there directly to make a version look
 * old.
 */
import type { UpdateState } from '@agent-vantle/contract';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakeBridge } from '../dev/fake-bridge';
import { UpdateBanner } from './update-banner';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
let update: Pick<UpdateState, 'phase' | 'version' | 'percent'>;
const restart = vi.fn(async () => ({ ok: true }) as const);

/**
 * The async form also lets pending promises settle between timers, and `act` applies the state
 * changes that follow from them. Without both, an expectation would see the banner as it was
 * before the read.
 */
const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));

/**
 * The bridge has to be in place before the render, since the banner calls it in its first effects.
 * `updateState` hands out a copy of `update` as it is at that moment. Waiting 0 ms lets the first
 * answers arrive.
 */
async function show(running = '1.4.2') {
  const { bridge } = createFakeBridge();
  Object.assign(bridge, { updateState: async () => ({ ...update }), appVersion: async () => ({ app: running, engine: '' }), updateRestart: restart });
  globalThis.agentVantle = bridge;
  render(<UpdateBanner />);
  await wait(0);
}

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  restart.mockClear();
  update = { phase: 'downloading', version: '1.4.3', percent: 0 };
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('installs once as soon as the download is there; after a failure the person asks again', async () => {
  await show();
  press('Update now');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Downloading' }).disabled).toBe(true);
  expect(restart).not.toHaveBeenCalled();
  update.phase = 'ready';
  await wait(5_000);
  expect(restart).toHaveBeenCalledOnce();
  // The installation failed: the update is ready as before.
  await wait(60_000);
  expect(restart).toHaveBeenCalledOnce();
  press('Update now');
  expect(restart).toHaveBeenCalledTimes(2);
});

it('comes back three hours after "Later"', async () => {
  await show();
  press('Later');
  expect(screen.queryByRole('status')).toBeNull();
  // Ten seconds before the end it is still hidden. The next 20 seconds lead ten past the end,
  // enough for at least one read that redraws it.
  await wait(3 * HOUR - 10_000);
  expect(screen.queryByRole('status')).toBeNull();
  await wait(20_000);
  expect(screen.getByRole('status')).toBeTruthy();
});

it('can not be put off for ever', async () => {
  await show();
  press('Later');
  // The wait still has an hour to run, so only the first sight of the version, eight days ago, can
  // bring the banner back and take "Later" away.
  localStorage.setItem('av-update-later', JSON.stringify({ 'seen:1.4.3': Date.now() - 8 * DAY, 'until:1.4.3': Date.now() + HOUR }));
  await wait(5_000);
  expect(screen.getByRole('button', { name: 'Update now' })).toBeTruthy();
  expect(screen.queryByRole('button', { name: 'Later' })).toBeNull();
});

// The first two cases offer nothing newer than what runs, the first being the same version. In the
// other two 1.4.3 is newer, but its phase is not one that the banner shows.
it.each([
  ['1.4.3', 'downloading'],
  ['1.4.2-dev', 'ready'],
  ['1.4.2', 'installing'],
  ['1.4.2', 'idle'],
] as const)('stays away when %s runs and the update is %s', async (running, phase) => {
  update.phase = phase;
  await show(running);
  expect(screen.queryByRole('status')).toBeNull();
});
