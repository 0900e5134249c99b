/**
 * A thread in stretches of whole turns. One that did not change is passed over in a single step when the thread is drawn
 * again. They are counted from the row that was first at first, so no row moves to another stretch when earlier messages are
 * read in above, or new ones follow.
 */
import type { UiRow } from '../rows';

export interface Stretch {
  /** Negative above the row that was first at first. */
  number: number;
  rows: UiRow[];
}

const TURNS_TOGETHER = 10;

export function stretches(rows: readonly UiRow[], anchor: string | undefined): Stretch[] {
  const turns = rows.flatMap((row, index) => (index === 0 || row.kind === 'user' ? index : []));
  const anchored = Math.max(0, anchor === undefined ? 0 : rows.findIndex(({ id }) => id === anchor));
  // Its turn may begin above it by now.
  const first = Math.max(
    0,
    turns.findLastIndex((start) => start <= anchored),
  );
  const found: Stretch[] = [];
  turns.forEach((start, turn) => {
    const number = Math.floor((turn - first) / TURNS_TOGETHER);
    const end = turns[turn + 1] ?? rows.length;
    const last = found.at(-1);
    if (last?.number === number) for (let index = start; index < end; index++) last.rows.push(rows[index]!);
    else found.push({ number, rows: rows.slice(start, end) });
  });
  return found;
}
