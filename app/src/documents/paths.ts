/** Which files the document tools may read and write, and how they write them. */
import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, extname, resolve } from 'node:path';
import { isClosed } from '@agent-vantle/system/own-folder';
import { insideFolder } from '../base/inside';
import { fillInto, makeFolderIn, placeIn, writeInto } from '../base/write-into';
import { knownVersion } from '../base/written-files';
import { editedCopy } from './edited-copy';

/** A refusal written for the agent: its sentence is handed over as it stands. */
export class DocError extends Error {
  override name = 'DocError';
}

function realPath(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined; // it doesn't exist, or a link in it is broken
  }
}

/** The folder that the agent works in: where the engine started this process, unless a setting names another. */
export function project(): string {
  const folder = realPath(process.env.AV_DOC_PROJECT || process.cwd());
  if (!folder) throw new DocError('The project folder is not available.');
  return folder;
}

/**
 * Where files may be made and changed. A chat may have a folder of its own inside the project: the documents that the
 * person speaks of lie around it. The application's list of chats says so. A whole home folder is no such project.
 */
function writeRoots(): string[] {
  const own = project();
  const list = process.env.AV_DOC_CHATS;
  if (!list) return [own];
  try {
    const { conversations } = JSON.parse(readFileSync(list, 'utf8')) as { conversations: Record<string, { directory?: string; project?: string }> };
    const around = Object.values(conversations).flatMap(({ directory, project: whole }) =>
      directory && whole && directory !== whole && basename(directory) === basename(own) && realPath(directory) === own ? (realPath(whole) ?? []) : [],
    );
    const home = realPath(homedir());
    return [own, ...new Set(around.filter((folder) => inside(folder, own) && !(home && inside(folder, home))))];
  } catch {
    return [own]; // no list yet, or one that can't be read
  }
}

function readRoots(): string[] {
  const more = (process.env.AV_DOC_READ_ROOTS ?? '').split(delimiter).filter(Boolean);
  return [...writeRoots(), ...more.map(realPath).filter((folder) => folder !== undefined)];
}

function clean(given: unknown): string {
  if (typeof given !== 'string' || !given.trim() || given.includes('\0')) throw new DocError('Give a file path.');
  let path = given.trim();
  if (path.startsWith('file://')) path = decodeURIComponent(new URL(path).pathname).replace(/^\/(?=[A-Za-z]:)/, '');
  return resolve(project(), path);
}

export const inside = (root: string, candidate: string): boolean => insideFolder(candidate, root);

export function resolveRead(given: unknown, { kind = 'file' }: { kind?: 'file' | 'any' } = {}): string {
  const path = realPath(clean(given));
  if (!path) throw new DocError(`${given} does not exist.`);
  if (isClosed(path)) throw new DocError(`${given} holds the application's own keys and settings: it is closed to you.`);
  const entry = statSync(path);
  // What was attached is read file by file, as the chat knows their names: their folder holds those of every chat.
  if (!(entry.isDirectory() ? writeRoots() : readRoots()).some((root) => inside(root, path)))
    throw new DocError(`${given} is outside the project folder. Ask the person to attach it or to open its folder as the project.`);
  if (!entry.isFile() && !(kind === 'any' && entry.isDirectory())) throw new DocError(`${given} is not a file.`);
  knownVersion(path);
  return path;
}

export function resolveWrite(given: unknown): string {
  const path = placeIn(writeRoots(), clean(given));
  if (!path)
    throw new DocError(`${given} is outside the project folder. Save inside the project, or ask the person to open the destination folder as the project.`);
  if (existsSync(path) && statSync(path).isDirectory()) throw new DocError(`${given} is a folder, not a file.`);
  return path;
}

/** Where the agent wants a changed file to go: never to another file that is there already, unless it says so. */
export function freeOutput(input: string, output: unknown, { overwrite = false, wayOut = '' } = {}): string {
  const path = resolveWrite(output);
  if (path !== input && !overwrite && existsSync(path)) throw new DocError(`${output} exists already. Nothing was changed. Give another output${wayOut}.`);
  return path;
}

/** Where an edit goes: where the agent says, over the original when asked, else beside it under a free name. An attached file is never changed itself. */
export function editOutput(input: string, { output, overwrite }: { output?: unknown; overwrite?: unknown } = {}): string {
  if (output) return freeOutput(input, output, { overwrite: overwrite === true, wayOut: ', or overwrite: true to replace it' });
  if (!writeRoots().some((root) => inside(root, input))) return resolveWrite(editedCopy(input, project(), existsSync));
  if (overwrite === true) return resolveWrite(input);
  return resolveWrite(editedCopy(input, undefined, existsSync));
}

export const writeInProject = (file: string, data: string | Uint8Array): void => void writeInto(writeRoots(), file, data);
export const fillInProject = (file: string, fill: (draft: string) => Promise<unknown>): Promise<string> => fillInto(writeRoots(), file, fill);
export const makeFolderInProject = (folder: string): void => makeFolderIn(writeRoots(), folder);

export function checkExt(path: string, allowed: readonly string[], label: string): string {
  const extension = extname(path).toLowerCase();
  if (!allowed.includes(extension)) throw new DocError(`${label} must end in ${allowed.join(' or ')}.`);
  return extension;
}
