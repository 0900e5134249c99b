/** Changes an existing workbook cell by cell and row by row, and leaves everything else in it as it is. */
import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import type { CellValue } from 'exceljs';
import { getFormatInfo } from 'numfmt';
import { contains, LAST_ROW, readsOf } from '../formulas/book';
import { DAYS_TO_1904, toSerial } from '../formulas/functions';
import { type List, sameSheet, shiftFormula } from '../formulas/references';
import { lacksTable, readsElsewhere, toFile, unknownResults } from '../formulas/text';
import type { Scalar } from '../formulas/values';
import { writeInProject } from '../paths';
import { buildWorkbook, cellValue, columnIndex, dateFormat, dateOf, formatRange, isLong, rowValues, sheetName } from '../sheets';
import { type OpenSheet, type OpenTable, openBook } from './book';
import { columnSettings, setWidth, widthOf } from './columns';
import { addsUp, listAround, rowOfTotals } from './lists';
import { type Operation, operationsOf, refusal, textField } from './operations';
import { addressOf } from './sheet-xml';

/**
 * Dollar signs are accepted and left out of the groups, so $B$2 means the same as B2. A row can't
 * begin with 0.
 */
const ADDRESS = /^\$?([A-Z]{1,3})\$?([1-9]\d{0,6})$/i;
/**
 * In characters; a date such as 2026-01-31 takes ten of them.
 */
const DATE_WIDTH = 11;

/**
 * Keeps the answer short when an edit touches very many formulas.
 */
const MOST_NAMED = 12;
/**
 * With 15 places it lists the first 12 and adds "and 3 more".
 */
const few = (places: string[]): string =>
  places.slice(0, MOST_NAMED).join(', ') + (places.length > MOST_NAMED ? ` and ${places.length - MOST_NAMED} more` : '');
/** The agent would else try scripts that lose what they don't know of the file. */
const NOT_HERE =
  'New charts, colours, borders and inserting or removing whole columns are for the person to do in their spreadsheet program; existing ones stay. A new column can go to the right of the list with set.';
/**
 * A number given as text, such as "3", is accepted. A missing value becomes NaN and is refused
 * like 0 or 2.5.
 */
const rowNumber = (at: unknown, number: number): number => {
  const row = Number(at);
  if (!(Number.isInteger(row) && row >= 1 && row <= LAST_ROW)) throw refusal(number, 'at must be the number of a row, from 1.');
  return row;
};
/**
 * A missing count, a text without a number and 0 all give 1; 2.7 gives 2 and -3 gives 1.
 */
const atLeastOne = (value: unknown): number => Math.max(1, Math.trunc(Number(value)) || 1);

/**
 * Applies the operations in order to one workbook in memory and writes it once at the end. An
 * operation that is refused throws, so the output isn't written and no half of the edits is kept.
 * The answer joins one phrase for each operation with notes on what the agent should know or mend.
 */
