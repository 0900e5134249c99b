/** Whether a path lies in a folder. Letter case and separators count as the system takes them. */
import { realpathSync } from 'node:fs';
import { isAbsolute, relative, resolve, sep } from 'node:path';

/** On paths as they are written: true for the folder itself and everything below it; ".." is followed before comparing. */
export function insideFolder(path: string, folder: string): boolean {
  const way = relative(resolve(folder), resolve(path));
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** On what is really there, links followed. */
export function inside(folder: string, path: string): boolean {
  try {
    return insideFolder(realpathSync(path), realpathSync(folder));
  } catch {
    // One of them does not exist.
    return false;
  }
}

/** Whether a file, or a folder on the way to it from the given one, is hidden. For real paths: a link with a plain name may lead to a hidden file. */
export const isHidden = (path: string, folder: string): boolean =>
  relative(folder, path)
    .split(/[\\/]/)
    .some((name) => name.startsWith('.'));
