/** Which places a step concerns, and which of them a chat may use: read from commands, messages and requests. */
import { homedir } from 'node:os';
import { isAbsolute, join, parse, relative, resolve, sep } from 'node:path';
import { insideFolder } from '../../../../base/inside';

const PATH_IN_TEXT =
  /(?<=^|[\s"'=(,])(?:(~|\$HOME|%USERPROFILE%|\$env:USERPROFILE)(?=[/\\\s"'`]|$)[^\s"'`;|&<>]*|[A-Za-z]:[/\\][^\s"'`;|&<>]*|\/(?:[^/\s"'`;|&<>][^\s"'`;|&<>]*)?)/g;

/** The absolute paths written in a text. */
export function pathsIn(text: unknown, home: string = homedir()): string[] {
  if (typeof text !== 'string') return [];
  return [...text.matchAll(PATH_IN_TEXT)]
    .map(([path, token]) => (token ? home + path.slice(token.length) : path).replace(/[),.;:]+$/, ''))
    .filter((path) => isAbsolute(path));
}

/** What somebody else wrote: blocks and pieces of code, quotations, and the transcript of a conversation on the web. */
const PASSED_ON = [
  /--- transcript start ---[\s\S]*--- transcript end ---/g,
  /^ {0,3}(```+|~~~+)[\s\S]*?(?:^ {0,3}\1|$(?![\s\S]))/gm,
  /^(?:>| {4}|\t).*$/gm,
  /`[^`]*`|"[^"\n]*"|“[^”\n]*”|«[^»\n]*»|(?<![\p{L}\d])'[^'\n]*'(?![\p{L}\d])/gu,
];
export const ownWords = (message: string): string => PASSED_ON.reduce((text, pattern) => text.replace(pattern, ' … '), message);

/** Times, line numbers and prompts: a program's output was pasted. */
const OUTPUT = /\d:\d\d:\d\d|:\d+:\d+|^\s*at \S+ ?\(|^\s*[$#%] \S|^[-dl](?:[r-][w-][xsStT-]){3}/m;
/** "EACCES: permission denied, open /x", "cat: /x: no", "x=/y": nobody names a file like that. "Summarise this: /x" names one. */
const MACHINE_LINE = /[{}[\]<>=|;$"'`]|:\s+(?![~/]\S*[.?!]?\s*$)\S|[~/]\S*:(?:\s|\d|$)/;

/**
 * The places that a person's message opens for reading. Only what they name themselves counts: pasted output may name any
 * file, and whoever wrote it isn't asking. A lone "/" or "~" is a sign in a sentence ("yes / no", "~ 5 pages"). Whoever names
 * their whole home folder has not named the keys in it.
 */
export function placesNamedIn(message: string, home: string = homedir()): string[] {
  if (OUTPUT.test(message)) return [];
  return ownWords(message)
    .split('\n')
    .filter((line) => !MACHINE_LINE.test(line.replace(/(?<=\p{L})['’](?=\p{L})|[A-Za-z]:(?=[\\/])/gu, '')))
    .flatMap((line) => pathsIn(line.replace(/(?<=^|\s)~(?=\s|$)/g, ''), home))
    .filter((path) => resolve(path) !== parse(resolve(path)).root && !insideFolder(home, path));
}

/** The folders behind an approval's resource patterns; that of "/*" is the whole disk. */
export function folderOf(resources: string[]): string[] {
  return resources.map((resource) => resource.replace(/(?<!^|^[A-Za-z]:)[/\\]\*+$/, '').replace(/\*.*$/s, '')).filter((path) => isAbsolute(path));
}

/** A web address's host, without a leading "www."; empty when it is none. */
export function siteOf(address: unknown): string {
  if (typeof address !== 'string' || !URL.canParse(address)) return '';
  return new URL(address).hostname.toLowerCase().replace(/^www\./, '');
}

export interface RootSources {
  connectedFolders?(): string[];
  /** Where what was attached to the chat is kept. */
  attachments: string[];
  folderGrants: string[];
  temporary: { folder: string; entries(): string[] };
}

/** Each attached document has a folder of its own, which holds its text, too. */
export const keptIn = (store: string | undefined, files: string[]): string[] =>
  store ? files.filter((file) => file !== store && insideFolder(file, store)).map((file) => join(store, relative(store, file).split(sep)[0]!)) : [];

const OWN_TEMPORARY = /^(?:av-|agent-vantle|agentvantle|vantle)/i;

/**
 * Where a chat may work unasked: its own folder, the project that the sidebar shows it in, what was granted or attached, and the
 * application's temporary folders. Whoever connected their whole home folder has not opened it to every chat below. Null when
 * the chat's folder is not known.
 */
export function rootsOf(folder: string | null | undefined, sources: RootSources): string[] | null {
  if (!folder) return null;
  const read = <T>(source: (() => T) | undefined, fallback: T): T => {
    try {
      return source?.() ?? fallback;
    } catch {
      // One unreadable source narrows what runs unasked; it must not block the decision.
      return fallback;
    }
  };
  const { folder: temporary, entries } = sources.temporary;
  return [
    folder,
    ...read(sources.connectedFolders, [])
      .filter((connected) => insideFolder(folder, connected) && !insideFolder(homedir(), connected))
      .sort((one, other) => other.length - one.length)
      .slice(0, 1),
    ...sources.attachments,
    ...sources.folderGrants,
    ...read(entries, [])
      .filter((name) => OWN_TEMPORARY.test(name))
      .map((name) => join(temporary, name)),
  ];
}

/** What a place belongs to in one of the temporary folders; undefined for their own, for others, and where a pattern may mean anything. */
export function temporaryEntry(place: string, folders: string[]): string | undefined {
  const folder = folders.find((each) => each !== place && insideFolder(place, each));
  const [name] = folder ? relative(folder, place).split(sep) : [];
  return folder && name && !/[*?[]/.test(name) ? join(folder, name) : undefined;
}
