/** One sheet of a workbook, whatever its format. */

export function columnLetters(column: number): string {
  return column > 26 ? columnLetters(Math.floor((column - 1) / 26)) + columnLetters(((column - 1) % 26) + 1) : String.fromCharCode(64 + column);
}

/** A cell as one computes with it. */
export type PlainValue = string | number | { date: string } | null;
/** The currency of an amount may stand in its cell's format alone. */
export type CellValue = PlainValue | { amount: number; currency: string };

/** Rows and columns count from 1. */
export interface WorkbookSheet {
  name: string;
  rtl?: boolean;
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
  value(row: number, column: number): CellValue;
}

/** A date as such; hours and times stay texts. */
export const dated = (text: string): PlainValue => (/^\d{4}-/.test(text) ? { date: text } : text);

/** A postcode that is saved as a number and shown with its zero is a text. */
export function counted(value: number, text: string): CellValue {
  if (/^0\d+$/.test(text)) return text;
  const amount = Number(value.toPrecision(15));
  const currency = /\p{Sc}|\b[A-Z]{3}\b/u.exec(text)?.[0];
  return currency ? { amount, currency } : amount;
}

interface Grid<Cell> {
  name: string;
  hidden?: boolean;
  hides?: (row: number) => boolean;
  rows: (Cell | undefined)[][];
}
interface Faces<Cell> {
  text: (cell: Cell) => string;
  shown: (cell: Cell) => string;
  value: (cell: Cell) => CellValue;
}

/** A sheet that was read whole. */
export function gridSheet<Cell>({ name, hidden = false, hides = () => false, rows }: Grid<Cell>, faces: Faces<Cell>): WorkbookSheet {
  const at =
    <Face>(face: (cell: Cell) => Face, none: Face) =>
    (row: number, column: number): Face => {
      const cell = rows[row]?.[column];
      return cell === undefined ? none : face(cell);
    };
  return {
    name,
    hidden,
    hides,
    remarks: () => [],
    rowCount: Math.max(0, rows.length - 1),
    columnCount: rows.reduce((most, row) => Math.max(most, row.length - 1), 0),
    filledRows: rows.filter((row) => row.some((cell) => cell !== undefined)).length,
    text: at(faces.text, ''),
    shown: at(faces.shown, ''),
    value: at(faces.value, null),
  };
}

/** Texts stay as they stand: nothing in them tells for certain in which country they were written. */
export const textSheet = (name: string, rows: { plain: string; marked: string }[][]): WorkbookSheet =>
  gridSheet(
    { name, rows: [[], ...rows.map((row) => [undefined, ...row])] },
    { text: ({ marked }) => marked, shown: ({ plain }) => plain, value: ({ plain }) => plain || null },
  );
