/** The tool that reads a file or looks at a picture. */
import { createReadStream } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { partName, partsForModel, pictureType } from '../pictures';
import { type Tool, ToolError, type ToolResult } from '../tool';
import { count, FILE, FILE_NAMES, schema, text } from './input';
import { LIMIT } from './output';
import { type Place, reach } from './places';
import { type Seen, TELLING } from './seen';
import { decode, fromWindows, readable, type TextFile } from './text-file';

const LINES = 2000;
const LINE_LENGTH = 2000;
/**
 * Counted in characters of line text, without the line numbers and tabs.
 */
const TEXT_LIMIT = LIMIT * 2;
/** One frame of the event stream must hold the result. */
const MAX_PICTURE = 2.7 * 1024 * 1024;
/**
 * Compared with the file's size before it is loaded; `MAX_PICTURE` applies to the prepared parts.
 */
const MAX_PICTURE_FILE = 100 * 1024 * 1024;

/** Names in the folder that a slip of the pen may have meant. */
async function alike(path: string): Promise<string[]> {
  const wanted = basename(path).toLowerCase();
  const stem = wanted.replace(/\.[^.]*$/, '');
  // A folder that can't be listed gives no names, and the caller then throws its first error
  // again.
  const names = await readdir(dirname(path)).catch(() => []);
  // Matches in both directions, without endings: for "config.json" both "my-config.yaml" and
  // "conf.ts" are found. A name like ".env" has nothing left before its ending, and an empty
  // string is part of every stem; the zero character, which no file name can hold, keeps it from
  // matching.
  return names.filter((name) => name.toLowerCase().includes(stem) || stem.includes(name.toLowerCase().replace(/\.[^.]*$/, '') || '\0')).slice(0, 5);
}

/** As much of a file as tells it from others. */
export async function head(path: string): Promise<Buffer> {
  const parts: Buffer[] = [];
  // `end` is inclusive, hence the minus one: at most `TELLING` bytes are read.
  for await (const part of createReadStream(path, { end: TELLING - 1 })) parts.push(part);
  return Buffer.concat(parts);
}

async function* textOf(path: string, encoding: TextFile['encoding'], signal: AbortSignal): AsyncGenerator<string> {
  // Node has no decoder for windows-1252 among its stream encodings, so the bytes come in as
  // latin1, one character each, and are converted chunk by chunk. No character can be split
  // between two chunks that way.
  const isWindows = encoding === 'windows-1252';
  const stream = createReadStream(path, { encoding: isWindows ? 'latin1' : encoding === 'utf16le' ? 'utf16le' : 'utf8', signal });
  for await (const chunk of stream) yield isWindows ? fromWindows(chunk) : chunk;
}

/** Lines cut to length as they come in: a file may be one line of a gigabyte. */
async function* linesOf(chunks: AsyncIterable<string>): AsyncGenerator<string> {
  let line = '';
  let dropped = 0;
  // Keeps at most `LINE_LENGTH` characters and only counts the rest: with 1,990 held and 50 coming
  // in, 10 are added and `dropped` grows by 40.
  const add = (text: string) => {
    const room = Math.max(0, LINE_LENGTH - line.length);
    line += text.slice(0, room);
    dropped += Math.max(0, text.length - room);
  };
  // The "\r" is taken off only once the line is complete, since it may end one chunk while its
  // "\n" begins the next.
  const whole = () => (dropped ? `${line} [... ${dropped} more characters in this line]` : line.replace(/\r$/, ''));
  for await (const chunk of chunks) {
    const pieces = chunk.split('\n');
    for (const piece of pieces.slice(0, -1)) {
      add(piece);
      yield whole();
      line = '';
      dropped = 0;
    }
    // The last piece has no line end yet, so the next chunk continues it: "ab\ncd" and then "ef\n"
    // give "ab" and "cdef".
    add(pieces.at(-1)!);
  }
  // A line end at the close of the file adds no empty line: "a\n" counts as one.
  if (line) yield whole();
}

/** `total` is known only when the lines are read to the end. */
async function numbered(
  lines: AsyncIterable<string>,
  { from, limit, toEnd }: { from: number; limit: number; toEnd: boolean },
): Promise<{ shown: string[]; more: boolean; total: number | null }> {
  const shown: string[] = [];
  let size = 0;
  let number = 0;
  let more = false;
  for await (const line of lines) {
    number++;
    if (number < from || more) continue;
    // Checked before a line is added, so the first one is always shown and the last may go beyond
    // `TEXT_LIMIT`. It also means `more` is set only when a further line really exists.
    if (shown.length >= limit || size > TEXT_LIMIT) {
      // Leaving the loop ends the generators behind it and closes the file, so the rest of a large
      // one is never read.
      if (!toEnd) return { shown, more: true, total: null };
      more = true;
      continue;
    }
    shown.push(`${number}\t${line}`);
    size += line.length;
  }
  return { shown, more, total: number };
}

