/** Packs files of the project into ZIP archives, and unpacks archives without letting anything land outside their folder. */

import { isUtf8 } from 'node:buffer';
import { createReadStream, existsSync, lstatSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, extname, join, relative } from 'node:path';
import type { Readable } from 'node:stream';
import { crc32 } from 'node:zlib';
import { fillFile } from '@agent-vantle/system/files';
import { isClosed } from '@agent-vantle/system/own-folder';
import { type Entry, getFileNameLowLevel, openPromise, type ZipFile } from 'yauzl';
import { ZipFile as ZipWriter } from 'yazl';
import { freeName } from '../base/free-name';
import { placeIn } from '../base/write-into';
import { DocError, fillInProject, inside, makeFolderInProject, resolveRead, writeInProject } from './paths';
import { windowsText } from './text-encoding';

const MB = 1024 * 1024;
/**
 * archive is the packed size that extractZip accepts and expanded what may come out of it; input
 * is what createZip takes in. entries holds for both. The messages spell out "500 MB" and "1 GB"
 * themselves, so a new limit needs new words there too.
 */
export const LIMITS = { archive: 500 * MB, expanded: 1024 * MB, entries: 20_000, input: 1024 * MB };

const summary = (files: number, bytes: number): string => `${files} file(s), ${(bytes / MB).toFixed(1)} MB`;

/** An entry's name with forward slashes, or nothing when it could lead out of its folder. */
export function entryName(given: string): string | undefined {
  // Has to come before the checks, which know only forward slashes: "a\..\..\evil" is caught as
  // "a/../../evil".
  const name = given.replaceAll('\\', '/');
  // Whole segments are compared, so "a..b" passes and "a/../b" does not.
  return name && !name.includes('\0') && !/^(?:\/|[A-Za-z]:)/.test(name) && !name.split('/').includes('..') ? name : undefined;
}

/**
 * Collects all entries first, with names and limits checked, and only then writes the archive, so
 * a refused source leaves an existing target untouched. The size in the answer is that of the
 * finished archive, not of its sources.
 */
export async function createZip(target: string, sources: unknown): Promise<string> {
  if (!Array.isArray(sources) || sources.length === 0) throw new DocError('Give sources: the files and folders to put in the archive.');
  const zip = new ZipWriter();
  // Names at the top of the archive, in lower case, because many disks take "X.txt" and "x.txt"
  // for the same file.
  const taken = new Set<string>();
  let [files, size] = [0, 0];

  function add(path: string, name: string): void {
    // A closed folder is skipped with all that is in it, without a message.
    if (isClosed(path)) return;
    // lstat doesn't follow links, so a link is neither folder nor file here and is left out. That
    // also keeps a link to a parent folder from causing an endless walk.
    const entry = lstatSync(path);
    if (entry.isDirectory()) {
      // Folders get entries of their own, so that empty ones come back too.
      zip.addEmptyDirectory(name, { mtime: entry.mtime });
      for (const child of readdirSync(path)) add(join(path, child), `${name}/${child}`);
    } else if (entry.isFile()) {
      files++;
      if (files > LIMITS.entries) throw new DocError(`An archive holds at most ${LIMITS.entries} files.`);
      size += entry.size;
      if (size > LIMITS.input) throw new DocError('The files add up to more than 1 GB; zip fewer at a time.');
      // Opened only when its turn comes; thousands of files would otherwise be open at once.
      zip.addReadStreamLazy(name, { mtime: entry.mtime, mode: entry.mode, compressionLevel: 6 }, (give) => give(null, createReadStream(path)));
    }
  }

  for (const source of sources) {
    const path = resolveRead(source, { kind: 'any' });
    if (path === target) throw new DocError('An archive cannot contain itself.');
    // A folder has no extension: a second "v1.2" becomes "v1.2 (2)", not "v1 (2).2".
    const extension = statSync(path).isFile() ? extname(path) : '';
    const stem = basename(path, extension);
    let name = stem + extension;
    for (let count = 2; taken.has(name.toLowerCase()); count++) name = `${stem} (${count})${extension}`;
    taken.add(name.toLowerCase());
    add(path, name);
  }

  await fillInProject(target, async (draft) => {
    const output = zip.outputStream as Readable;
    // The writer reports a file that can't be read on itself, not on its output. Without this the
    // failure would not reach fillFile.
    zip.on('error', (error: Error) => output.destroy(error));
    zip.end();
    await fillFile(draft, output, { flags: 'wx' });
  });
  return summary(files, statSync(target).size);
}

/** As it was written: by its mark in Unicode, else by the letters that the bytes make in one of the older encodings. */
function nameOf({ fileNameRaw, generalPurposeBitFlag, extraFields }: Entry): string {
  const marked = getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, true);
  // The same bytes read without any mark, which means in the old DOS code page. A difference shows
  // that the archive does say how the name is written.
  const unmarked = getFileNameLowLevel(0, fileNameRaw, [], true);
  if (marked !== unmarked) return marked;
  if (isUtf8(fileNameRaw)) return fileNameRaw.toString('utf8');
  // The byte 8E is "Ä" in the DOS code page, so that reading stays. F6 and DF, "öß" in Windows,
  // would be "÷" and "▀" there, which are no Latin letters, so windowsText reads the name.
  return /^[\x00-\x7f\p{Script=Latin}]*$/u.test(unmarked) ? unmarked : windowsText(fileNameRaw);
}

