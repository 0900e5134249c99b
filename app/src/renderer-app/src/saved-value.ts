/** What this computer remembers for the window, one value a key in the page's storage. */
import { isText, record } from '@agent-vantle/contract/reading';

export interface SavedValue<T> {
  get(): T;
  /** A refused write holds for the open page only. Undefined removes the value. */
  set(value: T | undefined): void;
}

/** JSON, or the text itself where it is none. */
function parsed(stored: string | null | undefined): unknown {
  try {
    return JSON.parse(stored ?? 'null') ?? undefined;
  } catch {
    return stored;
  }
}

/** `read` gets what is stored, undefined where nothing is, and gives a value that the window can use whatever it gets. */
export function savedValue<T>(key: string, read: (stored: unknown) => T): SavedValue<T> {
  let refused: { text: string | undefined } | undefined;

  function stored(): string | null | undefined {
    if (refused) return refused.text;
    try {
      return localStorage.getItem(key);
    } catch {
      return undefined; // storage that refuses holds nothing
    }
  }

  return {
    get: () => read(parsed(stored())),
    set(value) {
      const text = value === undefined || typeof value === 'string' ? (value as string | undefined) : JSON.stringify(value);
      try {
        if (text === undefined) localStorage.removeItem(key);
        else localStorage.setItem(key, text);
        refused = undefined;
      } catch {
        refused = { text };
      }
    },
  };
}

/** For values by name or id: those that `is` takes for one, the others are left out. */
export const recordOf =
  <T>(is: (value: unknown) => value is T) =>
  (stored: unknown): Record<string, T> =>
    Object.fromEntries(Object.entries(record(stored)).filter((entry): entry is [string, T] => is(entry[1])));

export const isTrue = (value: unknown): value is true => value === true;
export const textsOf = (stored: unknown): string[] => (Array.isArray(stored) ? stored.filter(isText) : []);
