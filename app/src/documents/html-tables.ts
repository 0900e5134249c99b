/** The tables of a page. Banks, shops and accounting programs export such pages as workbooks. */
import { Parser } from 'htmlparser2';

interface Table {
  rows: string[][];
  /** Where cells from above reach into later rows. */
  taken: Set<string>;
  cell?: { column: number; text: string };
}
const MOST_SPANNED = 1000;
const UNSEEN = new Set(['script', 'style', 'title']);

export function htmlTables(html: string): string[][][] {
  const tables: Table[] = [];
  const open: Table[] = [];
  let unseen = 0;
  const close = (table: Table | undefined): void => {
    if (!table?.cell) return;
    const { column, text } = table.cell;
    table.rows.at(-1)![column] = text
      .replace(/[^\S\n]+/g, ' ')
      .replace(/ ?\n ?/g, '\n')
      .trim();
    table.cell = undefined;
  };
  const parser = new Parser({
    onopentag(name, attributes) {
      const table = open.at(-1);
      if (UNSEEN.has(name)) unseen++;
      if (name === 'table') {
        open.push({ rows: [], taken: new Set() });
        tables.push(open.at(-1)!);
      } else if (name === 'tr') {
        close(table);
        table?.rows.push([]);
      } else if (table && (name === 'td' || name === 'th')) {
        close(table);
        if (table.rows.length === 0) table.rows.push([]);
        const row = table.rows.length - 1;
        let column = 0;
        while (table.taken.has(`${row} ${column}`)) column++;
        const [wide, high] = [attributes.colspan, attributes.rowspan].map((span) => Math.min(MOST_SPANNED, Math.max(1, Number.parseInt(span ?? '1', 10) || 1)));
        for (let down = 0; down < high!; down++) for (let across = 0; across < wide!; across++) table.taken.add(`${row + down} ${column + across}`);
        table.cell = { column, text: '' };
      } else if (table?.cell && /^(?:br|p|div|li)$/.test(name) && table.cell.text.trim()) table.cell.text += '\n';
    },
    ontext(text) {
      const cell = open.at(-1)?.cell;
      if (cell && unseen === 0) cell.text += text.replace(/\s+/g, ' ');
    },
    onclosetag(name) {
      if (UNSEEN.has(name)) unseen--;
      if (name === 'td' || name === 'th' || name === 'table') close(open.at(-1));
      if (name === 'table') open.pop();
    },
  });
  parser.end(html);
  const filled = tables.map(({ rows }) => rows.map((row) => Array.from(row, (text) => text ?? ''))).filter((rows) => rows.some((row) => row.some(Boolean)));
  return filled;
}
