/** What has come into being or changed in a folder since a moment. */
import { readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { endsIn, RESULTS } from '@agent-vantle/contract/file-kinds';

const RESULT = endsIn(RESULTS);
const BUILT = new Set(['node_modules', 'dist', 'build', '__pycache__', 'venv', 'target']);
const DEEPEST = 5;
const MOST_FILES = 120;
const MOST_FOLDERS = 5000;
/** One after the other, tens of thousands of files would take seconds. */
const TOGETHER = 64;
/** The clock of file systems ticks in coarser steps. */
const SLACK_MS = 20;

export interface Changes {
  /** Finished work, newest first. */
  files: string[];
  /** Anything at all was made, moved or removed. */
  any: boolean;
}

/** `named` are paths that may lie outside the folder. */
export async function changesSince(root: string, moment: number, named: string[] = []): Promise<Changes> {
  const since = moment - SLACK_MS;
  const found = new Map<string, number>();
  let folders = 0;
  let any = false;

  const changedAt = async (path: string) => (await stat(path).catch(() => null))?.mtimeMs ?? 0;

  async function note(path: string): Promise<void> {
    const file = await stat(path).catch(() => null);
    if (file?.isFile() && file.mtimeMs >= since) found.set(path, file.mtimeMs);
  }

  async function walk(folder: string, depth: number): Promise<void> {
    folders += 1;
    if (depth > DEEPEST || folders > MOST_FOLDERS || found.size >= 4 * MOST_FILES) return;
    // Whatever comes, goes or gets another name changes its folder's time.
    any ||= (await changedAt(folder)) >= since;
    const entries = (await readdir(folder, { withFileTypes: true }).catch(() => [])).filter(({ name }) => !name.startsWith('.'));
    const files = entries.filter((entry) => entry.isFile() && RESULT.test(entry.name)).map(({ name }) => join(folder, name));
    for (let from = 0; from < files.length && found.size < 4 * MOST_FILES; from += TOGETHER) await Promise.all(files.slice(from, from + TOGETHER).map(note));
    for (const entry of entries) if (entry.isDirectory() && !BUILT.has(entry.name)) await walk(join(folder, entry.name), depth + 1);
  }

  await walk(root, 0);
  for (const path of new Set(named.filter((path) => RESULT.test(path)).map((path) => resolve(root, path)))) if (!found.has(path)) await note(path);
  const files = [...found].sort(([, a], [, b]) => b - a).map(([path]) => path);
  return { files: files.slice(0, MOST_FILES), any: any || files.length > 0 };
}
