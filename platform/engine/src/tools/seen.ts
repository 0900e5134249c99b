import { stat } from 'node:fs/promises';

/** Which version of each file a chat knows: what came since is lost when the whole file is written anew from memory. */
export function createSeen() {
  const chats = new Map<string, Map<string, string>>();
  const versionOf = (path: string) =>
    stat(path).then(
      ({ size, mtimeMs }) => `${size} ${mtimeMs}`,
      () => 'gone',
    );
  return {
    async note(chat: string, path: string): Promise<void> {
      const files = chats.get(chat) ?? new Map<string, string>();
      chats.set(chat, files.set(path, await versionOf(path)));
    },
    /** Files that the chat never looked at count as unchanged. */
    async isOutdated(chat: string, path: string): Promise<boolean> {
      const known = chats.get(chat)?.get(path);
      return known !== undefined && known !== (await versionOf(path));
    },
    forget: (chat: string) => void chats.delete(chat),
  };
}

export type Seen = ReturnType<typeof createSeen>;
