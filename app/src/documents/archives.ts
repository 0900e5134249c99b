/** Packs files of the project into ZIP archives, and unpacks archives without letting anything land outside their folder. */

import { createReadStream, existsSync, lstatSync, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { basename, extname, join, relative } from 'node:path';
import type { Readable } from 'node:stream';
import { fillFile } from '@agent-vantle/system/files';
import { isClosed } from '@agent-vantle/system/own-folder';
import JSZip from 'jszip';
import { ZipFile } from 'yazl';
import { placeIn } from '../main/write-into';
import { DocError, fillInProject, inside, makeFolderInProject, resolveRead, writeInProject } from './paths';
import { unpack } from './zip';

const MB = 1024 * 1024;
export const LIMITS = { archive: 500 * MB, expanded: 1024 * MB, entries: 20_000, input: 1024 * MB };

const summary = (files: number, bytes: number): string => `${files} file(s), ${(bytes / MB).toFixed(1)} MB`;

/** An entry's name with forward slashes, or nothing when it could lead out of its folder. */
export function entryName(given: string): string | undefined {
  const name = given.replaceAll('\\', '/');
  return name && !name.includes('\0') && !/^(?:\/|[A-Za-z]:)/.test(name) && !name.split('/').includes('..') ? name : undefined;
}

export async function createZip(target: string, sources: unknown): Promise<string> {
  if (!Array.isArray(sources) || sources.length === 0) throw new DocError('Give sources: the files and folders to put in the archive.');
  const zip = new ZipFile();
  const taken = new Set<string>();
  let [files, size] = [0, 0];

  function add(path: string, name: string): void {
    if (isClosed(path)) return;
    const entry = lstatSync(path);
    if (entry.isDirectory()) {
      zip.addEmptyDirectory(name, { mtime: entry.mtime });
      for (const child of readdirSync(path)) add(join(path, child), `${name}/${child}`);
    } else if (entry.isFile()) {
      files++;
      if (files > LIMITS.entries) throw new DocError(`An archive holds at most ${LIMITS.entries} files.`);
      size += entry.size;
      if (size > LIMITS.input) throw new DocError('The files add up to more than 1 GB; zip fewer at a time.');
      zip.addReadStreamLazy(name, { mtime: entry.mtime, mode: entry.mode, compressionLevel: 6 }, (give) => give(null, createReadStream(path)));
    }
  }

  for (const source of sources) {
    const path = resolveRead(source, { kind: 'any' });
    if (path === target) throw new DocError('An archive cannot contain itself.');
    const extension = statSync(path).isFile() ? extname(path) : '';
    const stem = basename(path, extension);
    let name = stem + extension;
    for (let count = 2; taken.has(name.toLowerCase()); count++) name = `${stem} (${count})${extension}`;
    taken.add(name.toLowerCase());
    add(path, name);
  }

  await fillInProject(target, async (draft) => {
    const output = zip.outputStream as Readable;
    zip.on('error', (error: Error) => output.destroy(error));
    zip.end();
    await fillFile(draft, output, { flags: 'wx' });
  });
  return summary(files, statSync(target).size);
}

export async function extractZip(archive: string, destination: string, { overwrite = false } = {}): Promise<string> {
  if (statSync(archive).size > LIMITS.archive) throw new DocError('Archives up to 500 MB can be extracted.');
  let zip: JSZip;
  try {
    zip = await JSZip.loadAsync(readFileSync(archive));
  } catch {
    throw new DocError('This is not a zip archive, or it is damaged.');
  }
  const entries = Object.values(zip.files);
  if (entries.length > LIMITS.entries) throw new DocError(`This archive has more than ${LIMITS.entries} entries.`);

  const planned = entries.map((entry) => {
    const stored = entry.unsafeOriginalName ?? entry.name;
    const name = entryName(stored) && entryName(entry.name);
    const target = name && join(destination, name);
    if (!target || !inside(destination, target))
      throw new DocError(`Refused: the archive entry "${stored.slice(0, 200)}" would be written outside the destination folder. Nothing was extracted.`);
    return { entry, target };
  });
  const existing = planned.filter(({ entry, target }) => !entry.dir && existsSync(target));
  if (existing.length > 0 && !overwrite) {
    const first = relative(destination, existing[0]!.target);
    throw new DocError(`${existing.length} file(s) already exist in the destination (first: ${first}). Extract into a new folder, or pass overwrite: true.`);
  }

  const root = realpathSync.native(destination);
  let [files, bytes] = [0, 0];
  const count = (piece: number) => {
    bytes += piece;
    if (bytes > LIMITS.expanded) throw new DocError('Stopped: this archive expands to more than 1 GB.');
  };
  for (const { entry, target } of planned) {
    if (placeIn(root, target) === null) throw new DocError('Refused: a folder in the destination links outside it.');
    if (entry.dir) {
      makeFolderInProject(target);
      continue;
    }
    writeInProject(target, await unpack(entry, Number.POSITIVE_INFINITY, count));
    files++;
  }
  return summary(files, bytes);
}
