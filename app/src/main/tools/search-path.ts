/** Finds programs on this computer, and never one that lies in the working folder: that may be a stranger's project. */

import { accessSync, constants, realpathSync } from 'node:fs';
import { delimiter, dirname, isAbsolute, join, resolve } from 'node:path';
import { isFile } from '../on-disk';

/** With links followed, as far as the path exists. */
export function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return resolve(path);
  }
}

/** The folders that may be searched, each once. */
export function searchFolders(folders: readonly string[], cwd: string): string[] {
  const real = realPath(cwd);
  return [...new Set(folders)].filter((folder) => isAbsolute(folder) && resolve(folder) !== resolve(cwd) && realPath(folder) !== real);
}

export const pathFolders = (env: NodeJS.ProcessEnv, cwd: string): string[] => searchFolders((env.PATH ?? '').split(delimiter), cwd);

export function findProgram(name: string, folders: readonly string[], cwd: string): string | null {
  const real = realPath(cwd);
  const found = folders
    .map((folder) => join(folder, name))
    .find((file) => {
      if (!isFile(file) || dirname(realPath(file)) === real) return false;
      try {
        accessSync(file, constants.X_OK);
        return true;
      } catch {
        return false;
      }
    });
  return found ?? null;
}

/** Windows writes the variable's name as it likes. */
export const pathName = (env: NodeJS.ProcessEnv): string => Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';
