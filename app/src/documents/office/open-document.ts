/** Reads the sheets of OpenDocument workbooks, which say for each cell both what it holds and how it is shown. */
import { Parser } from 'htmlparser2';
import { DocError } from '../paths';
import { mark, signed } from './marks';
import type { Parts } from './parts';
import { raisedText, symbolText } from './symbols';

/**
 * One cell as read; a repeated cell is a single object in several places, so changing it in one
 * place changes it in all.
 */
export interface OdsCell {
  /** Dates and times as the file writes them: 2026-01-31, 2026-01-31T14:30:00, PT38H30M00S; some programs write "46031 date". */
  type: 'text' | 'number' | 'date' | 'time' | 'serial';
  /**
   * Empty for text, whose words are in `shown`; for a serial, the number and its format parted by
   * a space.
   */
  value: string;
  shown: string;
  /** The shown words with what is struck through or linked, and with notes. */
  marked: string;
  /** The cell as a whole. */
  isStruck: boolean;
  /**
   * The notes on the cell, each with a space before it, ready to be put behind the words.
   */
  remarks: string;
}
export interface OdsSheet {
  name: string;
  isHidden: boolean;
  /**
   * Counted from 1, like the indexes of `rows`.
   */
  hiddenRows: Set<number>;
  /** By their numbers, from 1; equal rows are one list. */
  rows: OdsCell[][];
}

/**
 * Kinds that aren't listed, such as booleans and strings, are taken as text, so their shown words
 * count.
 */
const KINDS: Record<string, OdsCell['type']> = { float: 'number', currency: 'number', percentage: 'number', date: 'date', time: 'time' };
/** Rows and columns of empty cells are repeated to the end of what a sheet can hold. */
const MOST_CELLS = 5_000_000;

/**
 * Goes through the content once, from front to back. Styles are noted as they come and looked up
 * when a table, cell or span uses them, so they have to stand before it in the file.
 */
