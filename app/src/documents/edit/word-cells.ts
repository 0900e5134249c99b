/** Fills the cells of a Word table, as in a form, and adds rows at its end. */
import type { Element } from '@xmldom/xmldom';
import { cellsOf, rowsOf } from '../office/word-blocks';
import { childOf, isWord } from '../office/word-styles';
import { children, els } from '../office/xml';
import { type Operation, refusal, textField } from './operations';
import { ownLook, type TextLook } from './word-look';

/** Puts a text in the place of what a cell holds, in the look of its first line. */
function fill(cell: Element, text: string, write: (text: string, look: TextLook) => Element): void {
  const [first] = els(cell, 'w', 'p');
  const paragraph = write(text, ownLook(first));
  for (const child of children(cell)) if (!isWord(child, 'tcPr')) cell.removeChild(child);
  cell.appendChild(paragraph);
}

export function setCell(table: Element, { row, column, text }: Operation, number: number, write: (text: string, look: TextLook) => Element): string {
  const rows = rowsOf(table);
  const isNew = Number(row) === rows.length + 1;
  const model = rows[isNew ? rows.length - 1 : Number(row) - 1];
  const cell = model && cellsOf(model)[Number(column) - 1];
  if (!cell)
    throw refusal(
      number,
      `the table has ${rows.length} rows and ${cellsOf(rows[0] ?? table).length} columns; give row and column from 1, or the row after the last one to add it.`,
    );
  const merge = childOf(childOf(cell, 'tcPr'), 'vMerge');
  if (merge && !isNew && (merge.getAttributeNS(merge.namespaceURI, 'val') || 'continue') === 'continue')
    throw refusal(number, `row ${row}, column ${column} is covered by the merged cell above it. Change that one.`);
  if (els(cell, 'w', 'tbl').length > 0) throw refusal(number, `row ${row}, column ${column} holds a table of its own. Give the address of a text in it.`);
  if (!isNew) {
    fill(cell, textField(text), write);
    return `set row ${row}, column ${column}`;
  }
  const added = model.cloneNode(true) as Element;
  for (const [index, other] of cellsOf(added).entries()) {
    const isMeant = index === Number(column) - 1;
    // A text in a cell that joins the one above it would never be seen.
    const joins = isMeant && childOf(childOf(other, 'tcPr'), 'vMerge');
    if (joins) joins.parentNode!.removeChild(joins);
    fill(other, isMeant ? textField(text) : '', write);
  }
  model.parentNode!.insertBefore(added, model.nextSibling);
  return `added row ${row} and set column ${column}`;
}
