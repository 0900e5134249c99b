/** Inserts and removes rows of a sheet, and moves everything along that points to the rows below. */
import type { Cell, CellFormulaValue, CellValue, Row, Workbook, Worksheet } from 'exceljs';
import { cellValueOf } from '../cells';
import { movedRows, moveReferences, type RowChange, sameSheet } from '../formulas/references';
import { setCell } from '../sheets';

/** What the workbook library keeps but doesn't offer. */
interface Inner {
  _rows: (Row | undefined)[];
  _merges: Record<string, { range: string }>;
  dataValidations: { model: Record<string, Rule> };
  conditionalFormattings: { ref: string; rules: Rule[] }[];
  tables: Record<string, { table: Record<string, unknown> }>;
  autoFilter?: unknown;
}
const innerOf = (sheet: Worksheet): Inner => sheet as unknown as Inner;

/**
 * A cell that only names the formula it shares has no formula key and is passed over, so
 * unshareFormulas must run first where every cell has to be reached.
 */
const isCalculated = (value: CellValue): value is CellFormulaValue => value !== null && typeof value === 'object' && 'formula' in value;

type Rule = { formulae?: unknown[] };
/**
 * Replaces the array of formulas and not its items, so a shallow copy of a rule can be changed
 * while the original keeps its own. Entries that aren't text stay as they are.
 */
function changeRule(rule: Rule | undefined, change: (formula: string) => string): void {
  if (rule?.formulae) rule.formulae = rule.formulae.map((formula) => (typeof formula === 'string' ? change(formula) : formula));
}

/** Changes the formulas in cells, and with `rules` also those of conditional formats and of checks on what is typed. */
export function eachFormula(workbook: Workbook, change: (formula: string, sheet: Worksheet, row?: number) => string, { rules = true } = {}): void {
  for (const sheet of workbook.worksheets) {
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        const { value } = cell;
        if (isCalculated(value)) cell.value = { ...value, formula: change(value.formula, sheet, row.number) } as CellValue;
      }),
    );
    if (!rules) continue;
    const inner = innerOf(sheet);
    // Several addresses may hold the same rule object; the Set makes sure that it is changed once
    // and its references don't move twice.
    for (const rule of [...inner.conditionalFormattings.flatMap((entry) => entry.rules), ...new Set(Object.values(inner.dataValidations.model))])
      changeRule(rule, (formula) => change(formula, sheet));
  }
}

/** A formula that cells share is stored with the first of them, which may move away; so each gets its own. */
export function unshareFormulas(workbook: Workbook): void {
  for (const sheet of workbook.worksheets)
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        const { value } = cell;
        const shared = value && typeof value === 'object' && ('sharedFormula' in value || ('shareType' in value && value.shareType === 'shared'));
        if (shared) cell.value = cellValueOf(cell) as CellValue;
      }),
    );
}

const ROWS = /(\$?[A-Z]+\$?)(\d+)(?::(\$?[A-Z]+\$?)(\d+))?/g;

/** Moves plain ranges such as "A1:B9 D2"; those that are gone are left out. */
function moveRanges(ranges: string, change: RowChange): string {
  // Each range goes by itself: when movedRows answers 5 and 11 for rows 3 and 9, "C3:D9" becomes
  // "C5:D11". A single cell has its row taken as both first and last. Whole columns such as "A:C"
  // have no digits, so they don't match and stay.
  return ranges
    .replace(ROWS, (_, from: string, first: string, to: string | undefined, last: string | undefined) => {
      const rows = movedRows(Number(first), Number(last ?? first), change);
      return rows ? `${from}${rows[0]}${to ? `:${to}${rows[1]}` : ''}` : '';
    })
    .trim();
}

const topRow = (ranges: string): number => Number(/\d+/.exec(ranges)?.[0]);

/** A rule's formulas are written for its first cell, so they move with it. */
function moveRule<Given extends Rule>(rule: Given, sheet: Worksheet, change: RowChange, by: number): Given {
  const moved = { ...rule };
  changeRule(moved, (formula) => moveReferences(formula, sheet.name, change, { ruleMoved: by }));
  return moved;
}

function moveRules(sheet: Worksheet, change: RowChange): void {
  const inner = innerOf(sheet);
  // Ranges move on the changed sheet only. Rules of other sheets keep their place but still go
  // through moveRule, with a distance of 0, as their formulas may point to the changed sheet.
  const place = (ranges: string) => (sameSheet(sheet.name, change.sheet) ? moveRanges(ranges, change) : ranges);
  inner.conditionalFormattings = inner.conditionalFormattings.flatMap((entry) => {
    const ref = place(entry.ref);
    return ref ? [{ ...entry, ref, rules: entry.rules.map((rule) => moveRule(rule, sheet, change, topRow(ref) - topRow(entry.ref))) }] : [];
  });
  inner.dataValidations.model = Object.fromEntries(
    Object.entries(inner.dataValidations.model).flatMap(([old, rule]) => {
      const moved = place(old);
      // The pattern takes out only the address, so a key such as "range:A3:B4" is left as "range:"
      // when its rows are gone; that check is dropped with its cells.
      return rule && moved && moved !== 'range:' ? [[moved, moveRule(rule, sheet, change, topRow(moved) - topRow(old))]] : [];
    }),
  );
}

