/** A tool step in one line. */
import { type ToolPart, toolName } from '@agent-vantle/contract';

export const DOCUMENT_TOOLS = new Set([
  'document_read',
  'document_create',
  'document_edit',
  'spreadsheet_create',
  'spreadsheet_edit',
  'presentation_create',
  'presentation_edit',
  'presentation_update',
  'archive_create',
  'archive_extract',
]);

/**
 * Bounds the work of comparing: 2,000 by 2,000 lines are still compared, anything above counts as
 * wholly replaced.
 */
const MOST_LINE_PAIRS = 4_000_000;

/** A field of a call's arguments as text; the agent may send anything. */
export function inputText(part: ToolPart, ...names: string[]): string {
  // The first name with a non-empty string wins; numbers, objects and empty strings are passed
  // over.
  for (const name of names) {
    const value = part.input?.[name];
    if (typeof value === 'string' && value !== '') return value;
  }
  return '';
}

export const inputPath = (part: ToolPart) => inputText(part, 'path', 'filePath');

export function relativePath(path: string, folder: string | undefined): string {
  if (!path || !folder) return path;
  const normal = (value: string) => value.replace(/[\\/]+/g, '/').replace(/\/$/, '');
  const file = normal(path);
  // The closing slash keeps a sibling out: "/work/app2/x" is not within "/work/app".
  const root = `${normal(folder)}/`;
  // A folder that starts with a drive letter is compared without regard to case.
  const sameCase = /^[a-z]:/i.test(folder);
  const within = sameCase ? file.toLowerCase().startsWith(root.toLowerCase()) : file.startsWith(root);
  // A path outside the folder comes back as it was given, with its own separators.
  return within ? file.slice(root.length) : path;
}

/**
 * Splitting an empty text would give one empty line, which would count as a change.
 */
const linesOf = (text: string) => (text === '' ? [] : text.split('\n'));

/** Lines added and removed, by the longest run of lines that both texts share. */
export function lineChanges(before: string, after: string): { added: number; removed: number } {
  let old = linesOf(before);
  let now = linesOf(after);
  if (old.length * now.length > MOST_LINE_PAIRS) return { added: now.length, removed: old.length };
  let same = 0;
  // Shared lines at both ends are cut off first, which shrinks the table and leaves the counts
  // right, as both sides lose equally many. From a, b, c to a, x, y, c only b against x, y
  // remains: 2 added, 1 removed.
  while (same < old.length && same < now.length && old[same] === now[same]) same++;
  old = old.slice(same);
  now = now.slice(same);
  while (old.length > 0 && now.length > 0 && old.at(-1) === now.at(-1)) {
    old.pop();
    now.pop();
  }
  // One row of the table is enough: each cell holds the longest shared run between the old lines
  // so far and the first new lines up to that column.
  const row = new Uint32Array(now.length + 1);
  for (const line of old) {
    let diagonal = 0;
    for (let column = 1; column <= now.length; column++) {
      // Saved before it is overwritten, since the next column needs it as its diagonal.
      const above = row[column]!;
      row[column] = line === now[column - 1] ? diagonal + 1 : Math.max(above, row[column - 1]!);
      diagonal = above;
    }
  }
  const common = row[now.length]!;
  return { added: now.length - common, removed: old.length - common };
}

const countsAfter = (path: string, added: number, removed: number) => `${path} +${added} \u2212${removed}`;

export function toolSummary(part: ToolPart, folder?: string): string {
  const name = toolName(part.tool);
  const path = () => relativePath(inputPath(part), folder);
  if (DOCUMENT_TOOLS.has(name)) return relativePath(inputText(part, 'path'), folder);
  switch (name) {
    case 'shell':
    case 'bash':
      return inputText(part, 'description', 'command');
    case 'edit': {
      const { added, removed } = lineChanges(inputText(part, 'oldString'), inputText(part, 'newString'));
      return added || removed ? countsAfter(path(), added, removed) : path();
    }
    case 'write': {
      // The call does not carry the former content, so all lines count as added.
      const added = linesOf(inputText(part, 'content')).length;
      return added ? countsAfter(path(), added, 0) : path();
    }
    case 'read':
      return path();
    case 'glob':
    case 'grep':
      return inputText(part, 'pattern');
    case 'webfetch':
      return inputText(part, 'url');
    case 'skill':
      return inputText(part, 'name', 'id');
    case 'subagent':
      return inputText(part, 'description') || inputText(part, 'prompt').slice(0, 120);
    default:
      return '';
  }
}
