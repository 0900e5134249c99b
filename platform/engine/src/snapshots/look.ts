/** How files look without reading them, and what that tells. */
import { accessSync, constants, lstatSync, type Stats } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { slashes } from '../tools/places';
import { namesIn, onDisk, targetOf } from './names';

export interface Look {
  /** Kind and rights. */
  mode: number;
  size: number;
  /** When it was last written, made, and touched in any way: in ms since 1970, with fractions. */
  time: number;
  born: number;
  changed: number;
  inode: number;
  /** Where a link leads. */
  to?: string;
  /** Written again without looking any different. */
  edition?: number;
}

const TYPE = 0o170000;
export const isFolder = ({ mode }: Look) => (mode & TYPE) === 0o040000;
export const isLink = ({ mode }: Look) => (mode & TYPE) === 0o120000;
export const isFile = ({ mode }: Look) => (mode & TYPE) === 0o100000;
export const rights = ({ mode }: Look) => mode & 0o7777;

/** The same for a file under every name it ever has. */
export const identityOf = ({ inode, born }: Pick<Look, 'inode' | 'born'>) => `${inode}-${born}`;
/** The same as long as nobody writes into it. Disks give the numbers of deleted files to new ones, which are born later. */
export const versionOf = (look: Look) => `${identityOf(look)}-${look.size}-${look.time}${look.edition === undefined ? '' : `-${look.edition}`}`;

/** Nobody has touched it between two looks. */
export const isUntouched = (a: Look, b: Look) =>
  a.changed === b.changed && a.time === b.time && a.size === b.size && a.inode === b.inode && a.born === b.born && a.mode === b.mode && a.to === b.to;

export function statsOf(path: string): Stats | null {
  try {
    return lstatSync(onDisk(path), { throwIfNoEntry: false }) ?? null;
  } catch {
    return null; // closed to us, or a file where a folder was
  }
}

/** Whether there is a file, or a folder that isn't empty. */
export function holdsFiles(path: string): boolean {
  const found = statsOf(path);
  if (!found?.isDirectory()) return found !== null;
  try {
    return namesIn(path).some((name) => holdsFiles(join(path, name)));
  } catch {
    return true; // closed to us
  }
}

/** Null for what isn't there, and for sockets and devices, which nobody can bring back. */
export function lookAt(path: string): Look | null {
  const found = statsOf(path);
  if (!found || !(found.isFile() || found.isDirectory() || found.isSymbolicLink())) return null;
  const { mode, size, mtimeMs: time, birthtimeMs: born, ctimeMs: changed, ino: inode } = found;
  if (found.isDirectory()) return { mode, size: 0, time: 0, born, changed: 0, inode };
  const look = { mode, size, time, born, changed, inode };
  try {
    return found.isSymbolicLink() ? { ...look, to: targetOf(path) } : look;
  } catch {
    return null; // gone meanwhile
  }
}

/** What lies beyond a link is none of the folder's. */
export function isBeyondLink(root: string, file: string): boolean {
  const folder = dirname(file);
  return folder !== '.' && (statsOf(join(root, folder))?.isSymbolicLink() === true || isBeyondLink(root, folder));
}

/** Whether one of our own folders lacks rights that its owner `needs`, or lies in one that we can't enter. Nothing is closed to an administrator. */
export function isClosed(path: string, needs = 0o700): boolean {
  const user = process.geteuid?.();
  if (!user) return false;
  const found = statsOf(path);
  if (!found) return dirname(path) !== path && isClosed(dirname(path), 0o100);
  return found.isDirectory() && found.uid === user && (found.mode & needs) !== needs;
}

/** Containers leave folders of another user in projects: only an administrator may change what is in them. */
export function isOthersFolder(path: string): boolean {
  const found = statsOf(path);
  if (!found?.isDirectory() || found.uid === process.geteuid?.()) return false;
  try {
    accessSync(onDisk(path), constants.W_OK);
    return false;
  } catch {
    return true;
  }
}

const BATCH = 400;
/** Other chats are streaming meanwhile. */
export const pause = () => new Promise<void>((done) => setImmediate(done));

/** Everything below a folder by its path, with forward slashes; null when it is more than `most`. `own`: left out. */
export async function lookOver(root: string, own: ReadonlySet<string>, most: number): Promise<{ found: Map<string, Look>; closed: string[] } | null> {
  // The folder itself goes by the empty name.
  const itself = lookAt(root);
  const found = new Map<string, Look>(itself ? [['', itself]] : []);
  const closed: string[] = [];
  const left = new Set([...own].map((path) => slashes(relative(root, path))));
  const folders = [''];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    let names: string[] = [];
    try {
      names = namesIn(`${root}/${folder}`);
    } catch (error) {
      if (['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')) closed.push(folder);
    }
    let isSeen = true;
    for (const name of names) {
      const file = folder ? `${folder}/${name}` : name;
      const look = left.has(file) ? null : lookAt(`${root}/${file}`);
      if (!look) isSeen = false;
      if (!look) continue;
      found.set(file, look);
      if (found.size > most) return null;
      if (found.size % BATCH === 0) await pause();
      if (isFolder(look)) folders.push(file);
    }
    // Its names can be read, but nothing else.
    if (!isSeen && isClosed(`${root}/${folder}`, 0o100)) closed.push(folder);
  }
  return { found, closed };
}
