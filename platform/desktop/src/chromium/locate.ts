// Finds the installed Chromium: the setting first, then the usual names on PATH.
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'chrome'];

/**
 * Folders usually pass the execute check too, so only a regular file counts; a missing path throws
 * and gives false.
 */
function runnable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

export function locateChromium(env: NodeJS.ProcessEnv = process.env): string {
  if (env.AV_CHROMIUM) {
    if (runnable(env.AV_CHROMIUM)) return env.AV_CHROMIUM;
    throw new Error(`AV_CHROMIUM names ${env.AV_CHROMIUM}, which is not a program that can be run.`);
  }
  // An empty entry would make `join` yield a bare name, looked up in the current directory.
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  // Names outrank folders: with PATH `/a:/b`, `/b/chromium` wins over `/a/google-chrome`.
  for (const name of NAMES) {
    const found = folders.map((folder) => join(folder, name)).find(runnable);
    if (found) return found;
  }
  throw new Error('Chromium was not found. Install it, or set AV_CHROMIUM to its program.');
}
