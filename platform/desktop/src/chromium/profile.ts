// Chromium hands a new start over to one that still uses the same folder, even if that one is just ending.
import { readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

function user(profile: string): number | undefined {
  try {
    const pid = Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));
    process.kill(pid, 0);
    return pid;
  } catch {
    // No lock, or nobody behind it.
    return undefined;
  }
}

export async function profileFree(profile: string, patience = 3000): Promise<void> {
  const end = Date.now() + patience;
  while (user(profile) !== undefined && Date.now() < end) await sleep(20);
}
