/** Whether a path really lies in a folder, links resolved. */
import { realpathSync } from 'node:fs';
import { isAbsolute, relative } from 'node:path';

/** On paths as they are written: for paths that are already real. */
export function under(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way === '' || (way !== '..' && !/^\.\.[\\/]/.test(way) && !isAbsolute(way));
}

export function inside(folder: string, path: string): boolean {
  try {
    return under(realpathSync(folder), realpathSync(path));
  } catch {
    // One of them does not exist.
    return false;
  }
}
