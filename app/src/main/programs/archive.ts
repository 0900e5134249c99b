/** Unpacks archives: ZIP on every system by one reader, other kinds with the system's tar. */
import { execFile } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { fillFile } from '@agent-vantle/system/files';
import { needProgram } from '@agent-vantle/system/programs';
import { type Entry, openPromise } from 'yauzl';

export interface UnpackOptions {
  /** How many leading folders of each path are dropped. */
  strip?: number;
  maxEntries?: number;
  maxBytes?: number;
}

/** The archive is sound, but more than the caller takes. */
export class TooLarge extends Error {}

const FILE_TYPE = 0o170000;
const LINK = 0o120000;

const modeOf = ({ externalFileAttributes }: Entry) => externalFileAttributes >>> 16;

/** The reader refuses absolute paths and steps upwards; links are refused here, so nothing can land outside `into`. */
export async function unpackZip(
  archive: string,
  into: string,
  { strip = 0, maxEntries = Number.POSITIVE_INFINITY, maxBytes = Number.POSITIVE_INFINITY }: UnpackOptions = {},
): Promise<void> {
  const zip = await openPromise(archive);
  try {
    if (zip.entryCount > maxEntries) throw new TooLarge(`more than ${maxEntries} files`);
    let bytes = 0;
    for await (const entry of zip.eachEntry()) {
      if ((modeOf(entry) & FILE_TYPE) === LINK) throw new Error(`The archive holds a link: ${entry.fileName}`);
      bytes += entry.uncompressedSize;
      if (bytes > maxBytes) throw new TooLarge(`more than ${Math.floor(maxBytes / 1_048_576)} MB`);
      const path = entry.fileName.split('/').slice(strip).join('/');
      if (!path) continue;
      const target = join(into, path);
      if (path.endsWith('/')) {
        mkdirSync(target, { recursive: true });
        continue;
      }
      mkdirSync(dirname(target), { recursive: true });
      const mode = modeOf(entry) & 0o100 ? 0o755 : 0o644;
      await fillFile(target, await zip.openReadStreamPromise(entry), { mode, flags: 'wx' });
    }
  } finally {
    zip.close();
  }
}

export async function unpack(archive: string, into: string, options: Pick<UnpackOptions, 'strip'> = {}): Promise<void> {
  mkdirSync(into, { recursive: true });
  if (archive.endsWith('.zip')) return unpackZip(archive, into, options);
  await promisify(execFile)(needProgram('tar'), ['-xf', archive, '-C', into, `--strip-components=${options.strip ?? 0}`], { windowsHide: true });
}
