/** What a command fetches from elsewhere and runs, though nobody has seen it. */
import { existsSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { INTERPRETERS, isHere, nameOf, programIn, type Step, UNKNOWN } from '@agent-vantle/shell-words';

const FETCHERS = /^(?:aria2c|curl|git clone|https?|invoke-(?:restmethod|webrequest)|irm|iwr|wget|xhs?)$/;
const ADDRESS = /^\w+:\/\/|^(?:\w+@)?[\w-]+(?:\.[\w-]+)+(?:[/:?]|$)/;

function fetches({ words }: Step): boolean {
  const [program = '', ...rest] = words.slice(programIn(words));
  const name = nameOf(program);
  return FETCHERS.test(name === 'git' ? `git ${rest[0]}` : name) && rest.some((word) => (ADDRESS.test(word) || word.includes(UNKNOWN)) && !isHere(word));
}

/** The files that a step runs: the program itself where it is named by its path, or the script given to one. */
function runBy(step: Step): string[] {
  const at = programIn(step.words);
  const program = step.words[at] ?? '';
  if (!INTERPRETERS.test(nameOf(program))) return /[\\/]/.test(program) ? [program] : [];
  const rest = step.words.slice(at + 1);
  const script = rest.findIndex((word) => !word.startsWith('-'));
  // "python -m module", "node -e text"
  if (rest.slice(0, Math.max(script, 0)).some((word) => /^-\w*c$/.test(word) || (/^-\w*[em]$/.test(word) && !/sh$/.test(nameOf(program))))) return [];
  // What follows an option may be its value.
  return script < 0 ? (step.source ? [step.source] : []) : rest.slice(script, script + (script ? 2 : 1));
}

/** Every name under which a step may keep what it gets: "-o x", "-ox", or the last part of the address. */
const keptBy = ({ words, written }: Step) =>
  [...words.slice(1), ...written].flatMap((word) => (/:\/\//.test(word) ? basename(word.replace(/[?#].*/s, '')) : [word, word.replace(/^-\w+/, '')]));

const plain = (name: string) => name.replace(/^\.\//, '');
/** Written out in the command itself, for everybody to read. */
const isWrittenOut = ({ words, written, input }: Step, name: string) =>
  written.some((each) => plain(each) === plain(name)) &&
  (words[0] === 'cat' ? words.length === 1 && input.length > 0 : /^(?:echo|printf)$/.test(words[0]!)) &&
  ![...words, ...input].some((text) => text.includes(UNKNOWN));

/** The text of a script that earlier steps of the command write and this one runs. */
export const writtenFor = (step: Step, before: readonly Step[]): string[] =>
  runBy(step).flatMap((name) =>
    before
      .filter((each) => isWrittenOut(each, name))
      .map(({ words, input }) => (words[0] === 'cat' ? input.join('\n') : words.slice(1).join(' ').replaceAll('\\n', '\n'))),
  );

interface Fetched {
  /** Files that may hold what was fetched. */
  brings: string[];
  /** Commands that run such a file, and those files. */
  runs: string[];
  files: string[];
}

/** `known`: files that earlier commands fetched. */
export function fetchedIn(steps: readonly Step[], directory: string, known: ReadonlySet<string> = new Set()): Fetched {
  const brings = new Set<string>();
  const runs = new Set<string>();
  const files: string[] = [];
  const placesOf = ({ folders }: Step, name: string) => folders.map((folder) => resolve(directory, folder, name));
  let isFetching = false;
  for (const [index, step] of steps.entries()) {
    for (const name of runBy(step)) {
      const isOwn = !isFetching || steps.slice(0, index).some((before) => isWrittenOut(before, name));
      // What isn't there yet, as out of a fetched archive, comes by this very command.
      const places = placesOf(step, name).filter((place) => known.has(place) || brings.has(place) || (!isOwn && !existsSync(place)));
      if (places.length) runs.add(step.words.join(' '));
      files.push(...places);
    }
    if (!fetches(step) && !(isFetching && step.words[0] === 'tee')) continue;
    for (const name of keptBy(step)) for (const place of placesOf(step, name)) brings.add(place);
    isFetching = true;
  }
  return { brings: [...brings], runs: [...runs], files };
}
