/** Reads skill folders as if somebody were changing them meanwhile: no links, no surprises, within limits. */

import { closeSync, constants, fstatSync, lstatSync, openSync, readdirSync, readSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import { sha256 } from '../../base/digest';
import { SOURCE_RECORD } from './library';

/**
 * Folders count as entries as well as files. The byte limits are 2 MiB for one file and 16 MiB for
 * all of them together.
 */
const MAX_ENTRIES = 1000;
export const MAX_FILE_BYTES = 2 * 1024 * 1024;
const MAX_BYTES = 16 * 1024 * 1024;

const same = (a: Stats, b: Stats, keys: (keyof Stats)[]) => keys.every((key) => a[key] === b[key]);

/**
 * The file's bytes, when it is one plain file from before the opening until after the reading. `known` is its status as
 * the caller saw and judged it.
 */
export function readSteady(file: string, known: Stats, changed: string): Buffer {
  // Where the platform lacks a flag it counts as 0 and changes nothing. O_NOFOLLOW makes opening a
  // link fail, and O_NONBLOCK keeps a named pipe from holding up the call.
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
  const handle = openSync(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    const opened = fstatSync(handle);
    if (!opened.isFile() || opened.nlink !== 1 || !same(opened, known, ['dev', 'ino', 'size'])) throw new Error(changed);
    // One byte more than expected shows growth: for a known size of 10, a file that is now 12 long
    // fills all 11 bytes, and 11 is not 10.
    const bytes = Buffer.alloc(known.size + 1);
    let length = 0;
    // A read may return less than was asked for, so it goes on until the end of the file or a full
    // buffer. The -1 only lets the first round start.
    for (let read = -1; read !== 0 && length < bytes.length; length += read) read = readSync(handle, bytes, length, bytes.length - length, null);
    if (length !== known.size || !same(fstatSync(handle), known, ['size', 'mtimeMs', 'ctimeMs'])) throw new Error(changed);
    return bytes.subarray(0, length);
  } finally {
    closeSync(handle);
  }
}

/** What the installer writes for a folder whose origin was cleared; it says nothing about the skill. */
function isInstallRecord(bytes: Buffer): boolean {
  try {
    const found = record(JSON.parse(bytes.toString()));
    const { installedFrom, installedAt, origin } = found;
    const dated = typeof installedAt === 'string' && !Number.isNaN(Date.parse(installedAt));
    // Exactly these three keys: a record with anything more counts as content and enters the
    // digest.
    return Object.keys(found).length === 3 && installedFrom === 'folder' && dated && origin === null;
  } catch {
    return false;
  }
}

/**
 * Compares code units and not by locale, so the order, and with it the digest, is the same on
 * every machine.
 */
const byCode = (a: string, b: string) => (a < b ? -1 : Number(a > b));

/** One digest over every file's path, size and contents. */
export function skillFingerprint(folder: string): string {
  const files: { path: string; size: number; sha256: string }[] = [];
  let entries = 0;
  let total = 0;

  function addFile(file: string, path: string, status: Stats): void {
    total += status.size;
    if (!status.isFile() || status.nlink !== 1 || status.size > MAX_FILE_BYTES || total > MAX_BYTES) throw new Error('Unsafe skill file');
    const bytes = readSteady(file, status, 'Skill changed during inspection');
    // An install record is left out of the digest, yet its size has already been added to the
    // total.
    if (path !== SOURCE_RECORD || !isInstallRecord(bytes)) files.push({ path, size: status.size, sha256: sha256(bytes) });
  }

  function walk(dir: string, prefix: string): void {
    const before = lstatSync(dir);
    if (!before.isDirectory()) throw new Error('Unsafe skill directory');
    const names = readdirSync(dir).sort(byCode);
    if (names.length + entries > MAX_ENTRIES) throw new Error('Skill inventory too large');
    for (const name of names) {
      entries += 1;
      // The check above sees one folder's names only. With 600 names of which the first is a
      // folder of 500, both folders pass it, and this running count stops the walk at entry 1001.
      if (entries > MAX_ENTRIES) throw new Error('Skill inventory too large');
      const [file, path] = [join(dir, name), prefix + name];
      const status = lstatSync(file);
      if (status.isSymbolicLink()) throw new Error('Skill links are not portable');
      if (status.isDirectory()) walk(file, `${path}/`);
      else addFile(file, path, status);
    }
    if (!same(lstatSync(dir), before, ['dev', 'ino', 'mtimeMs', 'ctimeMs'])) throw new Error('Skill changed during inspection');
  }

  walk(folder, '');
  if (!files.some(({ path }) => path === 'SKILL.md')) throw new Error('Skill instructions missing');
  // The walk puts a/x before a.txt, because it compares a with a.txt. By full path a.txt comes
  // first, so the list is sorted once more.
  return sha256(JSON.stringify(files.sort((a, b) => byCode(a.path, b.path))));
}
