// Hands addresses and files to the programs that the desktop has for them. Always an argument list, never a command line.
import { spawn } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { resolve as absolute, dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { sessionBus } from './bus';
import { isTrustedHere, showLocalPage } from './local-pages';
import { openInOwnBrowser } from './own-browser';

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { linux: 'xdg-open', darwin: 'open' };
/** Some openers stay with the program they start; by then it has opened. */
const OPENED_MS = 3000;

const FILE_MANAGER = 'org.freedesktop.FileManager1';
const SHOW_ITEMS = { to: FILE_MANAGER, path: '/org/freedesktop/FileManager1', interface: FILE_MANAGER, member: 'ShowItems', signature: 'ass' };

function open(target: string): Promise<void> {
  const program = OPENERS[process.platform];
  if (!program) return Promise.reject(new Error('Opening files is not available on this system.'));
  return new Promise((resolve, reject) => {
    const child = spawn(program, [target], { stdio: 'ignore', detached: true });
    child.unref();
    const settled = setTimeout(resolve, OPENED_MS);
    child.on('error', () => reject(new Error(`${program} was not found.`)));
    child.on('exit', (code) => (code ? reject(new Error(`${program} could not open ${target} (code ${code}).`)) : resolve()));
    child.on('close', () => clearTimeout(settled));
  });
}

async function showInManager(path: string): Promise<void> {
  const bus = await sessionBus();
  if (!(await bus?.offers(FILE_MANAGER))) return open(dirname(path));
  await bus?.call({ ...SHOW_ITEMS, body: [[pathToFileURL(path).href], ''] });
}

export const shell = {
  async openExternal(url: string): Promise<void> {
    // Parsed first, so that nothing can pass for an option of the opener.
    const address = new URL(url);
    if (await isTrustedHere(address)) return showLocalPage(address, shell.openExternal);
    const isWeb = address.protocol === 'https:' || address.protocol === 'http:';
    await open(address.href).catch((error) => (isWeb ? openInOwnBrowser(address.href) : Promise.reject(error)));
  },

  async openPath(path: string): Promise<string> {
    try {
      const file = absolute(path);
      await stat(file);
      await open(file);
      return '';
    } catch (error) {
      return (error as Error).message;
    }
  },

  showItemInFolder(path: string): void {
    showInManager(absolute(path)).catch((error) => console.error(`[desktop] ${error.message}`));
  },
};
