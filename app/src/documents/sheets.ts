/** Writes new workbooks and CSV files, and fills sheets for the workbook editor. */
import { extname } from 'node:path';
import type { Cell, CellValue, Worksheet } from 'exceljs';
import { isDateFormat } from 'numfmt';
import { shownText } from './cells';
import type { Book } from './formulas/book';
import { isFormula, toFile, unknownResults } from './formulas/text';
import { isRtl } from './inline';
import { DocError, writeInProject } from './paths';
import { xmlText } from './xml-text';

/**
 * Turns loosely typed sheets from the agent into an Excel workbook or a CSV file. For a workbook
 * each given cell is converted, then the header, the widths and the number formats are set, then
 * formulas get their results, and at last columns without given widths are fitted. That order
 * matters: default formats must not displace given ones, and fitting measures what the cells show,
 * results included. CSV takes a shorter way that keeps formulas and dates as text. Input is
 * checked where it is read, and what can't be used is refused before the file is written.
 */
const MAX_ROWS = 100_000;
const MAX_WIDTH = 255;
const MAX_NAME = 31;
/**
 * The last column is XFD. Three letters can name more, up to ZZZ, which is 18278, so the pattern
 * for ranges alone doesn't keep to the limit.
 */
const MAX_COLUMNS = 16_384;
/**
 * Formats for ranges with rows are set cell by cell, which creates the cells. Without a limit a
 * short key could fill the memory.
 */
const MOST_FORMATTED = 1_000_000;
/**
 * Each part may be missing, so this also matches an empty text; formatRange decides which
 * combinations mean something.
 */
const RANGE = /^([a-z]{0,3})(\d{0,7})(?::([a-z]{0,3})(\d{0,7}))?$/i;
/**
 * Without it sort would compare as text and put 10 before 9.
 */
const byNumber = (a: number, b: number) => a - b;
const [NARROWEST, WIDEST] = [8, 60];
/** In points. */
const [LINE, MAX_HEIGHT] = [15, 400];
const HEADER_FILL = 'FFEDEBE7';

/**
 * Each field comes from outside and is unknown until the code that uses it has looked at its type.
 */
export interface SheetSpec {
  name?: unknown;
  rows?: unknown;
  header?: unknown;
  columnWidths?: unknown;
  numberFormats?: unknown;
  rtl?: unknown;
}

/** The date as it is written, whatever time zone this computer is in. */
export function dateOf(text: string): Date | undefined {
  // A date alone gets midnight, and a time without a zone counts as UTC: "2026-01-31 08:30"
  // becomes 2026-01-31T08:30Z. If nothing matches, day is undefined, the date is invalid, and the
  // check below ends before toISOString could throw.
  const [, day, time = '00:00', zone = 'Z'] = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d:?\d\d)?)?$/.exec(text.trim()) ?? [];
  const date = new Date(`${day}T${time}${zone}`);
  // A thirtieth of February would become the second of March.
  return Number.isNaN(date.getTime()) || new Date(`${day}T00:00Z`).toISOString().slice(0, 10) !== day ? undefined : date;
}

/**
 * Takes the formula with or without its equals sign. A result is attached only if one was given.
 */
function formulaOf(given: string, result?: unknown): CellValue {
  const formula = xmlText(given.replace(/^=/, ''));
  if (!isFormula(formula))
    throw new DocError(`"=${formula.slice(0, 200)}" is not a formula that Excel can read. Use English function names and commas between arguments.`);
  return { formula: toFile(formula), ...(result !== undefined && { result }) } as CellValue;
}

/**
 * Looks at the keys of an object in a fixed order: formula, date, value, text. One with both a
 * formula and a date becomes a formula.
 */
export function cellValue(given: unknown): CellValue {
  // An empty text counts as one, and as an error in a product.
  if (given === null || given === undefined || given === '') return null;
  // A lone "=" is kept as text, since no formula follows it.
  if (typeof given === 'string') return given.startsWith('=') && given.length > 1 ? formulaOf(given) : xmlText(given);
  if (typeof given === 'number' || typeof given === 'boolean') return given;
  if (typeof given === 'object') {
    const { formula, result, date, value, text } = given as Record<string, unknown>;
    if (typeof formula === 'string') return formulaOf(formula, result);
    if (typeof date === 'string') {
      const day = dateOf(date);
      if (!day) throw new DocError(`"${date}" is not a date that these tools read. Write it as 2026-01-31 or 2026-01-31T08:30.`);
      return day;
    }
    // Asks for the key, not for its content, so that { value: null } gives an empty cell and not
    // its JSON. The inner value goes through all the rules again: { value: "=A1" } is a formula.
    if ('value' in given) return cellValue(value);
    // As it stands, also where it looks like a formula.
    if (typeof text === 'string') return xmlText(text) || null;
    return xmlText(JSON.stringify(given));
  }
  return String(given);
}

