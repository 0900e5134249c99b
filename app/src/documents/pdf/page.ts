/** The pages of a document and the place where the next line goes. */
import type { Direction } from '../inline';
import { createTypesetter, type Line, type StyledText, styled } from './typeset';

const INK = '#1f1e1c';
export const QUIET = '#57534a';
const CODE_FILL = '#f6f4ef';
const MARGIN = 56;

export interface ParagraphOptions {
  size?: number;
  bold?: boolean;
  color?: string;
  x0?: number;
  x1?: number;
  rtl?: Direction;
  gap?: number;
  center?: boolean;
}

export const lineHeight = (size: number, rtl: boolean): number => size * (rtl ? 1.75 : 1.5);

export function createPage(doc: PDFKit.PDFDocument, direction?: Direction) {
  const type = createTypesetter(doc);
  const [left, top] = [MARGIN, MARGIN];
  let [right, bottom] = [doc.page.width - MARGIN, doc.page.height - MARGIN];
  let y = top;
  let count = 1;

  function next(): void {
    doc.addPage();
    count++;
    y = top;
  }

  /** Goes on on pages that lie or stand. */
  function turn(lies: boolean): void {
    doc.options.layout = lies ? 'landscape' : 'portrait';
    next();
    [right, bottom] = [doc.page.width - MARGIN, doc.page.height - MARGIN];
  }

  /** The first page goes without a number, so that a letter stays a letter. They come last, as the pages are read in the order they were written. */
  function numberPages(): void {
    for (let page = 1; page < count; page++) {
      doc.switchToPage(page);
      const { width, height } = doc.page;
      const number = styled(String(page + 1));
      const line = { start: 0, end: number.text.length };
      type.draw(number, line, { x: (width - type.width(number, line, 9)) / 2, baseline: height - MARGIN / 2 }, 9, QUIET);
    }
  }

  function ensure(room: number): void {
    if (y + room > bottom) next();
  }

  /** Draws a line whose top is at `lineTop`, with its letters in the middle of the line's height. */
  function drawLine(content: StyledText, line: Line, x: number, lineTop: number, size: number, color = INK): void {
    type.draw(content, line, { x, baseline: lineTop + lineHeight(size, content.rtl) / 2 + size * 0.35 }, size, color);
  }

  function paragraph(text: string, { size = 11, bold = false, color, x0 = left, x1 = right, rtl = direction, gap = 6, center }: ParagraphOptions = {}): void {
    const content = styled(text, { bold, rtl });
    const step = lineHeight(size, content.rtl);
    for (const line of type.lines(content, x1 - x0, size)) {
      ensure(step);
      const free = x1 - x0 - type.width(content, line, size);
      drawLine(content, line, x0 + (center ? free / 2 : content.rtl ? free : 0), y, size, color);
      y += step;
    }
    y += gap;
  }

  function code(text: string): void {
    const size = 9.5;
    const inset = 8;
    const content = styled(text, { raw: true });
    const step = lineHeight(size, false);
    for (const line of type.lines(content, right - left - inset * 2, size, { keepIndent: true })) {
      ensure(step);
      doc.rect(left, y, right - left, step + 0.2).fill(CODE_FILL);
      drawLine(content, line, left + inset, y, size);
      y += step;
    }
    y += 8;
  }

  const markerWidth = (text: string) => type.width(styled(text), { start: 0, end: text.length }, 11);

  /** A list item's bullet or number, on the line that comes next. */
  function marker(text: string, indent: number, rtl: boolean): void {
    const x = rtl ? right - indent - markerWidth(text) : left + indent;
    type.draw(styled(text, { rtl }), { start: 0, end: text.length }, { x, baseline: y + lineHeight(11, rtl) / 2 + 11 * 0.35 }, 11, INK);
  }

  return {
    left,
    get right() {
      return right;
    },
    top,
    get bottom() {
      return bottom;
    },
    type,
    get y() {
      return y;
    },
    get count() {
      return count;
    },
    skip: (height: number) => {
      y += height;
    },
    next,
    turn,
    numberPages,
    ensure,
    drawLine,
    paragraph,
    code,
    marker,
    markerWidth,
  };
}

export type Page = ReturnType<typeof createPage>;