export function readOds(parts: Parts): OdsSheet[] {
  if (parts.has('META-INF/manifest.xml') && parts.text('META-INF/manifest.xml').includes('encryption-data'))
    throw new DocError('This workbook is protected by a password. Ask for a copy without one.');
  const sheets: OdsSheet[] = [];
  const unseen = new Set<string>();
  const struck = new Set<string>();
  const raised = new Set<string>();
  const fonts = new Map<string, string>();
  /** Some programs save dates and times as plain numbers, which only their format makes such. */
  const formats = new Map<string, string | undefined>();
  // The name of the style opened last; the property elements that follow belong to it.
  let style = '';
  // `row` is the number of rows already finished in the sheet, `count` how often the current one
  // is repeated.
  let [row, count, cells] = [0, 0, [] as OdsCell[]];
  // Undefined between cells, which makes `say` drop any text that stands there.
  let cell: (OdsCell & { repeated: number; style: string }) | undefined;
  let total = 0;
  let note: { by: string; text: string; field: string } | undefined;
  /** Drawings on a cell aren't its words. */
  let drawings = 0;
  // One entry for each open element, even where it stays empty: closing takes one off without
  // asking for the name, so both must stay in step.
  const around: { from?: number; isStruck?: boolean; isRaised?: boolean; address?: string }[] = [];

  // Order matters: drawings are dropped first, then words inside a note go to its author or text,
  // and just the rest reaches the cell. `shown` and `marked` get the same words here; marks join
  // `marked` alone, when an element closes.
  const say = (given: string): void => {
    if (!cell || drawings > 0) return;
    if (note) {
      if (note.field === 'dc:creator') note.by += given;
      else if (note.field === 'text:p') note.text += given;
      return;
    }
    const text = around.at(-1)?.isRaised ? raisedText(cell.shown, given) : given;
    cell.shown += text;
    cell.marked += text;
  };

  const parser = new Parser(
    {
      onopentag(name, attributes) {
        around.push({});
        if (name === 'style:style') {
          style = attributes['style:name'] ?? '';
          // Passes on "date" or "time" from the data style, which must have been read before. With
          // any other format the entry is undefined and numbers stay numbers.
          formats.set(style, formats.get(attributes['style:data-style-name'] ?? ''));
        } else if (name === 'number:date-style' || name === 'number:time-style') formats.set(attributes['style:name'] ?? '', name.slice(7, 11));
        else if (name === 'style:table-properties' && attributes['table:display'] === 'false') unseen.add(style);
        else if (name === 'style:text-properties') {
          const line = attributes['style:text-line-through-style'] ?? attributes['style:text-line-through-type'] ?? 'none';
          if (line !== 'none') struck.add(style);
          // A position of "super" or a percentage above zero, such as "33% 58%", is raised; "sub"
          // and "-33% 58%" are not.
          if (/^(?:super|[1-9])/.test(attributes['style:text-position'] ?? '')) raised.add(style);
          if (attributes['style:font-name']) fonts.set(style, attributes['style:font-name']);
        } else if (name === 'table:table') {
          sheets.push({ name: attributes['table:name'] ?? '', isHidden: unseen.has(attributes['table:style-name'] ?? ''), hiddenRows: new Set(), rows: [] });
          row = 0;
        } else if (name === 'table:table-row') {
          // Index 0 is left as a gap, so that columns count from 1.
          cells = new Array(1);
          count = Number(attributes['table:number-rows-repeated'] ?? 1);
          if (attributes['table:visibility']) for (let next = 1; next <= Math.min(count, 100_000); next++) sheets.at(-1)!.hiddenRows.add(row + next);
        } else if (name === 'table:table-cell' || name === 'table:covered-table-cell') {
          const kind = attributes['office:value-type'] ?? '';
          // An error is saved as the number 0.
          const type = attributes['calcext:value-type'] === 'error' ? 'text' : (KINDS[kind] ?? 'text');
          // A float is read from office:value, a date from office:date-value, a time from
          // office:time-value.
          const value = attributes[`office:${type === 'number' ? 'value' : `${type}-value`}`] ?? '';
          const repeated = Number(attributes['table:number-columns-repeated'] ?? 1);
          cell = { type, value, shown: '', marked: '', isStruck: false, remarks: '', repeated, style: attributes['table:style-name'] ?? '' };
        } else if (name === 'office:annotation') note = { by: '', text: '', field: '' };
        else if (name.startsWith('draw:')) drawings++;
        else if (name === 'text:p') {
          // A paragraph after the first starts on a new line, in a note as well as in a cell.
          if (note) {
            note.text += note.text && '\n';
            note.field = name;
          } else if (cell?.shown) say('\n');
        } else if (note && name.startsWith('dc:')) note.field = name;
        else if (name === 'text:s') say(' '.repeat(Number(attributes['text:c'] ?? 1)));
        else if (name === 'text:tab') say('\t');
        else if (name === 'text:line-break') say('\n');
        else if (cell && !note && (name === 'text:a' || name === 'text:span')) {
          const address = attributes['xlink:href'] ?? '';
          // Remembers where the words begin in `marked`, so that closing can wrap them. Addresses
          // without a scheme, such as a link to another sheet, are left empty and get no mark.
          Object.assign(around.at(-1)!, {
            from: cell.marked.length,
            isStruck: struck.has(attributes['text:style-name'] ?? ''),
            isRaised: raised.has(attributes['text:style-name'] ?? ''),
            address: /^(?:\w+:\/\/|mailto:)/.test(address) ? address : '',
          });
        }
      },
      ontext: (text) => say(text),
      onclosetag(name) {
        const { from, isStruck, address } = around.pop() ?? {};
        if (cell && from !== undefined) {
          const words = cell.marked.slice(from);
          // Inner spans close first, so their marks end up within the outer one.
          if (isStruck && words) cell.marked = cell.marked.slice(0, from) + mark('struck through', words);
          if (address && address.replace(/^mailto:/, '') !== words) cell.marked += mark('link', address);
        }
        if (name.startsWith('draw:')) drawings--;
        else if (name === 'office:annotation' && cell && note) {
          // Clearing the note sends the words that follow to the cell again.
          cell.remarks += ` ${mark(signed('note', note.by), note.text)}`;
          note = undefined;
        } else if ((name === 'table:table-cell' || name === 'table:covered-table-cell') && cell) {
          const { repeated, style: look, ...found } = cell;
          const format = found.type === 'number' ? formats.get(look) : undefined;
          // A plain number in a date format becomes, for instance, "46031 date", so that it isn't
          // taken for a quantity.
          if (format) Object.assign(found, { type: 'serial', value: `${found.value} ${format}` });
          const font = fonts.get(look);
          if (font) [found.shown, found.marked] = [symbolText(found.shown, font), symbolText(found.marked, font)];
          found.isStruck = struck.has(look);
          const isEmpty = !found.shown && !found.value && !found.remarks;
          const at = cells.length;
          // Empty and covered cells just lengthen the list and leave gaps, which keeps the columns
          // right without storing anything.
          if (isEmpty || name === 'table:covered-table-cell') cells.length = at + repeated;
          else for (let next = 0; next < repeated; next++) cells[at + next] = found;
          total += isEmpty ? 0 : repeated;
          cell = undefined;
        } else if (name === 'table:table-row') {
          // Cuts the gaps at the end; a row without any filled cell shrinks to length 0.
          cells.length = cells.findLastIndex((found) => found !== undefined) + 1;
          // Repeated rows share one list, so each repeat adds one and not its cells: three filled
          // cells in a row repeated twice count 3 + 2 = 5. The check must come before the loop
          // below, which could otherwise run for an enormous count.
          total += cells.length > 0 ? count : 0;
          if (total > MOST_CELLS) throw new DocError('This workbook has more cells than can be read here.');
          if (cells.length > 0) for (let next = 1; next <= count; next++) sheets.at(-1)!.rows[row + next] = cells;
          // Moves on at the end of the row, since both hidden and stored rows are numbered from
          // the rows before it. Empty rows are counted, too, though `rows` has just a gap for
          // them.
          row += count;
        }
      },
    },
    { xmlMode: true },
  );
  parser.end(parts.text('content.xml'));
  return sheets;
}
