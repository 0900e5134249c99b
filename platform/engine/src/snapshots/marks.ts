/** How a file looked when it was recorded, in the twenty bytes of an object's name, so that git stores it for us. */
import type { Stats } from 'node:fs';

/** Mode of an entry that only holds a mark: the one git uses for what it doesn't look into. */
export const MARKER = '160000';

export interface Mark {
  /** In µs since 1970. */
  time: number;
  size: number;
  mode: number;
  inode: number;
}

const TYPE = 0o170000;
const FOLDER = 0o040000;
const LINK = 0o120000;

const hex = (value: number, digits: number) => Math.max(0, value).toString(16).padStart(digits, '0').slice(-digits);

/** Times are read as fractions that may lie a hair below the one that was set. */
const microseconds = (milliseconds: number) => Math.floor(milliseconds * 1000 + 0.25);

/** Of a folder only what stays when something in it changes. */
export function markOf(found: Stats): string {
  const isFolder = found.isDirectory();
  return `${hex(isFolder ? 0 : microseconds(found.mtimeMs), 14)}${hex(isFolder ? 0 : found.size, 12)}${hex(found.mode, 4)}${hex(found.ino, 10)}`;
}

export function readMark(mark: string): Mark {
  const part = (from: number, to: number) => Number.parseInt(mark.slice(from, to), 16);
  return { time: part(0, 14), size: part(14, 26), mode: part(26, 30), inode: part(30, 40) };
}

export const isFolder = ({ mode }: Mark) => (mode & TYPE) === FOLDER;
export const isLink = ({ mode }: Mark) => (mode & TYPE) === LINK;
export const rights = ({ mode }: Mark) => mode & 0o7777;
/** In seconds, as files take it. */
export const timeOf = ({ time }: Mark) => (time + 0.5) / 1e6;
