/** Where a path leads, and leave to go there. */
import { lstat, readlink, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { PlaceUse } from '@agent-vantle/contract';
import { isClosed, isShared } from '@agent-vantle/system/own-folder';
import { type ToolContext, ToolError } from '../tool';
import { type FileChange, fileChange } from './file-change';

export const slashes = (path: string) => (sep === '\\' ? path.replaceAll('\\', '/') : path);

export function isWithin(path: string, folder: string): boolean {
  const way = relative(folder, path);
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}

/** The path as a person or a model writes it: relative to the chat's folder, with "~", or as a file address. */
export function written(directory: string, path: string): string {
  if (path.includes('\0')) throw new ToolError('A path cannot hold a zero character.', 'invalid_input');
  if (path === '~' || path.startsWith('~/') || path.startsWith('~\\')) return join(homedir(), path.slice(1));
  if (path.startsWith('file://')) {
    try {
      return fileURLToPath(path);
    } catch {
      throw new ToolError(`"${path}" is no usable file address: give a plain path.`, 'invalid_input');
    }
  }
  return resolve(directory, path);
}

/** A name is bytes, and may be no text. Then nobody can tell where it leads, and whoever reads it has to ask. */
export const isText = (name: string): boolean => !name.includes('\uFFFD');

/** Where a path really leads, links resolved; the part that doesn't exist yet is kept as written. */
export async function real(path: string, hops = 0): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    // Too long from the root on: a command may still get there from its folder, and nobody can tell where that leads.
    if ((error as NodeJS.ErrnoException).code === 'ENAMETOOLONG' && Buffer.byteLength(basename(path)) < 256) return parse(path).root;
    const parent = dirname(path);
    if (parent === path) return path;
    const place = join(await real(parent, hops), basename(path));
    // A link to something that doesn't exist yet: writing through it creates its target.
    const isLink = await lstat(place).then(
      (found) => found.isSymbolicLink(),
      () => false,
    );
    if (!isLink) return place;
    if (hops > 20) throw new ToolError(`${path} is a link that leads in a circle.`, 'invalid_path');
    const target = await readlink(place);
    return isText(target) ? real(resolve(dirname(place), target), hops + 1) : parse(place).root;
  }
}

export interface Place {
  /** Links resolved: this is what is opened, so the file asked about is the file used. */
  path: string;
  /** How results and permission rules name it: relative to the chat's folder when inside, with forward slashes. */
  name: string;
  inside: boolean;
}

/** On Windows a mere look at another computer's folder signs in there: the person is asked first. */
const isRemote = (place: string, directory: string) => process.platform === 'win32' && /^[\\/]{2}/.test(place) && !isWithin(place, directory);

export async function locate(directory: string, path: string): Promise<Place> {
  const root = await real(directory);
  const given = written(directory, path);
  const place = isRemote(given, directory) ? given : await real(given);
  const inside = isWithin(place, root);
  return { path: place, name: slashes(inside ? relative(root, place) : place) || '.', inside };
}

const folderPattern = (folder: string) => `${slashes(folder).replace(/\/$/, '')}/*`;

export interface Outside {
  folders: string[];
  /** What exactly is used there: the person may have named one file only. */
  places: string[];
  /** What is done with each; left out by tools whose name says it. */
  uses?: PlaceUse[];
  /** It may lead anywhere else, too: something in a command can't be known before it runs. */
  isOpen?: boolean;
}

/** `told`: what the person sees of the step, beside its places. */
export async function askForFolders(
  context: ToolContext,
  { folders, places, uses, isOpen }: Outside,
  told: { command?: string; files?: FileChange[] } = {},
): Promise<void> {
  if (isOpen) return context.permit({ action: 'external_directory', resources: ['*'], save: [], metadata: told });
  if (!folders.length) return;
  const resources = [...new Set(folders)].map(folderPattern);
  await context.permit({
    action: 'external_directory',
    resources,
    save: resources,
    metadata: { places, ...(uses && { uses }), ...told },
  });
}

export function keepFromOwn(path: string, name = path): void {
  if (isClosed(path)) throw new ToolError(`${name} holds the application's own keys and settings: it is closed to you.`, 'permission_denied');
}

/** A folder that was moved or deleted under way must not come back to life with half the work in it. */
export async function checkFolder({ directory }: ToolContext): Promise<void> {
  const there = await stat(directory).catch(() => null); // said below
  if (there?.isDirectory()) return;
  throw new ToolError(
    `The working folder ${directory} is no longer there: it was moved, renamed or deleted. Ask the person to choose "Locate folder…" in the menu of this folder's chats.`,
    'folder_gone',
  );
}

interface Leave {
  /** Folders that may be read unasked. */
  open?: readonly string[];
  /** Who changes something names the folders of skills: those are asked for even within the chat's folder. */
  skills?: readonly string[];
  /** The text that would be put there, in place of which other: the file itself isn't read before the person agrees. */
  change?: { from: string | null; to: string };
}

/** Finds a path for a tool and asks first when it lies outside the chat's folder and the folders open to the agent. */
export async function reach(context: ToolContext, path: string, { open = [], skills, change }: Leave): Promise<Place> {
  await checkFolder(context);
  const place = await locate(context.directory, path);
  keepFromOwn(place.path, place.name);
  if (place.inside && !(skills && isShared(place.path, await real(context.directory), skills))) return place;
  for (const folder of open) if (isWithin(place.path, await real(folder))) return place;
  const found = isRemote(place.path, context.directory) ? null : await lstat(place.path).catch(() => null); // nothing is there
  const files = change && [{ ...fileChange(place.name, change.from, change.to), ...(found && { status: 'modified' as const }) }];
  await askForFolders(context, { folders: [found?.isDirectory() ? place.path : dirname(place.path)], places: [place.path] }, files && { files });
  return place;
}
