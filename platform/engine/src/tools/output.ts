/** Texts that are too long for the conversation. */
import { randomBytes } from 'node:crypto';
import { lstatSync, mkdirSync, mkdtempSync } from 'node:fs';
import { readdir, rm, rmdir, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const KEPT_FOR = 7 * 24 * 3_600_000;
export const LIMIT = 30_000;

/** Where texts too long for the conversation are kept whole; the agent may read those of its own chat without a question. */
export interface OutputFolder {
  /** A chat's own part, which goes with the chat. */
  of(chat: string): ChatOutput;
  forget(chat: string): Promise<void>;
}

export interface ChatOutput {
  /** Where it is or will be. */
  place(): string;
  /** The same, made where it is missing. */
  path(): string;
  /** The text itself when short enough, else its two ends and the name of the file with all of it. */
  fit(text: string, name: string, limit?: number): Promise<{ text: string; truncated: boolean }>;
  keep(data: string | Buffer, name: string, ending?: string): Promise<string>;
}

/** Both ends count: a command says what it does first and how it ended last. */
export function shorten(head: string, tail: string, left: number, file: string | null): string {
  const where = file ? ` The whole text is in ${file}: search it with grep, or read parts of it with read (offset, limit).` : '';
  return `${head}\n\n[... ${left.toLocaleString('en')} characters left out here.${where} ...]\n\n${tail}`;
}

/**
 * The same folder for every engine of a person: chats name its files for days. Its name begins unlike those of the application's
 * other temporary folders, which are open to every chat.
 */
export function createOutputFolder(parent = tmpdir()): OutputFolder {
  const user = process.getuid?.() ?? 'files';
  let folder = join(parent, `chat-output-${user}`);
  let isOld = true;

  const path = () => {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const found = lstatSync(folder);
    // The temporary folder is open to all users: one that somebody else made there is not ours to write to.
    const isOurs = found.isDirectory() && (process.getuid === undefined || (found.uid === user && (found.mode & 0o077) === 0));
    if (!isOurs) folder = mkdtempSync(`${folder}-`);
    if (isOld) void removeOld(folder);
    isOld = false;
    return folder;
  };

  return {
    of(chat) {
      const place = () => join(path(), chat);
      const own = () => {
        const made = place();
        mkdirSync(made, { recursive: true, mode: 0o700 });
        return made;
      };
      const keep: ChatOutput['keep'] = async (data, name, ending = '') => {
        const file = join(own(), `${name}-${randomBytes(6).toString('hex')}${ending}`);
        await writeFile(file, data, { mode: 0o600 });
        return file;
      };
      return {
        place,
        path: own,
        keep,
        async fit(text, name, limit = LIMIT) {
          if (text.length <= limit) return { text, truncated: false };
          const saved = await keep(text, name, '.txt').catch(() => null); // a full disk: the two ends are still worth having
          const half = limit / 2;
          return { text: shorten(text.slice(0, half), text.slice(-half), text.length - limit, saved), truncated: true };
        },
      };
    },
    forget: (chat) => rm(join(path(), chat), { recursive: true, force: true }),
  };
}

async function removeOld(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    const found = await stat(path).catch(() => null); // removed by another engine
    if (found?.isDirectory()) await removeOld(path);
    if (!found || Date.now() - found.mtimeMs <= KEPT_FOR) continue;
    if (found.isDirectory())
      await rmdir(path).catch(() => undefined); // a file there is still written to
    else await rm(path, { force: true });
  }
}
