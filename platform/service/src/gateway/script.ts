/**
 * The language in which tests write a model's answers. One line is one step, `---` ends a turn (one answer):
 *
 *   think I should look first.
 *   say Here is a table:
 *   | second line of the same text
 *   call write {"filePath": "a.txt", "content": "hello"}
 *   ---
 *   pace 40            pause in ms before each piece that follows; 0 sends all at once
 *   say Done.
 *   repeat 500 word    the text as that many pieces
 *   wait 2000          silence
 *   fail 429 rate_limited Slow down.
 *   cut                the connection breaks
 *   tokens {"input": 9000, "cached": 8000, "output": 120}
 *
 * Empty lines and lines that begin with # are skipped.
 */

export type Step =
  | { do: 'think' | 'say'; text: string }
  | { do: 'call'; tool: string; input: string }
  | { do: 'repeat'; times: number; text: string }
  | { do: 'wait' | 'pace'; ms: number }
  | { do: 'fail'; status: number; code: string; message: string }
  | { do: 'tokens'; input: number; cached: number; output: number }
  | { do: 'cut' };

export type Turn = Step[];

const FORMS: [RegExp, (match: string[]) => Step][] = [
  [/^(think|say) (.*)$/, ([, name, text]) => ({ do: name as 'say', text: text! })],
  [/^call (\S+)(?: (\{.*\}))?$/, ([, tool, input = '{}']) => ({ do: 'call', tool: tool!, input: JSON.stringify(JSON.parse(input)) })],
  [/^repeat (\d+) (.*)$/, ([, times, text]) => ({ do: 'repeat', times: Number(times), text: `${text} ` })],
  [/^(wait|pace) (\d+)$/, ([, name, ms]) => ({ do: name as 'wait', ms: Number(ms) })],
  [/^fail (\d{3})(?: (\S+))?(?: (.*))?$/, ([, status, code = '', message = '']) => ({ do: 'fail', status: Number(status), code, message })],
  [/^tokens (\{.*\})$/, ([, counts]) => ({ do: 'tokens', input: 0, cached: 0, output: 0, ...JSON.parse(counts!) })],
  [/^cut$/, () => ({ do: 'cut' })],
];

export function parseScript(source: string): Turn[] {
  const turns: Turn[] = [[]];
  for (const [index, raw] of source.split('\n').entries()) {
    const line = raw.trim();
    const turn = turns.at(-1)!;
    if (!line || line.startsWith('#')) continue;
    if (line === '---') {
      turns.push([]);
      continue;
    }
    const last = turn.at(-1);
    if (line.startsWith('|') && last && 'text' in last) {
      last.text += `\n${line.slice(1).replace(/^ /, '')}`;
      continue;
    }
    turn.push(parseStep(line, index + 1));
  }
  return turns.filter((turn) => turn.length > 0);
}

function parseStep(line: string, number: number): Step {
  for (const [form, read] of FORMS) {
    const match = form.exec(line);
    if (!match) continue;
    try {
      return read(match);
    } catch (error) {
      throw new Error(`Line ${number}: ${(error as Error).message}`);
    }
  }
  throw new Error(`Line ${number} is no step of a script: ${line}`);
}

export interface ScriptTarget {
  /** The chat's id, as the application names it. */
  chat?: string;
  /** Text that the chat's latest request of the person contains. */
  match?: string;
}

export interface ModelRequest {
  chat: string | null;
  /** Set for requests that belong to no turn, such as a chat's title. */
  purpose: string | null;
  request: string;
}

/** Hands out scripted turns; a script found by its text stays with that chat, so that parallel chats don't share it. */
export function createScripts() {
  let scripts: { id: number; target: ScriptTarget; turns: Turn[] }[] = [];
  let last = 0;
  return {
    add(source: string, target: ScriptTarget): number {
      last += 1;
      scripts.push({ id: last, target: { ...target }, turns: parseScript(source) });
      return last;
    },
    clear() {
      scripts = [];
    },
    left: () => scripts.reduce((sum, script) => sum + script.turns.length, 0),
    next({ chat, purpose, request }: ModelRequest): Turn | null {
      if (purpose) return null;
      const found = scripts.find(({ target }) => (!target.chat || target.chat === chat) && (!target.match || request.includes(target.match)));
      if (!found) return null;
      if (chat) found.target.chat = chat;
      const turn = found.turns.shift()!;
      if (found.turns.length === 0) scripts = scripts.filter((script) => script !== found);
      return turn;
    },
  };
}
