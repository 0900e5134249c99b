/** Opens workbooks and tables of every kind that the tools read. */
import type { CellObject } from '@e965/xlsx';
import { format, isDateFormat } from 'numfmt';
import { dayText } from './cells';
import { DAYS_TO_1904 } from './formulas/functions';
import { fromFile } from './formulas/text';
import { FormulaError, type Scalar } from './formulas/values';
import { named } from './office/parts';
import { textIn } from './text-encoding';
import { checkZip, type ZipLimits } from './zip';

export interface WorkbookSheet {
  name: string;
  rtl: boolean;
  rowCount: number;
  columnCount: number;
  /** Rows in which something stands. */
  filledRows: number;
  /** A cell with its formula, and with dates that read the same everywhere. */
  text(row: number, column: number): string;
  /** A cell as the workbook displays it. */
  shown(row: number, column: number): string;
}

export async function openWorkbook(bytes: Buffer, limits?: ZipLimits): Promise<WorkbookSheet[]> {
  const { openBook } = await import('./edit/book');
  const book = await openBook(bytes, limits);
  if (book.hasUncertain()) book.calculate();
  return book.sheets().map((sheet) => {
    const { lastRow, lastColumn, rows } = sheet.xml.filled();
    const wordsOf = (value: Scalar): string => (value instanceof FormulaError ? value.code : String(value ?? ''));
    const formatAt = (row: number, column: number) => book.styles.formatOf(sheet.xml.styleAt(row, column));
    const days = (value: number) => value + (book.since1904 ? DAYS_TO_1904 : 0);
    const written = (formula: string) => `=${fromFile(formula)}`;
    return {
      name: sheet.name,
      rtl: /^(?:1|true)$/.test(named(sheet.xml.around, 'sheetView')[0]?.getAttribute('rightToLeft') ?? ''),
      rowCount: lastRow,
      columnCount: lastColumn,
      filledRows: rows,
      text(row, column) {
        const { value, formula } = sheet.cell(row, column) ?? { value: null };
        const isDate = typeof value === 'number' && isDateFormat(formatAt(row, column));
        const text = isDate ? dayText(value < 1 ? value : days(value), formatAt(row, column)) : wordsOf(value ?? null);
        if (formula === undefined) return text;
        return value === undefined ? written(formula) : `${text} (${written(formula)})`;
      },
      shown(row, column) {
        const { value, formula } = sheet.cell(row, column) ?? { value: null };
        if (value === undefined && formula !== undefined) return written(formula);
        if (typeof value !== 'number') return typeof value === 'boolean' ? String(value).toUpperCase() : wordsOf(value ?? null);
        const code = formatAt(row, column);
        try {
          return format(code, isDateFormat(code) ? days(value) : value);
        } catch {
          return wordsOf(value); // a format that no program can read
        }
      },
    };
  });
}

export interface OldSheet {
  name: string;
  rows: unknown[][];
}

/** Sheets of older and OpenDocument workbooks; `shown` gives the cells as the workbook displays them. */
export async function readOldWorkbook(bytes: Buffer, { shown = false, limits }: { shown?: boolean; limits?: ZipLimits } = {}): Promise<OldSheet[]> {
  const zipped = bytes.subarray(0, 2).toString('latin1') === 'PK';
  if (zipped) await checkZip(bytes, 'workbook', limits);
  const { default: xlsx } = await import('@e965/xlsx');
  const workbook = xlsx.read(bytes, { type: 'buffer', cellNF: true });
  const since = workbook.Workbook?.WBProps?.date1904 ? DAYS_TO_1904 : 0;
  return workbook.SheetNames.map((name) => {
    const sheet = workbook.Sheets[name]!;
    for (const cell of shown ? [] : (Object.values(sheet) as CellObject[]))
      if (cell?.t === 'n' && cell.z && isDateFormat(String(cell.z)))
        Object.assign(cell, { t: 's', z: undefined, v: dayText((cell.v as number) + (Number(cell.v) < 1 ? 0 : since), String(cell.z)) });
    return { name, rows: xlsx.utils.sheet_to_json(sheet, { header: 1, defval: '', raw: !shown, blankrows: true }) };
  });
}

export async function readDelimited(bytes: Buffer, extension: string): Promise<{ rows: string[][]; delimiter: string }> {
  const { default: papa } = await import('papaparse');
  const { data, meta } = papa.parse<string[]>(textIn(bytes), {
    skipEmptyLines: 'greedy',
    ...(extension === '.tsv' && { delimiter: '\t' }),
  });
  return { rows: data, delimiter: meta.delimiter };
}
