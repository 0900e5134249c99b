/** Finds the results that a change has made doubtful, however many formulas lie between. */
import { type Area, contains, LAST_COLUMN, type Place, type Reads, type Sheet } from './book';

/** Cells of several sheets. */
export class Cells {
  readonly #sheets = new Map<Sheet, Set<number>>();

  has({ sheet, row, column }: Place): boolean {
    // One number stands for row and column. Taking one from the column keeps the last column in
    // its own row when the key is divided again: row 2, column 3 is 2 * LAST_COLUMN + 2.
    return this.#sheets.get(sheet)?.has(row * LAST_COLUMN + column - 1) ?? false;
  }
  /** False when it was there before. */
  add(place: Place): boolean {
    if (this.has(place)) return false;
    const own = this.#sheets.get(place.sheet) ?? new Set();
    this.#sheets.set(place.sheet, own.add(place.row * LAST_COLUMN + place.column - 1));
    return true;
  }
  /** Moves the cells of a sheet to other rows; without one they are gone. */
  moveRows(sheet: Sheet, rowFor: (row: number) => number | undefined): void {
    // The new keys are gathered before the old set is replaced, so a row that moves onto another's
    // old place doesn't mix with it.
    const moved = [...(this.#sheets.get(sheet) ?? [])].flatMap((key) => {
      const row = rowFor(Math.floor(key / LAST_COLUMN));
      return row === undefined ? [] : [row * LAST_COLUMN + (key % LAST_COLUMN)];
    });
    this.#sheets.set(sheet, new Set(moved));
  }
  *[Symbol.iterator](): Iterator<Place> {
    for (const [sheet, own] of this.#sheets) for (const key of own) yield { sheet, row: Math.floor(key / LAST_COLUMN), column: (key % LAST_COLUMN) + 1 };
  }
  get size(): number {
    return [...this.#sheets.values()].reduce((sum, own) => sum + own.size, 0);
  }
}

/** Whatever works out cells from others: a formula, or a pivot table. */
export interface Worker {
  reads: Reads;
  /**
   * All of these cells become stale together as soon as one thing the worker reads has changed.
   */
  fills: Area;
}

/** Larger ranges are looked through, as one entry for each of their cells would take too much room. */
const SMALL = 64;
const sizeOf = ({ top, left, bottom, right }: Area): number => (bottom - top + 1) * (right - left + 1);
function* cellsIn({ sheet, top, left, bottom, right }: Area): Generator<Place> {
  for (let row = top; row <= bottom; row++) for (let column = left; column <= right; column++) yield { sheet, row, column };
}

/**
 * Spreads from the changed cells through their readers until nothing new turns up. With A1
 * changed, B1 reading A1 and C1 reading B1:B100, the answer is B1 and C1; A1 itself is not in it,
 * as no worker fills it.
 */
export function staleCells(workers: Worker[], changed: Cells, changedNames: Set<string>): Cells {
  const near = new Map<Sheet, Map<number, Worker[]>>();
  const far = new Map<string, { area: Area; readers: Worker[] }>();
  const stale = new Cells();
  const queue = [...changed];
  // A worker leaves this set when it wakes, so each wakes at most once and formulas that read each
  // other in a circle still come to an end.
  const waiting = new Set(workers);
  const wake = (worker: Worker) => {
    if (!waiting.delete(worker)) return;
    for (const place of cellsIn(worker.fills)) if (stale.add(place)) queue.push(place);
  };

  for (const worker of workers)
    for (const area of worker.reads.areas) {
      if (sizeOf(area) > SMALL) {
        // Workers that read the same large range share one entry, so it is compared with a changed
        // cell once and not for each of them.
        const key = `${area.top} ${area.left} ${area.bottom} ${area.right} ${area.sheet.name}`;
        const entry = far.get(key) ?? { area, readers: [] };
        entry.readers.push(worker);
        far.set(key, entry);
        continue;
      }
      const own = near.get(area.sheet) ?? new Map<number, Worker[]>();
      near.set(area.sheet, own);
      for (const { row, column } of cellsIn(area)) {
        const key = row * LAST_COLUMN + column - 1;
        const readers = own.get(key);
        if (readers) readers.push(worker);
        else own.set(key, [worker]);
      }
    }

  // Without a changed cell or name nothing wakes, not even a worker that may read anything.
  const anyChange = queue.length > 0 || changedNames.size > 0;
  for (const worker of workers) if ((anyChange && worker.reads.anything) || worker.reads.names.some((name) => changedNames.has(name))) wake(worker);
  // Cells that `wake` adds to the queue are taken up by this same loop, which carries the change
  // over any number of steps.
  for (let place = queue.pop(); place; place = queue.pop()) {
    for (const worker of near.get(place.sheet)?.get(place.row * LAST_COLUMN + place.column - 1) ?? []) wake(worker);
    for (const [key, { area, readers }] of far)
      if (contains(area, place)) {
        // All readers of this range wake now, so later cells needn't be compared with it. A Map
        // allows deleting entries while it is looped over.
        far.delete(key);
        for (const worker of readers) wake(worker);
      }
  }
  return stale;
}
