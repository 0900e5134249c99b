/** Changes an existing workbook cell by cell and row by row, and leaves everything else in it as it is. */
import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import type { CellValue } from 'exceljs';
import { contains, readsOf } from '../formulas/book';
import { DAYS_TO_1904, toSerial } from '../formulas/functions';
import { sameSheet, shiftFormula } from '../formulas/references';
import { lacksTable, readsElsewhere, toFile, unknownResults } from '../formulas/text';
import type { Scalar } from '../formulas/values';
import { writeInProject } from '../paths';
import { buildWorkbook, cellValue, columnIndex, dateFormat, formatRange, rowValues, sheetName } from '../sheets';
import { type OpenSheet, type OpenTable, openBook } from './book';
import { columnSettings, setWidth, widthOf } from './columns';
import { type Operation, operationsOf, refusal, textField } from './operations';
import { addressOf } from './sheet-xml';

const ADDRESS = /^\$?([A-Z]{1,3})\$?([1-9]\d{0,6})$/i;
const DATE_WIDTH = 11;

const atLeastOne = (value: unknown): number => Math.max(1, Math.trunc(Number(value)) || 1);

export async function editXlsx(input: string, output: string, given: unknown): Promise<string> {
  const book = await openBook(readFileSync(input));

  function sheetOf(name: unknown, number: number): OpenSheet {
    const all = book.sheets();
    const sheet = name ? all.find((candidate) => candidate.name === name) : all[0];
    if (!sheet) throw refusal(number, `no sheet named "${name}". Sheets: ${all.map((candidate) => candidate.name).join(', ')}`);
    return sheet;
  }
  function refuseTaken(name: string, number: number, own?: OpenSheet): void {
    if (book.takenNames().some((taken) => taken !== own?.name && sameSheet(taken, name))) throw refusal(number, `a sheet named "${name}" already exists.`);
  }
  const tableAt = (sheet: OpenSheet, row: number, column: number): OpenTable | undefined =>
    book.tables().find((table) => contains(table, { sheet, row, column }));

  /** Answers the text that a heading of a table holds from now on. */
  function putHeading(table: OpenTable, column: number, value: CellValue, number: number): string {
    const index = column - table.left;
    const text = typeof value === 'string' || typeof value === 'number' ? String(value) : '';
    const isTaken = table.columns.some((other, place) => place !== index && sameSheet(other, text));
    if (!text.trim() || isTaken) throw refusal(number, `a heading of the table "${table.name}" must be a text that no other column has.`);
    if (text !== table.columns[index]) book.renameColumn(table, index, text);
    return text;
  }

  function put(sheet: OpenSheet, row: number, column: number, value: CellValue, number: number): void {
    const place = { sheet, row, column };
    // Of merged cells only the first one shows.
    const whole = book.merged().find((area) => contains(area, place));
    if (whole && (whole.top !== row || whole.left !== column)) {
      if (value !== null) put(sheet, whole.top, whole.left, value, number);
      return;
    }
    const pivot = book.pivots().find(({ area }) => contains(area, place));
    if (pivot)
      throw refusal(number, `${addressOf(row, column)} belongs to the pivot table "${pivot.name}", which fills it by itself. Change the data that it reads.`);
    const table = tableAt(sheet, row, column);
    const array = book.arrays().find((other) => contains(other, place));
    if (array && (array.top !== row || array.left !== column))
      throw refusal(number, `${addressOf(row, column)} is filled by the formula in ${addressOf(array.top, array.left)}. Change that one.`);
    if (array) book.clear(array);
    if (table && row < table.top + table.headerRows) book.setValue(sheet, row, column, putHeading(table, column, value, number));
    else if (value instanceof Date) {
      book.setValue(sheet, row, column, toSerial(value) - (book.since1904 ? DAYS_TO_1904 : 0));
      const style = sheet.xml.styleAt(row, column);
      if (!book.styles.isDate(style)) sheet.xml.setStyle(row, column, book.styles.withFormat(style, dateFormat(value)));
      // In a column that is too narrow for it a date shows as a row of signs.
      if (widthOf(sheet.xml.around, column) < DATE_WIDTH) setWidth(sheet.xml.around, column, DATE_WIDTH);
    } else if (value !== null && typeof value === 'object' && 'formula' in value) {
      const formula = toFile(value.formula ?? '', table?.name);
      if (lacksTable(formula)) throw refusal(number, `"=${value.formula}" names a column without its table.`);
      book.setFormula(sheet, row, column, formula, readsElsewhere(formula) ? (value.result as Scalar | undefined) : undefined);
    } else book.setValue(sheet, row, column, value === '' ? null : (value as Scalar));
  }

  function set({ sheet: name, cells, cell, value }: Operation, number: number): string {
    const sheet = sheetOf(name, number);
    const isList = typeof cells === 'object' && cells !== null;
    if (!isList && typeof cell !== 'string') throw refusal(number, 'set needs cell and value, or cells: { "A1": value }.');
    const entries = isList ? Object.entries(cells) : [[String(cell), value] as const];
    for (const [address = '', content] of entries) {
      const [, letters = '', row] = ADDRESS.exec(address) ?? [];
      if (!letters) throw refusal(number, `"${address}" is not a cell (such as "B2").`);
      put(sheet, Number(row), columnIndex(letters), cellValue(content), number);
    }
    return isList ? `set ${entries.length} cell(s)` : `set ${cell}`;
  }

  /** Rows right below a table belong to it, unless they add it up. */
  function growTable(sheet: OpenSheet, at: number, rows: CellValue[][]): void {
    const table = book.tables().find((other) => other.sheet === sheet && other.bottom === at - 1 && other.totalsRows === 0);
    if (!table) return;
    const formulas = book.formulaBook();
    const sums = rows.some((row, index) =>
      row.some((value, column) => {
        if (value === null || typeof value !== 'object' || !('formula' in value)) return false;
        const { areas } = readsOf(formulas, value.formula ?? '', { sheet, row: at + index, column: column + 1 });
        return areas.some((area) => area.sheet === sheet && area.bottom > area.top && area.top <= table.bottom && area.bottom >= table.top);
      }),
    );
    const isOutside = rows.some((row) => row.every((value, column) => value === null || column + 1 < table.left || column + 1 > table.right));
    if (!sums && !isOutside) book.grow(table, rows.length);
  }
  /** Writes rows into their places; a calculated column of a table goes on by itself. */
  function fill(sheet: OpenSheet, at: number, rows: CellValue[][], number: number): void {
    for (const [index, values] of rows.entries()) {
      const row = at + index;
      for (const [column, value] of values.entries())
        if (value !== null || sheet.cell(row, column + 1)?.formula === undefined) put(sheet, row, column + 1, value, number);
      for (const table of book.tables()) {
        if (table.sheet !== sheet || table.top + table.headerRows > row || table.bottom - table.totalsRows < row) continue;
        const model = row > table.top + table.headerRows ? row - 1 : at + rows.length;
        for (const column of table.calculated) {
          const formula = sheet.cell(model, column)?.formula;
          if (formula && (values[column - 1] ?? null) === null) book.setFormula(sheet, row, column, shiftFormula(formula, row - model, 0));
        }
      }
    }
  }

  function moveRows(sheet: OpenSheet, at: number, removed: number, inserted: number, number: number): void {
    const end = at + removed;
    const pivot = book
      .pivots()
      .find(({ area }) => area.sheet === sheet && (removed ? at <= area.bottom && end > area.top : at > area.top && at <= area.bottom));
    if (pivot) throw refusal(number, `these rows go through the pivot table "${pivot.name}".`);
    for (const table of removed ? book.tables() : []) {
      if (table.sheet !== sheet || at > table.bottom || end <= table.top || (at <= table.top && end > table.bottom)) continue;
      const [first, last] = [table.top + table.headerRows, table.bottom - table.totalsRows];
      if (at < first || (at <= first && end > last))
        throw refusal(number, `the table "${table.name}" needs its headings and one row below them. Empty the cells instead, or delete all of its rows.`);
    }
    book.moveRows(sheet, { sheet: sheet.name, at, removed, inserted });
  }

  function insertRows(sheet: OpenSheet, first: number, values: CellValue[][], number: number): void {
    const isBelowHeadings =
      first <= 2 || book.isHeaded(sheet, first) || book.tables().some((table) => table.sheet === sheet && table.top + table.headerRows === first);
    moveRows(sheet, first, 0, values.length, number);
    for (const index of values.keys()) sheet.xml.dressRow(first + index, isBelowHeadings ? first + values.length : first - 1);
    growTable(sheet, first, values);
    fill(sheet, first, values, number);
  }

  /** Adds up the rows above it, which those rows don't do themselves. */
  function isTotal(sheet: OpenSheet, row: number): boolean {
    if (book.tables().some((table) => table.sheet === sheet && table.bottom === row && table.totalsRows > 0)) return true;
    const formulas = book.formulaBook();
    const sums = (at: number, column: number): boolean => {
      const formula = sheet.cell(at, column)?.formula;
      const areas = formula ? readsOf(formulas, formula, { sheet, row: at, column }).areas : [];
      return areas.some((area) => area.bottom > area.top && contains(area, { sheet, row: at - 1, column }) && area.bottom === at - 1);
    };
    return Array.from({ length: sheet.columnCount }, (_, column) => column + 1).some((column) => sums(row, column) && !sums(row - 1, column));
  }

  /** The same rows for one row further up, if their formulas read nothing but their own row. */
  function oneRowUp(sheet: OpenSheet, first: number, rows: CellValue[][]): CellValue[][] | undefined {
    const formulas = book.formulaBook();
    let isOwn = true;
    const moved = rows.map((cells, index) =>
      cells.map((cell, column) => {
        if (cell === null || typeof cell !== 'object' || !('formula' in cell)) return cell;
        const row = first + index;
        const { areas } = readsOf(formulas, cell.formula ?? '', { sheet, row, column: column + 1 });
        isOwn &&= areas.every((area) => area.sheet === sheet && area.top === row && area.bottom === row);
        return { formula: shiftFormula(cell.formula ?? '', -1, 0) };
      }),
    );
    return isOwn ? moved : undefined;
  }

  async function apply(operation: Operation, number: number): Promise<string> {
    const { op, sheet: name, rows, at } = operation;
    switch (op) {
      case 'set':
        return set(operation, number);
      case 'appendRows': {
        const sheet = sheetOf(name, number);
        const values = rowValues(sheet.name, rows);
        const last = sheet.xml.lastShown();
        const above = isTotal(sheet, last) ? oneRowUp(sheet, last + 1, values) : undefined;
        if (above) {
          insertRows(sheet, last, above, number);
          return `added ${values.length} row(s) to "${sheet.name}" above its total, from row ${last} on`;
        }
        if (last > 1) for (const index of values.keys()) sheet.xml.dressRow(last + 1 + index, last);
        growTable(sheet, last + 1, values);
        fill(sheet, last + 1, values, number);
        return `appended ${values.length} row(s) to "${sheet.name}"`;
      }
      case 'insertRows': {
        const sheet = sheetOf(name, number);
        const values = rowValues(sheet.name, rows);
        insertRows(sheet, atLeastOne(at), values, number);
        return `inserted ${values.length} row(s) at ${at}`;
      }
      case 'deleteRows': {
        const count = atLeastOne(operation.count);
        moveRows(sheetOf(name, number), atLeastOne(at), count, 0, number);
        return `deleted ${count} row(s) at ${at}`;
      }
      case 'addSheet': {
        const title = sheetName(operation.name, book.sheets().length);
        refuseTaken(title, number);
        const { bytes } = await buildWorkbook([{ ...operation, name: title }], book.formulaBook());
        await book.addSheet(title, bytes);
        return `added sheet "${title}"`;
      }
      case 'deleteSheet': {
        const sheet = sheetOf(operation.name || name, number);
        if (book.isLastShown(sheet)) throw refusal(number, `"${sheet.name}" is the only sheet, and a workbook needs one.`);
        const title = sheet.name;
        book.removeSheet(sheet);
        return `deleted sheet "${title}"`;
      }
      case 'renameSheet': {
        const sheet = sheetOf(operation.name || name, number);
        const [from, to] = [sheet.name, sheetName(operation.to, 0)];
        refuseTaken(to, number, sheet);
        book.renameSheet(sheet, to);
        return `renamed "${from}" to "${to}"`;
      }
      case 'setColumnWidth': {
        const { column, width } = operation;
        const index = columnIndex(column);
        if (!(index >= 1 && index <= 16_384)) throw refusal(number, `"${column}" is not a column (such as "B").`);
        setWidth(sheetOf(name, number).xml.around, index, Math.min(255, Math.max(1, Number(width) || 10)));
        return `column ${column} width ${width}`;
      }
      case 'setNumberFormat': {
        const { range, format } = operation;
        const sheet = sheetOf(name, number);
        const { columns, rows } = formatRange(textField(range), sheet.columnCount);
        const { styles } = book;
        const dress = (row: number, column: number) => sheet.xml.setStyle(row, column, styles.withFormat(sheet.xml.styleAt(row, column), String(format)));
        for (let column = columns[0]; column <= columns[1]; column++) {
          const [first, last] = rows ?? [1, sheet.rowCount];
          for (let row = first; row <= last; row++) if (rows || sheet.cell(row, column)) dress(row, column);
          if (rows) continue;
          const settings = columnSettings(sheet.xml.around, column);
          settings.setAttribute('style', String(styles.withFormat(Number(settings.getAttribute('style') ?? 0), String(format))));
        }
        return `format ${range} as ${format}`;
      }
      default:
        throw refusal(
          number,
          `unknown op "${op}" (set, appendRows, insertRows, deleteRows, addSheet, deleteSheet, renameSheet, setColumnWidth, setNumberFormat).`,
        );
    }
  }

  const phrases: string[] = [];
  for (const [index, operation] of operationsOf(given).entries()) phrases.push(await apply(operation, index + 1));
  const { unknown, pivots } = book.calculate();
  const lostMacros = book.fitKind(extname(output).toLowerCase() === '.xlsm');
  writeInProject(output, await book.save());
  const notes = [
    ...unknownResults(unknown),
    ...(pivots.length
      ? [`The pivot table(s) ${pivots.map((name) => `"${name}"`).join(', ')} show their old numbers until a spreadsheet program opens the file.`]
      : []),
    ...(lostMacros ? ['The macros are left out: only an .xlsm file can hold them.'] : []),
  ];
  return notes.length ? `${phrases.join('; ')}. ${notes.join(' ')}` : phrases.join('; ');
}
