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
