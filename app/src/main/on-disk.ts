/** What stands at a path. What is absent, out of reach or no possible name is neither a file nor a folder. */
import { type Stats, statSync } from 'node:fs';

function found(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

export const isFile = (path: string): boolean => found(path)?.isFile() ?? false;
export const isFolder = (path: string): boolean => found(path)?.isDirectory() ?? false;
