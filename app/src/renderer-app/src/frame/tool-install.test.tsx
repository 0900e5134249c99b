import type { ToolKitStatus, ToolNeed } from '@agent-vantle/contract';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakeBridge } from '../dev/fake-bridge';
import { ToolInstall } from './tool-install';

const NEED = { id: 'video', title: 'Video tools are needed', purpose: 'For films.', size: 'About 300 MB.' } satisfies ToolNeed;
const missing: ToolKitStatus = { ready: false, missing: ['python'], detail: 'ffmpeg found' };
const onClose = vi.fn();
const toolReady = vi.fn(async () => true);
let status: ToolKitStatus;
let results: ToolKitStatus[];

const wait = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

async function show(need: Partial<Parameters<typeof ToolInstall>[0]['need']>) {
  const { bridge } = createFakeBridge();
  Object.assign(bridge, { toolStatus: async () => status, toolInstall: async () => results.shift() ?? null, toolReady });
  globalThis.agentVantle = bridge;
  render(<ToolInstall need={{ ...NEED, ...need }} onClose={onClose} />);
  await wait();
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  [status, results] = [missing, [{ ready: true, missing: [] }]];
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('installs what a chat needs after a failed try, and lets the chat go on', async () => {
  results.unshift({ ready: false, missing: [], error: 'No space left.' });
  await show({ sessionId: 'ses_1' });
  expect(screen.getByText('ffmpeg found')).toBeTruthy();
  fireEvent.click(screen.getByRole('button', { name: 'Install' }));
  await wait();
  expect(screen.getByRole('alert').textContent).toBe('No space left.');
  expect(toolReady).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole('button', { name: 'Retry' }));
  await wait(60_000);
  expect(screen.getByRole('status').textContent).toBe('Ready');
  expect(toolReady.mock.calls).toEqual([['ses_1', 'video']]);
  expect(onClose).not.toHaveBeenCalled();
});

it('joins an install that runs by itself, and goes once it was seen to be done', async () => {
  status = { ...missing, phase: 'installing' };
  await show({ background: true });
  expect(screen.getByRole('status').textContent).toBe('Ready');
  await wait(3900);
  expect(onClose).not.toHaveBeenCalled();
  await wait(200);
  expect(onClose).toHaveBeenCalledOnce();
});

it('asks for nothing that is there already', async () => {
  status = { ready: true, missing: [] };
  await show({ sessionId: 'ses_1' });
  expect(toolReady).toHaveBeenCalledOnce();
  expect(onClose).toHaveBeenCalledOnce();
});
