/**
 * Ending what a command started, also what moved to a group of its own or lost its parent: every process
 * inherits a mark in its environment, and on Linux that mark can be read back.
 */
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import { endTree } from '@agent-vantle/system/end-tree';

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

const allProcesses = () => readdirSync('/proc').filter((name) => /^\d+$/.test(name));

/** Null for one that has ended, also when nobody has collected it yet. */
function look(pid: string | number): { parent: number; group: number } | null {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'latin1');
    const [state, parent, group] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    return state === 'Z' ? null : { parent: Number(parent), group: Number(group) };
  } catch {
    return null;
  }
}

function markOf(pid: string): string | undefined {
  try {
    return `\0${readFileSync(`/proc/${pid}/environ`, 'latin1')}`.split(`\0${MARK}=`)[1]?.split('\0', 1)[0];
  } catch {
    return undefined; // ended meanwhile, or another user's
  }
}

/** Whether a process, or any of a group (a negative number), still runs. A dead one that nobody collected takes signals, too. */
export function lives(target: number): boolean {
  if (!signal(target, 0)) return false;
  if (process.platform !== 'linux') return true;
  return target > 0 ? look(target) !== null : allProcesses().some((pid) => look(pid)?.group === -target);
}

const KERNEL = 2;

/** All living processes of the groups or with a mark. Hundreds of small files: looked through as seldom as can be, since other chats wait. */
function members(groups: readonly number[], isOurs: (mark: string) => boolean): number[] {
  return allProcesses().flatMap((pid) => {
    const found = look(pid);
    if (!found || found.parent === KERNEL || Number(pid) === process.pid) return [];
    const mark = groups.includes(found.group) ? true : markOf(pid);
    return mark === true || (mark && isOurs(mark)) ? [Number(pid)] : [];
  });
}

/** Children of children by their parents' ids, for systems that don't show a process's environment. */
async function descendants(root: number): Promise<number[]> {
  if (process.platform === 'win32') return [];
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,ppid=']).catch(() => ({ stdout: '' }));
  const rows = stdout.split('\n').map((line) => line.trim().split(/\s+/).map(Number));
  const family = [root];
  for (const parent of family) for (const [pid, ppid] of rows) if (ppid === parent && pid && !family.includes(pid)) family.push(pid);
  return family.slice(1);
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** Once all of a group have ended, its number may be a stranger's. */
export const isInGroup = (pid: number, group: number) => pid === -group || look(pid)?.group === group;

/** What a command left running: also what moved to a group of its own, where the system lets that be seen. */
export function leftBehind(group: number, mark: string): number[] {
  if (process.platform === 'win32') return [];
  return process.platform === 'linux' ? members([group], (each) => each === mark) : [-group].filter(lives);
}

/** Ends process groups and all processes with one of the marks: politely, then for good within half a second. */
export async function endProcesses(groups: readonly number[], isOurs: (mark: string) => boolean): Promise<void> {
  if (process.platform === 'win32') {
    await Promise.all(groups.map(endTree));
    return;
  }
  const find =
    process.platform === 'linux'
      ? async () => members(groups, isOurs)
      : async () => [...groups.map((pid) => -pid), ...(await Promise.all(groups.map(descendants))).flat()].filter(lives);
  let left = await find();
  if (!left.length) return;
  for (const pid of left) signal(pid, 'SIGTERM');
  const patience = Date.now() + GRACE;
  while (Date.now() < patience && left.some(lives)) await pause(25);
  // A process may have started another one while it was asked to end.
  for (let round = 0; round < 3; round++) {
    left = await find();
    if (!left.length) return;
    for (const pid of left) signal(pid, 'SIGKILL');
    await pause(20);
  }
}

/** Commands of an engine that was killed would go on changing files with nobody watching. */
export async function endOrphans(): Promise<void> {
  if (process.platform !== 'linux') return;
  await endProcesses([], (mark) => {
    const engine = Number(mark.split('/', 1)[0]);
    return engine > 0 && engine !== process.pid && !signal(engine, 0);
  });
}
