/** Skill folders on the disk: what is in them, and the few ways in which they change. */
import { createHash } from 'node:crypto';
import { cpSync, existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, realpathSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { putInPlaceSync } from '@agent-vantle/system/files';
import { writeAtomic } from '../../base/atomic-file';

/** Everything that changes the disk goes through these, so that a test can stop at any of them. */
export interface Changes {
  makeFolder(path: string): void;
  copy(from: string, to: string): void;
  rename(from: string, to: string): void;
  remove(path: string): void;
  write(file: string, text: string, options?: { keepDamaged?: boolean }): void;
}

/** Left behind by running a script or looking into a folder: no edit of anybody's. */
export const GENERATED = new Set(['__pycache__', '.DS_Store', 'Thumbs.db', 'desktop.ini']);

export const changes: Changes = {
  makeFolder: (path) => void mkdirSync(path, { recursive: true }),
  copy(from, to) {
    // Links inside a skill go on leading to its own files; a skill that is a link itself leads where it did.
    const verbatimSymlinks = !lstatSync(from).isSymbolicLink();
    cpSync(from, to, { recursive: true, verbatimSymlinks, filter: (path) => !GENERATED.has(basename(path)) });
  },
  rename: putInPlaceSync,
  remove: (path) => rmSync(path, { recursive: true, force: true }),
  write: (file, text, options) => writeAtomic(file, text, options),
};

export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    // A folder that is missing or closed to us holds nothing we could use.
    return [];
  }
}

/** Also true for a link whose target is gone, which still takes up the name. */
export const present = (path: string): boolean => namesIn(dirname(path)).includes(basename(path));

export const holdsSkill = (folder: string): boolean => existsSync(join(folder, 'SKILL.md'));

export function readable(path: string): boolean {
  try {
    if (statSync(realpathSync(path)).isDirectory()) readdirSync(path);
    return true;
  } catch {
    return false;
  }
}

export const unreadableNames = (folder: string): string[] => namesIn(folder).filter((name) => !readable(join(folder, name)));

function walk(folder: string, visit: (path: string, relative: string) => void, prefix = ''): void {
  const entries = readdirSync(folder, { withFileTypes: true }).filter(({ name }) => !GENERATED.has(name));
  for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) walk(path, visit, `${prefix}${entry.name}/`);
    else visit(path, prefix + entry.name);
  }
}

/** Names and sizes: quick enough for every start. */
export function fingerprint(folder: string): string {
  const items: string[] = [];
  walk(folder, (path, relative) => items.push(`${relative}:${statSync(path).size}`));
  return items.join('|');
}

/** Names and contents: asked before a copy is replaced or deleted, as an edit may keep every size. */
export function contentDigest(folder: string): string {
  const hash = createHash('sha256');
  walk(folder, (path, relative) => {
    const content = lstatSync(path).isSymbolicLink() ? readlinkSync(path) : readFileSync(path);
    hash.update(`${relative}\0${content.length}\0`).update(content);
  });
  return hash.digest('hex');
}

export function lastChange(folder: string): number {
  let latest = 0;
  walk(folder, (path) => {
    latest = Math.max(latest, lstatSync(path).mtimeMs);
  });
  return latest;
}
