import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { EngineEvent } from '@agent-vantle/contract';
import type { IpcMain } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createClientIdentity } from '../client-identity';
import { createConfig } from '../config';
import { createOrphans, isAlive } from '../orphans';
import { createRequests } from '../requests';
import { createSecureKeys } from '../secure-keys';
import { createVantleRuntime, type Runtime, type RuntimeOptions } from './runtime';
import { createSessionIndex } from './session-index';

const root = resolve(import.meta.dirname, '../../../..');
const { vantleEngine } = JSON.parse(readFileSync(join(root, 'app/package.json'), 'utf8')) as { vantleEngine: { line: string; tag: string } };
const home = mkdtempSync(join(tmpdir(), 'av-runtime-'));
const orphans = createOrphans({ home });
const events: EngineEvent[] = [];
/**
 * The cast is needed because some options, such as the dialog and the shell, are left out.
 */
const options = {
  app: { getVersion: () => '1.2.3', getAppPath: () => join(root, 'app'), getPath: () => home, isPackaged: false },
  requests: {
    ...createRequests({ ipcMain: { handle: () => {} } as unknown as IpcMain, getWindow: () => null }),
    push: (_channel: string, event: EngineEvent) => events.push(event),
  },
  config: createConfig({ home, keys: createSecureKeys({ dir: join(home, 'keys'), storage: () => null, warn: () => {} }) }),
  notifications: {},
  orphans,
  reporter: { report: () => true },
  identity: createClientIdentity({ version: '1.2.3', origins: [] }),
  catalog: { modelsFor: () => [] },
  index: createSessionIndex(join(home, 'index.json')),
  getWindow: () => null,
  resourcesDir: join(root, 'resources'),
  log: () => {},
  gatewayOrigin: 'http://127.0.0.1:9',
  expectedEngine: vantleEngine,
  mediaUrl: () => '',
} as unknown as RuntimeOptions;
let runtime: Runtime;

beforeAll(() => {
  runtime = createVantleRuntime(options);
}, 60_000);
afterAll(async () => {
  await runtime.stop();
  // Removal is tried again when a file is still held for a moment after the engine has ended.
  rmSync(home, { recursive: true, force: true, maxRetries: 3 });
});

test('an engine of another release is refused and said so; the next start looks again and makes one engine for all who ask', async () => {
  // The runtime reads this option at each launch, so changing it here is enough for the next
  // start.
  options.expectedEngine = { line: 'v2', tag: 'v0.0.1' };
  await expect(runtime.start()).rejects.toMatchObject({ code: 'engine_binary' });
  expect(runtime.host).toBeNull();
  expect(events.at(-1)).toMatchObject({ type: 'engine.state', data: { state: 'failed' } });

  options.expectedEngine = vantleEngine;
  // Both calls are made before the first launch can finish, so they must share it: one host, one
  // process.
  const [first, second] = await Promise.all([runtime.start(), runtime.start()]);
  expect(second).toBe(first);
  expect(orphans.running()).toEqual([first.health().pid]);
});

test('after a restart only the new engine lives and is remembered', async () => {
  const [before] = orphans.running();
  // Two restarts at once join into one; otherwise a second engine could be left running beside the
  // first.
  await Promise.all([runtime.restart(), runtime.restart()]);
  const [after, ...others] = orphans.running();
  expect([after, others, isAlive(before)]).toEqual([runtime.host?.health().pid, [], false]);
  expect(after).not.toBe(before);
});

test('a stop during a start leaves no engine behind', async () => {
  await runtime.stop();
  // The expectation is attached before the stop, so the rejection has a handler by the time it
  // comes.
  const starting = expect(runtime.start()).rejects.toThrow();
  // Gives the launch time to get under way, so that the stop meets it halfway.
  await new Promise((done) => setTimeout(done, 100));
  await runtime.stop();
  await starting;
  expect([runtime.host, orphans.running()]).toEqual([null, []]);
  // The earlier stop ends only the launch it met; a new start is free to go on.
  expect((await runtime.start()).health().state).toBe('ready');
});
