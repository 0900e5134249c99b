/** The tools that find files by name and lines by pattern. */

import { createReadStream } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';
import { isClosed } from '@agent-vantle/system/own-folder';
import picomatch from 'picomatch';
import { type Tool, type ToolContext, ToolError, type ToolResult } from '../tool';
import { count, optionalText, schema, text } from './input';
import { locate, type Place, reach, slashes, written } from './places';
import { readable } from './text-file';
import { filesBelow, linesOf, type Search, searchArguments, skippedIn } from './walk';

/**
 * Glob shows this many paths and only counts the others.
 */
const PATHS = 200;
const MATCHES = 200;
/** Enough to sort and count; past it the search is too wide to be of use. */
const ENOUGH = 5000;
/**
 * Both ways of searching cut a long line to this length.
 */
const MATCH_LENGTH = 300;
/** Characters of one line that are searched without the search program. */
const LONGEST_LINE = 10_000_000;

/** A whole disk could be searched for hours. */
const LONGEST = 60_000;

/** Gives what was found until the time is up. */
async function collect<T>(signal: AbortSignal, find: (signal: AbortSignal) => AsyncIterable<T>, isWanted: (found: T) => boolean = () => true) {
  // The time limit is a signal of its own beside the caller's, so the catch below can tell the two
  // apart: running out of time keeps what was found, any other error goes on to the caller.
  const limit = AbortSignal.timeout(LONGEST);
  const found: T[] = [];
  try {
    for await (const each of find(AbortSignal.any([signal, limit]))) {
      if (isWanted(each)) found.push(each);
      // Leaving the loop also ends the generator, so no further files are walked.
      if (found.length >= ENOUGH) break;
    }
  } catch (error) {
    if (!limit.aborted) throw error;
  }
  // A generator may end quietly when it is aborted. Without this check an interrupted call would
  // pass half a result off as a whole one.
  signal.throwIfAborted();
  const note = limit.aborted
    ? `\n\n[The search was stopped after ${LONGEST / 1000} seconds, so there may be more. Search a folder further down with "path".]`
    : '';
  return { found, note };
}

const FOLDER = { type: 'string', description: 'Folder; the working folder when left out.' };
const answer = (text: string, truncated: boolean): ToolResult => ({ content: [{ type: 'text', text }], metadata: truncated ? { truncated } : {} });

/**
 * Turns the "path" of a call into a place that exists, the working folder when it is missing or
 * empty. All three tools go through here before they ask for permission, so a wrong path fails
 * without a question.
 */
async function folderOrFile(context: ToolContext, input: Record<string, unknown>, open: readonly string[]): Promise<Place & { isFolder: boolean }> {
  const place = await reach(context, optionalText(input, 'path') || '.', { open });
  const found = await stat(place.path).catch((error) => {
    throw readable(error, place.name);
  });
  // Reading there may never end.
  if (!found.isDirectory() && !found.isFile()) throw new ToolError(`${place.name} is a device or pipe, not a file.`, 'not_a_file');
  return { ...place, isFolder: found.isDirectory() };
}

/** As the other tools take paths: relative to the chat's folder, or absolute. */
const named = (place: Place, file: string) => (place.name === '.' ? file : `${place.name.replace(/\/$/, '')}/${file}`);

