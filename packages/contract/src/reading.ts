/** Readers of values that come from elsewhere (a page, a file, a service): each gives a value of its type, whatever it gets. */

export type Reader<T> = (value: unknown) => T;

export const isText = (value: unknown): value is string => typeof value === 'string';
export const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);

export const record = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});

/** What was thrown, in words. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error ?? ''));

/** A text of at most `limit` characters; what is none becomes the empty one. */
export const text = (value: unknown, limit = 4096): string => (typeof value === 'string' ? value.slice(0, limit) : '');

export const textOf =
  (limit = 4096): Reader<string> =>
  (value) =>
    text(value, limit);

export const maybeText =
  (limit = 4096): Reader<string | undefined> =>
  (value) =>
    text(value, limit) || undefined;

export const flag: Reader<boolean> = (value) => value === true;

/** A flag that may be left open. */
export const maybeFlag: Reader<boolean | undefined> = (value) => (typeof value === 'boolean' ? value : undefined);

export const number =
  (least = 0, most = Number.MAX_SAFE_INTEGER): Reader<number> =>
  (value) =>
    Math.min(most, Math.max(least, Number(value) || 0));

export const maybeNumber =
  (least = 0, most = Number.MAX_SAFE_INTEGER): Reader<number | undefined> =>
  (value) =>
    typeof value === 'number' && value >= least && value <= most ? value : undefined;

export const oneOf =
  <const T extends string>(choices: readonly T[]): Reader<T | undefined> =>
  (value) =>
    choices.find((known) => known === value);

export const listOf =
  <T>(read: Reader<T>, most = 1000): Reader<T[]> =>
  (value) =>
    Array.isArray(value) ? value.slice(0, most).map(read) : [];

/** Only the named fields, and of those only what their readers could read. */
export const fields =
  <T extends object>(readers: { [K in keyof T]-?: Reader<T[K]> }): Reader<T> =>
  (value) => {
    const given = record(value);
    const read = Object.entries<Reader<unknown>>(readers).map(([key, reader]) => [key, reader(given[key])]);
    return Object.fromEntries(read.filter(([, entry]) => entry !== undefined)) as T;
  };

export const bytes: Reader<Uint8Array> = (value) =>
  value instanceof Uint8Array ? value : value instanceof ArrayBuffer ? new Uint8Array(value) : new Uint8Array();

/** For values whose exact rules stand with their handler. */
export const untouched = <T>(value: unknown): T => value as T;

/** A skill's description as its author wrote it: in the file, quotes and backslashes in it have a backslash before them. */
export const descriptionText = (written: string): string => written.replace(/\\(["\\])/g, '$1');
