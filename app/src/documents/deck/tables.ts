/** How a slide's table is set: one reckoning for the planner and both writers. */
import { columnWidths, numberColumns } from '../tables';
import { CONTENT, type TableElement } from './elements';
import { textWidth, wrap } from './measure';
import { num, type OutlineSlide, type Table } from './outline';
import type { DeckTheme } from './themes';

const CELL_MARGIN = 0.1;
const BOTTOM = 6.75;

/** The typeface that a deck's tables are set in. */
export const tableFace = ({ t, rtl }: { t: DeckTheme; rtl: boolean }): string => (rtl ? 'Arial' : t.body);

/** A line's height as a multiple of the type size, whatever the typeface would take. */
export const LINE = 1.25;

/** A type size, and the space that a row adds to its lines, in inches. */
export interface Setting {
  size: number;
  space: number;
}
const LARGE: Setting = { size: 18, space: 0.16 };
const NORMAL: Setting = { size: 14, space: 0.16 };
const TIGHT: Setting = { size: 14, space: 0.08 };

/** Where the typeface isn't installed, another stands in for it that may run wider, and more lines wrap. */
const SPARE = 1.15;

/** A table's rows with the widths of its columns, in inches. */
export type MeasuredTable = Table & {
  widths: number[];
  face: string;
  /** It goes on on other slides, which are set alike. */
  isPart?: boolean;
};

/** Equal columns, as long as no cell has to wrap for it. All parts of a table share them. */
export const measured = (table: Table, face: string): MeasuredTable => ({
  ...table,
  face,
  widths: columnWidths([table.columns, ...table.rows], CONTENT, (text) => textWidth(text, face, LARGE.size, true) * SPARE + 2 * CELL_MARGIN + 0.02),
});

export const cellLines = (text: string, width: number, face: string, size: number, bold: boolean) =>
  wrap(text, width - 2 * CELL_MARGIN, face, size, bold).lines;

/** Of the header and then of each row, in inches. */
export function rowHeights({ columns, rows, widths, face }: MeasuredTable, { size, space }: Setting): number[] {
  const lines = (row: string[], bold: boolean) => Math.max(...row.map((cell, column) => cellLines(cell, widths[column], face, size, bold).length));
  return [columns, ...rows].map((row, index) => (lines(row, index === 0) * size * LINE) / 72 + space);
}

const heightOf = (table: MeasuredTable, setting: Setting) => rowHeights(table, setting).reduce((sum, height) => sum + height, 0);

const cautious = (table: MeasuredTable): MeasuredTable => ({ ...table, widths: table.widths.map((width) => width / SPARE) });

const isWhole = ({ columns, rows, widths, face }: MeasuredTable, { size }: Setting): boolean =>
  [columns, ...rows].every((row, index) => row.every((cell, column) => !wrap(cell, widths[column] - 2 * CELL_MARGIN, face, size, index === 0).broken));

/** A short table is set larger, as long as no word breaks for it; one that is a row too long moves together. */
function settingFor(table: MeasuredTable, room: number): Setting | undefined {
  const settings = table.rows.length <= 8 && !table.isPart ? [LARGE, NORMAL, TIGHT] : [NORMAL, TIGHT];
  const careful = cautious(table);
  const fitting = settings.filter((setting) => heightOf(careful, setting) <= room + 0.001);
  return fitting.find((setting) => isWhole(careful, setting)) ?? fitting[0];
}
export function tableSetting(table: TableElement): Setting {
  const setting = settingFor(table, table.h) ?? NORMAL;
  if (setting !== LARGE) return setting;
  // A few rows get more air instead of an empty half below.
  const spare = (table.h * 0.8 - heightOf(table, LARGE)) / (table.rows.length + 1);
  return { ...LARGE, space: LARGE.space + Math.min(0.16, Math.max(0, spare)) };
}
export const isTooTall = (table: TableElement): boolean => !settingFor(table, table.h);

/** Where a table ends, in inches from the top of its slide. */
export const tableEnd = (table: TableElement): number => table.y + heightOf(table, tableSetting(table));

/** For each cell whether it stands at the right: numbers do, and so does the name above a column of nothing else. */
export function rightAligned({ columns, rows }: Table): boolean[][] {
  const numbers = numberColumns([columns, ...rows], true);
  return [columns, ...rows].map((row, index) => row.map((cell, column) => cell !== '' && (numbers[column] || (index > 0 && num(cell) !== null))));
}

/** The rows of a table in parts that fit one slide each. */
export function tableChunks({ table }: OutlineSlide, top: number, face: string): string[][][] {
  if (!table) return [];
  const { rows } = table;
  const whole = measured(table, face);
  const room = BOTTOM - top - 0.1;
  if (settingFor(whole, room)) return [rows];
  const [head, ...heights] = rowHeights(cautious(whole), NORMAL);
  const parts: string[][][] = [];
  let left = 0;
  for (const [index, row] of rows.entries()) {
    if (!parts.length || heights[index] > left) {
      parts.push([]);
      left = room - head;
    }
    parts.at(-1)!.push(row);
    left -= heights[index];
  }
  if (parts.at(-1)!.length * 2 >= parts[0].length) return parts;
  // Two rows alone on the last slide would look forgotten.
  const size = Math.ceil(rows.length / parts.length);
  const even = parts.map((_, index) => rows.slice(index * size, (index + 1) * size));
  return even.every((part) => part.length && settingFor({ ...whole, rows: part }, room)) ? even : parts;
}