/**
 * Cuts before it trims, so that a cut at a space leaves none at the end. A name such as "???"
 * becomes blank and falls back to its position, "Sheet1" for the first.
 */
export const sheetName = (name: unknown, position: number): string =>
  xmlText(String(name || `Sheet${position + 1}`))
    .replace(/[\\/?*[\]:]/g, ' ')
    .slice(0, MAX_NAME)
    .trim() || `Sheet${position + 1}`;

/**
 * Reads letters as digits from 1 to 26: "AB" is 1 * 26 + 2 = 28. Numbers pass unchanged, and other
 * characters aren't refused here.
 */
export const columnIndex = (column: unknown): number =>
  typeof column === 'number' ? column : [...String(column).toUpperCase()].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);

/** The cells that a number format is meant for; without rows, whole columns. */
export function formatRange(key: string, columnCount: number): { columns: [number, number]; rows?: [number, number] } {
  // Spaces and dollar signs don't matter: "$C$2:$C$20" reads as C2:C20. A single "B" stands for
  // B:B.
  const [, left = '', top = '', right = left, bottom = top] = RANGE.exec(key.replace(/[\s$]/g, '')) ?? [];
  const columns = left && right ? [columnIndex(left), columnIndex(right)].sort(byNumber) : [1, columnCount];
  const rows = [Number(top), Number(bottom)].sort(byNumber);
  // Whole columns have rows 0 to 0 and so count as one row. "A1:Z50000" is 50000 * 26 = 1,300,000
  // cells and is refused.
  const cells = (rows[1]! - rows[0]! + 1) * (columns[1]! - columns[0]! + 1);
  // A row on one side only, as in "C2:C", is refused as well.
  if ((!left && !top) || !top !== !bottom || columns[1]! > MAX_COLUMNS || cells > MOST_FORMATTED)
    throw new DocError(`"${key}" is no range for a number format. Name columns ("B" or "B:F"), cells ("C2:C20") or rows ("3:5").`);
  if (top) return { columns: columns as [number, number], rows: rows as [number, number] };
  // "B:Z" of a small table makes it no wider.
  return { columns: [columns[0]!, Math.min(columns[1]!, Math.max(columns[0]!, columnCount))] };
}

function applyFormats(sheet: Worksheet, formats: unknown): void {
  for (const [key, given] of Object.entries((formats ?? {}) as Record<string, unknown>)) {
    const { columns, rows } = formatRange(key, sheet.columnCount);
    for (let column = columns[0]; column <= columns[1]; column++)
      if (!rows) sheet.getColumn(column).numFmt = String(given);
      else for (let row = rows[0]; row <= rows[1]; row++) sheet.getCell(row, column).numFmt = String(given);
  }
}

/** Appends or inserts rows as the agent gives them. */
export function rowValues(sheet: string, rows: unknown): CellValue[][] {
  const list = rows ?? [];
  if (!Array.isArray(list)) throw new DocError(`The rows of "${sheet}" must be an array of arrays.`);
  if (list.length > MAX_ROWS) throw new DocError('Keep a sheet to 100 000 rows or fewer per call.');
  return list.map((row, index) => {
    if (!Array.isArray(row)) throw new DocError(`Row ${index + 1} of "${sheet}" must be an array.`);
    // map also passes the index, which cellValue ignores because it has one parameter. A second
    // parameter there would receive it.
    return row.map(cellValue);
  });
}

/** Without a format of their own programs show an article's or account's number as 4.00638E+12. */
export const isLong = (value: CellValue): boolean => Number.isSafeInteger(value) && Math.abs(value as number) >= 1e11;

/** Dates without a format of their own read the same everywhere. */
export const dateFormat = (date: Date): string => (date.getTime() % 86_400_000 === 0 ? 'yyyy-mm-dd' : 'yyyy-mm-dd hh:mm');