function matcher(pattern: string): (path: string) => boolean {
  // Without a slash the name alone counts, at any depth.
  const matches = picomatch(pattern.replace(/^\.\//, ''), { dot: true, basename: !pattern.includes('/') });
  // Hands on the path alone: the function from picomatch takes a second argument that changes what
  // it returns.
  return (path) => matches(path);
}

/** "../app/*.ts" leads out of the folder: what stands before the first pattern in it is the folder to search. */
function withFolder(input: Record<string, unknown>, directory: string): Record<string, unknown> {
  const pattern = slashes(text(input, 'pattern'));
  // An absolute pattern below the working folder stays as it is; glob cuts the folder off later.
  const leadsOut = pattern.startsWith('../') || (isAbsolute(pattern) && !pattern.startsWith(`${slashes(directory)}/`));
  // A "path" in the call wins, and the pattern is then left alone.
  if (!leadsOut || optionalText(input, 'path')) return input;
  const parts = pattern.split('/');
  const first = parts.findIndex((part) => /[*?{[(]/.test(part));
  const end = first < 0 ? parts.length - 1 : first;
  return { ...input, path: parts.slice(0, end).join('/') || '/', pattern: parts.slice(end).join('/') };
}

/**
 * Has a class of its own so that grep can recognise it and try the pattern again as plain text.
 */
class InvalidPattern extends ToolError {
  constructor(reason: string) {
    super(
      `"pattern" is no valid regular expression: ${reason.trim()} Put a backslash before characters meant literally, such as ( [ { . * + ?`,
      'invalid_pattern',
    );
  }
}

/**
 * Turns "save(" into "save\(", which matches just those characters.
 */
const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

// Settings files with keys are read one at a time, under the rules for reading.
const KEYS = /(^|\/)\.env(\.(?!example$)[^/]*)?$/;
/**
 * Expects a path with forward slashes, relative to root. ".env" and "app/.env.local" are kept
 * back, ".env.example" is not.
 */
const isKept = (root: string, path: string) => KEYS.test(path) || isClosed(join(root, path));

/**
 * Yields the same shape as matchesByHand, so that grep can use either one.
 */
async function* matchesWithProgram(
  root: string,
  file: string | null,
  options: { pattern: string; include?: string; ignoreCase: boolean },
  search: Search,
  signal: AbortSignal,
) {
  // The zero character that --null puts after the file name separates it from the line number even
  // when the name holds a colon. --with-filename is needed because the program leaves the name out
  // when it searches a single file.
  const args = ['--line-number', '--no-heading', '--with-filename', '--null', '--color=never', `--max-columns=${MATCH_LENGTH}`, '--max-columns-preview'];
  // After --regexp and "--" neither a pattern nor a file name that begins with a dash is taken for
  // an option.
  const lines = linesOf(
    search,
    [...args, ...(options.ignoreCase ? ['--ignore-case'] : []), ...searchArguments(root), '--regexp', options.pattern, '--', file ?? '.'],
    root,
    signal,
  );
  const wanted = options.include ? matcher(options.include) : () => true;
  // Stepped by hand, because a for await loop would throw away the generator's return value, which
  // holds the exit code and the errors.
  while (true) {
    const next = await lines.next();
    if (next.done) {
      if (next.value.exit === 2 && next.value.errors) throw new InvalidPattern(next.value.errors.replace(/^rg: /, ''));
      return;
    }
    // "./src/a.ts", a zero character and "12:let x" give src/a.ts, 12 and "let x". The s flag lets
    // the text hold a carriage return, which a dot doesn't match otherwise.
    const found = /^(.*?)\0(\d+):(.*)$/s.exec(next.value);
    if (!found) continue;
    const path = slashes(found[1]!).replace(/^\.\//, '');
    // A file named in the call passes without these filters; grep has asked for permission to read
    // it by then.
    if (file || (wanted(path) && !isKept(root, path))) yield { file: path, line: Number(found[2]), text: found[3]! };
  }
}

/** Ends where a file is no text. A disk image may be one line of many gigabytes. */
async function* textLines(path: string, signal: AbortSignal): AsyncGenerator<string> {
  // Holds the unfinished line at the end of a chunk until the next chunk completes it.
  let rest = '';
  for await (const chunk of createReadStream(path, { encoding: 'utf8', signal })) {
    // A zero character marks a file that is no text. Lines from earlier chunks have been given by
    // then, the unfinished one is dropped.
    if (chunk.includes('\0')) return;
    const lines = (rest + chunk).split('\n');
    rest = lines.pop()!;
    // Without the carriage return "$" also matches at the end of lines in files with Windows line
    // ends.
    for (const line of lines) yield line.replace(/\r$/, '');
    // The part read so far is still given as the last line; the remainder of the file is not
    // searched.
    if (rest.length > LONGEST_LINE) break;
  }
  // The last line may lack a line end. After a final line end rest is empty, and no extra line is
  // given.
  if (rest) yield rest;
}

async function* matchesByHand(
  root: string,
  file: string | null,
  options: { pattern: string; include?: string; ignoreCase: boolean },
  search: Search,
  signal: AbortSignal,
) {
  let expression: RegExp;
  try {
    // Has no g flag: with it, test() would remember its position and begin the next line in the
    // middle.
    expression = new RegExp(options.pattern, options.ignoreCase ? 'i' : '');
  } catch (error) {
    throw new InvalidPattern((error as Error).message);
  }
  const wanted = options.include ? matcher(options.include) : () => true;
  // Paths are relative to root in both cases, and the single file is its bare name.
  for await (const path of file ? [file] : filesBelow(root, search, signal)) {
    if (!file && (!wanted(path) || isKept(root, path))) continue;
    let number = 0;
    try {
      for await (const line of textLines(join(root, path), signal)) {
        number++;
        if (expression.test(line)) yield { file: path, line: number, text: line.slice(0, MATCH_LENGTH) };
      }
    } catch (error) {
      // An interruption or the time limit must reach collect, so it is thrown on.
      if (signal.aborted) throw error;
      // One unreadable file doesn't end the search.
    }
  }
}

/**
 * Builds the three tools around one way of searching. The open folders are asked for at each call,
 * since they depend on the chat.
 */
export function searchTools(search: Search, open: (chat: string) => readonly string[]): Tool[] {
  return [
    {
      name: 'glob',
      action: 'glob',
      description: `Finds files by name, the most recently changed first.

- Patterns: "*.md" (at any depth), "src/**/*.{ts,tsx}", "**/report*". Not sure of a name? Try several in one step.
- Files that .gitignore names, node_modules and .git are left out.`,
      parameters: schema({ pattern: { type: 'string' }, path: FOLDER }, ['pattern']),
      async run(given, context) {
        const input = withFolder(given, context.directory);
        const pattern = text(input, 'pattern');
        const place = await folderOrFile(context, input, open(context.chat));
        if (!place.isFolder) throw new ToolError(`${place.name} is a file: "path" must be a folder.`, 'invalid_input');
        await context.permit({ action: 'glob', resources: [pattern], save: ['*'] });

        // The folder may be known by the name of a link to it.
        const root = [place.path, written(context.directory, optionalText(input, 'path') || '.')].find((each) => pattern.startsWith(each + sep));
        const isWanted = matcher(root ? pattern.slice(root.length + 1) : pattern);
        // Filtering inside collect makes its limit count the files that match, not those walked
        // past.
        const { found: paths, note } = await collect(context.signal, (signal) => filesBelow(place.path, search, signal), isWanted);
        if (!paths.length) {
          const meant = await locate(place.path, pattern);
          // Mostly it is a pattern, or no such place.
          const isFolder = meant.inside && (await stat(meant.path).catch(() => null))?.isDirectory();
          const hint = isFolder ? ` ${pattern} is a folder: for the files in it use "${pattern.replace(/\/$/, '')}/**".` : '';
          return answer(`No file in ${place.name === '.' ? 'the folder' : place.name} matches ${pattern}.${hint}${note}`, note !== '');
        }
        // A file that vanished since the walk gets time 0 and sorts last instead of failing the
        // call.
        const changed = await Promise.all(
          paths.map(async (path) => ({
            path,
            time: await stat(join(place.path, path)).then(
              (found) => found.mtimeMs,
              () => 0,
            ),
          })),
        );
        // Sorting comes before the cut, so the paths shown are the most recent of those collected.
        // Equal times fall back to the name.
        changed.sort((a, b) => b.time - a.time || a.path.localeCompare(b.path));
        const shown = changed.slice(0, PATHS).map((each) => named(place, each.path));
        const more = paths.length > PATHS;
        const total = paths.length >= ENOUGH ? `more than ${ENOUGH}` : paths.length;
        return answer(shown.join('\n') + note + (more ? `\n\n[${PATHS} of ${total} files. Use a narrower pattern or "path" for the rest.]` : ''), more);
      },
    },
    {
      name: 'grep',
      otherNames: { include: ['glob'], ignoreCase: ['case_insensitive', '-i'] },
      action: 'grep',
      description: `Searches the text of files for a regular expression and gives file, line number and line of each match.

- Matches within one line: "function\\s+save", "TODO|FIXME". Put a backslash before ( [ { . * + ? when you mean them literally.
- Files that .gitignore names, node_modules, binary files and .env files are left out.`,
      parameters: schema(
        {
          pattern: { type: 'string' },
          path: { type: 'string', description: 'Folder or file; the working folder when left out.' },
          include: { type: 'string', description: 'Only files whose path matches this pattern, such as "*.{ts,tsx}".' },
          ignoreCase: { type: 'boolean', description: 'Treat capitals and small letters alike.' },
        },
        ['pattern'],
      ),
      async run(input, context) {
        const options = {
          pattern: text(input, 'pattern'),
          include: optionalText(input, 'include') || undefined,
          ignoreCase: input.ignoreCase === true,
        };
        const place = await folderOrFile(context, input, open(context.chat));
        await context.permit({ action: 'grep', resources: [options.pattern], save: ['*'] });
        // Searching a single file shows its text and skips the filters for files with keys, so it
        // needs the permission to read as well.
        if (!place.isFolder) await context.permit({ action: 'read', resources: [place.name], save: ['*'] });

        // A single file is searched from its own folder, since root has to be a folder.
        const [root, file] = place.isFolder ? [place.path, null] : [dirname(place.path), basename(place.path)];
        const matches = search.program ? matchesWithProgram : matchesByHand;
        // Only the pattern varies, so the second try below keeps the other options and gets a full
        // time limit of its own.
        const find = (pattern: string) => collect(context.signal, (signal) => matches(root, file, { ...options, pattern }, search, signal));
        const { found, note } = await find(options.pattern).catch(async (error) => {
          // "save(" is often meant as it stands.
          const asWritten = error instanceof InvalidPattern ? await find(literal(options.pattern)) : null;
          // When the plain text isn't found either, the first error is of more use: it says what
          // is wrong with the pattern.
          if (!asWritten?.found.length) throw error;
          return { ...asWritten, note: `${asWritten.note}\n\n[The pattern is no valid regular expression, so it was searched for as plain text.]` };
        });
        if (!found.length)
          return answer(`No line matches ${options.pattern}${options.include ? ` in files named ${options.include}` : ''}.${note}`, note !== '');

        // The search program works on several files at once and gives them in no fixed order. The
        // loop below writes a heading whenever the name changes, so the lines of one file must
        // stand together.
        found.sort((a, b) => a.file.localeCompare(b.file) || a.line - b.line);
        const lines: string[] = [];
        let last = '';
        for (const match of found.slice(0, MATCHES)) {
          // For a single file the match holds the bare name only, so the name of the place is
          // shown.
          const name = file ? place.name : named(place, match.file);
          if (name !== last) lines.push(`${last ? '\n' : ''}${name}`);
          last = name;
          lines.push(`${match.line}: ${match.text}`);
        }
        const more = found.length > MATCHES;
        const total = found.length >= ENOUGH ? `more than ${ENOUGH}` : found.length;
        const rest = more ? `\n\n[${MATCHES} of ${total} matches. Narrow the search with "include", "path" or the pattern.]` : '';
        return answer(lines.join('\n') + note + rest, more);
      },
    },
    {
      name: 'list',
      action: 'list',
      description: `Lists what is in a folder: folders end with "/", files show their size. Start with this to get to know a folder.`,
      parameters: schema({ path: FOLDER, depth: { type: 'integer', description: 'How many levels to show, 1 (default) to 5.' } }, []),
      async run(input, context) {
        const depth = count(input, 'depth', { fallback: 1, min: 1, max: 5 });
        const place = await folderOrFile(context, input, open(context.chat));
        if (!place.isFolder) throw new ToolError(`${place.name} is a file: use read to see its text.`, 'is_file');
        await context.permit({ action: 'list', resources: [place.name], save: ['*'] });
        const { lines, more } = await listFolder(place, depth, context.signal);
        return answer(`${lines.join('\n') || 'The folder is empty.'}${more ? '\n\n[There is more: list a folder further down, or use glob.]' : ''}`, more);
      },
    },
  ];
}

/**
 * 1000 gives "1000 B", 1536 gives "2 KB" and 5 * 1024 ** 2 gives "5.0 MB".
 */
const size = (bytes: number) => (bytes < 1024 ? `${bytes} B` : bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`);

async function listFolder(place: Place, depth: number, signal: AbortSignal): Promise<{ lines: string[]; more: boolean }> {
  const lines: string[] = [];
  // Folders with these names are listed but not entered.
  const closed = new Set(skippedIn(place.path));
  let more = false;
  // Goes depth first, so what is in a folder follows its line, two spaces further in. All levels
  // add to the same lines.
  const visit = async (folder: string, level: number) => {
    signal.throwIfAborted();
    const entries = await readdir(folder, { withFileTypes: true }).catch((error) => {
      // Only the folder that was asked for must be readable; one further down just shows nothing
      // below it.
      if (level === 0) throw readable(error, place.name);
      return [];
    });
    // Folders come first, then names in order. A link to a folder counts as no directory here and
    // stands among the files.
    entries.sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name));
    for (const entry of entries) {
      // The limit holds for all levels together: after this return the levels above stop at their
      // own next entry.
      if (lines.length >= 500) {
        more = true;
        return;
      }
      const path = join(folder, entry.name);
      // What a link leads to may lie outside the folder.
      const found = entry.isSymbolicLink() ? null : await stat(path).catch(() => null);
      const about = entry.isSymbolicLink() ? ' (link)' : found?.isDirectory() ? '/' : found ? `  ${size(found.size)}` : '';
      lines.push(`${'  '.repeat(level)}${entry.name}${about}`);
      // With depth 1 no folder is entered. Links aren't followed, so a link back to a parent can't
      // make this run in circles.
      if (entry.isDirectory() && level + 1 < depth && !closed.has(entry.name)) await visit(path, level + 1);
    }
  };
  await visit(place.path, 0);
  return { lines, more };
}
