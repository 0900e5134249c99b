/** Gives the formulas of a workbook that is being written their results. */
import type { CellFormulaValue, CellValue, Workbook, Worksheet } from 'exceljs';
import { cellText, cellValueOf } from '../cells';
import type { Book, Content, Sheet } from './book';
import { calculator } from './calculate';
import { DAYS_TO_1904, toSerial } from './functions';
import { readsElsewhere } from './text';
import { FormulaError, type Scalar } from './values';

/**
 * A formula comes back without a `value` unless its stored result has to stand in, and
 * `giveResults` tells by that which cells to work out. `daysBefore` shifts dates to a calendar
 * that starts later: 1 January 2024 is 45292, and less 1462 days it is 43830.
 */
function contentOf(value: unknown, daysBefore = 0): Content {
  if (value === null || value === undefined) return { value: null };
  if (value instanceof Date) return { value: toSerial(value) - daysBefore };
  if (typeof value !== 'object') return { value: value as Scalar };
  if ('formula' in value) {
    const { formula, result } = value as CellFormulaValue;
    // A formula that reads another workbook can't be worked out here, so its stored result, if
    // there is one, counts as its value.
    return { formula, ...(readsElsewhere(formula) && result !== undefined && contentOf(result, daysBefore)) };
  }
  return { value: 'error' in value ? new FormulaError(String(value.error)) : cellText(value) };
}

const sheetOf = (sheet: Worksheet, daysBefore: number): Sheet => ({
  name: sheet.name,
  rowCount: sheet.rowCount,
  columnCount: sheet.columnCount,
  cell(row, column) {
    // The find methods answer undefined for a cell that doesn't exist, where exceljs's get methods
    // would create it while the sheet is being read.
    const cell = sheet.findRow(row)?.findCell(column);
    return cell && contentOf(cellValueOf(cell), daysBefore);
  },
});

/** Answers the cells whose results stay unknown. The formulas may read another workbook that the sheets will join. */
export function giveResults(workbook: Workbook, joined?: Book): string[] {
  const own = workbook.worksheets.map((sheet) => sheetOf(sheet, joined?.since1904 ? DAYS_TO_1904 : 0));
  // `sheets` stands after the spread, as the joined book's own list would else replace the
  // combined one.
  const book: Book = { names: [], tables: [], ...joined, sheets: [...(joined?.sheets ?? []), ...own] };
  const resultAt = calculator(book, () => false);
  const unknown: string[] = [];
  for (const [index, sheet] of workbook.worksheets.entries())
    sheet.eachRow((cells, row) =>
      cells.eachCell((cell, column) => {
        const place = { sheet: own[index]!, row, column };
        const content = place.sheet.cell(row, column);
        // Plain values and formulas that keep a stored result stay untouched.
        if (content?.formula === undefined || content.value !== undefined) return;
        const result = resultAt(place);
        const { result: _, ...rest } = cell.value as CellFormulaValue;
        // The old result goes first, so a formula whose result stays unknown doesn't go on showing
        // an outdated one.
        cell.value = rest as CellValue;
        // Given with the value, the library would lose a result of zero.
        cell.model.result = (result instanceof FormulaError ? { error: result.code } : result) as typeof cell.model.result;
        if (result === undefined) unknown.push(`${sheet.name}!${cell.address}`);
      }),
    );
  return unknown;
}
