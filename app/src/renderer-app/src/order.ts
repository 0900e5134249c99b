/** Newest first, for chats and folders. */

export interface Dated {
  updatedAt?: number;
  createdAt?: number;
}

/** A chat without any time is brand new. */
export const recency = (record: Dated, now = Date.now()): number => record.updatedAt || record.createdAt || now;

export const newestFirst = <T extends Dated>(list: readonly T[], now = Date.now()): T[] => [...list].sort((a, b) => recency(b, now) - recency(a, now));

/** Folders without chats show the most recently connected first. */
export function foldersNewestFirst(folders: readonly string[], newestChat: (folder: string) => number): string[] {
  return [...folders].reverse().sort((a, b) => newestChat(b) - newestChat(a));
}
