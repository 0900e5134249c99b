/** Finds out where a command would reach beyond the chat's folder. */
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, parse, resolve, sep } from 'node:path';
import { readCommand, type ShellCommand, type ShellProcess } from '@agent-vantle/shell-words';
import picomatch from 'picomatch';
import { isWithin, type Outside, real, written } from './places';

const HARMLESS = /^\/dev\/(null|zero|u?random|tty|stdin|stdout|stderr|fd(\/\d+)?)$/;
const PROGRAMS = ['/bin', '/sbin', '/usr', '/opt', '/snap', '/nix', '/Applications', 'C:\\Windows', 'C:\\Program Files', 'C:\\Program Files (x86)'];
/** Commands that only pass text on: what stands in it isn't opened. */
const WRITERS = new Set(['cat', 'tee']);
/** In their texts a lone "/" divides or separates; other programs may be told to look there. */
const TALKERS = new Set(['awk', 'echo', 'git', 'jq', 'node', 'perl', 'printf', 'python', 'python3', 'ruby', 'sed']);

const existing = (path: string) =>
  stat(path).then(
    (found) => (found.isDirectory() ? 'folder' : 'file'),
    () => null,
  );

/** Unlike a path given to a file tool, ".." here follows the links before it, as the system does. */
async function follow(base: string, word: string): Promise<string> {
  if (!/(^|[\\/])\.\.([\\/]|$)/.test(word)) return real(resolve(base, word));
  let place = isAbsolute(word) ? parse(word).root : base;
  for (const step of word.slice(isAbsolute(word) ? parse(word).root.length : 0).split(sep === '\\' ? /[\\/]/ : '/')) {
    place = step === '..' ? dirname(await real(place)) : join(place, step);
  }
  return real(place);
}

/** What "${NAME%/*}" and its like make of a path, as far as it matters where that leads. */
function reshaped(value: string | undefined, operator: string, operand: string): string {
  if (/^:?[-=]$/.test(operator)) return value || operand;
  if (!value) return '';
  if (operator.startsWith('#')) return basename(value);
  let place = value;
  for (let steps = Math.max(1, operand.split('/').length - 1); steps > 0; steps--) place = dirname(place);
  return place;
}

