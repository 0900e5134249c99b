// Registers the application for links of its own scheme, the way Linux desktops know it: a launcher file and xdg-mime.
import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { AppManifest } from '../app';

const fileName = (scheme: string) => `${scheme}-handler.desktop`;
const folder = () => join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications');

/** Quoted for a launcher file's Exec line, where a percent sign also has a meaning. */
function execLine(words: string[]): string {
  return words
    .map(
      (word) =>
        `"${word
          .replace(/(["`$\\])/g, '\\$1')
          .replace(/\\/g, '\\\\')
          .replaceAll('%', '%%')}"`,
    )
    .join(' ');
}

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

/** Where xdg-mime keeps what it was told. Reading it is quicker than asking, and this is done at every start. */
function isChosen(scheme: string): boolean {
  const choices = read(join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'mimeapps.list'));
  const [, defaults = ''] = choices.split(/^\[Default Applications\]$/m);
  return defaults
    .split(/^\[/m)[0]
    .split('\n')
    .includes(`x-scheme-handler/${scheme}=${fileName(scheme)}`);
}

const mime = (...args: string[]) => spawnSync('xdg-mime', args, { encoding: 'utf8', timeout: 10_000 });

export const protocolClient = {
  set({ name, folder: appFolder, launcher }: AppManifest, scheme: string, program = process.execPath, args: string[] = []): boolean {
    if (process.platform !== 'linux' || !/^[a-z][a-z0-9+.-]*$/.test(scheme)) return false;
    const command = program === process.execPath ? [program, launcher, ...(args.length ? args : [appFolder])] : [program, ...args];
    const file = join(folder(), fileName(scheme));
    const entry = `${[
      '[Desktop Entry]',
      'Type=Application',
      `Name=${name}`,
      `Exec=${execLine(command)} %u`,
      'NoDisplay=true',
      `MimeType=x-scheme-handler/${scheme};`,
    ].join('\n')}\n`;
    if (read(file) === entry && isChosen(scheme)) return true;
    try {
      mkdirSync(folder(), { recursive: true });
      writeFileSync(file, entry);
    } catch {
      return false;
    }
    return mime('default', fileName(scheme), `x-scheme-handler/${scheme}`).status === 0;
  },
  is(_manifest: AppManifest, scheme: string): boolean {
    return mime('query', 'default', `x-scheme-handler/${scheme}`).stdout?.trim() === fileName(scheme);
  },
  remove(manifest: AppManifest, scheme: string): boolean {
    if (!this.is(manifest, scheme)) return false;
    rmSync(join(folder(), fileName(scheme)), { force: true });
    return true;
  },
};
