import { ToolError } from '../tool';

const lineOf = (text: string, at: number) => text.slice(0, at).split('\n').length;

function places(text: string, part: string): number[] {
  const found: number[] = [];
  for (let at = text.indexOf(part); at >= 0; at = text.indexOf(part, at + part.length)) found.push(at);
  return found;
}

/** What is there instead of the text that wasn't found: the nearest lines, when they differ in white space only. */
function nearest(text: string, wanted: string): string | null {
  const lines = text.split('\n');
  const target = wanted.split('\n').map((line) => line.trim());
  while (target.length > 1 && !target[0]) target.shift();
  while (target.length > 1 && !target.at(-1)) target.pop();
  const at = lines.findIndex((_, from) => target.every((line, offset) => lines[from + offset]?.trim() === line));
  return at < 0
    ? null
    : `Lines ${at + 1} to ${at + target.length} differ from it in white space only. They are exactly:\n${lines.slice(at, at + target.length).join('\n')}`;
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
  if (text.includes('\r\n') && !text.includes(from)) {
    const windows = (part: string) => part.replace(/\r?\n/g, '\r\n');
    [from, to] = [windows(from), windows(to)];
  }
  const found = places(text, from);
  if (!found.length) throw absent(text, edit.from, edit.name);
  const lines = found.map((at) => lineOf(text, at));
  if (found.length > 1 && !edit.all) {
    throw new ToolError(
      `"oldString" is in ${edit.name} ${found.length} times (lines ${lines.slice(0, 10).join(', ')}${lines.length > 10 ? ', ...' : ''}), nothing was changed. ` +
        'Add lines around it until it fits one place only, or set "replaceAll" to true to change all of them.',
      'text_ambiguous',
    );
  }
  return { text: text.split(from).join(to), lines };
}
