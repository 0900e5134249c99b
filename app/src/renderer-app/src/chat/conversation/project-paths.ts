/** Names of files as the agent gives them, seen from the chat's folder. */
import type { UiFile } from '@agent-vantle/ui/rows';
import { relativePath as seenFrom } from '../../thread/tool-summary';

const withoutEnd = (folder: string) => folder.replace(/[\\/]+$/, '');

const isAbsolute = (path: string) => /^(?:[a-z]:[\\/]|\/)/i.test(path);

export const isWebAddress = (address: string) => /^https:\/\//i.test(address);

export const relativePath = (folder: string, name: string): string => seenFrom(name, folder);

/**
 * An absolute path is returned as it is. Otherwise the folder's own kind of slash joins the two:
 * `C:\work\` and `./a.txt` give `C:\work\a.txt`, and the folder `/` with `a.txt` gives `/a.txt`.
 */
export function fullPath(folder: string, path: string): string {
  if (isAbsolute(path)) return path;
  return withoutEnd(folder) + (folder.includes('\\') ? '\\' : '/') + path.replace(/^(?:\.?[\\/])/, '');
}

/**
 * A name that is still absolute after relativePath counts as outside the folder.
 */
export const isInProject = (folder: string, { url, name }: Pick<UiFile, 'url' | 'name'>) => !url && !isAbsolute(relativePath(folder, name));
