/** Changes an existing workbook cell by cell and row by row. */
import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import type { Cell, CellValue, Worksheet } from 'exceljs';
import JSZip from 'jszip';
import { renameReferences, sameSheet } from '../formulas/references';
import { CONTENT_TYPES } from '../office/package';
import { writeInProject } from '../paths';
import { applyFormats, cellValue, columnIndex, fillSheet, finish, rowValues, setCell, sheetName } from '../sheets';
import { openWorkbook } from '../workbooks';
import { loadZip } from '../zip';
import { readCharts } from './charts';
import { readNames } from './names';
import { type Operation, operationsOf, refusal, textField } from './operations';
import { changeRows, dressLike, eachFormula, unshareFormulas } from './rows';

const ADDRESS = /^\$?[A-Z]{1,3}\$?[1-9]\d{0,6}$/i;
const DATE_WIDTH = 11;
const PLAIN = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml';
const WITH_MACROS = 'application/vnd.ms-excel.sheet.macroEnabled.main+xml';

const atLeastOne = (value: unknown): number => Math.max(1, Math.trunc(Number(value)) || 1);

export async function editXlsx(input: string, output: string, given: unknown): Promise<string> {
  const bytes = readFileSync(input);
  const workbook = await openWorkbook(bytes);
  const source = await loadZip(bytes, 'workbook');
  const [names, charts] = [await readNames(source), await readCharts(source)];
  workbook.definedNames.model = [];
  const toFit: Worksheet[] = [];

  function sheetOf(name: unknown, number: number): Worksheet {
    const sheet = name ? workbook.worksheets.find((candidate) => candidate.name === name) : workbook.worksheets[0];
    if (!sheet) throw refusal(number, `no sheet named "${name}". Sheets: ${workbook.worksheets.map((candidate) => candidate.name).join(', ')}`);
    return sheet;
  }
  function refuseTaken(name: string, number: number, own?: Worksheet): void {
    if (workbook.worksheets.some((sheet) => sheet !== own && sameSheet(sheet.name, name))) throw refusal(number, `a sheet named "${name}" already exists.`);
  }
  function cellOf(sheet: Worksheet, address: string, number: number): Cell {
    if (!ADDRESS.test(address)) throw refusal(number, `"${address}" is not a cell (such as "B2").`);
    return sheet.getCell(address.replaceAll('$', '').toUpperCase());
  }

  /** A date in a column that is too narrow for it shows as a row of signs. */
  function put(cell: Cell, value: CellValue): void {
    setCell(cell, value);
    const column = cell.worksheet.getColumn(Number(cell.col));
    if (value instanceof Date) column.width = Math.max(DATE_WIDTH, column.width ?? 0);
  }

  function set({ sheet: name, cells, cell, value }: Operation, number: number): string {
    const sheet = sheetOf(name, number);
    if (typeof cells !== 'object' || cells === null) {
      if (typeof cell !== 'string') throw refusal(number, 'set needs cell and value, or cells: { "A1": value }.');
      put(cellOf(sheet, cell, number), cellValue(value));
      return `set ${cell}`;
    }
    const entries = Object.entries(cells);
    for (const [address, content] of entries) put(cellOf(sheet, address, number), cellValue(content));
    return `set ${entries.length} cell(s)`;
  }

  function changed(sheet: Worksheet, at: number, removed: number, rows: ReturnType<typeof rowValues>): void {
    changeRows(workbook, sheet, at, removed, rows);
    for (const each of [names, charts]) each.moveRows({ sheet: sheet.name, at, removed, inserted: rows.length });
  }

  function apply(operation: Operation, number: number): string {
    const { op, sheet: name, rows, at } = operation;
    switch (op) {
      case 'set':
        return set(operation, number);
      case 'appendRows': {
        const sheet = sheetOf(name, number);
        const values = rowValues(sheet.name, rows);
        const model = sheet.rowCount > 1 ? sheet.findRow(sheet.rowCount) : undefined;
        for (const row of values) {
          const added = sheet.addRow([]);
          dressLike(added, model);
          for (const [column, value] of row.entries()) put(added.getCell(column + 1), value);
        }
        return `appended ${values.length} row(s) to "${sheet.name}"`;
      }
      case 'insertRows': {
        const sheet = sheetOf(name, number);
        const values = rowValues(sheet.name, rows);
        changed(sheet, atLeastOne(at), 0, values);
        return `inserted ${values.length} row(s) at ${at}`;
      }
      case 'deleteRows': {
        const count = atLeastOne(operation.count);
        changed(sheetOf(name, number), atLeastOne(at), count, []);
        return `deleted ${count} row(s) at ${at}`;
      }
      case 'addSheet': {
        const title = sheetName(operation.name, workbook.worksheets.length);
        refuseTaken(title, number);
        const sheet = workbook.addWorksheet(title);
        fillSheet(sheet, operation);
        if (!Array.isArray(operation.columnWidths)) toFit.push(sheet);
        return `added sheet "${title}"`;
      }
      case 'deleteSheet': {
        const sheet = sheetOf(operation.name || name, number);
        if (workbook.worksheets.length === 1) throw refusal(number, `"${sheet.name}" is the only sheet, and a workbook needs one.`);
        unshareFormulas(workbook);
        workbook.removeWorksheet(sheet.id);
        if (toFit.includes(sheet)) toFit.splice(toFit.indexOf(sheet), 1);
        eachFormula(workbook, (formula) => renameReferences(formula, sheet.name, undefined));
        for (const each of [names, charts]) each.renameSheet(sheet.name);
        return `deleted sheet "${sheet.name}"`;
      }
      case 'renameSheet': {
        const sheet = sheetOf(operation.name || name, number);
        const [from, to] = [sheet.name, sheetName(operation.to, 0)];
        refuseTaken(to, number, sheet);
        unshareFormulas(workbook);
        sheet.name = to;
        eachFormula(workbook, (formula) => renameReferences(formula, from, to));
        for (const each of [names, charts]) each.renameSheet(from, to);
        return `renamed "${from}" to "${to}"`;
      }
      case 'setColumnWidth': {
        const { column, width } = operation;
        const index = columnIndex(column);
        if (!(index >= 1 && index <= 16_384)) throw refusal(number, `"${column}" is not a column (such as "B").`);
        sheetOf(name, number).getColumn(index).width = Math.min(255, Math.max(1, Number(width) || 10));
        return `column ${column} width ${width}`;
      }
      case 'setNumberFormat': {
        const { range, format } = operation;
        applyFormats(sheetOf(name, number), { [textField(range)]: format });
        return `format ${range} as ${format}`;
      }
      default:
        throw refusal(
          number,
          `unknown op "${op}" (set, appendRows, insertRows, deleteRows, addSheet, deleteSheet, renameSheet, setColumnWidth, setNumberFormat).`,
        );
    }
  }

  const phrases = operationsOf(given).map((operation, index) => apply(operation, index + 1));
  const zip = await JSZip.loadAsync(await finish(workbook, toFit));
  await names.write(zip);
  const hasCharts = await charts.write(zip);
  if (extname(output).toLowerCase() === '.xlsm') zip.file(CONTENT_TYPES, (await zip.file(CONTENT_TYPES)!.async('string')).replace(PLAIN, WITH_MACROS));
  writeInProject(output, await zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' }));
  const lost = hasCharts ? 'Charts are kept, pivot tables and macros are not.' : 'Charts, pivot tables and macros are not kept by the spreadsheet editor.';
  return `${phrases.join('; ')}. ${lost}`;
}