export async function editXlsx(input: string, output: string, given: unknown): Promise<string> {
  const book = await openBook(readFileSync(input));

  function sheetOf(name: unknown, number: number): OpenSheet {
    const all = book.sheets();
    // Without a name the first sheet is meant. A name must match exactly, and the refusal lists
    // the names there are.
    const sheet = name ? all.find((candidate) => candidate.name === name) : all[0];
    if (!sheet) throw refusal(number, `no sheet named "${name}". Sheets: ${all.map((candidate) => candidate.name).join(', ')}`);
    return sheet;
  }
  function refuseTaken(name: string, number: number, own?: OpenSheet): void {
    // A sheet that is being renamed passes itself as own, so its present name doesn't stand in the
    // way of the new one.
    if (book.takenNames().some((taken) => taken !== own?.name && sameSheet(taken, name))) throw refusal(number, `a sheet named "${name}" already exists.`);
  }
  const tableAt = (sheet: OpenSheet, row: number, column: number): OpenTable | undefined =>
    book.tables().find((table) => contains(table, { sheet, row, column }));

  /** Answers the text that a heading of a table holds from now on. */
  function putHeading(table: OpenTable, column: number, value: CellValue, number: number): string {
    const index = column - table.left;
    // A number such as 2026 is taken as the text "2026". A formula, a date or null becomes an
    // empty text and is refused below, since the columns of a table are addressed by their
    // headings.
    const text = typeof value === 'string' || typeof value === 'number' ? String(value) : '';
    const isTaken = table.columns.some((other, place) => place !== index && sameSheet(other, text));
    if (!text.trim() || isTaken) throw refusal(number, `a heading of the table "${table.name}" must be a text that no other column has.`);
    // Renaming goes through the book because formulas use the heading as the name of the column.
    if (text !== table.columns[index]) book.renameColumn(table, index, text);
    return text;
  }

  /** The look of a date or time: the cell's own, or that of its neighbour above when it has none. */
  function dateStyle(sheet: OpenSheet, row: number, column: number): number | undefined {
    const own = sheet.xml.styleAt(row, column);
    if (book.styles.isDate(own)) return own;
    const above = sheet.xml.styleAt(row - 1, column);
    // The neighbour counts only if this cell has no format of its own and the one above holds a
    // number shown as a date. A heading above is thus never taken as a model.
    const isLike = book.styles.formatOf(own) === 'General' && typeof sheet.cell(row - 1, column)?.value === 'number' && book.styles.isDate(above);
    return isLike ? above : undefined;
  }
  /** Texts that stand among numbers or dates now, where nothing counts them. */
  const stray: string[] = [];
  // A set, as the same sentence may arise several times but should be told once.
  const merged = new Set<string>();
  /** A date or time that was given as a text becomes one where its neighbours are. */
  function asNeighbours(sheet: OpenSheet, row: number, column: number, text: string): CellValue {
    // Without a digit it can be neither date, time nor number, so names and words pass untouched.
    if (!/\d/.test(text)) return text;
    const style = dateStyle(sheet, row, column);
    if (style === undefined) {
      // Reached where no date is expected. A cell formatted as text may hold digits, and the text
      // must begin with a digit, apart from signs before it: "402,50" counts, "Month 2" doesn't.
      const isNumber = getFormatInfo(book.styles.formatOf(sheet.xml.styleAt(row, column))).type !== 'text' && /^\W*\d/.test(text);
      const likes = [sheet.cell(row, column)?.value, sheet.cell(row - 1, column)?.value];
      if (isNumber && likes.some((value) => typeof value === 'number')) stray.push(`${sheet.name}!${addressOf(row, column)}`);
      return text;
    }
    // Hours may go beyond 23, as durations do: "40:00" is 144,000 seconds, or about 1.67 days.
    const [, hours, minutes, seconds = 0] = /^(\d+):([0-5]\d)(?::([0-5]\d))?$/.exec(text) ?? [];
    const isTime = getFormatInfo(book.styles.formatOf(style)).type === 'time';
    const time = hours === undefined ? undefined : (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) / 86_400;
    // The style decides how the text is read: under a time format only a time will do, under
    // others the text goes to dateOf.
    const value = isTime ? time : dateOf(text);
    // What can't be read stays a text and is reported. A time is a plain number from here on, so
    // its style must be set now; a Date gets its style later in put.
    if (value === undefined) stray.push(`${sheet.name}!${addressOf(row, column)}`);
    else if (typeof value === 'number') sheet.xml.setStyle(row, column, style);
    return value ?? text;
  }

  // Each value for a cell passes through here, from set as well as from new rows. The checks on
  // merged cells, pivot tables and array formulas come before any change to the cell, so a refusal
  // leaves it alone.
  function put(sheet: OpenSheet, row: number, column: number, given: CellValue, number: number): void {
    const place = { sheet, row, column };
    // Of merged cells only the first one shows.
    const whole = book.merged().find((area) => contains(area, place));
    if (whole && (whole.top !== row || whole.left !== column)) {
      // A gap in a row of values must not empty the merged area that it falls into.
      if (given === null) return;
      merged.add(`${addressOf(row, column)} is merged into ${addressOf(whole.top, whole.left)}, which holds the value now.`);
      // The second call is for the first cell of the area, so it passes this check and goes no
      // deeper.
      put(sheet, whole.top, whole.left, given, number);
      return;
    }
    const pivot = book.pivots().find(({ area }) => contains(area, place));
    if (pivot)
      throw refusal(number, `${addressOf(row, column)} belongs to the pivot table "${pivot.name}", which fills it by itself. Change the data that it reads.`);
    const table = tableAt(sheet, row, column);
    const array = book.arrays().find((other) => contains(other, place));
    // Only the first cell of an array formula may be changed, as the others show its results.
    if (array && (array.top !== row || array.left !== column))
      throw refusal(number, `${addressOf(row, column)} is filled by the formula in ${addressOf(array.top, array.left)}. Change that one.`);
    // The whole area is emptied first, or the old results would stay around the new value.
    if (array) book.clear(array);
    // Headings leave before dates and formulas are looked at, since they have to be texts.
    if (table && row < table.top + table.headerRows) {
      book.setValue(sheet, row, column, putHeading(table, column, given, number));
      return;
    }
    const value = typeof given === 'string' ? asNeighbours(sheet, row, column, given) : given;
    if (value instanceof Date) {
      const style = dateStyle(sheet, row, column);
      // Workbooks may count their days from 1904, and then the serial number is smaller by that
      // offset.
      book.setValue(sheet, row, column, toSerial(value) - (book.since1904 ? DAYS_TO_1904 : 0));
      // A cell that has no date format, nor a fitting neighbour above, keeps its look and gets
      // only the number format added.
      sheet.xml.setStyle(row, column, style ?? book.styles.withFormat(sheet.xml.styleAt(row, column), dateFormat(value)));
      // In a column that is too narrow for it a date shows as a row of signs.
      if (style === undefined && widthOf(sheet.xml.around, column) < DATE_WIDTH) setWidth(sheet.xml.around, column, DATE_WIDTH);
    } else if (value !== null && typeof value === 'object' && 'formula' in value) {
      const formula = toFile(value.formula ?? '', table?.name);
      if (lacksTable(formula)) throw refusal(number, `"=${value.formula}" names a column without its table.`);
      // A result given along is kept only for a formula that reads elsewhere. Others begin without
      // one and are left to book.calculate() at the end.
      book.setFormula(sheet, row, column, formula, readsElsewhere(formula) ? (value.result as Scalar | undefined) : undefined);
    } else {
      // An empty text empties the cell rather than leaving one that looks empty but holds
      // something.
      book.setValue(sheet, row, column, value === '' ? null : (value as Scalar));
      const style = sheet.xml.styleAt(row, column);
      // A format that was chosen for the cell is respected; only General is replaced, which would
      // shorten a long number.
      if (isLong(value) && book.styles.formatOf(style) === 'General') sheet.xml.setStyle(row, column, book.styles.withFormat(style, '0'));
    }
  }

  function set({ sheet: name, cells, cell, value }: Operation, number: number): string {
    const sheet = sheetOf(name, number);
    // If both cells and cell are given, cells wins.
    const isList = typeof cells === 'object' && cells !== null;
    if (!isList && typeof cell !== 'string') throw refusal(number, 'set needs cell and value, or cells: { "A1": value }.');
    const entries = isList ? Object.entries(cells) : [[String(cell), value] as const];
    for (const [address = '', content] of entries) {
      // An address that doesn't match leaves letters empty, which the next line takes as the sign
      // to refuse.
      const [, letters = '', row] = ADDRESS.exec(address) ?? [];
      if (!letters) throw refusal(number, `"${address}" is not a cell (such as "B2").`);
      put(sheet, Number(row), columnIndex(letters), cellValue(content), number);
    }
    return isList ? `set ${entries.length} cell(s)` : `set ${cell}`;
  }

  /** The list that these new rows join, down to a free row or one that adds the list up. */
  function listFor(sheet: OpenSheet, at: number, rows: CellValue[][]): List | undefined {
    const formulas = book.formulaBook();
    const list = listAround(formulas, sheet, at);
    if (!list) return undefined;
    // Looks at the row above the new ones, so a table that ends right there counts as well.
    const table = book.tables().find((other) => other.sheet === sheet && contains(other, { sheet, row: at - 1, column: other.left }));
    // Values beside the table don't make a row part of it, so a row that is filled only there
    // counts as empty.
    const isOutside = (column: number) => table !== undefined && (column < table.left || column > table.right);
    // A row of the new ones is a total if its formula adds up the list above it. The list may end
    // before that row, hence the smaller of the two bounds.
    const isTotal = (value: CellValue, row: number, column: number) =>
      value !== null &&
      typeof value === 'object' &&
      'formula' in value &&
      addsUp(formulas, value.formula ?? '', { sheet, row, column }, Math.min(list.bottom, row - 1));
    // With a total of their own they are a list for themselves.
    if (at <= list.bottom && rows.some((row, index) => row.some((value, column) => isTotal(value, at + index, column + 1)))) return undefined;
    // The first new row that is empty or a total ends what joins the list. For three rows at 5
    // whose second is a total, the index is 1 and end is 5+1-1 = 5. With no such row end is 7, and
    // if the first is one, nothing joins.
    const end = rows.findIndex(
      (row, index) =>
        row.every((value, column) => value === null || isOutside(column + 1)) || row.some((value, column) => isTotal(value, at + index, column + 1)),
    );
    return end === 0 ? undefined : { ...list, end: at + (end < 0 ? rows.length : end) - 1 };
  }
  function growTable(sheet: OpenSheet, at: number, { end }: List): void {
    // Only a table that ends directly above the new rows and has no row of totals grows here. Rows
    // put inside a table are left to book.moveRows.
    const table = book.tables().find((other) => other.sheet === sheet && other.bottom === at - 1 && other.totalsRows === 0);
    if (table) book.grow(table, end - at + 1);
  }
  /** Writes rows into their places; a calculated column of a table goes on by itself. */
  function fill(sheet: OpenSheet, at: number, rows: CellValue[][], number: number): void {
    for (const [index, values] of rows.entries()) {
      const row = at + index;
      // A null leaves a waiting formula in place, so a form can be filled around its formulas. In
      // other cells null empties the cell.
      for (const [column, value] of values.entries())
        if (value !== null || sheet.cell(row, column + 1)?.formula === undefined) put(sheet, row, column + 1, value, number);
      for (const table of book.tables()) {
        // Only the rows between headings and totals take part. Appended rows lie there only
        // because addRows has let the table grow before.
        if (table.sheet !== sheet || table.top + table.headerRows > row || table.bottom - table.totalsRows < row) continue;
        // The formula is copied from the row above. The first row below the headings has none
        // there and takes the first row after the new ones: with two rows put in at 2, row 2
        // copies from row 4, and row 3 then from row 2.
        const model = row > table.top + table.headerRows ? row - 1 : at + rows.length;
        for (const column of table.calculated) {
          const formula = sheet.cell(model, column)?.formula;
          // A value given for the calculated column wins over its formula.
          if (formula && (values[column - 1] ?? null) === null) book.setFormula(sheet, row, column, shiftFormula(formula, row - model, 0));
        }
      }
    }
  }

  function moveRows(sheet: OpenSheet, at: number, removed: number, inserted: number, number: number, list?: List): ReturnType<typeof book.moveRows> {
    // The first row after those removed.
    const end = at + removed;
    // A removal may not touch a pivot table at all. An insertion at its first row is allowed,
    // since that moves it down whole.
    const pivot = book
      .pivots()
      .find(({ area }) => area.sheet === sheet && (removed ? at <= area.bottom && end > area.top : at > area.top && at <= area.bottom));
    if (pivot) throw refusal(number, `these rows go through the pivot table "${pivot.name}".`);
    for (const table of removed ? book.tables() : []) {
      // Skips tables that the removal doesn't reach and those it takes away entirely.
      if (table.sheet !== sheet || at > table.bottom || end <= table.top || (at <= table.top && end > table.bottom)) continue;
      const [first, last] = [table.top + table.headerRows, table.bottom - table.totalsRows];
      // For a table in rows 1 to 4 with one heading row, removing row 1 is refused, and so is
      // removing rows 2 to 4. Removing rows 2 and 3 leaves one row and is allowed.
      if (at < first || (at <= first && end > last))
        throw refusal(number, `the table "${table.name}" needs its headings and one row below them. Empty the cells instead, or delete all of its rows.`);
    }
    return book.moveRows(sheet, { sheet: sheet.name, at, removed, inserted, ...(list && { list }) });
  }

  /** Answers where the new rows stand, and what covers them, too, since it covered their list. */
  function addRows(sheet: OpenSheet, at: number, rows: CellValue[][], number: number, moves: boolean): string {
    // Must be found before the rows move, as its bounds are those of the sheet as it is now.
    const list = listFor(sheet, at, rows);
    // There the row above holds headings or nothing, so the new rows take their look from the
    // first row below them.
    const isBelowHeadings = moves && (at <= 2 || at === list?.top);
    // Appended rows push nothing down, but the call is still needed: it widens what covers the
    // list.
    const { resized, kept } = moveRows(sheet, at, 0, moves ? rows.length : 0, number, list);
    for (const index of rows.keys())
      if (isBelowHeadings || at > 2) sheet.xml.dressRow(at + index, isBelowHeadings ? at + rows.length : at - 1, book.styles.uncrossed);
    // Before fill, so that the calculated columns reach into the new rows.
    if (list) growTable(sheet, at, list);
    fill(sheet, at, rows, number);
    const notes = [
      ...(resized.length ? [`widened with the list: ${few(resized)}`] : []),
      ...(kept.length ? [`without the new rows, as before: ${few(kept)}. Change those that should have them`] : []),
    ];
    return notes.length ? ` (${notes.join('; ')})` : '';
  }

  /** The same rows for places so many rows further up, if their formulas read nothing but their own row, counted from either place. */
  function furtherUp(sheet: OpenSheet, first: number, rows: CellValue[][], by: number): CellValue[][] | undefined {
    const formulas = book.formulaBook();
    let isOwn = true;
    const moved = rows.map((cells, index) =>
      cells.map((cell, column) => {
        // Plain values mean the same in either place and need no check.
        if (cell === null || typeof cell !== 'object' || !('formula' in cell)) return cell;
        const row = first + index;
        const { areas } = readsOf(formulas, cell.formula ?? '', { sheet, row, column: column + 1 });
        // A formula that reads no cells passes as well, because every holds for an empty list.
        const reads = (own: number) => areas.every((area) => area.sheet === sheet && area.top === own && area.bottom === own);
        // One formula that reads other rows is enough to keep all the rows where they are, below
        // the total.
        isOwn &&= reads(row) || reads(row - by);
        // A formula that counts from the lower place is shifted up. With by at 1, one in row 6
        // that reads A6 comes to read A5, while one that already reads A5 is left as it is.
        return reads(row) ? { formula: shiftFormula(cell.formula ?? '', -by, 0) } : cell;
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
        // The row after the last that shows something, so rows whose formulas still show nothing
        // are filled first.
        const next = sheet.xml.lastShown() + 1;
        const above = rowOfTotals(book.formulaBook(), sheet, next - 1);
        // Undefined if there is no row of totals or if the rows can't go above it; they are then
        // appended at next.
        const moved = above && furtherUp(sheet, next, values, next - above);
        // addRows does its work while the sentence is put together, and its notes end the phrase.
        if (moved) return `added ${values.length} row(s) to "${sheet.name}" above its total, from row ${above} on${addRows(sheet, above, moved, number, true)}`;
        return `appended ${values.length} row(s) to "${sheet.name}"${above ? ` below its total (insertRows at ${above} puts them into the list)` : ''}, from row ${next} on${addRows(sheet, next, values, number, false)}`;
      }
      case 'insertRows': {
        const sheet = sheetOf(name, number);
        const values = rowValues(sheet.name, rows);
        const first = rowNumber(at, number);
        return `inserted ${values.length} row(s) at ${first}${addRows(sheet, first, values, number, true)}`;
      }
      case 'deleteRows': {
        const count = atLeastOne(operation.count);
        const first = rowNumber(at, number);
        moveRows(sheetOf(name, number), first, count, 0, number);
        return `deleted ${count} row(s) at ${first}`;
      }
      case 'addSheet': {
        const title = sheetName(operation.name, book.sheets().length);
        refuseTaken(title, number);
        // The present workbook is handed in so that formulas on the new sheet can read the sheets
        // already there.
        const { bytes } = await buildWorkbook([{ ...operation, name: title }], book.formulaBook());
        await book.addSheet(title, bytes);
        return `added sheet "${title}"`;
      }
      case 'deleteSheet': {
        const sheet = sheetOf(operation.name || name, number);
        if (book.isLastShown(sheet)) throw refusal(number, `"${sheet.name}" is the only sheet, and a workbook needs one.`);
        // Read before the sheet is removed, for the answer.
        const title = sheet.name;
        book.removeSheet(sheet);
        return `deleted sheet "${title}"`;
      }
      case 'renameSheet': {
        const sheet = sheetOf(operation.name || name, number);
        // Both names are taken before the renaming, or the answer would show the new one twice.
        const [from, to] = [sheet.name, sheetName(operation.to, 0)];
        refuseTaken(to, number, sheet);
        book.renameSheet(sheet, to);
        return `renamed "${from}" to "${to}"`;
      }
      case 'setColumnWidth': {
        const { column, width } = operation;
        const index = columnIndex(column);
        // 16,384 is the last column of a sheet, XFD.
        if (!(index >= 1 && index <= 16_384)) throw refusal(number, `"${column}" is not a column (such as "B").`);
        // A missing width or 0 becomes 10, and others are held between 1 and 255.
        const characters = Math.min(255, Math.max(1, Number(width) || 10));
        setWidth(sheetOf(name, number).xml.around, index, characters);
        return `column ${column} width ${characters}`;
      }
      case 'setNumberFormat': {
        const { range, format } = operation;
        if (typeof format !== 'string' || !format) throw refusal(number, 'setNumberFormat needs range and format, such as "#,##0.00".');
        const sheet = sheetOf(name, number);
        // A range of whole columns has no rows; the code below then takes a second path.
        const { columns, rows } = formatRange(textField(range), sheet.columnCount);
        const { styles } = book;
        const dress = (row: number, column: number) => sheet.xml.setStyle(row, column, styles.withFormat(sheet.xml.styleAt(row, column), format));
        for (let column = columns[0]; column <= columns[1]; column++) {
          const [first, last] = rows ?? [1, sheet.rowCount];
          // With rows given, empty cells are dressed, too. For a whole column only cells that
          // exist are, so that it doesn't fill the sheet with empty ones.
          for (let row = first; row <= last; row++) if (rows || sheet.cell(row, column)) dress(row, column);
          if (rows) continue;
          // Cells that are still empty take their look from the settings of the column, so the
          // format is kept there, too.
          const settings = columnSettings(sheet.xml.around, column);
          settings.setAttribute('style', String(styles.withFormat(Number(settings.getAttribute('style') ?? 0), format)));
        }
        return `format ${range} as ${format}`;
      }
      default:
        throw refusal(
          number,
          `unknown op "${op}" (set, appendRows, insertRows, deleteRows, addSheet, deleteSheet, renameSheet, setColumnWidth, setNumberFormat). ${NOT_HERE}`,
        );
    }
  }

  const phrases: string[] = [];
  // One after the other, as each operation counts rows and names sheets as the ones before it left
  // them. The numbers in refusals begin at 1.
  for (const [index, operation] of operationsOf(given).entries()) phrases.push(await apply(operation, index + 1));
  // Once, after the last operation, so formulas see the final state and nothing is reported that a
  // later operation has mended.
  const { unknown, broken, pivots } = book.calculate();
  // Must come before saving, since it fits the book to the kind of file that the output name asks
  // for.
  const lostMacros = book.fitKind(extname(output).toLowerCase() === '.xlsm');
  writeInProject(output, await book.save());
  const notes = [
    ...merged,
    ...(broken.length ? [`These formulas show an error now: ${few(broken)}. Mend them or tell the person.`] : []),
    ...unknownResults(unknown),
    ...(stray.length
      ? [`These cells stand among numbers, dates or times but hold texts now: ${few(stray)}. Give numbers as 1234.5, dates as 2026-01-31, times as 08:30.`]
      : []),
    ...(pivots.length
      ? [`The pivot table(s) ${pivots.map((name) => `"${name}"`).join(', ')} show their old numbers until a spreadsheet program opens the file.`]
      : []),
    ...(lostMacros ? ['The macros are left out: only an .xlsm file can hold them.'] : []),
  ];
  return notes.length ? `${phrases.join('; ')}. ${notes.join(' ')}` : phrases.join('; ');
}
