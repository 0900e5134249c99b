/**
 * The one way in which the application and its tool servers write into a person's folders. Whoever made the folder may
 * have put links anywhere in it, and may move them while a file is written: nothing leads out of the folder, what was
 * there keeps its mode, a file is there whole or not at all, and none is written over that somebody saved since the work on it began.
 */
import { randomBytes } from 'node:crypto';
import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  fchmodSync,
  lstatSync,
  mkdirSync,
  openSync,
  realpathSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { openInOffice, putInPlaceSync, versionOf } from '@agent-vantle/system/files';
import { isClosed, isShared } from '@agent-vantle/system/own-folder';
import { insideFolder } from './inside';
import { knownVersion, noteWritten } from './written-files';

/** Why a file isn't written, in a sentence for the agent and the person. */
export class WriteRefused extends Error {
  override name = 'WriteRefused';
}

interface WriteOptions {
  /** Only where nothing is yet: what stands there fails the write with the code EEXIST. */
  fresh?: boolean;
}

const DEVICE = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[0-9¹²³])\s*(?:\.|$)/i;

/** Windows takes such names for a device, for a hidden part of another file, or for another name. */
export const isWindowsTrap = (name: string): boolean => DEVICE.test(name) || /[:*?"<>|]|[. ]$/.test(name);

function entryAt(path: string): Stats | null {
  return lstatSync(path, { throwIfNoEntry: false }) ?? null;
}

function missing(path: string): boolean {
  try {
    return !entryAt(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') throw new WriteRefused(`${dirname(path)} is a file, not a folder.`);
    throw error;
  }
}

function realPlace(path: string): string {
  if (missing(path)) {
    const name = basename(path);
    if (process.platform === 'win32' && isWindowsTrap(name)) throw new WriteRefused(`"${name}" is no name for a file on Windows.`);
    return dirname(path) === path ? path : join(realPlace(dirname(path)), name);
  }
  try {
    return realpathSync.native(path);
  } catch {
    throw new WriteRefused(`${path} is a link that leads nowhere.`);
  }
}

const realFolders = (folders: string | string[]): string[] =>
  [folders]
    .flat()
    .filter((folder) => existsSync(folder))
    .map((folder) => realpathSync.native(folder));

/** Where a file written to this path would lie, links followed; null when that is outside the folders, in the application's own, or among what all chats use. */
export function placeIn(folders: string | string[], path: string): string | null {
  const place = realPlace(resolve(path));
  if (isClosed(place) || !realFolders(folders).some((folder) => insideFolder(place, folder) && !isShared(place, folder))) return null;
  knownVersion(place);
  return place;
}

function allowed(folders: string | string[], path: string): string {
  const place = placeIn(folders, path);
  if (place) return place;
  throw new WriteRefused(`${path} leads out of the folder.`);
}

interface Held {
  /** Leads to this very folder, whatever happens to its name in the meantime. */
  path: string;
  release(): void;
}

const CAN_HOLD = process.platform === 'linux' && existsSync('/proc/self/fd');

/** Makes the folder where it is missing. */
function hold(folders: string[], folder: string): Held {
  if (!entryAt(folder)) {
    const parent = hold(folders, dirname(folder));
    try {
      const path = join(parent.path, basename(folder));
      if (!entryAt(path)) mkdirSync(path);
      return holdExisting(folders, path);
    } finally {
      parent.release();
    }
  }
  return holdExisting(folders, folder);
}

function holdExisting(folders: string[], folder: string): Held {
  if (existsSync(folder) && !statSync(folder).isDirectory()) throw new WriteRefused(`${folder} is a file, not a folder.`);
  const handle = CAN_HOLD ? openSync(folder, constants.O_RDONLY | constants.O_DIRECTORY) : null;
  const release = () => void (handle !== null && closeSync(handle));
  try {
    const path = handle === null ? realpathSync.native(folder) : `/proc/self/fd/${handle}`;
    const real = realpathSync.native(path);
    if (!folders.some((root) => insideFolder(real, root))) throw new WriteRefused('A link leads out of the folder.');
    return { path, release };
  } catch (error) {
    release();
    throw error;
  }
}

function open(given: string | string[], path: string, { fresh = false }: WriteOptions) {
  const place = allowed(given, path);
  const known = knownVersion(place);
  const folder = hold(realFolders(given), dirname(place));
  const target = join(folder.path, basename(place));
  // Its name can't be foreseen, and whoever fills it makes it anew: nothing can lie in wait there.
  const draft = join(folder.path, `.av-${randomBytes(9).toString('hex')}${extname(place).slice(0, 20)}`);

  function checkVersion(): void {
    if (versionOf(target) !== known)
      throw new WriteRefused(
        `${basename(place)} was changed by someone else meanwhile, so it was left as it is. Read it again and repeat the change, or take another name.`,
      );
  }

  function check(): Stats | null {
    const there = entryAt(target);
    if (!there) return null;
    if (fresh) throw Object.assign(new WriteRefused(`${basename(place)} exists already.`), { code: 'EEXIST' });
    if (there.isDirectory()) throw new WriteRefused(`${basename(place)} is a folder, not a file.`);
    if (!there.isFile()) throw new WriteRefused(`${basename(place)} is not an ordinary file.`);
    // Whoever works on it there could no longer save.
    const isOpen = openInOffice(target);
    if (isOpen) throw new WriteRefused(isOpen);
    try {
      accessSync(target, constants.W_OK);
    } catch {
      throw new WriteRefused(`${basename(place)} is write-protected.`);
    }
    return there;
  }

  function finish(): string {
    const there = check();
    if (there && process.platform !== 'win32') {
      const handle = openSync(draft, constants.O_RDONLY | constants.O_NOFOLLOW);
      try {
        fchmodSync(handle, there.mode & 0o777);
      } finally {
        closeSync(handle);
      }
    }
    // Takes the name first: two writers that look at the same moment would both find it free.
    if (fresh) closeSync(openSync(target, 'wx'));
    try {
      putInPlaceSync(draft, target, fresh ? undefined : checkVersion);
    } catch (error) {
      if (fresh) rmSync(target, { force: true });
      throw error;
    }
    noteWritten(place);
    return place;
  }

  function close(): void {
    try {
      rmSync(draft, { force: true });
    } finally {
      folder.release();
    }
  }

  try {
    check();
  } catch (error) {
    folder.release();
    throw error;
  }
  return { draft, finish, close };
}

/** Makes a folder, with those above it that are missing. */
export function makeFolderIn(folders: string | string[], path: string): void {
  const place = allowed(folders, path);
  hold(realFolders(folders), place).release();
  noteWritten(place);
}

/** Makes missing folders, too. Answers where the file really lies. */
export function writeInto(folders: string | string[], path: string, data: string | Uint8Array, options: WriteOptions = {}): string {
  const file = open(folders, path, options);
  try {
    writeFileSync(file.draft, data, { flag: 'wx', flush: true });
    return file.finish();
  } finally {
    file.close();
  }
}

/** For what is copied or comes in pieces: `fill` makes the file at the path it is given, and fails where something is. */
export async function fillInto(
  folders: string | string[],
  path: string,
  fill: (draft: string) => Promise<unknown>,
  options: WriteOptions = {},
): Promise<string> {
  const file = open(folders, path, options);
  try {
    await fill(file.draft);
    return file.finish();
  } finally {
    file.close();
  }
}
