/** Where a list on a sheet begins and ends: below its headings, and above a free row or its total. */
import { type Book, type Place, readsOf, type Sheet } from '../formulas/book';
import type { List } from '../formulas/references';

/** The filled cells of a row, from the left. */
function* cellsIn(sheet: Sheet, row: number) {
  for (let column = 1; column <= sheet.columnCount; column++) {
    const { formula, value } = sheet.cell(row, column) ?? {};
    if (formula !== undefined || (value ?? '') !== '') yield { column, formula, value };
  }
}
const every = (sheet: Sheet, row: number, test: (cell: { column: number; formula?: string; value?: unknown }) => boolean): boolean => {
  for (const cell of cellsIn(sheet, row)) if (!test(cell)) return false;
  return true;
};
const isFree = (sheet: Sheet, row: number): boolean => every(sheet, row, () => false);
const isText = (sheet: Sheet, row: number): boolean => every(sheet, row, ({ formula, value }) => formula === undefined && typeof value === 'string');

/** The formula works on rows above its own, down to the row `last` or the free ones below that. */
export const addsUp = (book: Book, formula: string, at: Place, last: number, ownColumn = false): boolean =>
  // Most formulas of a list read single cells: they need no closer look.
  /[:[]|(?<![$\w.])(?!\$?[a-z]{1,3}\$?\d)[a-z_][\w.]*(?![\w.(])/i.test(formula) &&
  readsOf(book, formula, at).areas.some(
    ({ sheet, top, left, bottom, right }) =>
      sheet === at.sheet &&
      (bottom > top || formula.includes(':')) &&
      bottom >= last &&
      bottom < at.row &&
      (!ownColumn || (left <= at.column && right >= at.column)),
  );

/** The last row that has something in it above this one. */
function rowAbove(sheet: Sheet, row: number): number {
  let above = row - 1;
  while (above > 0 && isFree(sheet, above)) above--;
  return above;
}

/** Adds up the rows above it, which those rows don't do themselves. */
function isTotal(book: Book, sheet: Sheet, row: number): boolean {
  if (book.tables.some((table) => table.sheet === sheet && table.bottom === row && table.totalsRows > 0)) return true;
  const sums = (at: number, column: number, last: number): boolean => {
    const formula = sheet.cell(at, column)?.formula;
    return formula !== undefined && addsUp(book, formula, { sheet, row: at, column }, last, hasNumbers);
  };
  const above = rowAbove(sheet, row);
  // Beside a number of its own, a sum about earlier rows stands in the list, unless it adds up its own column.
  const hasNumbers = !every(sheet, row, ({ formula, value }) => formula !== undefined || typeof value !== 'number');
  return !every(sheet, row, ({ column }) => !sums(row, column, above) || sums(above, column, above - 1));
}

/** Where new rows of the list that ends the sheet go when totals follow it, with what is worked out from them, such as a tax. */
export function rowOfTotals(book: Book, sheet: Sheet, last: number): number | undefined {
  let row = last;
  const isWorkedOut = () => !isText(sheet, row) && every(sheet, row, ({ formula, value }) => formula !== undefined || typeof value === 'string');
  while (row > 1 && !isTotal(book, sheet, row)) {
    if (!isWorkedOut()) return undefined;
    row = rowAbove(sheet, row);
  }
  return row > 1 ? rowAbove(sheet, row) + 1 : undefined;
}

/** The list that new rows at `at` join: that of the row above them, else the one that they push down. */
export function listAround(book: Book, sheet: Sheet, at: number): Omit<List, 'end'> | undefined {
  const isInside = (row: number) => row > 0 && !isFree(sheet, row) && !isTotal(book, sheet, row);
  const isAbove = isInside(at - 1);
  if (!isAbove && (!isInside(at) || isText(sheet, at))) return undefined;
  let [first, bottom] = isAbove ? [at - 1, at - 1] : [at, at];
  while (isInside(first - 1)) first--;
  while (isInside(bottom + 1)) bottom++;
  let top = isAbove ? first + 1 : at;
  while (isAbove && top <= bottom && isText(sheet, top)) top++;
  // A list of nothing but texts has one row of headings.
  if (top > bottom) top = first + 1;
  if (top > bottom) return undefined;
  const filled = new Set<number>();
  for (let row = first; row <= bottom; row++) for (const { column } of cellsIn(sheet, row)) filled.add(column);
  let part = 0;
  return { top, bottom, parts: Array.from({ length: sheet.columnCount + 1 }, (_, column) => (filled.has(column) ? part : part++)) };
}
