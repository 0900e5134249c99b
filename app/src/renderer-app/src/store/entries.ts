/** Entries of a chat have its id first in their keys. */
export const withoutChat = <T>(entries: Readonly<Record<string, T>>, chatId: string): Readonly<Record<string, T>> =>
  Object.fromEntries(Object.entries(entries).filter(([key]) => !key.startsWith(`${chatId}\n`)));

/** The record without one entry; the same record when it holds none. */
export function without<T>(entries: Readonly<Record<string, T>>, key: string): Readonly<Record<string, T>> {
  if (!Object.hasOwn(entries, key)) return entries;
  const { [key]: _gone, ...rest } = entries;
  return rest;
}
