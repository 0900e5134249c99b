/** Finds out where a command would reach beyond the chat's folder. */
import { type Dirent, existsSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import type { PlaceUse } from '@agent-vantle/contract';
import { followCommand, followWindowsCommand, INTERPRETERS, programName, type Step, TOKEN, UNKNOWN } from '@agent-vantle/shell-words';
import { isClosed, isShared, OWN_FOLDER } from '@agent-vantle/system/own-folder';
import picomatch from 'picomatch';
import { ToolError } from '../tool';
import { runsWhatItGets, usesIn } from './command-uses';
import { writtenFor } from './fetched';
import { isText, keepFromOwn, type Outside, real, written } from './places';

const HARMLESS = /^\/dev\/(null|zero|u?random|tty|stdin|stdout|stderr|fd(\/\d+)?)$/;
const PROGRAMS = ['/bin', '/sbin', '/usr', '/opt', '/snap', '/nix', '/Applications', 'C:\\Windows', 'C:\\Program Files', 'C:\\Program Files (x86)'];
/** Commands that only pass text on: what stands in it isn't opened. */
const WRITERS = new Set(['cat', 'tee']);
/** In their texts a lone "/" divides or separates; other programs may be told to look there. */
const TALKERS = new Set('awk bun deno echo git jq mysql node perl php printf psql python python3 ruby sed sqlite3'.split(' '));

/** Programs that divide lines at a sign, which may be "/". */
const DIVIDERS = new Set('awk column cut paste sort tr'.split(' '));
interface Walker {
  links: RegExp;
  files?: RegExp;
}
const GREP: Walker = { links: /^-\w*R|^--deref/, files: /^-\w*[rR]|^--(?:deref|recursive)/ };
/** Programs that go through folders: the options by which they follow links there, and those by which they open all files. */
const WALKERS: Record<string, Walker> = {
  cp: { links: /^-\w*[LH]|^--deref/, files: /^-\w*[rRa]|^--(?:recursive|archive)/ },
  diff: { links: /^/, files: /^/ },
  du: { links: /^-\w*L|^--deref/ },
  egrep: GREP,
  fd: { links: /^-\w*L|^--follow/ },
  fgrep: GREP,
  find: { links: /^-\w*L|^-follow/ },
  grep: GREP,
  ls: { links: /^-\w*L|^--deref/ },
  rg: { links: /^-\w*L|^--follow/, files: /^-\w*[.u]|^--(?:hidden|unrestricted)/ },
  rsync: { links: /^-\w*[Lk]|^--copy-/, files: /^/ },
  tar: { links: /^-?[a-z]*h|^--deref/, files: /^-?[a-z]*c|^--create/ },
  tree: { links: /^-\w*l/ },
  zip: { links: /^-\w*r|^--recurse/, files: /^-\w*r|^--recurse/ },
};
/** Programs among them that need no folder. */
const LOOKS_HERE = /^(?:du|fd|find|[ef]?grep|ls|rg|tree)$/;
/** How they are told to pass over the application's own folder; by its mere name "zip" passes over nothing in it. */
function leavingOut(program: string): string {
  if (program === 'zip') return `--exclude=*${OWN_FOLDER}/*`;
  if (program === 'rg') return `--glob=!${OWN_FOLDER}`;
  return `${WALKERS[program] === GREP ? '--exclude-dir' : '--exclude'}=${OWN_FOLDER}`;
}
/** They follow a link to a folder where their archive has a folder of that name; what only lists an archive writes nothing. */
const unpacks = (program: string, words: readonly string[]) =>
  program === 'tar'
    ? words.some((word) => /^-?[a-z]*x|^--(?:extract|get)/.test(word))
    : program === 'unzip' && !words.some((word) => /^-\w*[lptvzZ]/.test(word));
/** Small programs open what they find in a folder, links to files among it; some go on where links to folders lead. */
const LISTS_BY_CODE = /\b(?:[ir]?glob|iterdir|listdir|scandir|walk|readdir(?:Sync)?|opendir)\(|\bDir(?:\.|\[)|\bprint[^;}"]*>\s*[^"\s]/;
const COPIES_BY_CODE = /\b(?:extract|extractall|unpack_archive|make_archive|copytree|cpSync)\(|\b(?:followlinks|recursive)\s*=|^(?:tar|zip)file$/;
/** By these options a file tells them which others to read or write. */
const TOLD_BY_FILES: Record<string, RegExp> = {
  cpio: /^-\w*[iop]/,
  curl: /^-\w*K|^--config/,
  rsync: /^--files-from/,
  tar: /^-[a-z]*T|^--files-from/,
  zip: /^-@/,
};
/** What they are told, they print, send or count, and open no file of that name. */
const DEAF = new Set('[ [[ echo exit git kill npm printf return sleep start-sleep stop-process test wait write-host write-output'.split(' '));

/** What commands are judged against: this computer, unless a test brings another. */
export interface Disk {
  path: path.PlatformPath;
  /** Where a path leads, links followed. */
  real(place: string): Promise<string>;
  kind(place: string): Promise<'folder' | 'file' | null>;
  /** Where "cd" may lead: by ".." a shell leaves a link by the way it came, or follows it, as it was told. */
  enter(folder: string, target: string): string[] | null;
}

const OWN_DISK: Disk = {
  path,
  real,
  kind: (place) =>
    stat(place).then(
      (found) => (found.isDirectory() ? 'folder' : 'file'),
      () => null,
    ),
  enter(folder, target) {
    const place = path.resolve(folder, target);
    try {
      if (!statSync(place).isDirectory()) return null;
      return [...new Set([place, realpathSync(place)])];
    } catch {
      return null;
    }
  },
};

/** Options that take the next word, for programs that look for a pattern. */
const GREP_TAKES = /^-[^-ABCdDefm]*[ABCdDefm]$/;
const SEARCHERS: Record<string, RegExp> = { egrep: GREP_TAKES, fgrep: GREP_TAKES, grep: GREP_TAKES, rg: /^-[^-ABCdeEfgjmMrtT]*[ABCdeEfgjmMrtT]$/ };
/** What makes programs for sed and awk open files. */
const OPENS = /(?:^|[^\w\\])[rRwW]\s|(?:^|[\d$/;{])e\s|system|getline|ARG[CV]|@|\|\s*"|print[\s\S]*>/;

/** In orders for sed no blank is needed before the file to read or write, nor before the command to run. */
const FILE_ORDER = /(?:^|[;{}\n=])\s*(?:[\d$,~+]|\/(?:[^/\\]|\\.)*\/[IM]*)*\s*!?\s*[rRwWe](?=\S)/gs;
const FILE_FLAG = /s([^\w\s\\])(?:(?!\1)[^\\]|\\.)*\1(?:(?!\1)[^\\]|\\.)*\1[gpiIMm\d]*[we]/gs;
const withBlanks = (order: string) => order.replace(FILE_ORDER, '$& ').replace(FILE_FLAG, '$& ');

/** An order to put other words into a text, with no code in it. */
const EXCHANGE = /^s([^\w\s])(?:(?!\1|\(\?\??\{|[@`]|\$[^\d|)]).)*\1(?:(?!\1|[@`]|\$\D).)*\1[gim]*;?$/;

/** Which of a command's words is a pattern or a small program that names no file, however much it looks like a path; -1 for none. */
function patternIn([program = '', ...args]: readonly string[]): number {
  const name = programName(program);
  if (name === 'perl')
    return args.findIndex((word, index) => EXCHANGE.test(word) && /^-(?:[pi]+e|e)$/.test(args[index - 1] ?? '') && /^-\w*p/.test(args[0]!)) + 1 || -1;
  const isEditor = name === 'sed' || name === 'awk';
  const takes = isEditor ? /^-[Fv]$/ : Object.hasOwn(SEARCHERS, name) ? SEARCHERS[name]! : null;
  // Given by an option, or from a file: then every other word may be a place.
  if (!takes || args.some((word) => (isEditor ? /^--\w|^-\w*f|^-[nrEsuz]*e./s : /^-\w*[ef]|^--(?:$|reg|file|type-list)/).test(word))) return -1;
  // A lone "-" is a pattern, too.
  const at = args.findIndex((word, index) => !/^-./s.test(word) && !takes.test(args[index - 1] ?? ''));
  return at < 0 || (isEditor && OPENS.test(args[at]!)) ? -1 : at + 1;
}

/** In a text of another language, which may still name the shell's variables. */
const withVariables = (text: string, env: NodeJS.ProcessEnv, base: string) =>
  text.replace(/\$(?:env:)?\{?(\w+)\}?|%(\w+)%/gi, (all, plain, percent) => ((plain ?? percent) === 'PWD' ? base : (env[plain ?? percent] ?? all)));

/** In quotes a lone "/" is a sign between names, or the start page of a site, unless it is handed to what goes to places. */
const GOES_THERE = /(?:listdir|scandir|walk|chdir|glob\w*|readdir\w*|opendir|rmtree|Path|exists\w*|path\.join|cwd|root_dir)\W*$/i;

/** How programs ask for the person's home folder, to add a name to it. */
const OWN_HOME = /(?<!\$|\$\{|%|\$env:)\b(?:HOME|USERPROFILE)\b|\bhomedir\b|\b(?:Path|Dir)\.home\b/;
const PARENT = /\bpardir\b|(?:\bcwd\(\)|\bPath\((?:['"]\.?['"])?\))(?:\.(?:absolute|resolve)\(\))*\.parents?\b|\bdirname\(\s*[\w.]*cwd\(\)/;

/** The words of a text in no matter which language: also what stands in quotes there, as a whole. */
function* piecesOf(text: string): Generator<{ text: string; quoted: boolean }> {
  const plain = text.replace(/(["'])\/\1/g, (all, _quote, at: number) => (GOES_THERE.test(text.slice(Math.max(0, at - 40), at)) ? all : ''));
  for (const [, double, single] of plain.matchAll(/"([^"\n]*)"|'([^'\n]*)'/g)) yield { text: double ?? single ?? '', quoted: true };
  for (const [piece] of plain.matchAll(/[^\s'"`()<>;|&,]+/g)) yield { text: piece, quoted: false };
}

/** Environments for a language link to its programs, wherever those are kept. */
const isProgram = (link: string): Promise<boolean> =>
  stat(link).then(
    (found) => found.isFile() && (found.mode & 0o111) !== 0,
    () => false,
  );

export const PATTERN = /[*?[]/;
const MOST_LINKS = 5000;

const MOST_ENTRIES = 500_000;
/** Every other command that goes through files waits for this look. */
const MOST_NAMES = 100_000;
const AT_ONCE = 32;

const isUnclear = (entry: Dirent) => !isText(entry.name) && !entry.isFile();
const UNCLEAR = { name: '\uFFFD', isFile: () => false, isDirectory: () => false, isSymbolicLink: () => false } as Dirent;
/**
 * What isn't there, or is closed to the command as well, has none. A path from the root may be too long where the command's
 * own, from the folder on, is not.
 */
const entriesOf = (folder: string): Promise<Dirent[]> =>
  readdir(folder, { withFileTypes: true }).catch((error) => (error.code === 'ENAMETOOLONG' ? [UNCLEAR] : []));

/** All links below a folder whose names fit, and files of the application's own; null in their place when there is too much to look through, or a name is no text. */
async function* linksBelow(top: string, fits: (name: string) => boolean = () => true): AsyncGenerator<string | null> {
  const folders = [top];
  let left = MOST_ENTRIES;
  while (folders.length) {
    const some = await Promise.all(
      folders.splice(-AT_ONCE).map(async (folder) => {
        const entries = await entriesOf(folder);
        return entries.map((entry) => ({ entry, place: path.join(folder, entry.name) }));
      }),
    );
    for (const { entry, place } of some.flat()) {
      if (--left < 0 || isUnclear(entry)) return yield null;
      if (entry.isDirectory()) folders.push(place);
      else if ((entry.isSymbolicLink() || isClosed(place)) && fits(entry.name)) yield place;
    }
  }
}

/** Divided at its blanks, "x /home/me" is two places, and "x .." names the folder around. */
const isDividedOut = (entry: Dirent) => /\s\.\.$/.test(entry.name) || (entry.isDirectory() && /\s$/.test(entry.name));
const holdsCommand = (entry: Dirent) => /[`;|&\n]|\$\(/.test(entry.name);

async function isAnyBelow(top: string, isMeant: (entry: Dirent) => boolean): Promise<boolean> {
  const folders = [top];
  for (let left = MOST_NAMES; folders.length && left > 0; ) {
    const some = await Promise.all(folders.splice(-AT_ONCE).map(async (folder) => ({ folder, entries: await entriesOf(folder) })));
    for (const { folder, entries } of some) {
      left -= entries.length;
      if (entries.some(isMeant)) return true;
      folders.push(...entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(folder, name)));
    }
  }
  return false;
}

/** What a pattern such as "o*" stands for and may not be open: links, and the application's own folder. */
async function* linksIn(base: string, segments: readonly string[]): AsyncGenerator<string | null> {
  const at = segments.findIndex((segment) => PATTERN.test(segment));
  if (at < 0) return;
  const folder = path.join(base, ...segments.slice(0, at));
  const rest = segments.slice(at + 1);
  // Folders alone: no link is one.
  if (segments[at] === '****' && segments.at(-1) === '') return;
  // A link may be the last name, or lead on to it; what stands before "//" is a folder.
  const names = rest.slice(rest.indexOf('') + 1);
  const named = () => picomatch(names.length ? names : '*', { dot: true });
  if (segments[at] === '***') return yield* linksBelow(path.join(folder, OWN_FOLDER), named());
  if (segments[at] === '****') return yield* linksBelow(folder, named());
  // To most shells that is one folder, or a link to one.
  if (segments[at] === '**') yield* linksBelow(folder, named());
  // Older shells find ".." by ".*", too.
  if (rest.length && /^\.(?:[*?]|\[[^\]]*\])\*?$/.test(segments[at]!)) yield path.dirname(folder);
  const fits = picomatch(segments[at]!, { dot: true });
  const fitsPlainly = picomatch(segments[at]!);
  for (const entry of await entriesOf(folder)) {
    if (isUnclear(entry)) yield null;
    const place = path.join(folder, entry.name);
    if ((entry.isSymbolicLink() && fits(entry.name)) || (isClosed(place) && fitsPlainly(entry.name))) yield place;
    else if (entry.isDirectory() && rest.length && fits(entry.name)) yield* linksIn(place, rest);
  }
}

/** A way out behind any sign, and an absolute path behind those that stand before names. */
const WAY_OUT = /(?<=[^./\\~-])\.\.(?=[\\/])/g;
const ABSOLUTE = /(?<=[:|#,!])\/(?=\w)/g;
/** To these, "name:/path" lies on another computer or in a container. */
const HOSTS = /^(?:docker|docker-compose|kubectl|podman|rclone|rsync|scp)$/;

/** Everything in a word that may name a place: also what follows "=", "@" or a short option, and stands before ":" as in "/here:/there" or "..:/there". */
function* namesIn(word: string): Generator<string> {
  const pair = /^([/.][^:]*):/.exec(word);
  yield pair ? pair[1]! : word;
  // What stands in an address lies on another computer.
  if (/^https?:\/\//i.test(word)) return;
  const value = word.indexOf('=');
  if (value >= 0) yield word.slice(value + 1);
  // "type=bind,source=/here,target=/there"
  for (const [, part] of word.matchAll(/,\w+=([^,]+)/g)) yield part!;
  const attached = /^(?:[-\\]\w+|-\w+:|[^@<]*[@<])((?:[/\\~]|\.\.|[A-Za-z]:[\\/]).*)$/.exec(word)?.[1];
  const mounted = /^([/.][^:]*):/.exec(attached ?? '')?.[1];
  if (attached) yield* mounted ? [mounted] : [attached, attached.replace(/;.*/s, '')];
  // A link may have any name: "-Tnotes.md", "-xfnotes.tar", "file=@notes.md".
  const plain = mounted ? undefined : /^(?:-\w|[^@<]*[@<])([^;]+)/.exec(word)?.[1];
  if (plain) yield plain;
  if (plain && /^-\w{2}/.test(word)) yield* [plain.slice(1), plain.slice(2)].filter(Boolean);
  // "text:../x", "s#a#../a#"
  for (const found of word.matchAll(WAY_OUT)) yield word.slice(found.index);
}

/** A word that names nothing: what is only printed, a message, the sign between columns. */
function isMere(program: string, before: string, word: string, isAlone: boolean): boolean {
  if (/^--exclude(?:-dir)?=/.test(word)) return true;
  // Compilers look for the system's own parts there.
  if (/^-(?:[IL]|Wl,-rpath,)\/(?:usr|opt)\/[\w./+-]*$/.test(word) && !word.includes('..')) return true;
  if (program === 'git') return /^(?:-\w*m|--message)$/.test(before);
  if (program === 'basename') return !PATTERN.test(word);
  if (DIVIDERS.has(program)) return /^(?:-[dtF])?\/$/.test(word);
  return isAlone && (program === 'echo' || program === 'printf') && !PATTERN.test(word);
}

/**
 * Whether a word is for another computer or a container, whose places aren't this one's: a command in quotes behind the name of a
 * host, and everything behind that of a container. Options before them may well name files here.
 */
function isForElsewhere(words: readonly string[], index: number): boolean {
  const [program = '', ...rest] = words;
  const before = words[index - 1] ?? '';
  if (program === 'ssh') return /^[^-].*\s/s.test(words[index]!) && !/^-|[\uE000\uE001]|\blocalhost\b|\b127\.|::1/.test(before);
  if (!/^(?:docker|docker-compose|kubectl|podman)$/.test(program) || !/^(?:compose )?exec /.test(rest.join(' '))) return false;
  const container = words.findIndex((word, at) => at > words.indexOf('exec') && ![word, words[at + 1] ?? '-'].some((each) => /^-(?!-$)|\uE000/.test(each)));
  return container > 0 && index > container;
}

/** Without the name of the provider, and without the dots and blanks at the end of a name that Windows passes over. */
const windowsPath = (name: string) => name.replace(/^[\w.\\]*FileSystem::/i, '').replace(/(^|[\\/])\.\.[. ]+(?=[\\/]|$)/g, '$1..');

export interface Reach extends Required<Outside> {
  /** The commands with their words as the shell makes them; null where the text can't be read. */
  steps: Step[] | null;
}

/** The folder with ".git" in it, unless its settings put the files somewhere else. */
function repository(folder: string): string | null {
  for (let place = folder; ; place = path.dirname(place)) {
    try {
      const settings = path.join(place, '.git', 'config');
      // Reading a pipe may never end.
      return !statSync(settings).isFile() || /worktree/i.test(readFileSync(settings, 'utf8')) ? null : place;
    } catch {
      if (path.dirname(place) === place || existsSync(path.join(place, '.git'))) return null;
    }
  }
}

/**
 * Folders outside the chat's own that a command names, by an absolute path, by climbing out or through a link.
 * Programs in their usual places may be started; what lies in the `open` folders may be read and run.
 */
export async function outsideFolders(
  command: string,
  /** `isLiteral`: of a look, where every word may be the name of a file as it stands, also "~", "file:x" and a pattern. */
  options: { directory: string; env: NodeJS.ProcessEnv; open: readonly string[]; isLiteral?: boolean; disk?: Disk },
): Promise<Reach> {
  const disk = options.disk ?? OWN_DISK;
  const paths = disk.path;
  const { basename, dirname, isAbsolute, join, resolve, sep } = paths;
  const isWindows = sep === '\\';
  const isWithin = (place: string, folder: string) => {
    const way = paths.relative(folder, place);
    return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
  };
  // On Windows a mere look at another computer's folder signs in there.
  const isRemote = (place: string) => isWindows && /^[\\/]{2}/.test(place) && !isWithin(place, options.directory);
  const real = async (place: string) => (isRemote(place) ? place : disk.real(place));
  const existing = async (place: string) => (isRemote(place) ? ('file' as const) : disk.kind(place));
  const enter = (folder: string, target: string) => (isRemote(resolve(folder, target)) ? [resolve(folder, target)] : disk.enter(folder, target));
  /** A program of the system, or the one for a language, which the person may keep anywhere. */
  const isKnownProgram = async (link: string) => {
    const place = await real(link);
    return (INTERPRETERS.test(basename(place)) || PROGRAMS.some((folder) => isWithin(place, folder))) && (await isProgram(place));
  };
  const root = await real(options.directory);
  const open = await Promise.all(options.open.map((folder) => real(folder)));
  const isForUse = (place: string) => isShared(place, root, options.open) || open.some((folder) => isWithin(place, folder) && !isWithin(root, folder));
  const ownHome = join(homedir(), OWN_FOLDER);
  const found = new Map<string, { folder: string; use: PlaceUse }>();
  let isOpen = false;

  /** Unlike a path given to a file tool, ".." here follows the links before it, as the system does. */
  const follow = async (base: string, word: string): Promise<string> => {
    if (!/(^|[\\/])\.\.([\\/]|$)/.test(word) || isWindows) return real(resolve(base, word));
    const { root: top } = paths.parse(word);
    let place = top || base;
    for (const step of word.slice(top.length).split('/')) place = step === '..' ? dirname(await real(place)) : join(place, step);
    return real(place);
  };
  const home = (name: string) => (!options.isLiteral && /^(~|file:)/i.test(name) ? written('/', name.replace(/^file:/i, 'file:')) : name);
  const searched = new Set(isWindows ? [] : options.env.PATH?.split(':'));
  /** A list of folders without those where the person's programs are looked for anyway: "$HOME/bin:$PATH". */
  const unsearched = (text: string) =>
    /^(?:\w+=)?[^=:]*:/.test(text)
      ? text.replace(/^(\w+=)?(.*)$/s, (_, name = '', list) => {
          const places = list.split(':');
          return name + places.filter((place: string) => !searched.has(place)).join(':');
        })
      : text;
  /** A program written into the command names the same things over and over. */
  const judged = new Set<string>();
  const judge = async (name: string, base: string, use: PlaceUse, isProgram = false, isThere = false) => {
    const key = `${isProgram}\0${use}\0${base}\0${name}`;
    if (judged.has(key)) return;
    judged.add(key);
    if (!name || name.length > 4096 || name.includes('\0') || (!isThere && /^(?!file:)[a-z][a-z\d+.-]+:\/\//i.test(name))) return;
    const path = isWindows ? windowsPath(home(name)) : home(name);
    if (HARMLESS.test(path)) return;
    // A drive that isn't one of letters may stand for any folder.
    if (isWindows && /^(?!hk|env|variable|function|alias|cert|wsman)\w{2,}:[\\/]/i.test(path)) isOpen = true;
    // A program inside the folder may itself be a link to one of the system's.
    if (isProgram && [root, ...PROGRAMS].some((folder) => isWithin(resolve(base, path), folder))) return;
    const place = await follow(base, path);
    keepFromOwn(place);
    if (isForUse(place) ? use !== 'change' : isWithin(place, root)) return;
    const kind = await existing(place);
    if (!kind && options.isLiteral) return;
    // "/api/users" in an expression, or "/switch": nothing is there, and nobody makes folders beside the system's own.
    const { root: drive } = paths.parse(place);
    const top = place.slice(drive.length).split(sep)[0]!;
    if (!kind && (!isWindows || path.startsWith('/')) && !PATTERN.test(top) && !(await existing(join(drive, top)))) return;
    const before = found.get(place)?.use ?? use;
    found.set(place, { folder: kind === 'folder' ? place : dirname(place), use: before === use ? use : 'change' });
  };

  /** Whether what is unknown in a name can lead out: not where it only ends the name of something that isn't there. */
  const mayLeave = async (name: string, base: string, use: PlaceUse): Promise<boolean> => {
    const start = name.slice(0, name.indexOf(UNKNOWN));
    const cut = Math.max(start.lastIndexOf('/'), isWindows ? start.lastIndexOf('\\') : -1) + 1;
    await judge(start.slice(0, cut), base, use);
    // What comes may complete "..".
    if (/^\.{0,2}$/.test(start.slice(cut))) return true;
    const entries = await entriesOf(resolve(base, home(start.slice(0, cut))));
    return entries.some((entry) => entry.name.startsWith(start.slice(cut)) || isUnclear(entry));
  };

  const judgeName = async (name: string, base: string, use: PlaceUse, isProgram: boolean) => {
    if (name.includes(UNKNOWN)) {
      isOpen ||= await mayLeave(name, base, use);
      return;
    }
    await judge(name, base, use, isProgram);
    if (!PATTERN.test(name)) return;
    const { root: top } = paths.parse(home(name));
    let left = MOST_LINKS;
    for await (const match of linksIn(
      top || base,
      home(name)
        .slice(top.length)
        .split(isWindows ? /[\\/]/ : '/'),
    )) {
      // Environments for a language link to its programs.
      if (match && !(name.includes('**') && (await isKnownProgram(match)))) await judge(match, base, use);
      if (match && --left > 0) continue;
      isOpen = true;
      break;
    }
  };
  const judgeText = async (text: string, base: string, use: PlaceUse, isProse: boolean) => {
    if (OWN_HOME.test(text)) await judge('~', base, use);
    if (PARENT.test(text)) await judge('..', base, use);
    for (const piece of piecesOf(text)) {
      // Added to the folder where the program runs.
      const added = /(?<![\w.~-])\/\.\.(?:\/.*)?$/s.exec(piece.text);
      if (added) await judge(`.${added[0]}`, base, use);
      if (isProse && /^\/+$/.test(piece.text) && !piece.quoted) continue;
      for (const name of namesIn(unsearched(withVariables(piece.text, options.env, base)))) await judge(name, base, use);
    }
  };
  const judgeWord = async (word: string, base: string, use: PlaceUse, { isProgram = false, isProse = false, isDeaf = false, hasHosts = false }) => {
    const text = unsearched(word.replaceAll(TOKEN, /^(?:-\w)?\/|[=:@]\//.test(word) ? '*' : '0'));
    const isPath = /^([/~]|\.\.|[A-Za-z]:[\\/])/.test(text) && !text.includes('\n') && (await existing(dirname(await follow(base, home(text)))));
    // A program's text or a sentence: look at the words inside.
    if (!isPath && /[\s'"()`;|]/.test(text)) await judgeText(text, base, use, isProse);
    if (text.includes('\n') || (isDeaf && text.includes(UNKNOWN))) return;
    // A program whose name is written out is known, wherever it lies.
    if (isProgram && text.includes(UNKNOWN) && /\/[\w.-]+$/.test(text)) return;
    // A folder may be called "http:" or "a:".
    if (/:.*\.\./s.test(text) && (await existing(isAbsolute(text) ? text : `${base}${sep}${text}`))) await judge(text, base, use, isProgram, true);
    for (const name of namesIn(text)) await judgeName(name, base, use, isProgram);
    // "text:/here/x", "a.ts|/here/b.ts"
    if (!hasHosts && !/['"`()]|^https?:/i.test(text))
      for (const found of text.matchAll(ABSOLUTE)) await judgeName(text.slice(found.index), base, use, isProgram);
  };

  const foldersIn = async (words: readonly string[], base: string) => {
    const named = words.filter((word) => !word.startsWith('-')).map((word) => resolve(base, home(word)));
    return (await Promise.all(named.map(async (place) => ((await existing(place)) === 'folder' ? place : [])))).flat();
  };

  const judgeWalk = async ([program = '', ...words]: readonly string[], base: string, use: PlaceUse) => {
    const { links, files } = WALKERS[program]!;
    const [followsLinks, opensAll] = [links, files].map((options) => words.some((word) => options?.test(word)));
    if (!followsLinks && !opensAll) return;
    const folders = await foldersIn(words, base);
    // Without a folder they look where they stand, and a folder's name may be the pattern, or what an option takes.
    let targets: readonly string[] = words;
    if (LOOKS_HERE.test(program)) {
      const pattern = patternIn([program, ...words]) - 1;
      const takes = SEARCHERS[program] ?? /^(?:-|$)/;
      const isUnclear = options.isLiteral || words.some((word) => /^--(?!no-)\w[^=]*$/.test(word) && !links.test(word) && !files?.test(word));
      targets = isUnclear ? [] : words.filter((_, index) => index !== pattern && !takes.test(words[index - 1] ?? ''));
    }
    const leaveOut = leavingOut(program);
    const leavesOut = words.includes(leaveOut);
    // "diff" compares two that are named.
    if (program !== 'diff' && !(await foldersIn(targets, base)).length) folders.push(base);
    for (const folder of folders) {
      const own = isWithin(ownHome, folder) ? ownHome : join(folder, OWN_FOLDER);
      if (opensAll && !leavesOut && (await existing(own))) {
        throw new ToolError(`${own} holds the application's own keys and settings and is closed to you: leave it out with '${leaveOut}'`, 'permission_denied');
      }
      if (!followsLinks) continue;
      for await (const link of linksBelow(folder)) {
        if (!link) isOpen = true;
        else if ((leavesOut && isClosed(link)) || (await isKnownProgram(link))) continue;
        else if (isWithin(folder, root) || !isWithin(await real(link), folder)) await judge(link, base, use);
        else continue;
        // Elsewhere one is enough: naming all of them could take minutes.
        isOpen ||= !isWithin(folder, root);
        if (isOpen) break;
      }
    }
  };

  /** What is there already under a copy's name may be a link, and then the copy goes where it leads. */
  const judgeCopies = async ([program, ...words]: readonly string[], input: readonly string[], base: string) => {
    const named = words.filter((word) => !word.startsWith('-'));
    if (program === 'curl' && words.some((word) => /^-\w*O|^--remote-name/.test(word))) {
      for (const name of named) await judgeName(basename(name.replace(/[?#].*/s, '')), base, 'change', false);
    }
    const texts = program === 'awk' || INTERPRETERS.test(programName(program ?? '')) ? [...words, ...input] : [];
    const copies = texts.some((text) => COPIES_BY_CODE.test(text));
    const opensFiles = copies || texts.some((text) => LISTS_BY_CODE.test(text));
    const entersFolders = copies || unpacks(program ?? '', words);
    if (opensFiles || entersFolders) {
      const folders = await foldersIn(words, base);
      for (const folder of folders.length ? folders : [base]) {
        for await (const link of linksBelow(folder)) {
          if (!link) isOpen = true;
          else if (!isClosed(link) && !(await isProgram(link)) && ((await existing(link)) === 'folder' ? entersFolders : opensFiles))
            await judge(link, base, 'change');
        }
      }
    }
    if (program !== 'cp') return;
    const isRecursive = words.some((word) => WALKERS.cp!.files!.test(word));
    // By "-t" the folder comes first.
    for (const target of words.some((word) => /^-\w*t|^--target/.test(word)) ? named : named.slice(-1)) {
      const folder = await follow(base, home(target));
      if (target.includes(UNKNOWN) || (await existing(folder)) !== 'folder') continue;
      for (const name of named) {
        if (name === target) continue;
        await judgeName(join(folder, basename(name)), base, 'change', false);
        if (!isRecursive) continue;
        const isAll = PATTERN.test(basename(name)) || basename(name) === '.';
        for await (const link of linksBelow(isAll ? folder : join(folder, basename(name)))) {
          if (!link) isOpen = true;
          else if (await existing(resolve(base, dirname(home(name)), paths.relative(folder, link)))) await judge(link, base, 'change');
        }
      }
    }
  };

  const judgeStep = async ({ words, programs, isPlain, folders, files, written, input, isAlone }: Step) => {
    const uses = usesIn({ words, programs, isPlain });
    const program = isWindows ? (words[0] ?? '').toLowerCase() : programName(words[0] ?? '');
    const isProse = isAlone && TALKERS.has(program);
    for (const base of folders) {
      if (base.includes(UNKNOWN)) {
        isOpen = true;
        continue;
      }
      const pattern = patternIn(words);
      for (const [index, text] of words.entries()) {
        // Git finds "link/../x" where it is written, and the system where the link leads.
        if (options.isLiteral) for (const name of [text, paths.normalize(text)]) await judge(name, base, 'read', index < programs, true);
        else if (index === pattern && !text.includes(UNKNOWN)) continue;
        else if (index && (isMere(program, words[index - 1]!, text, isAlone) || (isPlain && isForElsewhere(words, index)))) continue;
        else
          await judgeWord(text, base, uses.of(index), {
            isProgram: index < programs,
            isProse,
            isDeaf: DEAF.has(program),
            hasHosts: HOSTS.test(program),
          });
      }
      const orders = words.some((word) => /^g?sed$/.test(programName(word))) ? [...words.slice(1), ...input] : [];
      for (const order of orders) if (withBlanks(order) !== order) await judgeText(withBlanks(order), base, 'change', false);
      for (const text of files) await judgeWord(text, base, written.includes(text) || handsOn ? 'change' : 'read', {});
      if (!WRITERS.has(program)) for (const text of input) await judgeText(text, base, uses.here, isProse);
      // Names that another command lists are judged where that one runs.
      const listed = input.length > 0 && !input.some((text) => text.includes(UNKNOWN));
      if (!listed && Object.hasOwn(TOLD_BY_FILES, program) && words.some((word) => TOLD_BY_FILES[program]!.test(word))) isOpen = true;
      const command = [program, ...words.slice(1)];
      if (Object.hasOwn(WALKERS, program)) await judgeWalk(command, base, uses.here);
      await judgeCopies(command, input, base);
      if (program === 'dirname') await judge(dirname(home(words.at(-1)!)), base, 'read');
      if (words.length && uses.here === 'change' && !options.isLiteral) {
        // A skill's own script may be started in the skill's folder.
        const isOwn = uses.script !== undefined && isForUse(base) && isForUse(await follow(base, home(uses.script)));
        await judge(base, base, isOwn ? 'run' : 'change');
      }
    }
  };

  // What a key says is unknown, so that no address takes it along unasked.
  const env = Object.fromEntries(Object.entries(options.env).map(([name, value]) => [name, /(?:KEY|PASSWORD|SECRET|TOKEN)$/i.test(name) ? UNKNOWN : value]));
  const world = { directory: options.directory, env, enter, repository };
  const steps = isWindows ? followWindowsCommand(command, world) : followCommand(command, world);
  /** Variables that programs see, who may use them as they like. */
  const handsOn = steps?.some(({ words }) => /^(?:declare|export|set|typeset)$/.test(words[0] ?? '')) === true;
  for (const [index, each] of steps?.entries() ?? []) {
    await judgeStep(each);
    // A script that the command has just written does what stands in it.
    for (const text of writtenFor(each, steps!.slice(0, index))) for (const base of each.folders) await judgeText(text, base, 'change', false);
  }
  if (!steps) {
    isOpen = true;
    await judgeText(command, options.directory, 'change', false);
  }

  const { divides, runsNames } = steps?.[0] ?? {};
  if (divides || runsNames) isOpen ||= await isAnyBelow(root, (entry) => (divides && isDividedOut(entry)) || (runsNames && holdsCommand(entry)) || false);

  // One question for a folder covers what lies in it.
  const outside = [...new Set([...found.values()].map(({ folder }) => folder))];
  return {
    folders: outside.filter((folder) => !outside.some((other) => other !== folder && isWithin(folder, other))),
    places: [...found.keys()],
    uses: [...found.values()].map(({ use }) => (use === 'read' && steps?.some(runsWhatItGets) ? 'run' : use)),
    isOpen,
    steps,
  };
}
