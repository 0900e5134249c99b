/** Opens workbooks and tables of every kind that the tools read. */
import type { CellObject } from '@e965/xlsx';
import { format, isDateFormat } from 'numfmt';
import { cellText, dayText } from './cells';
import { addressOf, columnLetters } from './edit/sheet-xml';
import { DAYS_TO_1904 } from './formulas/functions';
import { fromFile } from './formulas/text';
import { FormulaError, type Scalar } from './formulas/values';
import { mark, signed } from './office/marks';
import { hiddenInOds } from './office/ods-hidden';
import { named } from './office/parts';
import { type SheetRemarks, sheetRemarks } from './office/remarks';
import { textIn } from './text-encoding';
import { checkZip, type ZipLimits } from './zip';

export interface WorkbookSheet {
  name: string;
  rtl: boolean;
  rowCount: number;
  columnCount: number;
  /** Rows in which something stands. */
  filledRows: number;
  hidden: boolean;
  /** What lies over the cells, and which columns are hidden. */
  remarks(): string[];
  hides(row: number): boolean;
  /** A cell with its formula and notes, and with dates that read the same everywhere. */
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
    const wordsOf = (value: Scalar): string => {
      if (value instanceof FormulaError) return value.code;
      // As programs show it: 0.1 + 0.2 is 0.3.
      return String(typeof value === 'number' ? Number(value.toPrecision(15)) : (value ?? ''));
    };
    const formatAt = (row: number, column: number) => book.styles.formatOf(sheet.xml.styleAt(row, column));
    const days = (value: number) => value + (book.since1904 ? DAYS_TO_1904 : 0);
    const written = (formula: string) => `=${fromFile(formula)}`;
    let found: SheetRemarks | undefined;
    const remarks = (): SheetRemarks => {
      found ??= sheetRemarks(book.parts, book.main, sheet.part);
      return found;
    };
    return {
      name: sheet.name,
      hidden: /^(?:hidden|veryHidden)$/.test(sheet.node.getAttribute('state') ?? ''),
      hides: sheet.xml.hides,
      remarks() {
        const hidden = named(sheet.xml.around, 'col').filter((column) => /^(?:1|true)$/.test(column.getAttribute('hidden') ?? ''));
        const columns = hidden.map((column) => ['min', 'max'].map((end) => columnLetters(Number(column.getAttribute(end)))));
        const last = columnLetters(lastColumn);
        const beyond = [...remarks().cells].filter(([address]) => {
          const letters = address.replace(/\d+$/, '');
          return Number(address.slice(letters.length)) > lastRow || letters.length > last.length || (letters.length === last.length && letters > last);
        });
        return [
          ...(columns.length > 0 ? [mark('hidden columns', columns.map((ends) => [...new Set(ends)].join('-')).join(', '))] : []),
          ...beyond.map((cell) => cell.join(':')),
          ...remarks().above,
        ];
      },
      rtl: /^(?:1|true)$/.test(named(sheet.xml.around, 'sheetView')[0]?.getAttribute('rightToLeft') ?? ''),
      rowCount: lastRow,
      columnCount: lastColumn,
      filledRows: rows,
      text(row, column) {
        const { value, formula } = sheet.cell(row, column) ?? { value: null };
        const isDate = typeof value === 'number' && isDateFormat(formatAt(row, column));
        const text = isDate ? dayText(value < 1 ? value : days(value), formatAt(row, column)) : wordsOf(value ?? null);
        const remark = remarks().cells.get(addressOf(row, column)) ?? '';
        if (formula === undefined) return text + remark;
        return (value === undefined ? written(formula) : `${text} (${written(formula)})`) + remark;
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
  hidden: boolean;
  hides(row: number): boolean;
}

/** Sheets of older and OpenDocument workbooks; `shown` gives the cells as the workbook displays them. */
export async function readOldWorkbook(bytes: Buffer, { shown = false, limits }: { shown?: boolean; limits?: ZipLimits } = {}): Promise<OldSheet[]> {
  const zipped = bytes.subarray(0, 2).toString('latin1') === 'PK';
  if (zipped) await checkZip(bytes, 'workbook', limits);
  const { default: xlsx } = await import('@e965/xlsx');
  const workbook = xlsx.read(bytes, { type: 'buffer', cellNF: true, cellStyles: true });
  const unseen = zipped && !shown ? await hiddenInOds(bytes) : [];
  const since = workbook.Workbook?.WBProps?.date1904 ? DAYS_TO_1904 : 0;
  return workbook.SheetNames.map((name, index) => {
    const sheet = workbook.Sheets[name]!;
    for (const cell of shown ? [] : (Object.values(sheet) as CellObject[]))
      if (cell?.t === 'n' && cell.z && isDateFormat(String(cell.z)))
        Object.assign(cell, { t: 's', z: undefined, v: dayText((cell.v as number) + (Number(cell.v) < 1 ? 0 : since), String(cell.z)) });
    const rows: unknown[][] = xlsx.utils.sheet_to_json(sheet, { header: 1, defval: '', raw: !shown, blankrows: true });
    for (const [address, cell] of shown ? [] : (Object.entries(sheet) as [string, CellObject][])) {
      const notes = address.startsWith('!') ? [] : (cell.c ?? []);
      const { r, c } = notes.length > 0 ? xlsx.utils.decode_cell(address) : { r: 0, c: 0 };
      if (notes.length > 0) while (rows.length <= r) rows.push([]);
      for (const { a, t } of notes) rows[r]![c] = `${cellText(rows[r]![c])} ${mark(signed('note', a), t)}`;
    }
    const hidden = Boolean(workbook.Workbook?.Sheets?.[index]?.Hidden) || unseen[index]?.sheet === true;
    return { name, rows, hidden, hides: (row) => sheet['!rows']?.[row - 1]?.hidden === true || unseen[index]?.rows.has(row) === true };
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
