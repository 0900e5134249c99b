/** Copies and archives of a chat's files, never over something that is there. */

import { constants, existsSync, mkdirSync, realpathSync, statSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { fillFile } from '@agent-vantle/system/files';
import { ZipFile } from 'yazl';
import { freeName } from '../../../base/free-name';
import { fillInto } from '../../../base/write-into';

const MAX_ZIPPED = 500;

/** One file under two names is the same file, whatever the letter case that the system tells apart. */
function sameFile(a: string, b: string): boolean {
  if (!existsSync(b)) return false;
  if (realpathSync(a) === realpathSync(b)) return true;
  const [first, second] = [statSync(a), statSync(b)];
  return first.ino !== 0 && first.ino === second.ino && first.dev === second.dev;
}

const copying = (source: string) => (draft: string) => copyFile(source, draft, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);

/** To the place that the person chose: where it is a link, the file it leads to. */
export async function copyTo(source: string, target: string): Promise<string> {
  const place = existsSync(target) ? realpathSync(target) : target;
  if (!sameFile(source, target)) await fillInto(dirname(place), place, copying(source));
  return target;
}

/** Takes the first free name: the file's own, or the first numbered one. */
async function intoFree(folder: string, project: string, name: string, first: number, fill: (draft: string) => Promise<unknown>): Promise<string> {
  const taken = new Set<string>();
  for (;;) {
    const free = freeName(name, (candidate) => taken.has(candidate) || existsSync(join(folder, candidate)), first);
    try {
      await fillInto(project, join(folder, free), fill, { fresh: true });
      return join(folder, free);
    } catch (error) {
      // Another copy took the name in the meantime.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      taken.add(free);
    }
  }
}

export async function copyInto(folder: string, source: string): Promise<string> {
  mkdirSync(folder, { recursive: true });
  return intoFree(folder, folder, basename(source), 2, copying(source));
}

/** Keeps a copy in the project's folder "generated", numbered from 1. */
export const copyIntoProject = (source: string, project: string, as = basename(source)): Promise<string> =>
  intoFree(join(project, 'generated'), project, as, 1, copying(source));

/** `project` is the folder that the archive may not leave, where `folder` is a part of one. */
export async function zipFiles(files: string[], folder: string, name: string, project = folder): Promise<string> {
  if (files.length === 0) throw new Error('Nothing to save.');
  const stem =
    name
      .replace(/[^\p{L}\p{N} ._()-]+/gu, ' ')
      .trim()
      .slice(0, 80) || 'Agent Vantle pictures';
  mkdirSync(project, { recursive: true });
  // For each name that is tried, as an archive can be read out once only.
  const fill = (draft: string) => {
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
    return fillFile(draft, output, { flags: 'wx' });
  };
  return intoFree(folder, project, `${stem}.zip`, 2, fill);
}
