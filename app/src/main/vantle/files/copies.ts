/** Copies and archives of a chat's files, never over something that is there. */

import { constants, createWriteStream, existsSync, mkdirSync, realpathSync, rmSync, statSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { ZipFile } from 'yazl';
import { freeName } from '../../free-name';
import { inside } from '../../inside';

const MAX_ZIPPED = 500;

const freePath = (folder: string, name: string): string =>
  join(
    folder,
    freeName(name, (candidate) => existsSync(join(folder, candidate))),
  );

/** One file under two names is the same file, whatever the letter case that the system tells apart. */
function sameFile(a: string, b: string): boolean {
  if (!existsSync(b)) return false;
  if (realpathSync(a) === realpathSync(b)) return true;
  const [first, second] = [statSync(a), statSync(b)];
  return first.ino !== 0 && first.ino === second.ino && first.dev === second.dev;
}

export async function copyTo(source: string, target: string): Promise<string> {
  if (!sameFile(source, target)) await copyFile(source, target);
  return target;
}

/** Copies under the file's own name unless another is given, or the first numbered one that is free. */
export async function copyInto(folder: string, source: string, first = 2, as = basename(source)): Promise<string> {
  mkdirSync(folder, { recursive: true });
  const taken = new Set<string>();
  for (;;) {
    const name = freeName(as, (candidate) => taken.has(candidate) || existsSync(join(folder, candidate)), first);
    try {
      await copyFile(source, join(folder, name), constants.COPYFILE_EXCL);
      return join(folder, name);
    } catch (error) {
      // Another copy took the name in the meantime.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      taken.add(name);
    }
  }
}

/** Keeps a copy in the project's folder "generated", numbered from 1. */
export async function copyIntoProject(source: string, project: string, as?: string): Promise<string> {
  const folder = join(project, 'generated');
  mkdirSync(folder, { recursive: true });
  if (!inside(project, folder)) throw new Error('The generated folder is outside the selected project.');
  return copyInto(folder, source, 1, as);
}

export async function zipFiles(files: string[], folder: string, name: string): Promise<string> {
  if (files.length === 0) throw new Error('Nothing to save.');
  const stem =
    name
      .replace(/[^\p{L}\p{N} ._()-]+/gu, ' ')
      .trim()
      .slice(0, 80) || 'Agent Vantle pictures';
  mkdirSync(folder, { recursive: true });
  const target = freePath(folder, `${stem}.zip`);
  const archive = new ZipFile();
  // The archive reports a file it can't read on itself, and would leave its output open for ever.
  const output = archive.outputStream as Readable;
  archive.on('error', (error: Error) => output.destroy(error));
  const used = new Set<string>();
  for (const file of files.slice(0, MAX_ZIPPED)) {
    const entry = freeName(basename(file), (candidate) => used.has(candidate.toLowerCase()));
    used.add(entry.toLowerCase());
    archive.addFile(file, entry, { compress: false });
  }
  archive.end();
  try {
    await pipeline(output, createWriteStream(target, { flags: 'wx' }));
  } catch (error) {
    rmSync(target, { force: true });
    throw error;
  }
  return target;
}