function withVariables(word: string, env: NodeJS.ProcessEnv, base: string): string {
  const valueFor = (name: string) => (name === 'PWD' ? base : env[name]);
  return word
    .replace(/\$\(pwd\)|`pwd`/g, base)
    .replace(/\$\{(\w+)(%%?|##?|:?[-=]|\/|:)([^{}]*)\}/g, (_, name, operator, operand) => reshaped(valueFor(name), operator, operand))
    .replace(/\$(?:env:)?(\w+)|\$\{(\w+)\}|%(\w+)%/gi, (all, plain, braced, percent) => valueFor(plain ?? braced ?? percent) ?? all);
}

/** The words of a text in no matter which language: also what stands in quotes there, as a whole. */
function* piecesOf(text: string): Generator<{ text: string; quoted: boolean }> {
  for (const [, double, single] of text.matchAll(/"([^"\n]*)"|'([^'\n]*)'/g)) yield { text: double ?? single ?? '', quoted: true };
  for (const [piece] of text.matchAll(/[^\s'"`()<>;|&,]+/g)) yield { text: piece, quoted: false };
}

const PATTERN = /[*?[]/;
const MOST_LINKS = 200;

/** The links that a pattern such as "o*" stands for: by them it may lead out of a folder. */
async function* linksIn(base: string, segments: readonly string[]): AsyncGenerator<string> {
  const at = segments.findIndex((segment) => PATTERN.test(segment));
  if (at < 0) return;
  const folder = join(base, ...segments.slice(0, at));
  const rest = segments.slice(at + 1);
  const fits = picomatch(segments[at]!, { dot: true });
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []); // nothing there to match
  for (const entry of entries) {
    if (entry.isSymbolicLink() && fits(entry.name)) yield join(folder, entry.name);
    else if (entry.isDirectory() && rest.length && fits(entry.name)) yield* linksIn(join(folder, entry.name), rest);
  }
}

/** Everything in a word that may name a place: also what follows "=", "@" or a short option. */
function* namesIn(word: string): Generator<string> {
  yield word;
  const value = word.indexOf('=');
  if (value >= 0) yield word.slice(value + 1);
  const attached = /^(?:-\w|@)((?:[/~]|\.\.|[A-Za-z]:[\\/]).*)$/.exec(word);
  if (attached) yield attached[1]!;
}

/**
 * Folders outside the chat's own that a command names, by an absolute path, by climbing out or through a link.
 * Programs in their usual places may be started; the `open` folders may be used.
 */
export async function outsideFolders(command: string, options: { directory: string; env: NodeJS.ProcessEnv; open: readonly string[] }): Promise<Outside> {
  const root = await real(options.directory);
  const open = await Promise.all([root, ...options.open].map((folder) => real(folder)));
  /** Place to its folder. */
  const found = new Map<string, string>();

  const home = (name: string) => (/^(~|file:)/.test(name) ? written('/', name) : name);
  /** A program written into the command names the same things over and over. */
  const judged = new Set<string>();
  const judge = async (name: string, base: string, isProgram: boolean) => {
    const key = `${isProgram}\0${base}\0${name}`;
    if (judged.has(key)) return;
    judged.add(key);
    if (!name || name.length > 4096 || name.includes('\0') || /^(?!file:)[a-z][a-z\d+.-]+:\/\//i.test(name)) return;
    const path = home(name);
    if (HARMLESS.test(path)) return;
    // A program inside the folder may itself be a link to one of the system's.
    if (isProgram && [root, ...PROGRAMS].some((folder) => isWithin(resolve(base, path), folder))) return;
    const place = await follow(base, path);
    if (open.some((folder) => isWithin(place, folder))) return;
    const kind = await existing(place);
    // "/api/users" in an expression: nothing is there, and nobody makes folders beside the system's own.
    const top = place.split('/')[1]!;
    if (!kind && sep === '/' && !PATTERN.test(top) && !(await existing(join('/', top)))) return;
    found.set(place, kind === 'folder' ? place : dirname(place));
  };

  const judgeName = async (name: string, base: string, isProgram: boolean, isPattern: boolean) => {
    await judge(name, base, isProgram);
    if (!isPattern || !PATTERN.test(name) || isAbsolute(home(name))) return;
    let left = MOST_LINKS;
    for await (const match of linksIn(base, name.split('/'))) {
      await judge(match, base, false);
      if (--left <= 0) break;
    }
  };
  const judgeText = async (text: string, base: string, isProse: boolean) => {
    for (const piece of piecesOf(text)) {
      if (isProse && piece.text === '/' && !piece.quoted) continue;
      for (const name of namesIn(withVariables(piece.text, options.env, base))) await judge(name, base, false);
    }
  };
  const judgeWord = async (word: string, base: string, { isProgram = false, isPattern = false, isProse = false }) => {
    const text = withVariables(word, options.env, base);
    const isPath = /^([/~]|\.\.|[A-Za-z]:[\\/])/.test(text) && !text.includes('\n') && (await existing(dirname(await follow(base, home(text)))));
    // A program's text or a sentence: look at the words inside.
    if (!isPath && /[\s'"()`;|]/.test(text)) await judgeText(text, base, isProse);
    if (!text.includes('\n')) for (const name of namesIn(text)) await judgeName(name, base, isProgram, isPattern);
  };

  /** Where each shell stands by now. */
  const places = new Map<ShellProcess, string>();
  const placeOf = (shell: ShellProcess): string => {
    const place = places.get(shell) ?? (shell.parent ? placeOf(shell.parent) : options.directory);
    places.set(shell, place);
    return place;
  };
  const judgeCommand = async ({ words, written: texts, redirects, input, mentions, shell }: ShellCommand) => {
    const base = placeOf(shell);
    const program = words[0] ?? '';
    const isAlone = !shell.parent;
    const isProse = isAlone && TALKERS.has(program);
    for (const [index, text] of texts.entries()) {
      if (!(isProse && text === '/' && words[index] === null))
        await judgeWord(text, base, { isProgram: index === 0, isPattern: words[index] === null, isProse });
    }
    for (const text of [...redirects.map((each) => each.written), ...mentions]) await judgeWord(text, base, { isPattern: true });
    if (input && !(isAlone && WRITERS.has(program))) await judgeText(input, base, isProse);
    const last = withVariables(texts.at(-1) ?? '', options.env, base);
    if (program === 'dirname') await judge(dirname(home(last)), base, false);
    if (program === 'cd' || program === 'pushd') {
      const target = await follow(base, home(texts.length > 1 ? last : '~'));
      if ((await existing(target)) === 'folder') places.set(shell, target);
    }
  };

  const reading = readCommand(command);
  if (reading.ok) for (const each of reading.commands) await judgeCommand(each);
  else await judgeText(command, options.directory, false);

  // One question for a folder covers what lies in it.
  const folders = [...new Set(found.values())];
  return { folders: folders.filter((folder) => !folders.some((other) => other !== folder && isWithin(folder, other))), places: [...found.keys()] };
}