async function entriesOf(archive: string): Promise<{ zip: ZipFile; entries: { entry: Entry; stored: string }[] }> {
  try {
    // Names stay raw bytes for nameOf. The file must stay open after the listing, since extractAll
    // reads the contents later; extractZip closes it.
    const zip = await openPromise(archive, { decodeStrings: false, autoClose: false });
    if (zip.entryCount > LIMITS.entries) throw new DocError(`This archive has more than ${LIMITS.entries} entries.`);
    const entries: { entry: Entry; stored: string }[] = [];
    for await (const entry of zip.eachEntry()) entries.push({ entry, stored: nameOf(entry) });
    return { zip, entries };
  } catch (error) {
    throw error instanceof DocError ? error : new DocError('This is not a zip archive, or it is damaged.');
  }
}

export async function extractZip(archive: string, destination: string, { overwrite = false } = {}): Promise<string> {
  if (statSync(archive).size > LIMITS.archive) throw new DocError('Archives up to 500 MB can be extracted.');
  const { zip, entries } = await entriesOf(archive);
  try {
    return await extractAll(zip, entries, destination, overwrite);
  } finally {
    zip.close();
  }
}

/**
 * Works in two passes. Names, links, passwords and existing files are checked for the whole
 * archive before the first write. Total size and checksums show only while reading, so those two
 * errors can leave earlier files in place.
 */
async function extractAll(zip: ZipFile, entries: { entry: Entry; stored: string }[], destination: string, overwrite: boolean): Promise<string> {
  const root = realpathSync.native(destination);
  const planned = entries.map(({ entry, stored }) => {
    const name = entryName(stored);
    const target = name && join(destination, name);
    if (!target || !inside(destination, target))
      throw new DocError(`Refused: the archive entry "${stored.slice(0, 200)}" would be written outside the destination folder. Nothing was extracted.`);
    if (placeIn(root, target) === null) throw new DocError('Refused: a folder in the destination links outside it. Nothing was extracted.');
    // entryName has already turned the slashes, so "sub\" counts as a folder as well.
    return { entry, target, isFolder: name.endsWith('/') };
  });
  if (entries.some(({ entry }) => entry.isEncrypted())) throw new DocError('This archive is protected by a password. Nothing was extracted.');
  // Folders that exist are no conflict; their contents are merged.
  const existing = planned.filter(({ target, isFolder }) => !isFolder && existsSync(target));
  if (existing.length > 0 && !overwrite) {
    const first = relative(destination, existing[0]!.target);
    throw new DocError(`${existing.length} file(s) already exist in the destination (first: ${first}). Extract into a new folder, or pass overwrite: true.`);
  }

  /** The files that came from this archive, as the disk knows them: some disks take two spellings for one name. */
  const own = new Set<string>();
  const idOf = (path: string) => {
    // bigint, because file numbers on some disks are too large for an exact ordinary number.
    const { dev, ino } = statSync(path, { bigint: true });
    return `${dev} ${ino}`;
  };
  const renamed: string[] = [];
  let bytes = 0;
  for (const { entry, target: wanted, isFolder } of planned) {
    if (isFolder) {
      makeFolderInProject(wanted);
      continue;
    }
    // overwrite is meant for files that were there before. One that this run wrote is kept, and
    // the newcomer gets a free name, such as "same1 (2).txt".
    const isOwn = existsSync(wanted) && own.has(idOf(wanted));
    const target = isOwn
      ? join(
          dirname(wanted),
          freeName(basename(wanted), (name) => existsSync(join(dirname(wanted), name))),
        )
      : wanted;
    if (isOwn) renamed.push(relative(destination, target));
    const pieces: Buffer[] = [];
    for await (const piece of await zip.openReadStreamPromise(entry)) {
      // Counts the bytes that really come out, over all entries together, not the sizes that the
      // archive states.
      bytes += (piece as Buffer).length;
      if (bytes > LIMITS.expanded) throw new DocError('Stopped: this archive expands to more than 1 GB.');
      pieces.push(piece as Buffer);
    }
    const content = Buffer.concat(pieces);
    // Checked before writing, so a damaged file doesn't reach the disk.
    if (crc32(content) !== entry.crc32)
      throw new DocError(`Stopped: the archive is damaged at "${relative(destination, wanted)}". ${own.size} file(s) were extracted.`);
    writeInProject(target, content);
    // Only after the write, as idOf needs the file to exist.
    own.add(idOf(target));
  }
  const twice = renamed.length > 0 ? `. Names that stand twice in the archive got a number: ${renamed.slice(0, 12).join(', ')}` : '';
  return summary(own.size, bytes) + twice;
}
