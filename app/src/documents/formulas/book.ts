/** A workbook as its formulas see it, wherever its cells are kept, and the places that a formula names. */
import { parseA1Ref, parseStructRef, tokenize } from '@borgar/fx';
import { FormulaError, type Scalar, Unknown } from './values';

export interface Content {
  /** Absent when no result is known. */
  value?: Scalar;
  formula?: string;
  /** Entered as an array formula, which works through ranges cell by cell. */
  kind?: string;
}
export interface Sheet {
  name: string;
  rowCount: number;
  columnCount: number;
  cell(row: number, column: number): Content | undefined;
  hides?(row: number): boolean;
}
export interface Area {
  sheet: Sheet;
  top: number;
  left: number;
  bottom: number;
  right: number;
}
export interface Table extends Area {
  name: string;
  columns: string[];
  headerRows: number;
  totalsRows: number;
}
export interface Book {
  sheets: Sheet[];
  names: { name: string; sheet?: Sheet; formula: string }[];
  tables: Table[];
  /** Days are counted from 1904 instead of 1900. */
  since1904?: boolean;
}
export interface Place {
  sheet: Sheet;
  row: number;
  column: number;
}
/** What a word in a formula stands for: cells, or the formula of a name. */
type Meaning = { areas: Area[] } | { name: string; formula: string };

export const [LAST_ROW, LAST_COLUMN] = [1_048_576, 16_384];
const same = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

export const contains = ({ sheet, top, left, bottom, right }: Area, place: Place): boolean =>
  sheet === place.sheet && place.row >= top && place.row <= bottom && place.column >= left && place.column <= right;

/** The part of a table that a reference such as Sales[[#Totals],[Net]] means. */
function partOf(book: Book, { table: name = '', columns = [], sections = [] }: NonNullable<ReturnType<typeof parseStructRef>>, at: Place): Area {
  const table = name ? book.tables.find((other) => same(other.name, name)) : book.tables.find((other) => contains(other, at));
  if (!table) throw new FormulaError('#REF!');
  const { sheet, headerRows, totalsRows } = table;
  const places = columns.map((column) => table.columns.findIndex((other) => same(other, column)));
  if (places.includes(-1)) throw new FormulaError('#REF!');
  const [left, right] = places.length ? [table.left + Math.min(...places), table.left + Math.max(...places)] : [table.left, table.right];
  const [first, last] = [table.top + headerRows, table.bottom - totalsRows];
  const rows = (sections.length ? sections : ['data']).map((section): [number, number] => {
    if (section === 'all') return [table.top, table.bottom];
    if (section === 'headers') return [table.top, table.top + headerRows - 1];
    if (section === 'totals') return [last + 1, table.bottom];
    if (section === 'data') return [first, last];
    if (at.sheet !== sheet || at.row < first || at.row > last) throw new FormulaError('#VALUE!');
    return [at.row, at.row];
  });
  const [top, bottom] = [Math.min(...rows.map(([from]) => from)), Math.max(...rows.map(([, to]) => to))];
  if (bottom < top) throw new FormulaError('#REF!');
  return { sheet, top, left, bottom, right };
}

export function meaningOf(book: Book, word: string, at: Place): Meaning {
  const structured = parseStructRef(word);
  if (structured) {
    if (structured.context?.length) throw new Unknown();
    return { areas: [partOf(book, structured, at)] };
  }
  const found = parseA1Ref(word);
  const context = found?.context ?? [];
  if (!found || context.length > 1) throw new Unknown();
  const [from, to = from] = context[0]?.split(':') ?? [];
  const places = [from, to].map((name) => book.sheets.findIndex((sheet) => name !== undefined && same(sheet.name, name)));
  if (from !== undefined && places.includes(-1)) throw new FormulaError('#REF!');
  const sheets = from === undefined ? [at.sheet] : book.sheets.slice(Math.min(...places), Math.max(...places) + 1);
  if ('range' in found && found.range) {
    const { top, left, bottom, right } = found.range;
    const area = { top: (top ?? 0) + 1, left: (left ?? 0) + 1, bottom: (bottom ?? LAST_ROW - 1) + 1, right: (right ?? LAST_COLUMN - 1) + 1 };
    return { areas: sheets.map((sheet) => ({ sheet, ...area })) };
  }
  const name = 'name' in found ? String(found.name) : '';
  const named = book.names.filter((other) => same(other.name, name));
  const own = named.find(({ sheet }) => sheet === sheets[0]) ?? named.find(({ sheet }) => !sheet);
  if (own) return own;
  if (book.tables.some((table) => same(table.name, name))) return { areas: [partOf(book, { table: name, columns: [], sections: [] }, at)] };
  throw new Unknown();
}

export interface Reads {
  areas: Area[];
  /** Names and tables, in small letters. */
  names: string[];
  /** It may read any cell, or its place matters. */
  anything: boolean;
}
/** A name that stands for the places of the cells, which change when rows and sheets move. */
export const LAYOUT = 'layout()';
const READS_LAYOUT = /^(?:ROWS?|COLUMNS?|SHEETS?|CELL|INFO|FORMULATEXT)$/i;
const DEEPEST = 20;

export function readsOf(book: Book, formula: string, at: Place, depth = 0): Reads {
  const reads: Reads = { areas: [], names: [], anything: depth > DEEPEST };
  let isLoose = false;
  for (const { type, value } of reads.anything ? [] : tokenize(formula, { withLocation: false })) {
    // Which cells of a sheet are meant is only found by calculating.
    if (type === 'operator' ? /^[:#]$/.test(value) : type === 'func' && /^(?:OFFSET|GETPIVOTDATA)$/i.test(value)) isLoose = true;
    if (type === 'func' && /^INDIRECT$/i.test(value)) reads.anything = true;
    if (type === 'func' && READS_LAYOUT.test(value)) reads.names.push(LAYOUT);
    if (!type.startsWith('range') && type !== 'structured') continue;
    const name = /^[^[]*/.exec(value)![0].split('!').at(-1)!.toLowerCase();
    if (type !== 'range' && name) reads.names.push(name);
    // In a name such a reference counts from the cell that uses it.
    if (depth > 0 && type === 'range' && !isFixed(value)) reads.anything = true;
    try {
      const meaning = meaningOf(book, value, at);
      if ('areas' in meaning) {
        reads.areas.push(...meaning.areas);
        continue;
      }
      const inner = readsOf(book, meaning.formula, at, depth + 1);
      reads.areas.push(...inner.areas);
      reads.names.push(...inner.names);
      reads.anything ||= inner.anything;
    } catch (error) {
      // Other workbooks, and what isn't there: nothing in this one changes them.
      if (!(error instanceof Unknown || error instanceof FormulaError)) throw error;
    }
  }
  for (const sheet of isLoose ? new Set(reads.areas.map((area) => area.sheet)) : [])
    reads.areas.push({ sheet, top: 1, left: 1, bottom: LAST_ROW, right: LAST_COLUMN });
  return reads;
}

/** Every row and column has its dollar sign. */
export function isFixed(reference: string): boolean {
  const found = parseA1Ref(reference);
  const range = found && 'range' in found ? found.range : undefined;
  return (
    !range ||
    ((range.$top || range.top == null) &&
      (range.$left || range.left == null) &&
      (range.$bottom || range.bottom == null) &&
      (range.$right || range.right == null))
  );
}
