/** The one way a state file reaches the disk: whole or not at all. */
import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';

export interface AtomicOptions {
  /** File mode; private files use 0o600, and a folder made for them 0o700. */
  mode?: number;
}

export function writeAtomic(path: string, text: string, { mode = 0o600 }: AtomicOptions = {}): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const draft = `${path}.${process.pid}.tmp`;
  const file = openSync(draft, 'w', mode);
  try {
    writeSync(file, text);
    fsyncSync(file);
  } catch (error) {
    closeSync(file);
    rmSync(draft, { force: true });
    throw error;
  }
  closeSync(file);
  renameSync(draft, path);
}

/** Keeps an unreadable state file under a name of its own, so that the next write can't destroy it. */
export function setAside(path: string, now = Date.now()): string | null {
  if (!existsSync(path)) return null;
  const kept = `${path}.damaged-${now}`;
  renameSync(path, kept);
  return kept;
}
