/** How rows come together on screen: steps in runs, and the files of a turn's runs under its answer. */
import { lastAnswerRows } from '../chat/thread-tables';
import type { AssistantRow, ReasoningRow, ToolRow, UiRow } from '../rows';
import { markedDeliverables } from './deliverables';

export type RunRow = ToolRow | ReasoningRow | AssistantRow;

export type ThreadItem =
  | { kind: 'row'; row: Exclude<UiRow, ToolRow | AssistantRow> }
  /** `outputs` are the steps whose files show under the answer, `marked` what the agent handed over in the turn. */
  | { kind: 'answer'; row: AssistantRow; outputs: ToolRow[]; marked: ReadonlySet<string> }
  | { kind: 'run'; id: string; rows: RunRow[]; deferFiles: boolean; marked: ReadonlySet<string> };

type Run = Extract<ThreadItem, { kind: 'run' }>;
type Answer = Extract<ThreadItem, { kind: 'answer' }>;

const isStep = (row: UiRow): row is ToolRow => row.kind === 'tool';

/** For each row what the agent handed over in its turn: what it did before or since decides nothing there. */
function marksByRow(rows: readonly UiRow[]): Set<string>[] {
  let marked = new Set<string>();
  return rows.map((row) => {
    if (row.kind === 'user') marked = new Set();
    else for (const name of markedDeliverables([row])) marked.add(name);
    return marked;
  });
}

/** `isEnd` tells that the thread's last row is among them. */
export function threadItems(rows: readonly UiRow[], isEnd: boolean): ThreadItem[] {
  const answers = lastAnswerRows(rows);
  const marks = marksByRow(rows);
  const runs = new Map<number, Run>();
  const hidden = new Set<number>();

  for (let at = 0; at < rows.length; at++) {
    if (!isStep(rows[at]!)) continue;
    let first = at;
    // What the agent said before its first step belongs to the work too.
    while (rows[first - 1]?.kind === 'reasoning' || (rows[first - 1]?.kind === 'assistant' && !answers.has(first - 1))) first--;
    let last = at;
    const members = (rows.slice(first, at + 1) as RunRow[]).filter((row) => row.kind !== 'assistant' || row.text);
    let size = members.length;
    walk: for (let next = at + 1; next < rows.length; next++) {
      const row = rows[next]!;
      switch (row.kind) {
        case 'tool':
          members.push(row);
          last = next;
          size = members.length;
          break;
        case 'reasoning':
          members.push(row);
          break;
        case 'assistant':
          if (answers.has(next)) break walk;
          if (row.text) members.push(row);
          break;
        case 'system':
          if (row.stays || (isEnd && next === rows.length - 1)) break walk;
          hidden.add(next);
          break;
        default:
          break walk;
      }
    }
    members.length = size; // what follows the last step stands on its own
    for (let index = first; index <= last; index++) if (index !== at && rows[index]!.kind !== 'assistant') hidden.add(index);
    runs.set(at, { kind: 'run', id: rows[at]!.id, rows: members, deferFiles: false, marked: marks[at]! });
    at = last;
  }

  const items: ThreadItem[] = [];
  let turn: Run[] = [];
  let answered: Answer | undefined;
  rows.forEach((row, index) => {
    const run = runs.get(index);
    if (run) {
      items.push(run);
      turn.push(run);
      // A step that follows the answer, such as the handing over, adds to its files instead of showing them again.
      if (answered) {
        run.deferFiles = true;
        answered.outputs = [...answered.outputs, ...run.rows.filter(isStep)];
      }
    } else if (row.kind === 'assistant') {
      const isShown = row.text ? answers.has(index) : row.streaming || Boolean(row.files?.length);
      if (!isShown) return;
      const answer: Answer = { kind: 'answer', row, outputs: [], marked: marks[index]! };
      if (answers.has(index) && row.text && !row.streaming) {
        // Of an answer in several parts the last has them.
        if (answered) answered.outputs = [];
        answered = answer;
        answer.outputs = turn.flatMap(({ rows }) => rows.filter(isStep));
        for (const earlier of turn) earlier.deferFiles = true;
      }
      items.push(answer);
    } else if (!isStep(row) && !hidden.has(index)) {
      if (row.kind === 'user') {
        turn = [];
        answered = undefined;
      }
      items.push({ kind: 'row', row });
    }
  });
  return items;
}
