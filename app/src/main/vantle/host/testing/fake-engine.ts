/** Parts of a host without an engine process: state on a temporary folder, and calls that a test answers itself. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EngineEvent } from '@agent-vantle/contract';
import { afterAll } from 'vitest';
import { createOwners } from '../../owners';
import { createStepLog } from '../chats/step-log';
import type { CallOptions, Calls } from '../engine/calls';
import { createEvents } from '../events';
import type { HostOptions } from '../options';
import { createHostState } from '../state';

/**
 * One recorded call, with its options spread beside the method and path so that tests can compare
 * it as a flat object.
 */
export interface FakeCall extends CallOptions {
  method: string;
  path: string;
}

/**
 * One folder per test file; each `fakeParts` call makes its own inside it, so a single removal at
 * the end clears them all.
 */
const root = mkdtempSync(join(tmpdir(), 'host-parts-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

/**
 * Builds a host state that counts as running, without starting anything. The given options are
 * spread last and so replace the defaults, `log` included.
 */
export function fakeParts(options: Partial<HostOptions> = {}) {
  const folder = mkdtempSync(join(root, 'part-'));
  const log: string[] = [];
  const state = createHostState({
    binary: '/engine',
    dataRoot: folder,
    account: { apiKey: () => 'key' },
    log: (line) => log.push(line),
    owners: createOwners(join(folder, 'owners.json'), () => null),
    startRelay: () => Promise.reject(new Error('no relay in this test')),
    ...options,
  });
  // Set by hand, because a new state begins as `stopped` with no engine.
  state.engine = { url: 'http://127.0.0.1:9', headers: {}, pid: 1, readyMs: 1, startedAt: Date.now() };
  state.phase = 'ready';
  const events = createEvents(state);
  const seen: EngineEvent[] = [];
  events.on((event) => seen.push(event));

  const made: FakeCall[] = [];
  let answer: (call: FakeCall) => unknown = () => null;
  const call = async <T>(method: string, path: string, more: CallOptions = {}): Promise<T> => {
    const one = { method, path, ...more };
    // Recorded before it is answered, so a call whose answer throws still shows up in `made`.
    made.push(one);
    return (await answer(one)) as T;
  };
  // Both names share one function: a test's answer reaches the caller of `data` exactly as given,
  // with nothing unwrapped.
  const calls: Calls = { call, data: call };
  return {
    folder,
    log,
    state,
    events,
    seen,
    calls,
    made,
    steps: createStepLog(state, events),
    answer(next: typeof answer) {
      // Assigns the outer variable, so it affects later calls only.
      answer = next;
    },
    /** What was posted, as `POST /path`. */
    sent: () => made.filter(({ method }) => method !== 'GET').map(({ method, path }) => `${method} ${path}`),
  };
}
