// Hands addresses and files to the programs that the desktop has for them. Always an argument list, never a command line.
import { spawn } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { linux: 'xdg-open', darwin: 'open' };

function open(target: string): Promise<void> {
  const program = OPENERS[process.platform];
  if (!program) return Promise.reject(new Error('Opening files is not available on this system.'));
  return new Promise((resolve, reject) => {
    const child = spawn(program, [target], { stdio: 'ignore' });
    // Some openers stay with the program they start; by then it has opened.
    const settled = setTimeout(resolve, 3000);
    child.on('error', () => reject(new Error(`${program} was not found.`)));
    child.on('exit', (code) => (code ? reject(new Error(`${program} could not open ${target} (code ${code}).`)) : resolve()));
    child.on('close', () => clearTimeout(settled));
  });
}

export const shell = {
  openExternal(url: string): Promise<void> {
    // Parsed, so that nothing can pass for an option of the opener.
    return open(new URL(url).href);
  },
  async openPath(path: string): Promise<string> {
    try {
      await stat(path);
      await open(path);
      return '';
    } catch (error) {
      return (error as Error).message;
    }
  },
  showItemInFolder(path: string): void {
    open(dirname(path)).catch((error) => console.error(`[desktop] ${error.message}`));
  },
};
