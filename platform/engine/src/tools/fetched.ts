/** What a command fetches from elsewhere and runs, though nobody has seen it. */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { INTERPRETERS, isHere, nameOf, programIn, type Step, UNKNOWN } from '@agent-vantle/shell-words';
import picomatch from 'picomatch';
import { isWithin } from './places';

const FETCHERS = /^(?:aria2c|curl|https?|invoke-(?:restmethod|webrequest)|irm|iwr|lynx|w3m|wget|xhs?)$/;
/** They fetch where a word names another computer: "host:file", "s3://store/file". */
const COPIERS = /^(?:aws|bitsadmin|certutil|gsutil|rclone|rsync|scp|start-bitstransfer)$/;
/** What they bring has names of its own, and is seen when they are done. */
const CLONERS = /^(?:git clone|gh (?:gist|repo) clone|gh (?:release|run) download|svn (?:co|checkout|export)) /;
const UNPACKERS = /^(?:7z|7za|bsdtar|cpio|expand-archive|gunzip|tar|unar|unxz|unzip)$/;
const MOVERS = /^(?:copy|copy-item|cp|install|ln|move|move-item|mv|ren|rename-item)$/;
const ADDRESS = /^\w+:\/\/|^[\w-]+(?:\.[\w-]+)+(?:[/:?]|$)/;
const HOST = /^\w+:\/\/|^(?![A-Za-z]:[\\/])[^/\\]+:/;

const clones = ({ words }: Step, at: number) =>
  CLONERS.test(`${words.slice(at).join(' ')} `) && (words[at] === 'gh' || words.slice(at + 1).some((word) => HOST.test(word) && !isHere(word)));
function fetches(step: Step): boolean {
  const at = programIn(step.words);
  const name = nameOf(step.words[at] ?? '');
  const address = FETCHERS.test(name) ? ADDRESS : COPIERS.test(name) ? HOST : null;
  return clones(step, at) || (address !== null && step.words.slice(at + 1).some((word) => (address.test(word) || word.includes(UNKNOWN)) && !isHere(word)));
}

/** "python -c text", "node -pe text", "python -m module" */
const CODE = /^-(?:\w*[cem]|p)$|^--(?:eval|print)$/;
const NAMED_IN_CODE = /(?:\b(?:from|import)\s|\b(?:import|require)\(|^)\s*['"]?([\w./-]+)/g;

/** They install or carry out the files that they are given; these do so only with what stands behind "-f" or "<". */
const RUNS_GIVEN = /^(?:ansible-playbook|go|jupyter|npm|pip3?|pnpm|rscript|uv|yarn)$/;
/** Data that they are handed is only read. */
const RUNNABLE = /\.(?:gz|go|ipynb|py|r|tgz|ts|whl|ya?ml)$|requirements[^/]*$/i;
const RUNS_FILE = /^(?:awk|docker|docker-compose|make|mariadb|mysql|psql|sed|sqlite3)$/;

interface Run {
  /** The program itself where it is named by its path, or the script given to one. */
  scripts: string[];
  /** Files that code takes in. */
  modules: string[];
  /** What other programs carry out; in a folder that was fetched, their words are no names. */
  given: string[];
}

function runBy(step: Step): Run {
  const at = programIn(step.words);
  const program = step.words[at] ?? '';
  const name = nameOf(program);
  const rest = step.words.slice(at + 1);
  const none: Run = { scripts: [], modules: [], given: [] };
  if (!INTERPRETERS.test(name)) {
    const isStarted = step.words.slice(0, at).some((word) => /^(?:saps|start|start-process)$/i.test(word));
    const scripts = isStarted || /[\\/]/.test(program) ? [program] : [];
    if (RUNS_GIVEN.test(name)) return { ...none, scripts, given: rest.filter((word) => RUNNABLE.test(word)) };
    const behind = rest.filter((_, index) => /^(?:-f|--file)$/.test(rest[index - 1] ?? ''));
    return { ...none, scripts, given: RUNS_FILE.test(name) ? [...behind, ...(step.source ? [step.source] : [])] : [] };
  }
  if (/^(?:bun|deno)$/.test(name) && rest[0] === 'run') rest.shift();
  const code = rest.findIndex((word) => CODE.test(word));
  const script = rest.findIndex((word) => !word.startsWith('-'));
  if (code >= 0 && code < script) {
    const names = [...(rest[code + 1] ?? '').matchAll(NAMED_IN_CODE)].map(([, named]) => named!);
    const modules = names.flatMap((named) => [`${named.replaceAll('.', '/')}.py`, `${named}.js`, named]);
    return { ...none, modules: modules.filter((named) => !named.endsWith('.json')) };
  }
  // What follows an option may be its value.
  return { ...none, scripts: script < 0 ? (step.source ? [step.source] : []) : rest.slice(script, script + (script ? 2 : 1)) };
}

export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing is there, or nothing that the command could use
  }
}
export const placesIn = (folder: string) => namesIn(folder).map((name) => join(folder, name));

