import { statSync } from 'node:fs';
import { versionOf } from '@agent-vantle/system/files';

/** Which version of each file a chat knows: whatever else is in it is lost when the whole file is written anew from memory. */
export function createSeen() {
  const chats = new Map<string, Map<string, string>>();
  return {
    note(chat: string, path: string, version = versionOf(path)): void {
      const files = chats.get(chat) ?? new Map<string, string>();
      chats.set(chat, files.set(path, version));
    },
    /** A file that it never looked at may be as it was when the chat began. */
    isCurrent(chat: string, path: string, began: number): boolean {
      const known = chats.get(chat)?.get(path);
      return known ? known === versionOf(path) : Math.floor(statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) <= began;
    },
    forget: (chat: string) => void chats.delete(chat),
  };
}

export type Seen = ReturnType<typeof createSeen>;
