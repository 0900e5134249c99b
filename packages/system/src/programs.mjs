/**
 * Finds a program by its full path. Started by its name alone, Windows would look for it in the working folder first, and
 * that may be a stranger's project.
 */
import { accessSync, constants, realpathSync, statSync } from 'node:fs';
import { delimiter, dirname, isAbsolute, join, resolve } from 'node:path';

const ENDINGS = process.platform === 'win32' ? ['.exe', '.com', '.cmd', '.bat'] : [''];

/** With links followed, as far as the path exists. @param {string} path */
export function realPath(path) {
  try {
    return realpathSync(path);
  } catch {
    return resolve(path);
  }
}

/** Windows writes the variable's name as it likes. @param {NodeJS.ProcessEnv} env */
export const pathName = (env) => Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';

/** The folders that may be searched, each once. @param {readonly string[]} folders */
export function searchFolders(folders, cwd = process.cwd()) {
  const real = realPath(cwd);
  return [...new Set(folders)].filter((folder) => isAbsolute(folder) && resolve(folder) !== resolve(cwd) && realPath(folder) !== real);
}

export const pathFolders = (env = process.env, cwd = process.cwd()) => searchFolders((env[pathName(env)] ?? '').split(delimiter), cwd);

function canStart(file) {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

/**
 * Null when none of the folders has it. What is a path already is taken as it is.
 * @param {string} name
 * @param {readonly string[]} folders
 * @returns {string | null}
 */
export function findProgram(name, folders = pathFolders(), cwd = process.cwd()) {
  if (/[\\/]/.test(name)) return name;
  const endings = ENDINGS.some((ending) => ending && name.toLowerCase().endsWith(ending)) ? [''] : ENDINGS;
  const real = realPath(cwd);
  const files = folders.flatMap((folder) => endings.map((ending) => join(folder, name + ending)));
  return files.find((file) => canStart(file) && dirname(realPath(file)) !== real) ?? null;
}

/**
 * Throws when it is missing, as starting it would.
 * @param {string} name
 * @param {readonly string[]} [folders]
 */
export function needProgram(name, folders) {
  const program = findProgram(name, folders);
  if (program) return program;
  throw Object.assign(new Error(`${name} is not installed.`), { code: 'ENOENT' });
}

/** One that belongs to Windows itself. @param {string} name */
export const windowsProgram = (name) => join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', name);

export const POWERSHELL = windowsProgram(join('WindowsPowerShell', 'v1.0', 'powershell.exe'));