function moveSettings(sheet: Worksheet, change: RowChange): void {
  const inner = innerOf(sheet);
  if (typeof inner.autoFilter === 'string') inner.autoFilter = moveRanges(inner.autoFilter, change) || undefined;
  if (sheet.pageSetup.printArea) sheet.pageSetup.printArea = moveRanges(sheet.pageSetup.printArea, change);
  for (const { table } of Object.values(inner.tables))
    for (const key of ['ref', 'tableRef', 'autoFilterRef']) if (typeof table[key] === 'string') table[key] = moveRanges(table[key], change);
  for (const { range } of sheet.getImages())
    for (const anchor of [range.tl, range.br]) {
      if (!anchor) continue;
      const row = anchor.nativeRow + 1;
      // Anchors count rows from 0 and movedRows from 1, hence the 1 added and taken off. An anchor
      // whose row is removed goes to row change.at.
      anchor.nativeRow = (movedRows(row, row, change)?.[0] ?? change.at) - 1;
    }
}

const copyOf = (row: Row) => {
  const cells: { column: number; value: CellValue; style: Cell['style']; note: Cell['note'] }[] = [];
  // Empty cells come too, because they can have borders or fills that must move with the row.
  row.eachCell({ includeEmpty: true }, (cell, column) => cells.push({ column, value: cell.value, style: cell.style, note: cell.note }));
  return { height: row.height, hidden: row.hidden, cells };
};

/** Gives a new row the look of another. */
export function dressLike(row: Row, model: Row | undefined): void {
  model?.eachCell({ includeEmpty: true }, (cell, column) => {
    row.getCell(column).style = { ...cell.style };
  });
}

/** Replaces `removed` rows from `at` on by new ones; the rows below move. */
export function changeRows(workbook: Workbook, sheet: Worksheet, at: number, removed: number, added: CellValue[][]): void {
  // The order matters. Shared formulas get their own text and merges are undone while every cell
  // is still in place; then the rows below are copied, cut off and written again. Ranges, rules
  // and formulas follow once the cells stand at their new numbers.
  const change: RowChange = { sheet: sheet.name, at, removed, inserted: added.length };
  unshareFormulas(workbook);
  const inner = innerOf(sheet);
  const merges = Object.values(inner._merges).map(({ range }) => range);
  for (const range of merges) sheet.unMergeCells(range);

  const below: { number: number; copy: ReturnType<typeof copyOf> }[] = [];
  for (let number = at + removed; number <= sheet.rowCount; number++) {
    const row = sheet.findRow(number);
    // With at 5, one row removed and three added, row 6 goes to 6 + 3 - 1 = 8.
    if (row) below.push({ number: number + added.length - removed, copy: copyOf(row) });
  }
  // Rows put in at 1 or 2 don't look like the row above but like the one they push down, if none
  // is removed. Both are fetched before the cut, after which the sheet no longer has the latter.
  const model = at > 2 ? sheet.findRow(at - 1) : undefined;
  const old = removed === 0 ? sheet.findRow(at) : undefined;
  // Row n stands at index n - 1, so this keeps the rows above `at`. Without the minimum, a place
  // beyond the end would lengthen the list.
  inner._rows.length = Math.min(inner._rows.length, at - 1);
  for (const index of added.keys()) dressLike(sheet.getRow(at + index), model ?? old);
  for (const { number, copy } of below) {
    const row = sheet.getRow(number);
    if (copy.height) row.height = copy.height;
    row.hidden = copy.hidden;
    for (const { column, value, style, note } of copy.cells) {
      const cell = row.getCell(column);
      cell.value = value;
      cell.style = style;
      if (note) cell.note = note;
    }
  }

  for (const range of merges) {
    // A merge whose rows are gone gives an empty text, and one that shrank to a single cell has
    // equal ends; neither is merged again.
    const moved = moveRanges(range, change);
    const [first, last] = moved.split(':');
    if (last && first !== last) sheet.mergeCellsWithoutStyle(moved);
  }
  moveSettings(sheet, change);
  for (const other of workbook.worksheets) moveRules(other, change);
  // Rules are left out because moveRules has already moved them. Row numbers are the new ones
  // here: with two rows inserted at 5, `below` holds for row 7, which stood at 5 before.
  eachFormula(
    workbook,
    (formula, home, row) => moveReferences(formula, home.name, change, { below: home === sheet && row === at + added.length && removed === 0 }),
    {
      rules: false,
    },
  );
  for (const { value } of arrayFormulas(sheet)) value.ref = moveRanges(value.ref, change);
  // The new rows come last: their formulas are written for the place where they stand.
  for (const [index, values] of added.entries()) for (const [column, value] of values.entries()) setCell(sheet.getRow(at + index).getCell(column + 1), value);
}

/** Formulas that fill a range name it; it moves with them. */
function arrayFormulas(sheet: Worksheet): { value: { ref: string } }[] {
  const found: { value: { ref: string } }[] = [];
  sheet.eachRow((row) =>
    row.eachCell((cell) => {
      const model = cell.model as { ref?: string; shareType?: string };
      if (model.shareType === 'array' && model.ref) found.push({ value: model as { ref: string } });
    }),
  );
  return found;
}