/**
 * Must run after the given formats are set, because it fills in a format where none fits. A date
 * under a plain number format would show as its serial number, so that format is replaced.
 */
function setCell(cell: Cell, value: CellValue): void {
  cell.value = value;
  if (value instanceof Date && !(cell.numFmt && isDateFormat(cell.numFmt))) cell.numFmt = dateFormat(value);
  if (isLong(value) && !cell.numFmt) cell.numFmt = '0';
}

function fillSheet(sheet: Worksheet, { rows, header, columnWidths, numberFormats, rtl }: SheetSpec): void {
  const values = rowValues(sheet.name, rows);
  sheet.addRows(values);
  const texts = values.flat().filter((value) => typeof value === 'string');
  const rightToLeft = isRtl(texts.join(' '), typeof rtl === 'boolean' ? rtl : undefined);
  // The first row is a header unless that is denied; an empty sheet has none.
  const headed = header !== false && values.length > 0;
  sheet.views = [headed ? { state: 'frozen', ySplit: 1, rightToLeft } : { rightToLeft }] as typeof sheet.views;
  if (headed)
    sheet.getRow(1).eachCell((cell, column) => {
      cell.font = { name: 'Calibri', size: 11, bold: true };
      cell.fill = { type: 'pattern', pattern: 'solid', fgColor: { argb: HEADER_FILL } };
      // Finds the first filled cell under the heading; columns count from 1 but the arrays from 0.
      // Dates and formulas are objects, so they align the heading like numbers do.
      const below = values.slice(1).find((row) => (row[column - 1] ?? null) !== null)?.[column - 1];
      const figure = typeof below === 'number' || typeof below === 'object';
      cell.alignment = { vertical: 'middle', ...(figure && { horizontal: rightToLeft ? 'left' : 'right' }) };
    });
  if (Array.isArray(columnWidths))
    for (const [index, width] of columnWidths.entries()) if (Number(width) > 0) sheet.getColumn(index + 1).width = Math.min(MAX_WIDTH, Number(width));
  applyFormats(sheet, numberFormats);
  // Sets each cell to the value it already has, just to give dates and long numbers their default
  // formats.
  sheet.eachRow((row) => row.eachCell((cell) => setCell(cell, cell.value)));
  sheet.pageSetup = { paperSize: 9, fitToPage: true, fitToWidth: 1, fitToHeight: 0, orientation: sheet.columnCount > 7 ? 'landscape' : 'portrait' };
}

/** Makes the columns as wide as what they show; longer texts wrap. */
function fitColumns(sheet: Worksheet): void {
  for (let column = 1; column <= sheet.columnCount; column++) {
    let longest = 0;
    sheet.getColumn(column).eachCell((cell) => {
      const length = Math.max(...shownText(cell).split('\n').map(displayWidth));
      if (length > WIDEST - 2) {
        cell.alignment = { ...cell.alignment, wrapText: true };
        const row = sheet.getRow(Number(cell.row));
        row.eachCell((other) => {
          other.alignment = { ...other.alignment, vertical: 'top' };
        });
        // A text of 200 characters gets ceil(200 / 52) = 4 lines, or 60 points. Counting 52 to a
        // line in a column of 60 leaves room for breaks between words. The larger height stays
        // when several cells in the row wrap.
        row.height = Math.min(MAX_HEIGHT, Math.max(row.height ?? 0, LINE * Math.ceil(length / (WIDEST - 8))));
      }
      longest = Math.max(longest, cell.font?.bold ? length * 1.1 : length);
    });
    // Two characters of margin, then the bounds: a longest text of 3 gives 8, one of 70 gives 60.
    sheet.getColumn(column).width = Math.min(WIDEST, Math.max(NARROWEST, Math.ceil(longest) + 2));
  }
}

/** East Asian characters take the room of two. */
const displayWidth = (text: string): number => text.length + (text.match(/[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\uff00-\uff60]/g)?.length ?? 0);

