/** The private copies of attached documents, which go with the last chat that they were sent to. */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';

/** An empty file of this name beside a copy says which chat has it. */
const MARK = '.chat-';

export type KeptAttachments = ReturnType<typeof createKeptAttachments>;

export function createKeptAttachments(root: string) {
  /** The folder that was made for one attachment. */
  function folderOf(path: string): string | null {
    const [folder, file] = relative(root, path).split(sep);
    return folder && file && folder !== '..' ? join(root, folder) : null;
  }

  const marksIn = (folder: string) => readdirSync(folder).filter((name) => name.startsWith(MARK));

  function removeUnused(folder: string): void {
    if (marksIn(folder).length === 0) rmSync(folder, { recursive: true, force: true });
  }

  return {
    sent(chat: string, path: string): void {
      const folder = folderOf(path);
      if (folder) writeFileSync(join(folder, MARK + chat), '');
    },
    /** `unsent`: what still waited in the chat's message box. */
    forget(chat: string, unsent: readonly string[] = []): void {
      mkdirSync(root, { recursive: true, mode: 0o700 });
      for (const entry of readdirSync(root, { withFileTypes: true })) {
        const folder = join(root, entry.name);
        if (!entry.isDirectory()) continue;
        if (!marksIn(folder).includes(MARK + chat)) continue;
        rmSync(join(folder, MARK + chat));
        removeUnused(folder);
      }
      for (const path of unsent) {
        const folder = folderOf(path);
        if (folder && existsSync(folder)) removeUnused(folder);
      }
    },
  };
}
