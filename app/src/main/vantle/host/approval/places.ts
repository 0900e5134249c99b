/** Which places a step concerns, and which of them a chat may use: read from commands, messages and requests. */
import { homedir } from 'node:os';
import { isAbsolute, join, parse, resolve } from 'node:path';
import { insideFolder } from '../../../inside';

const PATH_IN_TEXT =
  /(?<=^|[\s"'=(,])(?:(~|\$HOME|%USERPROFILE%|\$env:USERPROFILE)(?=[/\\\s"'`]|$)[^\s"'`;|&<>]*|[A-Za-z]:[/\\][^\s"'`;|&<>]*|\/(?:[^/\s"'`;|&<>][^\s"'`;|&<>]*)?)/g;

/** The absolute paths written in a command or a message. */
export function pathsIn(text: unknown, home: string = homedir()): string[] {
  if (typeof text !== 'string') return [];
  return [...text.matchAll(PATH_IN_TEXT)]
    .map(([path, token]) => (token ? home + path.slice(token.length) : path).replace(/[),.;:]+$/, ''))
    .filter((path) => isAbsolute(path));
}

/**
 * A message without what the person only passes on: the quoted passage of an answer at its start, and the transcript of
 * a conversation on the web. Both may repeat what some web page said, and that gives the agent leave for nothing.
 */
export const ownWords = (message: string): string =>
  message.replace(/^(?:>[^\n]*(?:\n|$))+/, '').replace(/--- transcript start ---[\s\S]*--- transcript end ---/, '');

/**
 * The places that a person's message opens to the agent: also paths with spaces, in quotes. A lone "/" or "~" is a sign
 * in a sentence ("yes / no", "~ 5 pages"), not leave to use the whole disk.
 */
export function placesNamedIn(message: string, home: string = homedir()): string[] {
  const quoted = [...message.matchAll(/(["'`])(.+?)\1/g)].map(([, , path = '']) => path.replace(/^~(?=[/\\])/, home));
  const written = message.replace(/(?<=^|\s)~(?=\s|$)/g, '');
  return [...pathsIn(written, home), ...quoted].filter((path) => isAbsolute(path) && resolve(path) !== parse(path).root);
}

const OUTSIDE_PLACES = [
  'my\\s+(?:computer|pc|laptop|mac|disk|drive|files)',
  'downloads',
  'desktop',
  'documents',
  'home\\s+folder',
  'other\\s+(?:folders|projects)',
  'outside\\s+(?:this|the)\\s+folder',
  'everywhere',
  'whole\\s+(?:disk|drive|computer)',
].join('|');
const ASKS_OUTSIDE = [
  new RegExp(`\\b(?:search|look|find|check|browse|scan)\\b[^.?!\\r\\n]{0,40}?\\b(?:${OUTSIDE_PLACES})\\b`, 'i'),
  /خارج\s+(?:هذا\s+)?المجلد/,
  /في (?:جهازي|حاسوبي|الكمبيوتر)/,
  /\bsur mon (?:ordinateur|pc)\b/i,
  /\ben dehors du dossier\b/i,
];

/** Whether the person asks the agent to look beyond the chat's folder. */
export const asksOutside = (text: unknown): boolean => typeof text === 'string' && ASKS_OUTSIDE.some((pattern) => pattern.test(text));

export type Verdict = 'none' | 'inside' | 'asked' | 'refuse';

export function outsideScope(paths: string[], roots: string[], asked: boolean): Verdict {
  if (!paths.length) return 'none';
  if (paths.every((path) => roots.some((root) => insideFolder(path, root)))) return 'inside';
  return asked ? 'asked' : 'refuse';
}

/**
 * Whether a path in a command may lead somewhere. "/api/users" in a search leads nowhere, and what is thrown away goes
 * nowhere; the system's programs may be started. The engine asks by itself when a command changes something there, and
 * about "/" wherever it is more than a division.
 */
export function leadsSomewhere(path: string, exists: (path: string) => boolean): boolean {
  if (/^\/(?:dev\/(?:null|zero|u?random|tty|std(?:in|out|err))|(?:usr\/)?(?:local\/)?s?bin\/[^/]+)$/.test(path)) return false;
  const top = /^\/[^/]*/.exec(path)?.[0];
  return top === undefined || (top !== '/' && (/[*?[{$\\]/.test(top) || exists(top)));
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
  lastFolder?(): string | null | undefined;
  appRoots?(): string[];
  folderGrants: string[];
  /** Paths that the person wrote in the chat or attached to it. */
  named: string[];
  temporary: { folder: string; entries(): string[] };
}

const OWN_TEMPORARY = /^(?:av-|agent-vantle|agentvantle|vantle)/i;

/** Where a chat may work unasked; null when its folder is not known. */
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
    ...read(sources.connectedFolders, []).filter((connected) => insideFolder(folder, connected)),
    ...[read(sources.lastFolder, null)].filter((last): last is string => !!last),
    ...read(sources.appRoots, []),
    ...sources.folderGrants,
    ...read(entries, [])
      .filter((name) => OWN_TEMPORARY.test(name))
      .map((name) => join(temporary, name)),
    ...sources.named,
  ];
}