/** Amounts given as texts: formulas leave them out, so that a total is 0 without any error. */
function textAmounts(sheet: Worksheet, header: unknown): string[] {
  const found: string[] = [];
  sheet.eachRow((row, number) =>
    row.eachCell((cell) => {
      // Matches "1 428,50 €" but neither "12 pcs" nor a lone dash, as at least one digit is
      // needed.
      const isAmount = typeof cell.value === 'string' && /^(?=.*\d)[-+−\d.,'’\s\p{Sc}%]+$/u.test(cell.value);
      // A text that looks like a number is reported only where a number format shows that an
      // amount was meant; a phone number without a format is left alone.
      const counts = /[0#]/.test(cell.numFmt ?? '') && !isDateFormat(cell.numFmt);
      if (isAmount && counts && (number > 1 || header === false)) found.push(`${sheet.name}!${cell.address}`);
    }),
  );
  return found;
}

/** Makes a workbook of these sheets, with results and fitted widths. Its formulas may read a workbook that the sheets will join. */
export async function buildWorkbook(specs: SheetSpec[], joined?: Book): Promise<{ bytes: Uint8Array; unknown: string[]; texts: string[] }> {
  const [{ default: excel }, { giveResults }] = await Promise.all([import('exceljs'), import('./formulas/give-results')]);
  const workbook = new excel.Workbook();
  workbook.creator = 'Agent Vantle';
  // Both workbooks must count days from the same start, or dates would shift by 1462 days when the
  // sheets join.
  workbook.properties.date1904 = joined?.since1904 === true;
  workbook.calcProperties.fullCalcOnLoad = true;
  const toFit: Worksheet[] = [];
  const texts: string[] = [];
  for (const [position, spec] of specs.entries()) {
    const sheet = workbook.addWorksheet(sheetName(spec?.name, position));
    fillSheet(sheet, spec ?? {});
    texts.push(...textAmounts(sheet, spec?.header));
    if (!Array.isArray(spec?.columnWidths)) toFit.push(sheet);
  }
  // Waits until all sheets are filled, since a formula may read a later sheet.
  const unknown = giveResults(workbook, joined);
  for (const sheet of toFit) fitColumns(sheet);
  return { bytes: new Uint8Array(await workbook.xlsx.writeBuffer()), unknown, texts };
}

export async function createXlsx(output: string, { sheets, rows, name }: { sheets?: unknown; rows?: unknown; name?: unknown }): Promise<string> {
  let specs: SheetSpec[];
  // Sheets win over rows; an empty list of sheets counts as none.
  if (Array.isArray(sheets) && sheets.length > 0) specs = sheets;
  else if (Array.isArray(rows)) specs = [{ name, rows }];
  else throw new DocError('Give sheets: [{ name, rows: [[...], ...] }].');
  const { bytes, unknown, texts } = await buildWorkbook(specs);
  writeInProject(output, bytes);
  // Counts header rows too.
  const count = specs.reduce((sum, spec) => sum + (Array.isArray(spec?.rows) ? spec.rows.length : 0), 0);
  const asTexts = `${texts.length} cell(s) with a number format hold a text, from ${texts[0]} on: formulas don't count them. Make the workbook again with numbers, such as 1428.5`;
  return [`${specs.length} sheet(s), ${count} row(s)`, ...(texts.length > 0 ? [asTexts] : []), ...unknownResults(unknown)].join('. ');
}

function csvField(cell: unknown): unknown {
  // Only null and undefined become empty; 0 and false stay.
  if (typeof cell !== 'object' || cell === null) return cell ?? '';
  const { formula, value, date } = cell as Record<string, unknown>;
  return typeof formula === 'string' ? `=${formula.replace(/^=/, '')}` : (value ?? date ?? '');
}

export async function createCsv(output: string, { rows, sheets }: { rows?: unknown; sheets?: unknown }): Promise<string> {
  const given = Array.isArray(rows) ? rows : Array.isArray(sheets) ? sheets[0]?.rows : undefined;
  if (!Array.isArray(given)) throw new DocError('Give rows: [[...], ...].');
  if (!rows && Array.isArray(sheets) && sheets.length > 1) throw new DocError('A CSV file holds one sheet. Make one file for each, or an .xlsx workbook.');
  const { default: papa } = await import('papaparse');
  const fields = given.map((row: unknown[]) => row.map(csvField));
  const text = papa.unparse(fields, { delimiter: extname(output).toLowerCase() === '.tsv' ? '\t' : ',', newline: '\r\n' });
  // The byte order mark lets Excel recognise UTF-8. papaparse ends without a line break, so the
  // last row gets its own here.
  writeInProject(output, `\ufeff${text}\r\n`);
  return `${given.length} row(s)`;
}
