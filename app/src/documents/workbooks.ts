/** Opens workbooks and tables of every kind. What a file is, its first bytes say: many exports that are called .xls are something else. */
import { isDateFormat } from 'numfmt';
import { numberText, plainNumber, shownNumber } from './cells';
import { readDelimited } from './delimited';
import { addressOf } from './edit/sheet-xml';
import { fromFile } from './formulas/text';
import { FormulaError, type Scalar } from './formulas/values';
import { htmlTables } from './html-tables';
import { mark } from './office/marks';
import { named } from './office/parts';
import { type SheetRemarks, sheetRemarks } from './office/remarks';
import { sheetWords } from './office/sheet-words';
import { NS } from './office/xml';
import { openOds, openOldWorkbook } from './old-workbooks';
import { columnLetters, counted, dated, textSheet, type WorkbookSheet } from './sheet-grid';
import { textIn } from './text-encoding';
import type { ZipLimits } from './zip';

/**
 * Results are calculated before any cell is read, as the sheets returned here are closures that
 * fetch values, styles and remarks from the book only when asked.
 */
async function openXlsx(bytes: Buffer, limits?: ZipLimits): Promise<WorkbookSheet[]> {
  const { openBook } = await import('./edit/book');
  const book = await openBook(bytes, limits);
  if (book.hasUncertain()) book.calculate();
  const words = sheetWords(book.parts, book.main);
  return book.sheets().map((sheet) => {
    const { lastRow, lastColumn, rows } = sheet.xml.filled();
    // An error value becomes its code, such as #REF!, and an empty cell an empty string.
    const wordsOf = (value: Scalar): string => {
      if (value instanceof FormulaError) return value.code;
      return typeof value === 'number' ? plainNumber(value) : String(value ?? '');
    };
    const formatAt = (row: number, column: number) => book.styles.formatOf(sheet.xml.styleAt(row, column));
    const written = (formula: string) => `=${fromFile(formula)}`;
    const seen = (row: number, column: number, text: string) => words(sheet.xml.xmlAt(row, column), sheet.xml.styleAt(row, column), text);
    let found: SheetRemarks | undefined;
    // Gathered at first use and kept, since text() asks for them at every cell.
    const remarks = (): SheetRemarks => {
      found ??= sheetRemarks(book.parts, book.main, sheet.part);
      return found;
    };
    let targets: Map<string, string> | undefined;
    /** Where a cell leads to, unless it says so itself. */
    const link = (row: number, column: number, text: string): string => {
      // Built once per sheet in two steps: relationship id to target, then first cell of the link
      // to that target. Links inside the workbook get an empty target and so no mark, and a link
      // over several cells is reported at its first cell only.
      if (!targets) {
        const links = new Map(book.parts.links(sheet.part).map(({ id, external, node }) => [id, external ? (node.getAttribute('Target') ?? '') : '']));
        const cells = named(sheet.xml.around, 'hyperlink');
        targets = new Map(cells.map((node) => [node.getAttribute('ref')?.split(':')[0] ?? '', links.get(node.getAttributeNS(NS.r, 'id') ?? '') ?? '']));
      }
      const address = targets.get(addressOf(row, column)) ?? '';
      return address && address.replace(/^mailto:/, '') !== text ? mark('link', address) : '';
    };
    const shown = (row: number, column: number): string => {
      const { value, formula } = sheet.cell(row, column) ?? { value: null };
      // An undefined value beside a formula means there is no result, so the formula itself stands
      // in; null means an empty cell.
      if (value === undefined && formula !== undefined) return written(formula);
      if (typeof value === 'boolean') return String(value).toUpperCase();
      // Date serials of a workbook that counts from 1904 are 1462 days lower, so the base has to
      // go along with the format.
      const text = typeof value === 'number' ? shownNumber(value, formatAt(row, column), book.since1904) : wordsOf(value ?? null);
      return text && seen(row, column, text).plain;
    };
    return {
      name: sheet.name,
      hidden: /^(?:hidden|veryHidden)$/.test(sheet.node.getAttribute('state') ?? ''),
      hides: sheet.xml.hides,
      remarks() {
        const hidden = named(sheet.xml.around, 'col').filter((column) => /^(?:1|true)$/.test(column.getAttribute('hidden') ?? ''));
        // A hidden span from 2 to 4 becomes B-D; where both ends are equal, the Set below reduces
        // C-C to C.
        const columns = hidden.map((column) => ['min', 'max'].map((end) => columnLetters(Number(column.getAttribute(end)))));
        const last = columnLetters(lastColumn);
        // Remarks outside the filled area would be lost, as the grid ends at its last row and
        // column. Letters are compared by length first because "AA" sorts before "Z" as a string.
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
      // The order is value, formula, then remark, as in 15 (=SUM(B2:B4)). An empty text gets
      // neither link nor marks but still its remark.
      text(row, column) {
        const { value, formula } = sheet.cell(row, column) ?? { value: null };
        const text = typeof value === 'number' ? numberText(value, formatAt(row, column), book.since1904) : wordsOf(value ?? null);
        const remark = remarks().cells.get(addressOf(row, column)) ?? '';
        const marked = text && seen(row, column, text).marked + link(row, column, text);
        if (formula === undefined) return marked + remark;
        return (value === undefined ? written(formula) : `${marked} (${written(formula)})`) + remark;
      },
      shown,
      // Numbers keep their type through counted, or dated where the format is a date; texts,
      // booleans and errors come as shown, and empty cells as null.
      value(row, column) {
        const { value, formula } = sheet.cell(row, column) ?? { value: null };
        if (value === undefined && formula !== undefined) return written(formula);
        if (typeof value !== 'number') return value === null || value === undefined ? null : shown(row, column);
        const code = formatAt(row, column);
        const text = numberText(value, code, book.since1904);
        return isDateFormat(code) ? dated(text) : counted(value, text);
      },
    };
  });
}

/**
 * In latin1 one byte is one character, so signs with bytes above 127 compare exactly.
 */
const startsWith = (bytes: Buffer, ...signs: string[]): boolean => signs.some((sign) => bytes.toString('latin1', 0, sign.length) === sign);

/** Sheets of any workbook that the tools read, and of texts that go by a workbook's name. */
export async function openWorkbook(bytes: Buffer, extension: string, limits?: ZipLimits): Promise<WorkbookSheet[]> {
  // Entry names stand uncompressed in a zip, so the raw bytes tell the Office package from an
  // OpenDocument one.
  if (startsWith(bytes, 'PK')) return bytes.includes('[Content_Types].xml') ? openXlsx(bytes, limits) : openOds(bytes, limits);
  // The four bytes open the container of old binary Office files. The extension is expected in
  // lower case with its dot.
  if (extension !== '.xls' && !startsWith(bytes, '\xd0\xcf\x11\xe0')) return openXlsx(bytes, limits);
  const head = bytes.toString('latin1', 0, 4096);
  // Tabs and line breaks pass as text. UTF-16 is full of zero bytes, so its byte order mark is
  // checked separately.
  const isText = !/[\0\x01-\x08]/.test(head) || startsWith(bytes, '\xff\xfe', '\xfe\xff');
  // These are text formats with a workbook structure of their own. They are sorted out before the
  // HTML test, since a MIME file can contain HTML tables too.
  if (!isText || /^(?:ID;P|MIME-Version|TABLE\r?\n)|urn:schemas-microsoft-com:office:spreadsheet/.test(head)) return openOldWorkbook(bytes);
  const text = await textIn(bytes);
  if (/<(?:table|html)[\s>]/i.test(text)) return htmlTables(text).map((rows, index) => textSheet(`Table ${index + 1}`, rows));
  // Whatever is left counts as delimited text and becomes a single sheet.
  const { rows } = await readDelimited(bytes);
  return [
    textSheet(
      'Text',
      rows.map((row) => row.map((plain) => ({ plain, marked: plain }))),
    ),
  ];
}
