/** Turns the many ways in which the agent names a file into files that exist. */

import { type Dirent, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { endsIn, PICTURES, SOUNDS, VIDEOS } from '@agent-vantle/contract/file-kinds';
import { insideFolder } from '../../base/inside';
import { isFile } from '../on-disk';

/**
 * Only names with one of these endings are worth a walk through the folder; any other reference
 * has to resolve directly or is dropped.
 */
const MEDIA = endsIn(PICTURES, VIDEOS, SOUNDS);
const SKIPPED = new Set(['node_modules', 'vendor', 'venv']);
/**
 * Applies to references and hints separately; entries past the twelfth are ignored without an
 * error.
 */
const MAX_NAMES = 12;
const MAX_DEPTH = 6;
const MAX_ENTRIES = 20_000;

export interface ResolvedFile {
  asked: string;
  file: string;
  kind: string;
  size: number | null;
  modified: number | null;
  /** In the chat's folder, where the file lies in it. */
  relative: string | null;
}

/** Looking at a network path would tell its host who is signed in here. */
const isNetworkPath = (path: string) => /^[\\/]{2}/.test(path);

export function localReference(text: unknown): string | null {
  if (typeof text !== 'string' || text.length > 2000 || /[\0\r\n]/.test(text)) return null;
  try {
    if (/^file:/i.test(text)) {
      // On Windows a file address with a host turns into a network path only here, so the check
      // has to follow the conversion.
      const path = fileURLToPath(text);
      return isNetworkPath(path) ? null : path;
    }
    // A drive path written like a web path: `/C:/a%20b.png` becomes `C:/a b.png`.
    if (/^\/[a-z]:[\\/]/i.test(text)) return decodeURIComponent(text).slice(1);
    if (/^https?:/i.test(text)) {
      const url = new URL(text);
      const here = ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname) && !url.username && !url.password;
      return here ? decodeURIComponent(url.pathname).replace(/^\/+/, '') : null;
    }
    return isNetworkPath(text) ? null : text;
  } catch {
    // No address, or none that can be read.
    return null;
  }
}

/** Null unless every folder was looked at: a second file of that name might lie in the rest. */
async function search(root: string, names: ReadonlySet<string>): Promise<Map<string, string[]> | null> {
  const found = new Map<string, string[]>();
  const queue = [{ folder: root, depth: 0 }];
  let read = 0;
  // The loop also visits folders pushed while it runs, so the walk goes level by level until none
  // are left.
  for (const { folder, depth } of queue) {
    const entries: Dirent[] | null = await readdir(folder, { withFileTypes: true }).catch(() => null);
    if (!entries) return null;
    for (const entry of entries) {
      read += 1;
      if (read > MAX_ENTRIES) return null;
      const name = entry.name.toLowerCase();
      // Links count neither as folders nor as files here, so the walk can't run in circles.
      // Skipped and dotted folders are passed over without making the result null.
      if (entry.isDirectory() && !SKIPPED.has(name) && !name.startsWith('.')) {
        // The root has depth 0. Folders at depth 6 are still read, but one more folder inside them
        // ends the search with null.
        if (depth >= MAX_DEPTH) return null;
        queue.push({ folder: join(folder, entry.name), depth: depth + 1 });
      } else if (entry.isFile() && names.has(name)) found.set(name, [...(found.get(name) ?? []), join(folder, entry.name)]);
    }
  }
  return found;
}

/**
 * Tries the folders of the hinted files first, then the chat's folder, and last a search by bare
 * name. A reference that fits several files is left out, not guessed. Files found by the search
 * come after the directly resolved ones, so the result needn't follow the order of the references.
 */
export async function resolveFiles(
  references: readonly unknown[],
  folder: string | null,
  classify: (path: string) => string,
  hints: readonly unknown[] = [],
): Promise<{ files: ResolvedFile[] }> {
  const describe = (asked: string, file: string): ResolvedFile => {
    const stats = statSync(file, { throwIfNoEntry: false });
    const way = folder ? relative(folder, file) : '';
    const within = way !== '' && !way.startsWith('..') && !isAbsolute(way);
    return { asked, file, kind: classify(file), size: stats?.size ?? null, modified: stats?.mtimeMs ?? null, relative: within ? way : null };
  };

  const near = new Set<string>();
  for (const hint of hints.slice(0, MAX_NAMES)) {
    const path = localReference(hint);
    if (!path || (!isAbsolute(path) && !folder)) continue;
    const file = isAbsolute(path) ? resolve(path) : resolve(folder!, path);
    // A relative hint has to stay inside the chat's folder, while an absolute one may lie
    // anywhere.
    if ((isAbsolute(path) || insideFolder(file, folder!)) && isFile(file)) near.add(dirname(file));
  }

  const files: ResolvedFile[] = [];
  const searched: { asked: string; name: string }[] = [];
  for (const asked of references.slice(0, MAX_NAMES)) {
    const path = localReference(asked);
    if (!path || typeof asked !== 'string') continue;
    const beside = isAbsolute(path) ? [] : [...near].map((place) => resolve(place, path)).filter(isFile);
    const usual = isAbsolute(path) ? [resolve(path)] : folder ? [resolve(folder, path)] : [];
    // If two hinted folders both hold `plot.png`, two files remain here, and the reference is
    // neither shown nor searched for.
    const known = [...new Set(beside.length > 0 ? beside : usual)].filter((file) => isFile(file) && classify(file) !== 'unsupported');
    if (known.length === 1) files.push(describe(asked, known[0]!));
    else if (known.length === 0 && folder && !isAbsolute(path) && MEDIA.test(path)) searched.push({ asked, name: basename(path).toLowerCase() });
  }
  if (searched.length === 0 || !folder) return { files };

  // One walk serves all the names that are left. A null result counts as no match for each of
  // them.
  const found = await search(folder, new Set(searched.map(({ name }) => name)));
  for (const { asked, name } of searched) {
    const matches = found?.get(name) ?? [];
    if (matches.length === 1) files.push(describe(asked, matches[0]!));
  }
  return { files };
}
