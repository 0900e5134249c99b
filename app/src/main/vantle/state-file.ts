/** A small JSON document of the application's own: read once, written whole, never lost to a damaged copy. */
import { existsSync, readFileSync } from 'node:fs';
import { writeAtomic } from '../atomic-file';

export interface StateFile<T> {
  read(): T;
  /** Writes the document as it now stands in memory. */
  save(): void;
  /** Forgets the copy in memory: the next use reads the file again. */
  reset(): void;
}

export function createStateFile<T>(
  file: string,
  { parse, empty, indent }: { parse: (stored: unknown) => T | null; empty: () => T; indent?: number },
): StateFile<T> {
  let current: T | null = null;
  let damaged = false;

  function load(): T {
    let stored: T | null = null;
    try {
      stored = parse(JSON.parse(readFileSync(file, 'utf8')));
    } catch {
      // Missing or unreadable; the next line tells the two apart.
    }
    damaged = !stored && existsSync(file);
    return stored ?? empty();
  }

  function read(): T {
    current ??= load();
    return current;
  }

  return {
    read,
    save() {
      writeAtomic(file, JSON.stringify(read(), null, indent), { keepDamaged: damaged });
      damaged = false;
    },
    reset() {
      current = null;
    },
  };
}
