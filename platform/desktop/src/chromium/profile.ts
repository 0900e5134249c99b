// Chromium marks a profile folder as taken. A start that finds the mark hands its window to the one who made it, even if
// that one is just ending, and refuses to begin when the mark was made under another host name, as after a crash on a
// computer that has since been renamed.
import { existsSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const PATIENCE_MS = 10_000;

function isUsedBy(pid: number, profile: string): boolean {
  try {
    process.kill(pid, 0);
    // The number may by now belong to another program.
    return !existsSync('/proc/self/cmdline') || readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile);
  } catch {
    return false;
  }
}

/** Takes away a mark that nobody stands behind. True when the folder is free. */
function tryToFree(profile: string): boolean {
  const mark = join(profile, 'SingletonLock');
  let holder: string;
  try {
    holder = readlinkSync(mark);
  } catch {
    return true;
  }
  if (isUsedBy(Number(holder.split('-').at(-1)), profile)) return false;
  rmSync(mark, { force: true });
  return true;
}

/** Resolves when nobody uses the folder any more; undefined when that is so already. The application's own lock keeps a second one of it away. */
export function freeProfile(profile: string): Promise<void> | undefined {
  if (tryToFree(profile)) return undefined;
  const wait = async () => {
    for (const end = Date.now() + PATIENCE_MS; Date.now() < end && !tryToFree(profile); ) await sleep(20);
  };
  return wait();
}
