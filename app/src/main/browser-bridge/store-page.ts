/** Opens the extension's page in the store, in Google Chrome where that is installed. */
import { execFile, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Bounds the wait for `open` on a Mac; when the time runs out that counts as a failure, like an
 * exit with an error.
 */
const OPEN_MS = 15_000;

async function inChrome(address: string, platform: NodeJS.Platform, env: NodeJS.ProcessEnv): Promise<boolean> {
  if (platform === 'darwin') {
    return new Promise((resolve) => void execFile('/usr/bin/open', ['-a', 'Google Chrome', address], { timeout: OPEN_MS }, (error) => resolve(!error)));
  }
  if (platform !== 'win32') return false;
  // An unset or empty root must go: joined with an empty one, the path would be relative and
  // looked up in the working folder.
  const roots = [env.LOCALAPPDATA, env.ProgramFiles, env['ProgramFiles(x86)']].filter((root) => root !== undefined && root !== '') as string[];
  const program = roots.map((root) => join(root, 'Google', 'Chrome', 'Application', 'chrome.exe')).find(existsSync);
  if (!program) return false;
  return new Promise((resolve) => {
    const chrome = spawn(program, [address], { detached: true, stdio: 'ignore', windowsHide: true });
    // Whichever event comes first settles the answer; `false` hands the address to `openExternal`.
    chrome.once('error', () => resolve(false));
    chrome.once('spawn', () => {
      // Without this the running browser would keep this process from ending.
      chrome.unref();
      resolve(true);
    });
  });
}

export async function openChromeStore(address: string, openExternal: (address: string) => Promise<void>): Promise<void> {
  if (!(await inChrome(address, process.platform, process.env))) await openExternal(address);
}
