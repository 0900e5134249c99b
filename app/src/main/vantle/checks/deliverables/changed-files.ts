/** The files that a job has produced or changed, newest first. */
import { readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';

const DELIVERABLE = /\.(?:png|jpe?g|webp|gif|zip|docx|xlsx|pdf|html?)$/i;
const BUILT = new Set(['node_modules', 'dist', 'build', '__pycache__', 'venv', 'target']);
const DEEPEST = 5;
const MOST_FILES = 120;
const MOST_FOLDERS = 5000;
const TOO_LARGE = 60 * 1024 * 1024;
/** One after the other, tens of thousands of files would take seconds. */
const TOGETHER = 64;
/** File systems keep coarser times than the clock. */
const SLACK_MS = 1000;

export interface ChangedOptions {
  /** Paths that the agent's steps name, which may lie outside the folder. */
  named?: string[];
  max?: number;
  /** The files that count. */
  kind?: RegExp;
}

export async function changedFiles(root: string, since: number, { named = [], max = MOST_FILES, kind = DELIVERABLE }: ChangedOptions = {}): Promise<string[]> {
  const found = new Map<string, number>();
  let folders = 0;

  async function note(path: string): Promise<void> {
    const file = await stat(path).catch(() => null);
    if (file?.isFile() && file.mtimeMs >= since - SLACK_MS && file.size < TOO_LARGE) found.set(path, file.mtimeMs);
  }

  async function walk(folder: string, depth: number): Promise<void> {
    folders += 1;
    if (depth > DEEPEST || folders > MOST_FOLDERS || found.size >= 4 * max) return;
    const entries = (await readdir(folder, { withFileTypes: true }).catch(() => [])).filter(({ name }) => !name.startsWith('.'));
    const files = entries.filter((entry) => entry.isFile() && kind.test(entry.name)).map(({ name }) => join(folder, name));
    for (let from = 0; from < files.length && found.size < 4 * max; from += TOGETHER) await Promise.all(files.slice(from, from + TOGETHER).map(note));
    for (const entry of entries) if (entry.isDirectory() && !BUILT.has(entry.name)) await walk(join(folder, entry.name), depth + 1);
  }

  await walk(root, 0);
  const outside = new Set(named.filter((path) => kind.test(path)).map((path) => resolve(root, path)));
  for (const path of outside) if (!found.has(path)) await note(path);
  return [...found]
    .sort(([, a], [, b]) => b - a)
    .slice(0, max)
    .map(([path]) => path);
}