async function look({ path, name }: Place, type: string, size: number): Promise<ToolResult> {
  const tooLarge = (bytes: number) =>
    new ToolError(
      `${name} is too large to look at (${(bytes / 1024 ** 2).toFixed(1)} MB). Make a smaller copy with a command, for example ffmpeg -i in.jpg -vf scale=1600:-1 out.jpg, and read that.`,
      'too_large',
    );
  if (size > MAX_PICTURE_FILE) throw tooLarge(size);
  const parts = await partsForModel(await readFile(path), type);
  const shownSize = parts.reduce((sum, { bytes }) => sum + bytes.length, 0);
  // The data address holds base64, which is a third longer: 2.7 MB of parts become 3.6 MB.
  if (shownSize > MAX_PICTURE) throw tooLarge(shownSize);
  const { original } = parts[0]!;
  const how = parts.length > 1 ? `in ${parts.length} parts from top to bottom` : 'smaller';
  const scaled = original ? `, ${original.width} x ${original.height} pixels, shown ${how}` : '';
  return {
    content: [
      { type: 'text', text: `Picture ${name}, ${Math.ceil(size / 1024)} KB${scaled}.` },
      ...parts.map(({ bytes, mime }, index) => ({
        type: 'file' as const,
        uri: `data:${mime};base64,${bytes.toString('base64')}`,
        mime,
        name: partName(basename(path), index, parts.length),
      })),
    ],
  };
}

export function readTool(openFolders: (chat: string) => readonly string[], seen: Seen): Tool {
  return {
    name: 'read',
    otherNames: { filePath: FILE_NAMES },
    action: 'read',
    description: `Reads a file: text with line numbers, or a picture (PNG, JPEG, GIF, WebP) for you to look at.

- Gives up to ${LINES} lines from "offset" on and says when there is more. Each line begins with its number and a tab, which are not part of the file.
- Read all the files you need in one step. Office files and PDFs need other tools.`,
    parameters: schema(
      {
        filePath: FILE,
        offset: { type: 'integer', description: 'First line to read, counted from 1.' },
        limit: { type: 'integer', description: 'How many lines.' },
      },
      ['filePath'],
    ),

    async run(input, context): Promise<ToolResult> {
      const offset = count(input, 'offset', { fallback: 1, min: 1, max: Number.MAX_SAFE_INTEGER });
      const limit = count(input, 'limit', { fallback: LINES, min: 1, max: LINES });
      const place = await reach(context, text(input, 'filePath'), { open: openFolders(context.chat) });
      await context.permit({ action: 'read', resources: [place.name], save: ['*'] });

      try {
        // Similar names are looked for only when the file is missing; other errors, and a miss
        // with nothing alike, go on unchanged to the outer catch.
        const found = await stat(place.path).catch(async (error) => {
          const near = error.code === 'ENOENT' ? await alike(place.path) : [];
          if (!near.length) throw error;
          throw new ToolError(`${place.name} does not exist. In that folder there is: ${near.join(', ')}.`, 'not_found');
        });
        if (found.isDirectory()) throw new ToolError(`${place.name} is a folder: use list to see what is in it.`, 'is_folder');
        // Must come before anything is opened: reading a pipe could wait without end for somebody
        // to write to it.
        if (!found.isFile()) throw new ToolError(`${place.name} is a device or pipe, not a file.`, 'not_a_file');

        const start = await head(place.path);
        const mime = pictureType(start);
        // Then `start` is the whole file, and counting its lines to the end costs little. Larger
        // files stop at the limit, and their note gives no total.
        const isSmall = found.size <= TELLING;
        const kind = decode(start, isSmall);
        // What can't be shown has not been seen.
        if (mime || kind) seen.note(context.sessionID, place.path, start);
        if (mime) return await look(place, mime, found.size);

        if (!kind) {
          throw new ToolError(
            `${place.name} is a binary file (${Math.ceil(found.size / 1024)} KB) and cannot be read as text. Use a tool made for its kind, or a command that extracts what you need.`,
            'binary_file',
          );
        }
        // Without this an empty file would end in the "past_end" error below.
        if (found.size === 0) return { content: [{ type: 'text', text: `${place.name} is empty.` }] };

        const { shown, more, total } = await numbered(linesOf(textOf(place.path, kind.encoding, context.signal)), { from: offset, limit, toEnd: isSmall });
        // `total` is a number here: `numbered` stops early only after it has shown at least one
        // line.
        if (!shown.length) throw new ToolError(`${place.name} has only ${total} lines: there is nothing from line ${offset} on.`, 'past_end');
        // The byte order mark stands behind the number and tab, not at the start of the string, so
        // it is replaced rather than cut off.
        if (offset === 1) shown[0] = shown[0]!.replace('\ufeff', '');
        const next = offset + shown.length;
        const note = more ? `\n\n[Lines ${offset} to ${next - 1}${total ? ` of ${total}` : ''}: go on with offset ${next}.]` : '';
        return { content: [{ type: 'text', text: shown.join('\n') + note }], metadata: more ? { truncated: true } : {} };
      } catch (error) {
        throw readable(error, place.name);
      }
    },
  };
}
