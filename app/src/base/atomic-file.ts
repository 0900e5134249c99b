/** The one way a state file reaches the disk: whole or not at all. */
import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { putInPlaceSync } from '@agent-vantle/system/files';

export interface AtomicOptions {
  /** File mode; private files use 0o600, and a folder made for them 0o700. */
  mode?: number;
  /** The file there can't be read: it keeps its contents under a name of its own. */
  keepDamaged?: boolean;
}

export function writeAtomic(path: string, text: string | Uint8Array, { mode = 0o600, keepDamaged = false }: AtomicOptions = {}): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const draft = `${path}.${process.pid}.tmp`;
  try {
    const file = openSync(draft, 'w', mode);
    try {
      // A full disk may take only a part; this call goes on until all of it is written, or throws.
      writeFileSync(file, text);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    // Only now that its successor is safe.
    if (keepDamaged && existsSync(path)) putInPlaceSync(path, `${path}.damaged-${Date.now()}`);
    putInPlaceSync(draft, path);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

const copyOf = (path: string) => `${path}.copy`;

/** For state that a person would miss: a copy stands beside the file, which `readKept` turns to when the file is damaged. */
export function writeKept(path: string, text: string, options?: AtomicOptions): void {
  writeAtomic(path, text, options);
  try {
    writeAtomic(copyOf(path), text, options && { mode: options.mode });
  } catch {
    // The file itself stands; the copy before this one does too.
  }
}

function valueIn<T>(path: string, read: (stored: unknown) => T | null): T | null {
  try {
    return read(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return null; // missing or unreadable
  }
}

/** Null where there is neither a file nor, for a damaged one, a copy. */
export function readKept<T>(path: string, read: (stored: unknown) => T | null): { value: T | null; isDamaged: boolean } {
  const value = valueIn(path, read);
  if (value !== null || !existsSync(path)) return { value, isDamaged: false };
  return { value: valueIn(copyOf(path), read), isDamaged: true };
}
