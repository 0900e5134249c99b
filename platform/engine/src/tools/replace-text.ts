/** Replaces a part of a text, and tells the agent what is there instead when it isn't found. */
import { ToolError } from '../tool';

const lineOf = (text: string, at: number) => text.slice(0, at).split('\n').length;

function places(text: string, part: string): number[] {
  const found: number[] = [];
  for (let at = text.indexOf(part); at >= 0; at = text.indexOf(part, at + part.length)) found.push(at);
  return found;
}

/** The line of each place, counted on from the one before: there may be a hundred thousand of them. */
function linesAt(text: string, found: readonly number[]): number[] {
  let line = 1;
  let next = text.indexOf('\n');
  return found.map((at) => {
    for (; next >= 0 && next < at; next = text.indexOf('\n', next + 1)) line++;
    return line;
  });
}

/** Models see typographic signs and write plain ones. */
const plain = (line: string) =>
  line
    .replace(/[‘’‚‹›]/g, "'")
    .replace(/[“”„«»]/g, '"')
    .replace(/[‐‑–—]/g, '-')
    .replace(/[\s\u200b]+/g, ' ')
    .trim();

/** What is there instead of the text that wasn't found: the nearest lines, when they differ in white space and such signs only. */
function nearest(text: string, wanted: string): string | null {
  const lines = text.split('\n');
  const bare = lines.map(plain);
  const target = wanted.split('\n').map(plain);
  while (target.length > 1 && !target[0]) target.shift();
  while (target.length > 1 && !target.at(-1)) target.pop();
  if (!target.join('')) return null;
  // The text may begin and end within a line.
  const last = target.length - 1;
  const isThere = (found: string | undefined, line: string, offset: number) =>
    found !== undefined &&
    (last === 0 ? found.includes(line) : offset === 0 ? found.endsWith(line) : offset === last ? found.startsWith(line) : found === line);
  const at = lines.findIndex((_, from) => target.every((line, offset) => isThere(bare[from + offset], line, offset)));
  return at < 0
    ? null
    : `Lines ${at + 1} to ${at + target.length} differ from it in white space or in quotation marks and dashes only. They are exactly:\n${lines.slice(at, at + target.length).join('\n')}`;
}

function absent(text: string, wanted: string, name: string): ToolError {
  const near = nearest(text, wanted);
  const hint = near
    ? near
    : /^\s*\d+\t/m.test(wanted)
      ? 'It holds line numbers as read shows them: leave out the number and the tab after it.'
      : text.includes(wanted.split('\n')[0]!.trim()) && wanted.includes('\n')
        ? `Its first line is there (line ${lineOf(text, text.indexOf(wanted.split('\n')[0]!.trim()))}), what follows is different. Read that part again and copy it exactly.`
        : 'Read the file again and copy the text exactly, with its white space.';
  return new ToolError(`"oldString" was not found in ${name}, nothing was changed. ${hint}`, 'text_not_found');
}

/** Exact replacement. Only line ends are forgiving: models write "\n" in files that use "\r\n". */
export function replaceText(text: string, edit: { from: string; to: string; all: boolean; name: string }): { text: string; lines: number[] } {
  let { from, to } = edit;
  if (!from) throw new ToolError('"oldString" is empty: name the text to replace. To fill or create a file use write.', 'invalid_input');
  if (from === to) throw new ToolError('"oldString" and "newString" are the same: there is nothing to change.', 'invalid_input');
  // Also one line that becomes several must not get other line ends than the rest of the file.
  const isWindows = text.includes('\r\n') && !from.includes('\r') && !/(?<!\r)\n/.test(text);
  if (isWindows || (text.includes('\r\n') && !text.includes(from))) {
    const windows = (part: string) => part.replace(/\r?\n/g, '\r\n');
    [from, to] = [windows(from), windows(to)];
  }
  const found = places(text, from);
  if (!found.length) throw absent(text, edit.from, edit.name);
  const lines = linesAt(text, found);
  if (found.length > 1 && !edit.all) {
    throw new ToolError(
      `"oldString" is in ${edit.name} ${found.length} times (lines ${lines.slice(0, 10).join(', ')}${lines.length > 10 ? ', ...' : ''}), nothing was changed. ` +
        'Add lines around it until it fits one place only, or set "replaceAll" to true to change all of them.',
      'text_ambiguous',
    );
  }
  return { text: text.split(from).join(to), lines };
}
