/** Text files keep their encoding and line ends when they are changed. */
import { isUtf8 } from 'node:buffer';
import { randomBytes } from 'node:crypto';
import { chmod, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { putInPlace } from '@agent-vantle/system/files';
import { ToolError } from '../tool';

export interface TextFile {
  text: string;
  encoding: 'utf8' | 'utf8-bom' | 'utf16le' | 'windows-1252';
}

/** Where this encoding differs from the bytes' own numbers: 0x80 to 0x9f. */
const WINDOWS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';
export const fromWindows = (bytes: string) => bytes.replace(/[\x80-\x9f]/g, (char) => WINDOWS[char.charCodeAt(0) - 0x80]!);
const toWindows = (text: string) =>
  text.replace(/[^\0-\x7f\xa0-\xff]/g, (char) => (WINDOWS.includes(char) ? String.fromCharCode(WINDOWS.indexOf(char) + 0x80) : char));

/** The beginning of a file may end within a character. */
const startsAsUtf8 = (data: Buffer) => [0, 1, 2, 3].some((cut) => isUtf8(data.subarray(0, data.length - cut)));

const CHARACTER =
  /[\xc2-\xdf][\x80-\xbf]|(?:\xe0[\xa0-\xbf]|[\xe1-\xec\xee\xef][\x80-\xbf]|\xed[\x80-\x9f])[\x80-\xbf]|(?:\xf0[\x90-\xbf]|[\xf1-\xf3][\x80-\xbf]|\xf4[\x80-\x8f])[\x80-\xbf]{2}|[\x80-\xff]/g;

/** UTF-8 with a few bytes that are none: each of these becomes half a surrogate pair, which no text holds. Null for other encodings. */
function withOddBytes(bytes: string): string | null {
  let characters = 0;
  let odd = 0;
  const text = bytes.replace(CHARACTER, (found) => {
    if (found.length > 1) characters++;
    else odd++;
    return found.length > 1 ? Buffer.from(found, 'latin1').toString('utf8') : String.fromCharCode(0xdc00 + found.charCodeAt(0));
  });
  return characters > odd ? text : null;
}

const ODD_BYTE = /[\udc80-\udcff]/u;
const fromUtf8 = (text: string) =>
  ODD_BYTE.test(text)
    ? Buffer.concat(text.split(/([\udc80-\udcff])/u).map((part) => (ODD_BYTE.test(part) ? Buffer.from([part.charCodeAt(0) - 0xdc00]) : Buffer.from(part))))
    : Buffer.from(text);

/** Null for what is no text. Every other content comes back from `encode` byte for byte. */
export function decode(data: Buffer, isWhole = true): TextFile | null {
  if (data[0] === 0xff && data[1] === 0xfe && data.length % 2 === 0) return { text: data.toString('utf16le', 2), encoding: 'utf16le' };
  if (data.subarray(0, 8192).includes(0)) return null;
  // Tables exported by office programs are often still written this way.
  const text = (isWhole ? isUtf8(data) : startsAsUtf8(data)) ? data.toString('utf8') : withOddBytes(data.toString('latin1'));
  if (text === null) return { text: fromWindows(data.toString('latin1')), encoding: 'windows-1252' };
  return text.startsWith('\ufeff') ? { text: text.slice(1), encoding: 'utf8-bom' } : { text, encoding: 'utf8' };
}

/** The first character that an encoding cannot hold. */
export const unfitting = ({ text, encoding }: TextFile) => (encoding === 'windows-1252' ? /[^\0-\xff]/u.exec(toWindows(text))?.[0] : undefined);

export function encode({ text, encoding }: TextFile): Buffer {
  if (encoding === 'utf16le') return Buffer.from(`\ufeff${text}`, 'utf16le');
  if (encoding === 'windows-1252') return Buffer.from(toWindows(text), 'latin1');
  return fromUtf8(encoding === 'utf8-bom' ? `\ufeff${text}` : text);
}

export const readable = (error: unknown, name: string): ToolError => {
  if (error instanceof ToolError) return error;
  const { code, message } = error as NodeJS.ErrnoException;
  const reasons: Record<string, string> = {
    EACCES: `No right to open ${name}.`,
    EPERM: `No right to open ${name}.`,
    EISDIR: `${name} is a folder, not a file.`,
    ENOTDIR: `A part of the path ${name} is a file, not a folder.`,
    ENOENT: `${name} does not exist.`,
    ENOSPC: `The disk is full: ${name} was not saved.`,
    EROFS: `${name} is on a disk that cannot be written.`,
    ENAMETOOLONG: `The path is too long: ${name.slice(0, 100)}...`,
  };
  return new ToolError(reasons[code ?? ''] ?? `${name}: ${message}`, code === 'ENOENT' ? 'not_found' : 'file_error');
};

export async function contentOf(path: string): Promise<Buffer | null> {
  try {
    // Reading a pipe that nobody writes to never ends, and a few of them would stop every chat's work with files.
    const found = await stat(path);
    if (!found.isFile() && !found.isDirectory()) throw new Error('it is a device or pipe, not a file.');
    return await readFile(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

/** All or nothing: an interruption never leaves half a file. `check` may refuse at the last moment. */
export async function replaceFile(path: string, data: Buffer, check: () => void): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const mode = await stat(path).then(
    (found) => found.mode & 0o7777,
    () => null,
  );
  const temporary = join(dirname(path), `.${randomBytes(6).toString('hex')}.tmp`);
  try {
    await writeFile(temporary, data, { flag: 'wx' });
    if (mode !== null) await chmod(temporary, mode);
    await putInPlace(temporary, path, path, check);
  } catch (error) {
    await rm(temporary, { force: true });
    // A folder may forbid new files and still allow changing those that are there.
    if (mode === null || !['EACCES', 'EPERM', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error;
    check();
    await writeFile(path, data).catch(() => {
      throw error;
    });
  }
}

/** Calls of one step run side by side: two changes of one file must follow each other, each seeing the one before. */
export function createTurns(): <T>(path: string, task: () => Promise<T>) => Promise<T> {
  const last = new Map<string, Promise<unknown>>();
  return async (path, task) => {
    const mine = (last.get(path) ?? Promise.resolve()).then(task, task);
    last.set(path, mine);
    try {
      return await mine;
    } finally {
      if (last.get(path) === mine) last.delete(path);
    }
  };
}
