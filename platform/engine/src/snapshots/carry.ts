/** Moves files whatever stands in the way, such as another disk. */
import { chmod, copyFile, rename, rm, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { putInPlace } from '@agent-vantle/system/files';
import { isLink, type Look, lookAt, rights } from './look';
import { onDisk } from './names';

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? '';

export const isDiskFull = (error: unknown) => ['ENOSPC', 'EDQUOT'].includes(codeOf(error));

/** In seconds, as files take it. Times are read as fractions that may lie a hair below the one that was set. */
export const timeOf = ({ time }: Look) => (Math.floor(time * 1000 + 0.25) + 0.5) / 1e6;

export async function likeBefore(path: string, look: Look): Promise<void> {
  if (isLink(look)) return;
  await utimes(onDisk(path), timeOf(look), timeOf(look));
  await chmod(onDisk(path), rights(look));
}

/** Moves a file to a free place. */
export async function carry(from: string, to: string): Promise<void> {
  try {
    await putInPlace(onDisk(from), onDisk(to), onDisk(from));
  } catch (error) {
    const look = codeOf(error) === 'EXDEV' ? lookAt(from) : null;
    if (!look || look.to !== undefined) throw error;
    // Its own name with an addition may be too long.
    const beside = join(dirname(to), '.vantle-undo.tmp');
    try {
      await copyFile(onDisk(from), onDisk(beside));
      await likeBefore(beside, look);
      await rename(onDisk(beside), onDisk(to));
    } catch (failure) {
      await rm(onDisk(beside), { force: true });
      throw failure;
    }
    await rm(onDisk(from), { force: true });
  }
}
