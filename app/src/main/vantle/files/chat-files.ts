/** The gate between a name in a chat and a file on this computer: what is found, and what a chat may reach. */

import { existsSync, mkdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';
import { suggestedFolderName } from '@agent-vantle/contract';
import { endsIn, RESULTS } from '@agent-vantle/contract/file-kinds';
import { inside, isHidden } from '../../../base/inside';
import { isFile } from '../../on-disk';
import { findProjectFile, withoutScheme } from './project-search';

const DELIVERABLE = endsIn(RESULTS);
const MAX_REMEMBERED = 300;

/** Creates a new folder for a chat, named after the first words of its task. */
export function chatFolder(base: string, name: string, now = new Date()): string {
  const stem = suggestedFolderName(name) || `Chat ${now.toISOString().slice(0, 16).replace('T', ' ').replace(':', '-')}`;
  let path = join(base, stem);
  for (let number = 2; existsSync(path); number += 1) path = join(base, `${stem} ${number}`);
  mkdirSync(path, { recursive: true });
  return path;
}

/** A finished piece of work that the agent saved elsewhere in the home folder; never a hidden file. */
export function deliveredElsewhere(given: string, home = homedir()): string | null {
  const name = withoutScheme(given).replace(/^~(?=[\\/])/, home);
  if (!isAbsolute(name) || !DELIVERABLE.test(name)) return null;
  const path = resolve(name);
  if (!inside(home, path) || !isFile(path)) return null;
  return isHidden(path, home) || isHidden(realpathSync(path), realpathSync(home)) ? null : path;
}

export interface ChatFilesOptions {
  connectedFolders: () => { path: string }[];
  lastFolder: () => string | null | undefined;
}

export type ChatFiles = ReturnType<typeof createChatFiles>;

export function createChatFiles({ connectedFolders, lastFolder }: ChatFilesOptions) {
  /** The last one comes first. */
  let attached: string[] = [];

  function rememberAttachment(path: string): void {
    attached = [path, ...attached.filter((known) => known !== path)].slice(0, MAX_REMEMBERED);
  }

  /** That very file, or else the last one that was attached under its name. */
  function attachment(given: string): string | null {
    const name = withoutScheme(given);
    const last = (path: string) => path.split(/[\\/]/).pop()!.toLowerCase();
    const path = attached.includes(name) ? name : attached.find((known) => last(known) === last(name));
    return path && isFile(path) ? path : null;
  }

  function resolveChatFile(folder: string, given: string, roots: string[] = []): string | null {
    const name = withoutScheme(given);
    // A full path means that very file, not another of its name in the project.
    const reached = isAbsolute(name) && isFile(name) && (roots.some((root) => inside(root, name)) || attachment(name) === name);
    const exact = reached ? resolve(name) : deliveredElsewhere(name);
    if (exact) return exact;
    const found = findProjectFile(folder, given);
    if (found) return found;
    if (name && !isAbsolute(name)) {
      for (const root of roots) {
        const path = resolve(root, name);
        if (isFile(path) && inside(root, path)) return path;
      }
    }
    return attachment(name);
  }

  function projectRoots(folder: string): string[] {
    const roots = connectedFolders()
      .map(({ path }) => path)
      .filter((path) => resolve(path) !== resolve(folder) && inside(path, folder));
    const last = lastFolder();
    return last && isAbsolute(last) && !roots.includes(last) ? [...roots, last] : roots;
  }

  /** The one way in for every file channel: a real path that this chat may reach, or a sentence why not. */
  function projectFile(folder: unknown, file: unknown): string {
    if (typeof folder !== 'string' || !isAbsolute(folder)) throw new Error('This conversation has no project folder.');
    const name = typeof file === 'string' ? file.slice(0, 4096) : '';
    const roots = projectRoots(folder);
    const path = resolveChatFile(folder, name, roots);
    if (!path) throw new Error('That file no longer exists.');
    const allowed = [folder, ...roots].some((root) => inside(root, path)) || attachment(path) === path || deliveredElsewhere(path) !== null;
    if (!allowed) throw new Error('That file is outside the project folder.');
    return resolve(path);
  }

  return { rememberAttachment, resolveChatFile, projectRoots, projectFile };
}
