/** Files of a folder that the inputs of a step's calls name in any way: a command's words, a tool's paths. */
import { readdirSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import picomatch from 'picomatch';
import { isWithin, slashes, written } from '../tools/places';

const MOST_WORDS = 2000;
/** Of one folder that is named. */
const MOST_FILES = 5000;
const PATTERN = /[*?[{]/;

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return value && typeof value === 'object' ? Object.values(value).flatMap(textsIn) : [];
}

const wordsIn = (text: string) => [
  text,
  ...[...text.matchAll(/"([^"\n]+)"|'([^'\n]+)'|[^\s'"`()<>;|&,=]+/g)].map(([word, double, single]) => double ?? single ?? word),
];

export function filesIn(folder: string): string[] {
  const files: string[] = [];
  const folders = [folder];
  for (let next = folders.pop(); next && files.length < MOST_FILES; next = folders.pop()) {
    for (const entry of readdirSync(next, { withFileTypes: true })) {
      if (entry.isDirectory()) folders.push(join(next, entry.name));
      else files.push(join(next, entry.name));
    }
  }
  return files.slice(0, MOST_FILES);
}

export interface Touched {
  files: string[];
  /** Nothing is there yet: what will be is the step's work. */
  free: string[];
  folders: string[];
  /** Whole paths that lie elsewhere. */
  outside: string[];
}

/** Paths are relative, with forward slashes. `withFolders`: also what lies in folders that are named; `start`: where the step begins. */
export function touchedBy(directory: string, inputs: readonly unknown[], withFolders: boolean, start = directory): Touched {
  const root = realpathSync(directory);
  const bases = [realpathSync(start)];
  const files = new Set<string>();
  const free = new Set<string>();
  const folders = new Set<string>();
  const outside = new Set<string>();
  for (const word of inputs.flatMap(textsIn).flatMap(wordsIn).slice(0, MOST_WORDS)) {
    if (!word || word.length > 1000 || word.includes('\0')) continue;
    for (const base of [...bases]) {
      try {
        const path = resolve(written(base, word));
        if (!isWithin(path, root)) outside.add(path);
        // A command may go up there first.
        if (path === root && !bases.includes(root)) bases.push(root);
        if (path === root || !isWithin(path, root)) continue;
        const found = statSync(path, { throwIfNoEntry: false });
        if (found?.isFile()) files.add(path);
        else if (found?.isDirectory()) {
          // A command may go there first.
          if (!bases.includes(path)) bases.push(path);
          folders.add(path);
          if (withFolders) for (const file of filesIn(path)) files.add(file);
        } else if (PATTERN.test(word)) {
          const fits = picomatch(basename(path), { dot: true });
          for (const name of readdirSync(dirname(path))) if (fits(name)) files.add(join(dirname(path), name));
        } else free.add(path);
      } catch {
        // No path after all, or closed to us.
      }
    }
  }
  const named = (paths: Iterable<string>) => [...paths].map((path) => slashes(relative(root, path)));
  return { files: named(files), free: named(free), folders: named(folders), outside: [...outside] };
}
