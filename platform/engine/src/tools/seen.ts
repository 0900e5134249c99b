import { statSync } from 'node:fs';
import { versionOf } from '@agent-vantle/system/files';

interface Known {
  versions: Map<string, string>;
  commands: { from: number; to: number }[];
}

/** Which version of each file a chat knows: whatever else is in it is lost when the whole file is written anew from memory. */
export function createSeen() {
  const chats = new Map<string, Known>();
  function knownTo(chat: string): Known {
    const known: Known = chats.get(chat) ?? { versions: new Map(), commands: [] };
    chats.set(chat, known);
    return known;
  }
  return {
    note: (chat: string, path: string, version = versionOf(path)) => void knownTo(chat).versions.set(path, version),
    noteCommand: (chat: string, from: number) => void knownTo(chat).commands.push({ from, to: Date.now() }),
    /** A file that it never looked at is known as it was when the chat began, or as the chat's own commands made it. */
    isCurrent(chat: string, path: string, began: number): boolean {
      const { versions, commands } = knownTo(chat);
      if (versions.has(path)) return versions.get(path) === versionOf(path);
      const saved = Math.floor(statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0);
      return saved <= began || commands.some(({ from, to }) => from <= saved && saved <= to);
    },
    forget: (chat: string) => void chats.delete(chat),
  };
}

export type Seen = ReturnType<typeof createSeen>;
