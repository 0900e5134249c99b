/** Which files a step would write, and what it would do to one that is there. */
import { readFileSync, statSync } from 'node:fs';
import { basename, extname, relative, resolve, sep } from 'node:path';
import { toolName, type WrittenFile } from '@agent-vantle/contract';
import { SERVER_TOOLS, type ToolServer } from '@agent-vantle/contract/agent-tools';
import { editedCopy, withoutStore } from '../../../../documents/edited-copy';
import { CUT_INPUT_TEXT } from '../../normalize';

type Input = Record<string, unknown>;
type Exists = (path: string) => boolean;
type Writing = {
  [S in ToolServer]: {
    [T in keyof (typeof SERVER_TOOLS)[S]]: (typeof SERVER_TOOLS)[S][T] extends 'make' | 'write' ? T : never;
  }[keyof (typeof SERVER_TOOLS)[S]];
}[ToolServer];

const text = (value: unknown, otherwise = '') => (typeof value === 'string' && value.trim() ? value.trim() : otherwise);
const stem = (path: string) => basename(path, extname(path));

/** An edit goes where the agent says, over the original when asked, else into a copy; an attached file is never changed itself. */
function edited({ path, output, overwrite }: Input, exists: Exists): string[] {
  const original = text(path);
  if (text(output)) return [text(output)];
  const isAttached = withoutStore(original) !== original;
  return [overwrite === true && !isAttached ? original : editedCopy(original, isAttached ? '' : undefined, exists)];
}
const atPath = ({ path }: Input) => [text(path)];

/** What each writes, the chief thing first; a folder stands for what lands in it. */
const WRITES: Record<Writing | 'write', (input: Input, exists: Exists) => string[]> = {
  write: ({ filePath }) => [text(filePath)],
  document_create: atPath,
  spreadsheet_create: atPath,
  presentation_create: atPath,
  archive_create: atPath,
  archive_extract: () => [],
  document_edit: edited,
  spreadsheet_edit: edited,
  presentation_edit: edited,
  presentation_update: ({ path, output }) => [text(output, text(path))],
  compose_image: ({ save_as }) => [text(save_as)],
  brand_book: ({ brand, out, preview }) => [text(out, `work/brand/${stem(text(brand))}/${preview ? 'preview' : 'guidelines'}.html`)],
  render_pdf: ({ out, preview_dir }) => [text(out, '.'), text(preview_dir, 'work/pdf-preview')],
  brand_analyze: ({ out }) => ['brand-analysis.json', 'palette-preview.png'].map((name) => `${text(out, 'work/brand')}/${name}`),
};

function writesOf(action: string, input: Input | null, folder: string, exists: Exists): string[] {
  const tool = toolName(action);
  if (!input || !Object.hasOwn(WRITES, tool)) return [];
  const paths = WRITES[tool as keyof typeof WRITES](input, (path) => exists(resolve(folder, path)));
  // One that was cut may name anything, and on Windows a mere look at another computer's file signs in there.
  return paths.every((path) => path && path.length < CUT_INPUT_TEXT && !path.startsWith('\\\\')) ? paths.map((path) => resolve(folder, path)) : [];
}

const MAKES = new Set(
  Object.values(SERVER_TOOLS).flatMap((tools) => Object.entries(tools).flatMap(([tool, permission]) => (permission === 'make' ? [tool] : []))),
);

/** Of tools that make new files unasked: whether this step replaces none. */
export function makesOnlyNew(action: string, input: Input | null, folder: string | undefined, exists: Exists): boolean {
  if (!folder || !action.startsWith('agent-vantle-') || !MAKES.has(toolName(action))) return false;
  const paths = writesOf(action, input, folder, exists);
  return paths.length > 0 && !paths.some(exists);
}

const LARGEST_READ = 5_000_000;
const linesIn = (content: string) => content.replace(/\r?\n$/, '').split('\n').length;

/** How many lines the file gets, as far as the step's input says. */
function linesAfter({ content, markdown, sheets }: Input): number | undefined {
  const written = content ?? markdown;
  if (typeof written === 'string') return written.length === CUT_INPUT_TEXT ? undefined : linesIn(written);
  const rows = Array.isArray(sheets) && sheets.length === 1 ? sheets[0]?.rows : undefined;
  return Array.isArray(rows) ? rows.length : undefined;
}

/** Undefined where nobody can look: the agent may name a place below a file, a name that is too long, or a closed file. */
function seen<T>(look: (path: string) => T, path: string): T | undefined {
  try {
    return look(path);
  } catch {
    return undefined;
  }
}

/** The file that a step writes, for the person who is asked; undefined for a step that writes none. */
export function writtenFile(action: string, input: Input | null, folder: string | undefined): WrittenFile | undefined {
  const path = folder && writesOf(action, input, folder, (candidate) => !!seen(statSync, candidate))[0];
  if (!path || !input) return undefined;
  const name = relative(folder, path).replaceAll(sep, '/');
  const found = seen(statSync, path);
  if (!found?.isFile()) return { path: name, how: 'create' };
  if (/_(?:edit|update)$/.test(toolName(action)) && path === resolve(folder, text(input.path))) return { path: name, how: 'change' };
  if (!found.size) return { path: name, how: 'create' };
  const before = found.size <= LARGEST_READ ? seen((file) => readFileSync(file), path) : undefined;
  const after = linesAfter(input);
  const isText = before && !before.includes(0) && before.length > 0;
  return { path: name, how: 'replace', ...(isText && { lines: { before: linesIn(before.toString('utf8')), ...(after !== undefined && { after }) } }) };
}
