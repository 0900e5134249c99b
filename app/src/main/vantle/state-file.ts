/** A small JSON document of the application's own: read once, written whole, never lost to a damaged copy. */
import { readKept, writeKept } from '../../base/atomic-file';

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
    const { value, isDamaged } = readKept(file, parse);
    damaged = isDamaged;
    return value ?? empty();
  }

  function read(): T {
    current ??= load();
    return current;
  }

  return {
    read,
    save() {
      writeKept(file, JSON.stringify(read(), null, indent), { keepDamaged: damaged });
      damaged = false;
    },
    reset() {
      current = null;
    },
  };
}
