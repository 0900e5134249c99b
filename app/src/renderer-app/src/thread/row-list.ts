/**
 * Puts the rows of a chat's messages together. While an answer streams, only its newest message changes: all rows before
 * the running turn are taken over as they were, however long the chat is.
 */
import type { ThreadRow } from '@agent-vantle/ui/rows';
import { foldCreations } from '../creations';
import { onePlayerPerVideo } from './players';
import { sameContent } from './same-content';

/** The rows of one message. The same array means the same rows. */
export type MessageRows = readonly ThreadRow[];

const goesOn = (row: ThreadRow) => row.kind === 'assistant' && row.continues === true;
const hasCreation = (row: ThreadRow) => row.kind === 'tool' && (row.creations !== undefined || row.files.some((file) => file.creation));

/** An answer that was cut off at its size limit, and what went on with it, are one text. */
function withoutCuts(rows: ThreadRow[]): ThreadRow[] {
  if (!rows.some(goesOn)) return rows;
  const whole: ThreadRow[] = [];
  for (const row of rows) {
    const at = goesOn(row) ? whole.findLastIndex(({ kind }) => kind !== 'reasoning') : -1;
    const begun = whole[at];
    if (row.kind !== 'assistant' || begun?.kind !== 'assistant') whole.push(row);
    else {
      const files = [...(begun.files ?? []), ...(row.files ?? [])];
      whole.splice(at, 1);
      whole.push({ ...row, text: begun.text + row.text, ...(files.length > 0 && { files }) });
    }
  }
  return whole;
}

export function createRowList(): (messages: readonly MessageRows[]) => ThreadRow[] {
  let before: readonly MessageRows[] = [];
  let made: ThreadRow[] = [];
  let shown: ThreadRow[] = [];
  /** Rows of earlier turns may be joined. */
  let isJoined = false;

  /** How many of the rows are those of the last time. */
  function unchanged(messages: readonly MessageRows[]): number {
    let count = 0;
    for (let index = 0; index < messages.length && before[index] === messages[index]; index++) count += messages[index]!.length;
    return count;
  }

  return (messages) => {
    const kept = unchanged(messages);
    const rows = made.slice(0, kept);
    let passed = 0;
    for (const message of messages) {
      if (passed >= kept) for (const row of message) rows.push(row);
      passed += message.length;
    }
    // A creation may finish turns after it was asked for, and texts that were joined count as one; all other rows stay where they were.
    isJoined = (isJoined && kept > 0) || rows.slice(kept).some((row) => hasCreation(row) || goesOn(row));
    const from = isJoined
      ? 0
      : Math.max(
          0,
          rows.findLastIndex((row, index) => index <= kept && row.kind === 'user'),
        );
    const fresh = onePlayerPerVideo(withoutCuts(isJoined ? foldCreations(rows) : rows.slice(from)));

    let known: Map<string, ThreadRow> | undefined;
    const shownBefore = (row: ThreadRow, index: number) => {
      const there = shown[index];
      if (there?.id === row.id) return there;
      known ??= new Map(shown.slice(from).map((old) => [old.id, old]));
      return known.get(row.id);
    };
    const next = shown.slice(0, from);
    fresh.forEach((row, index) => {
      const old = shownBefore(row, from + index);
      next.push(old && old !== row && sameContent(old, row) ? old : row);
    });
    before = messages;
    made = rows;
    shown = next;
    return next;
  };
}
