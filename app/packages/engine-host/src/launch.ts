/** Starts one agent engine on a free loopback port, behind a password made for this launch. */

import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { createServer } from 'node:net';
import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '@agent-vantle/contract/reading';
import { ENGINE_USER } from '@agent-vantle/contract/wire';
import { endTree } from '@agent-vantle/system/end-tree';
import type { EngineLine } from './environment';

export interface ExitRecord {
  code?: number | null;
  signal?: NodeJS.Signals | null;
  /** Set when the program could not be started or never became ready. */
  error?: string;
}

export interface EngineProcess {
  url: string;
  port: number;
  username: string;
  password: string;
  authorization: string;
  /** What every engine request carries. */
  headers: { authorization: string };
  child: ChildProcess;
  pid: number;
  exited: Promise<ExitRecord>;
  stop(): Promise<void>;
  readyMs: number;
}

export interface LaunchOptions {
  binary: string;
  line: EngineLine;
  /** The child's complete environment; nothing else of this process reaches it. */
  env(launch: { password: string; port: number }): Record<string, string>;
  cwd: string;
  extraArgs?: string[];
  timeoutMs?: number;
  log?(chunk: string): void;
  /** A command that the engine runs under. */
  wrap?: string[];
  /** Ends a launch that is still waiting for the engine to answer. */
  signal?: AbortSignal;
}

const PROBE_TIMEOUT_MS = 1000;
const PROBE_PAUSE_MS = 50;
const STOP_GRACE_MS = 4000;

const healthy = (body: unknown) => (body as { healthy?: unknown } | null)?.healthy === true;

export const HEALTH: Record<EngineLine, { path: string; ok(body: unknown): boolean }> = {
  v1: { path: '/health', ok: healthy },
  v2: { path: '/api/health', ok: healthy },
};

export function freePort(): Promise<number> {
  return new Promise((done, fail) => {
    const server = createServer();
    server.once('error', fail);
    server.listen(0, '127.0.0.1', () => {
      const address = server.address();
      server.close(() => (address && typeof address === 'object' ? done(address.port) : fail(new Error('no free port'))));
    });
  });
}

export const newPassword = () => randomBytes(32).toString('hex');

export const basicAuth = (user: string, password: string) => `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`;

function signalGroup(child: ChildProcess, signal: NodeJS.Signals) {
  if (child.pid === undefined) return;
  if (process.platform === 'win32') {
    void endTree(child.pid);
    return;
  }
  try {
    process.kill(-child.pid, signal);
  } catch (error) {
    // The group is already gone, which is what was asked for. macOS says EPERM while its ended processes are being collected.
    if (!['ESRCH', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error;
  }
}

/** Ends the engine and everything in its process group. Resolves at once when it has already exited. */
export async function stopProcessGroup(child: ChildProcess, exited: Promise<ExitRecord>): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) {
    await exited;
    return;
  }
  signalGroup(child, 'SIGTERM');
  const timer = setTimeout(() => signalGroup(child, 'SIGKILL'), STOP_GRACE_MS);
  await exited;
  clearTimeout(timer);
  // Whatever outlived the engine's own clean end.
  if (process.platform !== 'win32') signalGroup(child, 'SIGKILL');
}

function watchExit(child: ChildProcess): Promise<ExitRecord> {
  return new Promise((done) => {
    child.once('exit', (code, signal) => done({ code, signal }));
    // A process that runs also reports failed signals here; only a failed start ends it.
    child.on('error', (error) => child.pid === undefined && done({ code: null, signal: null, error: error.message }));
  });
}

const reasonOf = (error: unknown) => {
  const cause = (error as { cause?: unknown }).cause;
  return (cause instanceof Error && cause.message) || messageOf(error);
};

/**
 * A script says in its first line what runs it, which Windows doesn't read, and which elsewhere may not be installed:
 * this application's own Node.js is always there.
 */
function isScript(path: string): boolean {
  const start = Buffer.alloc(2);
  try {
    const file = openSync(path, 'r');
    readSync(file, start);
    closeSync(file);
  } catch {
    // Starting it says what is wrong.
  }
  return start.toString() === '#!';
}

export async function launchEngine(options: LaunchOptions): Promise<EngineProcess> {
  const { line, cwd, extraArgs = [], timeoutMs = 20_000, log = () => {}, wrap = [], signal } = options;
  const health = Object.hasOwn(HEALTH, line) ? HEALTH[line] : undefined;
  if (!health) throw new Error(`unknown engine line ${line}`);

  const port = await freePort();
  const password = newPassword();
  const env = options.env({ password, port });
  signal?.throwIfAborted();
  const username = env.VANTLE_SERVER_USERNAME || ENGINE_USER;
  const started = performance.now();
  const binary = resolve(options.binary);
  const script = isScript(binary);
  if (script && process.versions.electron) env.ELECTRON_RUN_AS_NODE = '1';
  const [program = '', ...args] = [
    ...wrap,
    ...(script ? [process.execPath] : []),
    binary,
    'serve',
    '--hostname',
    '127.0.0.1',
    '--port',
    String(port),
    ...extraArgs,
  ];
  const child = spawn(program, args, { cwd, env, stdio: ['ignore', 'pipe', 'pipe'], detached: process.platform !== 'win32', windowsHide: true });
  const exited = watchExit(child);
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', log);

  let exit: ExitRecord | undefined;
  void exited.then((record) => {
    exit = record;
  });
  const url = `http://127.0.0.1:${port}`;
  const authorization = basicAuth(username, password);
  const headers = { authorization };
  const stop = () => stopProcessGroup(child, exited);

  let reason = 'no response';
  while (performance.now() - started < timeoutMs && !signal?.aborted) {
    if (exit) throw new Error(`engine exited before ready: ${JSON.stringify(exit)}`);
    try {
      const answer = await fetch(url + health.path, { headers, signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
      reason = `status ${answer.status}`;
      if (!answer.ok) await answer.body?.cancel();
      else if (health.ok(await answer.json())) {
        const readyMs = Math.round(performance.now() - started);
        return { url, port, username, password, authorization, headers, child, pid: child.pid as number, exited, stop, readyMs };
      }
    } catch (error) {
      reason = reasonOf(error);
    }
    await sleep(PROBE_PAUSE_MS);
  }
  await stop();
  throw new Error(signal?.aborted ? 'engine launch was cancelled' : `engine not ready after ${timeoutMs}ms: ${reason}`);
}
