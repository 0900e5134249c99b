/** Revives built-in tool servers that fail, a bounded number of times, and finds out why one never starts. */
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { messageOf } from '../errors';
import type { HostState } from '../state';
import type { ServerSync } from './server-sync';

/**
 * Failure reports drive the restarts: nothing here retries by itself, so a server is tried again
 * only when a report arrives after its pause has passed. `revivals` counts the tries for each id
 * until a connection clears them. The last allowed try also starts `probe`, which runs the program
 * outside the engine and puts its exit or complaint in the log.
 */
const MOST_TRIES = 6;
const FIRST_PAUSE_MS = 15_000;
const LONGEST_PAUSE_MS = 600_000;
const PROBE_MS = 4000;
const LONGEST_TEXT = 300;

export const isBuiltin = (id: string): boolean => id.startsWith('agent-vantle-');

export interface BuiltinServers {
  failed(id: string, folder: string): void;
  connected(id: string): void;
  /** Runs the server's program by itself and says what became of it. */
  probe(id: string, folder?: string): Promise<string>;
}

export function createBuiltinServers(state: HostState, servers: ServerSync): BuiltinServers {
  const revivals = new Map<string, { at: number; count: number }>();

  function probe(id: string, folder?: string): Promise<string> {
    const entry = isBuiltin(id) ? state.servers[id] : undefined;
    if (entry?.type !== 'local' || !entry.command[0]) return Promise.resolve('');
    const [program, ...args] = entry.command as [string, ...string[]];
    return new Promise((resolve) => {
      let complaint = '';
      const withComplaint = (text: string) => (complaint.trim() ? `${text}: ${complaint.trim()}` : text);
      const child = spawn(program, args, {
        cwd: folder || homedir(),
        env: { ...process.env, ...entry.environment },
        stdio: ['pipe', 'ignore', 'pipe'],
        windowsHide: true,
      });
      // May run more than once, since `kill` leads to a `close` and an `error` can be followed by
      // one; only the first `resolve` counts.
      const finish = (text: string) => {
        clearTimeout(timer);
        child.kill();
        resolve(text.slice(0, LONGEST_TEXT));
      };
      // A program still alive after four seconds is taken to start properly, and is then stopped.
      const timer = setTimeout(() => finish(withComplaint('runs when started directly')), PROBE_MS);
      child.stderr.on('data', (chunk: Buffer) => {
        // Only the latest 300 characters are kept, so a chatty program can't fill the memory.
        complaint = (complaint + chunk.toString('utf8')).slice(-LONGEST_TEXT);
      });
      // The program may close its input before this end does.
      child.stdin.on('error', () => {});
      child.on('error', (error: NodeJS.ErrnoException) => finish(`spawn ${error.code ?? 'failed'} ${error.message}`));
      // `code` is null when a signal ended the program; the signal's name stands in.
      child.on('close', (code, signal) => finish(withComplaint(`exit ${code ?? signal}`)));
    });
  }

  async function giveUp(id: string, folder: string): Promise<void> {
    state.log(`built-in ${id}: still failing after ${MOST_TRIES} restarts, left stopped`);
    const reason = await probe(id, folder).catch((error) => messageOf(error, 'failed'));
    if (reason) state.log(`built-in ${id}: ${reason}`);
  }

  return {
    probe,
    connected: (id) => void revivals.delete(id),
    failed(id, folder) {
      const last = revivals.get(id) ?? { at: 0, count: 0 };
      // The first failure is answered at once; after that the pauses are 15, 30, 60, 120 and 240
      // seconds.
      const pause = last.count ? Math.min(FIRST_PAUSE_MS * 2 ** (last.count - 1), LONGEST_PAUSE_MS) : 0;
      if (!state.engine || last.count >= MOST_TRIES || Date.now() - last.at < pause) return;
      const count = last.count + 1;
      // Noted before connecting, so that reports from several folders at the same moment use up
      // one try, not one each.
      revivals.set(id, { at: Date.now(), count });
      if (count === MOST_TRIES) void giveUp(id, folder);
      else state.log(`built-in ${id}: restarting (attempt ${count})`);
      // The next report of the server's state tells whether it worked.
      for (const place of new Set([...servers.folders(), folder])) servers.connect(id, place).catch(() => {});
    },
  };
}
