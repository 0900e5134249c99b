/** Choices that belong to this computer, as JSON in the page's storage. */

export interface SavedChoices {
  read(key: string): unknown;
  /** The value when it is a record, else an empty one. */
  readRecord<T>(key: string): Record<string, T>;
  /** A refused write holds for the open page only. Undefined removes the value. */
  write(key: string, value: unknown): void;
  /** Plain text, not JSON. */
  readText(key: string): string | undefined;
  writeText(key: string, value: string | undefined): void;
}

export function createSavedChoices(storage: () => Storage): SavedChoices {
  const refused = new Map<string, string | undefined>();

  function readText(key: string): string | undefined {
    if (refused.has(key)) return refused.get(key);
    try {
      return storage().getItem(key) ?? undefined;
    } catch {
      return undefined; // storage that refuses holds nothing
    }
  }

  function writeText(key: string, value: string | undefined): void {
    try {
      if (value === undefined) storage().removeItem(key);
      else storage().setItem(key, value);
      refused.delete(key);
    } catch {
      refused.set(key, value);
    }
  }

  function read(key: string): unknown {
    try {
      return JSON.parse(readText(key) ?? 'null') ?? undefined;
    } catch {
      return undefined; // a value that can't be read counts as none
    }
  }

  return {
    read,
    readRecord<T>(key: string) {
      const value = read(key);
      return value !== null && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, T>) : {};
    },
    write: (key, value) => writeText(key, value === undefined ? undefined : JSON.stringify(value)),
    readText,
    writeText,
  };
}
