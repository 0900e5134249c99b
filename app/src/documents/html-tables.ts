/** The tables of a page. Banks, shops and accounting programs export such pages as workbooks. */
import { Parser } from 'htmlparser2';
import { mark } from './office/marks';
import { raisedText } from './office/symbols';

/** What a cell says, and the same with its struck words marked as such. */
export interface PageCell {
  plain: string;
  marked: string;
}
interface Table {
  rows: PageCell[][];
  /** Where cells from above reach into later rows. */
  taken: Set<string>;
  cell?: PageCell & { column: number };
}
/**
 * Each spanned place gets an entry in `taken`, so an absurd span in a page would else fill the
 * memory.
 */
const MOST_SPANNED = 1000;
const UNSEEN = new Set(['script', 'style', 'title']);
const STRUCK = new Set(['s', 'strike', 'del']);

const tidy = (text: string): string =>
  text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trim();

/**
 * Tables may lie inside each other: `open` is a stack whose last entry receives rows and text,
 * while `tables` keeps them all in the order in which they begin.
 */
export function htmlTables(html: string): PageCell[][][] {
  const tables: Table[] = [];
  const open: Table[] = [];
  let unseen = 0;
  let raised = 0;
  /** Where struck words begin in their cell. */
  let struckFrom: number | undefined;
  // Stores the cell being read in its row. It is called wherever a cell can end, as pages often
  // leave out end tags; without an open cell it does nothing.
  const close = (table: Table | undefined): void => {
    if (!table?.cell) return;
    const { column, plain, marked } = table.cell;
    table.rows.at(-1)![column] = { plain: tidy(plain), marked: tidy(marked) };
    struckFrom = undefined;
    table.cell = undefined;
  };
  const say = (text: string): void => {
    const cell = open.at(-1)?.cell;
    if (!cell) return;
    cell.plain += text;
    cell.marked += text;
  };
  const parser = new Parser({
    onopentag(name, attributes) {
      const table = open.at(-1);
      if (UNSEEN.has(name)) unseen++;
      if (name === 'sup') raised++;
      // With one struck tag inside another, the outer start counts, and the first end tag marks
      // the words.
      if (STRUCK.has(name)) struckFrom ??= table?.cell?.marked.length;
      if (name === 'table') {
        open.push({ rows: [], taken: new Set() });
        tables.push(open.at(-1)!);
      } else if (name === 'tr') {
        close(table);
        table?.rows.push([]);
      } else if (table && (name === 'td' || name === 'th')) {
        close(table);
        // A cell may come without a row around it.
        if (table.rows.length === 0) table.rows.push([]);
        const row = table.rows.length - 1;
        let column = 0;
        // If the first cell of row 0 has a rowspan of 2, "1 0" is taken and the first cell of row
        // 1 goes to column 1.
        while (table.taken.has(`${row} ${column}`)) column++;
        // A span that is missing, zero, negative or unreadable counts as 1.
        const [wide, high] = [attributes.colspan, attributes.rowspan].map((span) => Math.min(MOST_SPANNED, Math.max(1, Number.parseInt(span ?? '1', 10) || 1)));
        for (let down = 0; down < high!; down++) for (let across = 0; across < wide!; across++) table.taken.add(`${row + down} ${column + across}`);
        // The text goes to the first place of a span; the others stay gaps in the row.
        table.cell = { column, plain: '', marked: '' };
      } else if (table?.cell && /^(?:br|p|div|li)$/.test(name) && table.cell.plain.trim()) say('\n');
    },
    ontext(text) {
      // Line breaks in the source are mere spaces; those that count come from tags such as br.
      const words = text.replace(/\s+/g, ' ');
      if (unseen === 0) say(raised > 0 ? raisedText(open.at(-1)?.cell?.plain ?? '', words) : words);
    },
    onclosetag(name) {
      if (UNSEEN.has(name)) unseen--;
      if (name === 'sup') raised--;
      const cell = open.at(-1)?.cell;
      if (STRUCK.has(name) && cell && struckFrom !== undefined) {
        const words = cell.marked.slice(struckFrom);
        if (words.trim()) cell.marked = cell.marked.slice(0, struckFrom) + mark('struck through', words.trim());
        struckFrom = undefined;
      }
      // The last cell has to be stored before its table leaves the stack.
      if (name === 'td' || name === 'th' || name === 'table') close(open.at(-1));
      if (name === 'table') open.pop();
    },
  });
  // The handlers run during this call, so the tables are complete after it.
  parser.end(html);
  // Tables without any text are dropped. Rows of the others can be empty or have gaps, which read
  // as undefined.
  return tables.flatMap(({ rows }) => (rows.some((row) => row.some((cell) => cell?.plain)) ? [rows] : []));
}