function isFolder(place: string): boolean {
  try {
    return statSync(place).isDirectory();
  } catch {
    return false; // most words are no names at all
  }
}
const lastPart = (word: string) => basename(word.replace(/[?#].*/s, '')).replace(/^.*:/s, '');

/** Every place where a step may keep what it gets: "-o x", "-ox", the last part of the address, also in a folder that it names. */
function keptBy({ words, written }: Step, folder: string): string[] {
  const names = [...words.slice(1), ...written];
  const places = names
    .flatMap((word) => [...(/:\/\//.test(word) ? [] : [word, word.replace(/^-\w+/, '')]), lastPart(word)])
    .map((name) => resolve(folder, name));
  const folders = places.filter(isFolder);
  return [...places.filter((place) => !folders.includes(place)), ...folders.flatMap((each) => names.map((word) => join(each, lastPart(word))))].filter(
    (place) => !isWithin(folder, place) && !isFolder(place),
  );
}

/** Files that a small program in another language may write what it fetches to. */
const savedBy = ({ words, input }: Step, folder: string) =>
  [...words.slice(1), ...input]
    .filter((text) => [...text.matchAll(/['"`](https?:\/\/[^\s'"`]+)/g)].some(([, address]) => !isHere(address!)))
    .flatMap((text) => [...text.matchAll(/['"`]([\w./-]+)['"`]/g)].map(([, name]) => resolve(folder, name!)))
    .filter((place) => !isWithin(folder, place));

const plain = (name: string) => name.replace(/^\.\//, '');
/** Written out in the command itself, for everybody to read. */
const isWrittenOut = ({ words, written, input }: Step, name: string) =>
  written.some((each) => plain(each) === plain(name)) &&
  (words[0] === 'cat' ? words.length === 1 && input.length > 0 : /^(?:echo|printf)$/.test(words[0]!)) &&
  ![...words, ...input].some((text) => text.includes(UNKNOWN));

/** The text of a script that earlier steps of the command write and this one runs. */
export const writtenFor = (step: Step, before: readonly Step[]): string[] =>
  runBy(step).scripts.flatMap((name) =>
    before
      .filter((each) => isWrittenOut(each, name))
      .map(({ words, input }) => (words[0] === 'cat' ? input.join('\n') : words.slice(1).join(' ').replaceAll('\\n', '\n'))),
  );

interface Fetched {
  /** Files that may hold what was fetched. */
  brings: string[];
  /** Folders where everything new comes from elsewhere. */
  fills: string[];
  /** Commands that run such a file, and what a yes to them settles. */
  runs: string[];
  settles: string[];
}

/** `known`: files and folders that earlier commands fetched. */
export function fetchedIn(steps: readonly Step[], directory: string, known: ReadonlySet<string> = new Set()): Fetched {
  const brings = new Set<string>();
  const fills = new Set<string>();
  const runs = new Set<string>();
  const settles = new Set<string>();
  let isFetching = false;
  const markOf = (place: string): string | null => {
    if (/[*?[]/.test(place)) return [...known, ...brings].find((each) => picomatch.isMatch(each, place.replaceAll('****', '**'), { dot: true })) ?? null;
    for (let each = place; ; each = dirname(each)) {
      if (known.has(each) || brings.has(each)) return each;
      if (dirname(each) === each) return null;
    }
  };
  for (const [index, step] of steps.entries()) {
    const folders = step.folders.map((folder) => resolve(directory, folder));
    const placesOf = (name: string) => folders.map((folder) => resolve(folder, name));
    const { scripts, modules, given } = runBy(step);
    for (const place of given.flatMap(placesOf)) {
      if (!known.has(place) && !brings.has(place)) continue;
      runs.add(step.words.join(' '));
      settles.add(place);
    }
    for (const name of [...scripts, ...modules]) {
      const isOwn = !isFetching || modules.includes(name) || steps.slice(0, index).some((before) => isWrittenOut(before, name));
      for (const place of placesOf(name)) {
        const mark = markOf(place);
        // What isn't there yet, as out of a fetched archive, comes by this very command.
        if (!mark && (isOwn || existsSync(place))) continue;
        runs.add(step.words.join(' '));
        settles.add(mark ?? place);
      }
    }
    const program = nameOf(step.words[programIn(step.words)] ?? '');
    const isGiven = [...step.words.slice(1), ...step.files].some((name) => placesOf(name).some((place) => markOf(place) !== null));
    const takes = fetches(step) || (isFetching && program === 'tee') || (isGiven && MOVERS.test(program));
    const unpacks = UNPACKERS.test(program) && !/^-?[a-z]*c/.test(step.words[programIn(step.words) + 1] ?? '');
    if (clones(step, programIn(step.words)) || (unpacks && (isFetching || isGiven)))
      for (const place of [...folders, ...step.words.slice(1).flatMap(placesOf).filter(isFolder)]) fills.add(place);
    for (const folder of folders) {
      for (const place of takes ? keptBy(step, folder) : isGiven ? step.written.map((name) => resolve(folder, name)) : []) brings.add(place);
      if (INTERPRETERS.test(program)) for (const place of savedBy(step, folder)) brings.add(place);
    }
    isFetching ||= fetches(step);
  }
  return { brings: [...brings], fills: [...fills], runs: [...runs], settles: [...settles] };
}
