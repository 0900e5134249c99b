/**
 * Puts a downloaded release in the place of the running program. Where the program is one file (an AppImage), the new file
 * takes its name and the old one is kept until the new version has started. Elsewhere the download is the system's own kind
 * of installer, which is opened once the program has ended.
 */
import { spawn } from 'node:child_process';
import { accessSync, constants, existsSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import type { App } from 'electron';

export interface PlaceOptions {
  packaged: boolean;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  program?: string;
}

/** The one file that this program was started from; null where there is none, or where it belongs to something else. */
export function programFile({ packaged, env = process.env, platform = process.platform, program = process.execPath }: PlaceOptions): string | null {
  // A program started from another one's AppImage inherits that one's variables.
  if (packaged) return platform === 'linux' && env.APPIMAGE && env.APPDIR && program.startsWith(env.APPDIR + sep) ? env.APPIMAGE : null;
  return env.AV_UPDATE_PROGRAM || null;
}

export interface InstallerOptions {
  app: Pick<App, 'once' | 'quit' | 'releaseSingleInstanceLock'>;
  /** What `programFile` found. */
  program: string | null;
  /** For downloads that don't belong beside the program. */
  folder: string;
  packaged: boolean;
  platform?: NodeJS.Platform;
}

export type Installer = ReturnType<typeof createInstaller>;

export function createInstaller({ app, program, folder, packaged, platform = process.platform }: InstallerOptions) {
  const beside = (ending: string) =>
    program ? join(dirname(program), `.${basename(program)}.${ending}`) : join(folder, `update${platform === 'win32' ? '.exe' : '.dmg'}`);
  const next = beside('next');
  const previous = beside('previous');
  const opensInstaller = !program && packaged && platform !== 'linux';

  /** After the very last step of this process, when its files and locks are free. */
  function afterwards(command: string, ...args: string[]): void {
    app.releaseSingleInstanceLock();
    process.once('exit', () =>
      spawn(command, args, { detached: true, stdio: 'ignore' })
        .on('error', () => {})
        .unref(),
    );
  }

  function replace(): void {
    renameSync(program!, previous);
    try {
      renameSync(next, program!);
    } catch (error) {
      renameSync(previous, program!);
      throw error;
    }
  }

  return {
    /** Where the download has to lie: on the same disk, the change of places is one step. */
    download: next,
    /** Whether a quit installs what is ready without further ado. */
    atQuit: program !== null,
    /** Throws where no update can be installed at all. */
    check(): void {
      if (!program && !opensInstaller) throw Object.assign(new Error('This copy was not installed: there is no program to replace.'), { code: 'EROFS' });
    },
    /** Throws when the new version can't take its place; then nothing has changed. */
    prepare(): void {
      accessSync(next, constants.R_OK);
      if (program) accessSync(dirname(program), constants.W_OK);
    },
    /** During the quit. */
    replace,
    restart(): void {
      if (program) afterwards(program);
      else if (platform === 'darwin') afterwards('/usr/bin/open', next);
      else afterwards(next);
    },
    canUndo: () => program !== null && existsSync(previous),
    undo: () => renameSync(previous, program!),
    forgetPrevious: () => rmSync(previous, { force: true }),
  };
}
