/** A slide's table on a PDF page. */
import type { TableElement } from '../elements';
import { cellLines, LINE, rightAligned, rowHeights, tableSetting } from '../tables';
import { type DeckTheme, mix } from '../themes';
import { PT, type Setter } from './text';

/**
 * Draws a table cell by cell with the column names as row 0, so that heights, alignment and
 * stripes share one index. Each cell is filled and framed first, then its lines are set on top,
 * centred in height.
 */
const INSET = 7;

export function drawTable(doc: PDFKit.PDFDocument, setter: Setter, el: TableElement, { t, rtl }: { t: DeckTheme; rtl: boolean }): void {
  const setting = tableSetting(el);
  const { size } = setting;
  const step = size * LINE;
  const heights = rowHeights(el, setting);
  const right = rightAligned(el);
  const border = `#${mix(t.bg, t.muted, 0.35)}`;
  let top = el.y * PT;
  for (const [index, row] of [el.columns, ...el.rows].entries()) {
    const isHeader = index === 0;
    const look = { bold: isHeader, rtl };
    const height = heights[index] * PT;
    let left = (rtl ? el.x + el.w : el.x) * PT;
    for (const [column, cell] of row.entries()) {
      const width = el.widths[column] * PT;
      // From right to left the pen starts at the table's right edge, so it moves before a cell is
      // drawn; otherwise it moves after.
      if (rtl) left -= width;
      doc
        .rect(left, top, width, height)
        .lineWidth(0.75)
        .fillAndStroke(`#${isHeader ? t.accent : index % 2 ? t.surface : t.bg}`, border);
      const lines = cellLines(cell, el.widths[column], el.face, size, isHeader);
      const start = top + (height - lines.length * step) / 2;
      for (const [number, text] of lines.entries()) {
        const wide = setter.width(text, size, look);
        // Only a line that is too wide shrinks: a column of 72 points leaves 58 between the
        // insets, so a line of 116 is drawn at half size.
        const factor = Math.min(1, (width - 2 * INSET) / Math.max(1, wide));
        const x = rtl || right[index][column] ? left + width - INSET - wide * factor : left + INSET;
        setter.draw(text, { x, baseline: start + step * (number + 0.5) + size * 0.35 }, size * factor, isHeader ? t.onAccent : t.text, look);
      }
      if (!rtl) left += width;
    }
    top += height;
  }
}
