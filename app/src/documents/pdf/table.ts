/** Tables in a PDF: column widths, cells, and rows that go on over the page. */
import type { DocumentBlock } from '../blocks';
import { type Direction, isRtl } from '../inline';
import { columnWidths, fitTable, numberColumns, wholeNumbers } from '../tables';
import { lineHeight, type Page } from './page';
import { type Line, type StyledText, styled } from './typeset';

const HEADER_FILL = '#edebe7';
const RULE = '#b9b5ad';
const RULE_WIDTH = 0.6;

/**
 * `lines` are ranges into `content`, so a cell is split over pages by slicing its lines while the
 * text stays whole.
 */
interface Cell {
  content: StyledText;
  lines: Line[];
}

/**
 * Sets up all widths and lines first, then draws row by row, splitting a row where the page ends.
 */
export function drawTable(
  doc: PDFKit.PDFDocument,
  page: Page,
  { rows: given, header }: Extract<DocumentBlock, { type: 'table' }>,
  direction?: Direction,
): void {
  if (given.length === 0) return;
  const rows = given.map((row) => row.map(wholeNumbers));
  const { size, padding } = fitTable(rows, page.right - page.left, 10);
  const columns = Math.max(1, ...rows.map((row) => row.length));
  const rtl = isRtl(rows.flat().join(' '), direction);
  const numbers = numberColumns(rows, header);
  // Short rows are filled up with empty cells, so each row has a box in every column. Direction is
  // settled once for the whole table, so that the columns run one way.
  const contents = rows.map((row, index) => Array.from({ length: columns }, (_, column) => styled(row[column] ?? '', { bold: header && index === 0, rtl })));
  // Measured in bold even for plain cells, so a column suits the header as well as the rows below
  // it.
  const measure = (text: string) => {
    const content = styled(text, { bold: true });
    return page.type.width(content, { start: 0, end: content.text.length }, size) + 2 * padding + 1;
  };
  const widths = columnWidths(
    contents.map((row) => row.map(({ text }) => text)),
    page.right - page.left,
    measure,
  );
  const step = lineHeight(size, rtl);
  const edges = [0];
  for (const width of widths) edges.push(edges.at(-1)! + width);
  // Widths of 100 and 50 give the edges 0, 100 and 150. From the left, column 1 starts 100 points
  // in; from the right, it starts 150 points before the right edge.
  const leftOf = (column: number) => (rtl ? page.right - edges[column + 1]! : page.left + edges[column]!);

  /** Draws as many of the cells' lines as there is room for, and answers the rest. */
  function part(cells: Cell[], head: boolean, count: number): Cell[] {
    const height = count * step + 2 * padding;
    // Each box is filled before its text is drawn, or the header's colour would cover the letters.
    // A cell that has run out of lines still gets a box of full height.
    for (const [column, { content, lines }] of cells.entries()) {
      const [x, width] = [leftOf(column), widths[column]!];
      doc.rect(x, page.y, width, height).lineWidth(RULE_WIDTH);
      if (head) doc.fillAndStroke(HEADER_FILL, RULE);
      else doc.stroke(RULE);
      for (const [index, line] of lines.slice(0, count).entries()) {
        const free = width - 2 * padding - page.type.width(content, line, size);
        // Text goes to the side where reading starts and numbers to the other: right in a
        // left-to-right table, left in a right-to-left one.
        page.drawLine(content, line, x + padding + (rtl !== numbers[column] ? free : 0), page.y + padding + index * step, size);
      }
    }
    page.skip(height);
    // New cells are returned and the given ones stay as they were, which lets the header in
    // `drawn[0]` be drawn again on later pages.
    return cells.map(({ content, lines }) => ({ content, lines: lines.slice(count) }));
  }

  const drawn = contents.map((row) => row.map((content, column) => ({ content, lines: page.type.lines(content, widths[column]! - 2 * padding, size) })));
  const heightOf = (cells: Cell[]) => Math.max(1, ...cells.map(({ lines }) => lines.length));
  const headLines = header ? heightOf(drawn[0]!) : 0;
  const fits = (space: number) => Math.floor((space - 2 * padding) / step);
  // The header is repeated only if it takes less than a quarter of a page's lines: on a page of 40
  // lines, 9 may repeat and 10 may not.
  const repeat = header && headLines * 4 < fits(page.bottom - page.top);

  for (const [index, row] of drawn.entries()) {
    const head = header && index === 0;
    let rest = row;
    let left = heightOf(row);
    // A header is never left alone at the foot of a page.
    const below = head && drawn[1] ? Math.min(heightOf(drawn[1]), fits(page.bottom - page.top) - left) : 0;
    const wanted = (left + below) * step + (below > 0 ? 4 : 2) * padding;
    const turn = () => {
      page.next();
      if (!head && repeat) part(drawn[0]!, true, headLines);
    };
    const longerThanPage = wanted > page.bottom - page.top;
    // A row that does not fit moves to the next page, unless it is already at the top. One longer
    // than a page starts here if at least four lines more than the header's height fit.
    if (page.y + wanted > page.bottom && page.y > page.top && !(longerThanPage && fits(page.bottom - page.y) >= headLines + 4)) turn();
    while (left > 0) {
      const count = Math.min(left, fits(page.bottom - page.y));
      // At least one line is drawn each time, even when `fits` gives zero or less, so the loop
      // comes to an end.
      rest = part(rest, head, Math.max(1, count));
      left -= Math.max(1, count);
      if (left > 0) turn();
    }
  }
  page.skip(10);
}
