/** Remembers every child process, so that quitting leaves none behind. */
import { type ChildProcess, execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { POWERSHELL, windowsProgram } from '@agent-vantle/system/programs';
import { writeAtomic } from '../base/atomic-file';

interface Recorded {
  pid: number;
  label: string;
  at: number;
}

const LEFTOVER_IMAGES = new Set(['node.exe', 'vantle-engine.exe']);

export const treeKillArgs = (pid: number): string[] => ['/PID', String(pid), '/T', '/F'];

/** Descendants first, depth first, in the order of the process listing. */
export function descendants(pid: number, table: readonly (readonly [pid: number, parent: number])[]): number[] {
  return table.filter(([, parent]) => parent === pid).flatMap(([child]) => [...descendants(child, table), child]);
}

/** A process may be gone between the listing and the look. Its name, in brackets, can hold anything. */
function procEntry(name: string): [number, number][] {
  if (!/^\d+$/.test(name)) return [];
  try {
    const stat = readFileSync(`/proc/${name}/stat`, 'utf8');
    return [[Number(name), Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1])]];
  } catch {
    return [];
  }
}

function processTable(): [number, number][] {
  // A bare Linux may lack the listing program, but not this folder.
  if (existsSync('/proc/self/stat')) return readdirSync('/proc').flatMap(procEntry);
  try {
    return execFileSync('/bin/ps', ['-axo', 'pid=,ppid='], { encoding: 'utf8' })
      .split('\n')
      .map((line) => line.trim().split(/\s+/).map(Number) as [number, number])
      .filter(([pid]) => pid > 0);
  } catch {
    // Without a listing only the process itself can be stopped.
    return [];
  }
}

function signal(pid: number): boolean {
  try {
    return process.kill(pid, 'SIGKILL');
  } catch {
    // Already gone, or not ours.
    return false;
  }
}

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** Image name and start time of a Windows process, or null. */
function windowsProcess(pid: number): { image: string; startedAt: number | null } | null {
  try {
    const row = execFileSync(windowsProgram('tasklist.exe'), ['/FI', `PID eq ${pid}`, '/NH', '/FO', 'CSV'], { encoding: 'utf8', windowsHide: true });
    const image = /"([^"]+)"/.exec(row)?.[1];
    if (!image) return null;
    const script = `[DateTimeOffset]::new((Get-Process -Id ${pid}).StartTime).ToUnixTimeMilliseconds()`;
    const started = execFileSync(POWERSHELL, ['-NoProfile', '-NonInteractive', '-Command', script], { encoding: 'utf8', windowsHide: true });
    return { image: image.toLowerCase(), startedAt: Number(started.trim()) || null };
  } catch {
    return null;
  }
}

export type Orphans = ReturnType<typeof createOrphans>;

interface OrphansOptions {
  home: string;
  platform?: NodeJS.Platform;
  now?: () => number;
  /** How a Windows process is looked up and ended. */
  windows?: { find: typeof windowsProcess; end(pid: number): void };
}

const WINDOWS = {
  find: windowsProcess,
  end: (pid: number) => void execFileSync(windowsProgram('taskkill.exe'), treeKillArgs(pid), { windowsHide: true, stdio: 'ignore' }),
};

export function createOrphans({ home, platform = process.platform, now = Date.now, windows = WINDOWS }: OrphansOptions) {
  const file = join(home, 'running.json');
  const live = new Map<number, string>();

  function recorded(): Recorded[] {
    try {
      const list: unknown = JSON.parse(readFileSync(file, 'utf8'));
      return Array.isArray(list) ? list.filter((entry) => Number.isInteger(entry?.pid)) : [];
    } catch {
      return [];
    }
  }

  function record(list: Recorded[]): void {
    try {
      writeAtomic(file, JSON.stringify(list));
    } catch {
      // The record only helps the next start; this run knows its children.
    }
  }

  function track(pid: number | null | undefined, label: string): void {
    if (!pid) return;
    live.set(pid, label);
    record([...recorded().filter((entry) => entry.pid !== pid), { pid, label, at: now() }]);
  }

  function untrack(pid: number | null | undefined): void {
    if (!pid) return;
    live.delete(pid);
    record(recorded().filter((entry) => entry.pid !== pid));
  }

  function adopt<Child extends Pick<ChildProcess, 'pid' | 'once'>>(child: Child, label: string): Child {
    const { pid } = child;
    if (!pid) return child;
    live.set(pid, label);
    child.once('exit', () => live.delete(pid));
    return child;
  }

  /** The process and all that it started; Windows keeps no such order. */
  const treeOf = (pid: number): number[] => (platform === 'win32' ? [pid] : [...descendants(pid, processTable()), pid]);

  function kill(pid: number): boolean {
    if (!Number.isInteger(pid) || pid <= 1 || pid === process.pid) return false;
    if (platform === 'win32') {
      try {
        windows.end(pid);
        return true;
      } catch {
        return false;
      }
    }
    return treeOf(pid).map(signal).some(Boolean);
  }

  /** Stops what a crashed run left. The start time keeps a reused process id of the person's own program safe. */
  function reap(log: (text: string) => void): number {
    let stopped = 0;
    if (platform === 'win32') {
      for (const { pid, label, at } of recorded()) {
        const found = windows.find(pid);
        if (!found || !LEFTOVER_IMAGES.has(found.image) || found.startedAt === null || found.startedAt > at || !kill(pid)) continue;
        stopped += 1;
        log(`Stopped a leftover ${label || 'process'} from a previous run.`);
      }
    }
    record([]);
    return stopped;
  }

  function killAll(): number[] {
    const pids = [...live.keys()];
    for (const pid of pids) kill(pid);
    live.clear();
    const list = recorded();
    const kept = list.filter((entry) => !pids.includes(entry.pid));
    if (kept.length < list.length) record(kept);
    return pids;
  }

  async function waitGone(pids: number[], timeout = 5000): Promise<number[]> {
    const deadline = now() + timeout;
    let alive = pids.filter(isAlive);
    while (alive.length > 0 && now() < deadline) {
      await new Promise((resolve) => setTimeout(resolve, 100));
      alive = alive.filter(isAlive);
    }
    return alive;
  }

  return { PID_FILE: file, track, untrack, adopt, treeOf, kill, reap, running: () => [...live.keys()], killAll, waitGone };
}
