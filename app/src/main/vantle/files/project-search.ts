/** Finds the file behind a name that a chat gives, inside its project folder. */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { inside } from '../../../base/inside';

const SKIP_DIRS = new Set(['node_modules', '.git']);
const MAX_DEPTH = 6;
const MAX_ENTRIES = 5000;

/** "chart-*.png" and "report.{pdf,docx}" match whole names, letter case aside; any other name must be equal. */
function nameTest(name: string): (candidate: string) => boolean {
  const [first = '', ...others] = name.toLowerCase().split(/\*|\{[^{}]*\}/);
  const last = others.pop();
  if (last === undefined) return (candidate) => candidate === name;
  // By hand: a pattern of many wildcards would keep a regular expression busy for hours.
  return (candidate) => {
    const text = candidate.toLowerCase();
    if (!text.startsWith(first)) return false;
    let at = first.length;
    for (const piece of others) {
      const found = text.indexOf(piece, at + 1);
      if (found <= at) return false;
      at = found + piece.length;
    }
    return text.length - last.length > at && text.endsWith(last);
  };
}

function modifiedAt(path: string): number {
  try {
    return statSync(path).mtimeMs;
  } catch {
    // Gone meanwhile, or in a folder that can be listed but not entered.
    return 0;
  }
}

function newest(folder: string, matches: (name: string) => boolean): string | null {
  let found: { path: string; at: number } | null = null;
  let read = 0;
  const visit = (path: string, depth: number): void => {
    let entries: import('node:fs').Dirent[] = [];
    try {
      entries = readdirSync(path, { withFileTypes: true });
    } catch {
      // A folder that can't be read holds nothing to find.
    }
    for (const entry of entries) {
      if (read >= MAX_ENTRIES) return;
      read += 1;
      const child = join(path, entry.name);
      if (entry.isDirectory()) {
        if (depth < MAX_DEPTH && !SKIP_DIRS.has(entry.name)) visit(child, depth + 1);
      } else if (entry.isFile() && matches(entry.name)) {
        const at = modifiedAt(child);
        if (!found || at > found.at) found = { path: child, at };
      }
    }
  };
  visit(folder, 0);
  return (found as { path: string } | null)?.path ?? null;
}

export const withoutScheme = (name: string): string => name.replace(/^file:\/\//i, '');

export function findProjectFile(folder: string, given: string): string | null {
  const name = withoutScheme(given);
  if (!name) return null;
  const direct = isAbsolute(name) ? name : resolve(folder, name);
  if (existsSync(direct) && inside(folder, direct)) return direct;
  const segments = name.split(/[\\/]+/).filter((segment) => segment && !['.', '..', '~'].includes(segment));
  for (let from = 0; from < segments.length; from += 1) {
    const path = join(folder, ...segments.slice(from));
    if (existsSync(path) && inside(folder, path)) return path;
  }
  const last = segments.at(-1);
  return last ? newest(folder, nameTest(last)) : null;
}
