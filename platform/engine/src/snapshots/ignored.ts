/** Tells apart what programs make again at any time, so that a list of changes isn't drowned in it. */
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import ignore, { type Ignore } from 'ignore';
import { onDisk } from './names';

const MADE = /(?:^|\/)(?:node_modules|__pycache__|\.git|\.next|\.nuxt|\.turbo|\.cache|\.gradle|\.venv)(?:\/|$)/;
/** Settings that people write by hand, though they keep them out of their repositories. */
const BY_HAND = /(?:^|\/)\.env(?:\.[^/]*)?$/;

/** Programs make it again at any time. */
export const isMade = (file: string) => MADE.test(file);

export function createIgnored(root: string): (file: string) => boolean {
  const rules = new Map<string, Ignore | null>();
  const rulesIn = (folder: string) => {
    if (!rules.has(folder)) {
      try {
        rules.set(folder, ignore().add(readFileSync(onDisk(join(root, folder, '.gitignore')), 'utf8')));
      } catch {
        rules.set(folder, null); // most folders have none
      }
    }
    return rules.get(folder);
  };
  return (file) => {
    if (isMade(file)) return true;
    if (BY_HAND.test(file)) return false;
    for (let folder = dirname(file); ; folder = dirname(folder)) {
      const found = rulesIn(folder)?.test(folder === '.' ? file : file.slice(folder.length + 1));
      if (found?.ignored) return true;
      if (found?.unignored || folder === '.') return false;
    }
  };
}
