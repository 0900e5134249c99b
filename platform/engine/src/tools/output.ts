import { mkdirSync, mkdtempSync } from 'node:fs';
import { readdir, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const PREFIX = 'agent-vantle-output-';
const KEPT_FOR = 7 * 24 * 3_600_000;

/** Where texts too long for the conversation are kept whole, readable by the agent without a question. */
export interface OutputFolder {
  path(): string;
  /** Folders to read from without asking: none before the first long text. */
  open(): string[];
  /** The text itself when short enough, else its two ends and the name of the file with all of it. */
  fit(text: string, name: string): Promise<{ text: string; truncated: boolean }>;
}

export const LIMIT = 30_000;

/** Both ends count: a command says what it does first and how it ended last. */
export function shorten(head: string, tail: string, left: number, file: string | null): string {
  const where = file ? ` The whole text is in ${file}: search it with grep, or read parts of it with read (offset, limit).` : '';
  return `${head}\n\n[... ${left.toLocaleString('en')} characters left out here.${where} ...]\n\n${tail}`;
}

export function createOutputFolder(parent = tmpdir()): OutputFolder {
  let folder: string | null = null;
  let number = 0;

  const path = () => {
    if (folder) {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      return folder;
    }
    folder = mkdtempSync(join(parent, PREFIX));
    void removeOld(parent);
    return folder;
  };

  return {
    path,
    open: () => (folder ? [folder] : []),
    async fit(text, name) {
      if (text.length <= LIMIT) return { text, truncated: false };
      const file = join(path(), `${name}-${++number}.txt`);
      await writeFile(file, text, { mode: 0o600 });
      const half = LIMIT / 2;
      return { text: shorten(text.slice(0, half), text.slice(-half), text.length - LIMIT, file), truncated: true };
    },
  };
}

/** Chats may name these files for days, so they outlive the engine, but not for ever. */
async function removeOld(parent: string): Promise<void> {
  const names = await readdir(parent).catch(() => []);
  for (const name of names.filter((each) => each.startsWith(PREFIX))) {
    const path = join(parent, name);
    const found = await stat(path).catch(() => null);
    if (found && Date.now() - found.mtimeMs > KEPT_FOR) await rm(path, { recursive: true, force: true }).catch(() => undefined); // another user's
  }
}
