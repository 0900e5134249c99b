import { createHash } from 'node:crypto';
import { statSync } from 'node:fs';

interface Known {
  paths: Set<string>;
  contents: Set<string>;
  commands: { from: number; to: number }[];
}

/** How much of a file tells it from others: more is never written from memory. */
export const TELLING = 8 * 1024 * 1024;
const contentKey = (data: Buffer) => createHash('sha256').update(data.subarray(0, TELLING)).digest('base64');

/** Which contents of files a chat knows: whatever else is in one is lost when the whole file is written anew from memory. */
export function createSeen() {
  const chats = new Map<string, Known>();
  function knownTo(chat: string): Known {
    const known: Known = chats.get(chat) ?? { paths: new Set(), contents: new Set(), commands: [] };
    chats.set(chat, known);
    return known;
  }
  return {
    note(chat: string, path: string, data: Buffer): void {
      const { paths, contents } = knownTo(chat);
      paths.add(path);
      contents.add(contentKey(data));
    },
    noteCommand: (chat: string, from: number) => void knownTo(chat).commands.push({ from, to: Date.now() }),
    /** A file that it never looked at is known as it was when the chat began, or as the chat's own commands made it. */
    isCurrent(chat: string, path: string, data: Buffer, began: number): boolean {
      const { paths, contents, commands } = knownTo(chat);
      // It may have been moved since, or put back as it was before.
      if (contents.has(contentKey(data))) return true;
      if (paths.has(path)) return false;
      const saved = Math.floor(statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0);
      return saved <= began || commands.some(({ from, to }) => from <= saved && saved <= to);
    },
    forget: (chat: string) => void chats.delete(chat),
  };
}

export type Seen = ReturnType<typeof createSeen>;
