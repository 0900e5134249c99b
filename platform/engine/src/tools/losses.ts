/** Which commands of a text take away what neither Undo nor git could bring back. */
import { existsSync, readdirSync } from 'node:fs';
import { posix, resolve } from 'node:path';
import { FOR_GOOD } from '@agent-vantle/contract/wire';
import { INTERPRETERS, losesForGood, type Step, soughtNames, UNKNOWN } from '@agent-vantle/shell-words';
import picomatch from 'picomatch';
import { isWithin } from './places';

/** All but its hooks, and the locks that a git which was stopped leaves behind. */
const REPOSITORY = /(?:^|\/)(?:\.git|git~1)(?:$|\/(?!(?:hooks|info)(?:\/|$)|[^*]*\.lock$))/i;
/** Names of files in there. */
const OWN_FILES = ['HEAD', 'config', 'index', 'main', 'pack-1f.pack', '1f2e3d4c5b6a79881f2e3d4c5b6a79881f2e3d'];
const fitsOwnFile = (pattern: string) => pattern !== '' && OWN_FILES.some((name) => picomatch.isMatch(name, pattern, { dot: true }));

/** Whether a name may stand for something that git keeps. */
export function isGitsOwn(name: string, folder = ''): boolean {
  const place = posix.join(folder.replaceAll('\\', '/'), name.replaceAll('\\', '/'));
  const segments = place.split('/').map((segment) => (/[*?[]/.test(segment) && picomatch.isMatch('.git', segment) ? '.git' : segment));
  if (REPOSITORY.test(segments.join('/'))) return true;
  const below = segments.findIndex((segment) => /^\*{2,4}$/.test(segment));
  return below >= 0 && fitsOwnFile(segments.at(-1)!) && existsSync([...segments.slice(0, below), '.git'].join('/'));
}

const names = (text: string) => new Set(text.split(' '));
/** They change every file that they are given. */
const CHANGES = names('rm unlink shred truncate mv tee chmod chown');
/** They only read where they are told, or write to their last word. */
const READS = names(
  '[ [[ awk basename cat cd diff dirname du echo env export file find grep head jq less ls printf pushd rg set-location stat tail tar ' +
    'test test-path tree type wc zip',
);
const WRITES_LAST = names('cp ln install rsync copy copy-item cpi');
const LEFT_OUT = /^--?(?:[xIC]$|git-dir|[\w-]*(?:exclude|ignore))/;

/** In a small program: "rmtree('.git')". */
const BY_CODE = /\b(?:move|remove|rename|replace|rm|rmdir|rmtree|unlink|write\w*)(?:Sync)?\(\s*['"`](?:\.\/?|(?:\.\/)?\.git(?:\/(?!hooks|info)[^'"`]*)?)['"`]/i;

/** To these, "s/.*\.//" is an order and no path. */
const EDITORS = /^(?:perl|p?rename|sed)$/;
const ORDER = /^s([^\w\s]).*\1.*\1\w*$/s;

function changesGit([program = '', ...args]: readonly string[], folder: string): boolean {
  const name = program.replace(/^.*[\\/]/s, '').toLowerCase();
  if (READS.has(name) || name.startsWith('get-')) return false;
  const all = CHANGES.has(name) || (EDITORS.test(name) && args.some((word) => /^-\w*i|^--in-place/.test(word)));
  const given = WRITES_LAST.has(name) && !args.some((word) => /^(?:-t|--target)/.test(word)) ? args.slice(-1) : args;
  return given.some((word, index) => {
    if ((EDITORS.test(name) && ORDER.test(word)) || LEFT_OUT.test(word) || LEFT_OUT.test(given[index - 1] ?? '') || (!all && word.includes('**'))) return false;
    return isGitsOwn(word.replace(/^[\w-]+=/, ''), folder) || BY_CODE.test(word);
  });
}

/** A "find" that removes whatever it meets is the "rm -r" of its folders, and so is one that removes anything beyond the chat's. */
function removedBy([program = '', ...rest]: readonly string[], folders: readonly string[], directory: string): string[] {
  const text = ` ${rest.join(' ')} `;
  if (!/(?:^|\/)find$/.test(program) || !/ -delete | -exec(?:dir)? (?:\S*\/)?(?:rm|shred|truncate|unlink) /.test(text)) return [];
  const named = rest.filter((word) => !/^-[HLP]$/.test(word));
  const end = named.findIndex((word) => /^[-(!]/.test(word));
  const places = end > 0 ? named.slice(0, end) : ['.'];
  const names = soughtNames(rest);
  const isNarrow =
    !/ (?:-o|-or|,) /.test(text) && (/ -empty | (?:-not|!) -(?:path|name) \S*\.git\b/.test(text) || (names.length > 0 && !names.every(fitsOwnFile)));
  const isAround = (place: string) => folders.some((base) => `${base}${place}`.includes(UNKNOWN) || !isWithin(resolve(base, place), directory));
  const isInGit = (place: string) => folders.some((base) => isGitsOwn(place, base));
  return places.filter((place) => !isNarrow || isAround(place) || isInGit(place)).map((place) => `rm -r ${place}`);
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing is there, or nothing that the command could use
  }
}

/** The shell makes options of files whose names begin with "-", and whoever made the folder chose them. */
function hasHiddenOptions(words: readonly string[], folders: readonly string[]): boolean {
  const end = words.indexOf('--');
  const patterns = words.slice(1, end < 0 ? undefined : end).filter((word) => /^[*?[]/.test(word) && !/^\*\*|\//.test(word));
  return (
    patterns.length > 0 &&
    folders.some((folder) => !folder.includes(UNKNOWN) && namesIn(folder).some((name) => name.startsWith('-') && picomatch.isMatch(name, patterns)))
  );
}

/** The person's keys, as commands get them: whoever is told one has it. */
function withoutKeys(text: string): string {
  const keys = Object.entries(process.env).flatMap(([name, value]) => (/key|passw|secret|token/i.test(name) && value && value.length > 7 ? value : []));
  return keys.reduce((rest, key) => rest.replaceAll(key, UNKNOWN), text);
}

/** "yarn x" starts the installed program x, as "npx x" does, where the project has no script of its own. */
function withoutManager(words: readonly string[], folders: readonly string[]): readonly string[] {
  const at = words[1] === 'run' ? 2 : 1;
  const isInstalled = (folder: string) => existsSync(resolve(folder, 'node_modules/.bin', words[at] ?? ''));
  return /^(?:bun|pnpm|yarn)$/.test(words[0]!) && words[at] && folders.some(isInstalled) ? ['npx', ...words.slice(at)] : words;
}

/** Named so that the rules ask for each. */
export function lossesIn(steps: readonly Step[], directory: string): string[] {
  const found = steps.flatMap(({ words: all, programs, folders, files, input, source, settings = [], isGuess }) =>
    all.slice(0, programs).flatMap((_, index) => {
      const words = all.slice(index);
      // "bash < run.sh" runs what "bash run.sh" does.
      const given = source !== undefined && INTERPRETERS.test(words[0]!) ? [source] : input;
      const loses =
        losesForGood([...settings, ...withoutManager(words, folders)].map(withoutKeys), given, !isGuess) ||
        folders.some((folder) => changesGit(words, folder) || files.some((name) => !name.endsWith('.git') && isGitsOwn(name, folder))) ||
        hasHiddenOptions(words, folders);
      return [...(loses ? [words.join(' ')] : []), ...removedBy(words, folders, directory)];
    }),
  );
  return found.map((each) => FOR_GOOD + each.replace(/[\uE000-\uE002]/g, '…'));
}
