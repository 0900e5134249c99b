/** Which files of the open project may be read and written: links that lead out of it don't count as inside. */
import { realpathSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { isClosed } from '@agent-vantle/system/own-folder';
import { insideFolder } from '../base/inside';
import { placeIn } from '../base/write-into';

/** `project` is a real path; the answer is one too, or null for a file that isn't there or lies elsewhere. */
export function readable(project: string, path: string): string | null {
  try {
    const real = realpathSync(resolve(project, path));
    return insideFolder(real, project) && !isClosed(real) ? real : null;
  } catch {
    return null; // missing, or a broken link
  }
}

export const isFile = (path: string | null): path is string => path !== null && statSync(path).isFile();

/** The path need not exist yet. */
export const writable = (project: string, path: string): string | null => placeIn(project, resolve(project, path));
