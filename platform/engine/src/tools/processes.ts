/**
 * Ending what a command started, also what moved to a group of its own or lost its parent: every process
 * inherits a mark in its environment, and on Linux that mark can be read back.
 */
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { promisify } from 'node:util';

export const MARK = 'AGENT_VANTLE_COMMAND';

const run = promisify(execFile);
const GRACE = 250;

function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    process.kill(pid, name);
    return true;
  } catch {
    return false; // already gone
  }
}

/** Whether a process, or any of a group (a negative number), still runs. A dead one that nobody collected takes signals, too. */
export function lives(target: number): boolean {
  if (!signal(target, 0)) return false;
  if (process.platform !== 'linux') return true;
  const pids = target > 0 ? [String(target)] : allProcesses();
  return pids.some((pid) => {
    try {
      const stat = readFileSync(`/proc/${pid}/stat`, 'latin1');
      const [state, , group] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
      return state !== 'Z' && (target > 0 || Number(group) === -target);
    } catch {
      return false; // ended meanwhile
    }
  });
}

const allProcesses = () => readdirSync('/proc').filter((name) => /^\d+$/.test(name));

// These files are in memory: reading them one after the other takes less time than handing them to other threads.
function marks(): { pid: number; mark: string }[] {
  if (process.platform !== 'linux') return [];
  return allProcesses().flatMap((pid) => {
    try {
      const mark = `\0${readFileSync(`/proc/${pid}/environ`, 'latin1')}`.split(`\0${MARK}=`)[1]?.split('\0', 1)[0];
      return mark && Number(pid) !== process.pid ? { pid: Number(pid), mark } : [];
    } catch {
      return []; // ended meanwhile, or another user's
    }
  });
}

/** Children of children by their parents' ids, for systems that don't show a process's environment. */
export async function descendants(root: number): Promise<number[]> {
  if (process.platform === 'win32') return [];
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,ppid=']).catch(() => ({ stdout: '' }));
  const rows = stdout.split('\n').map((line) => line.trim().split(/\s+/).map(Number));
  const family = [root];
  for (const parent of family) for (const [pid, ppid] of rows) if (ppid === parent && pid && !family.includes(pid)) family.push(pid);
  return family.slice(1);
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** Ends process groups and all processes with one of the marks: politely, then for good within half a second. */
export async function endProcesses(groups: readonly number[], isOurs: (mark: string) => boolean): Promise<void> {
  if (process.platform === 'win32') {
    await Promise.all(groups.map((pid) => run('taskkill', ['/pid', String(pid), '/T', '/F']).catch(() => undefined))); // already gone
    return;
  }
  const strays =
    process.platform === 'linux'
      ? async () =>
          marks()
            .filter((each) => isOurs(each.mark))
            .map((each) => each.pid)
      : async () => (await Promise.all(groups.map(descendants))).flat();
  const known = new Set(await strays());
  const alive = () => [...groups.map((pid) => -pid), ...known].filter(lives);
  for (const pid of alive()) signal(pid, 'SIGTERM');
  const patience = Date.now() + GRACE;
  while (Date.now() < patience && alive().length) await pause(25);
  // A process may have started another one while it was asked to end.
  for (let round = 0; round < 3; round++) {
    for (const pid of await strays()) known.add(pid);
    const left = alive();
    if (!left.length) return;
    for (const pid of left) signal(pid, 'SIGKILL');
    await pause(20);
  }
}

/** Commands of an engine that was killed would go on changing files with nobody watching. */
export async function endOrphans(): Promise<void> {
  const isOrphan = (mark: string) => {
    const engine = Number(mark.split('/', 1)[0]);
    return engine > 0 && engine !== process.pid && !signal(engine, 0);
  };
  if (marks().some((each) => isOrphan(each.mark))) await endProcesses([], isOrphan);
}
