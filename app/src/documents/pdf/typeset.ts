/** Sets styled text in a PDF: picks the fonts, measures, breaks lines, and puts mixed directions into the order they are seen in. */
import bidiFactory, { type EmbeddingLevels } from 'bidi-js';
import { LineBreaker } from 'linebreak';
import * as pdfkit from 'pdfkit';
import helvetica from 'pdfkit/standard-fonts/Helvetica';
import { covers, FACES, type FaceName, faceOf, familiesOf, fontBytes } from '../fonts';
import { type Direction, isRtl, runs, type TextRun } from '../inline';
import { openTypeface, type TypefaceFile } from '../typefaces';

// The writer opens this font with every document, used or not, and would look for it in its own folder.
(pdfkit as unknown as { registerStdFonts(font: unknown): void }).registerStdFonts(helvetica);

const bidi = bidiFactory();
const MAX_WIDTHS = 50_000;
const TAB = '    ';

export type Face = FaceName | TypefaceFile;

export interface StyledText {
  text: string;
  rtl: boolean;
  /** The font of each UTF-16 unit. */
  faces: Face[];
  /** Where each unit leads to, for those in a link. */
  links?: (string | undefined)[];
  /** Which units are crossed out, if any. */
  struck?: boolean[];
  levels: EmbeddingLevels;
}
/** A stretch of a styled text, its end not counted. */
export interface Line {
  start: number;
  end: number;
}
export interface StyleOptions {
  bold?: boolean;
  /** The text is code: no Markdown, a font with equal widths, left to right. */
  raw?: boolean;
  rtl?: Direction;
}

/** In a line that reads from the right, "+966 50 123 4567" would be turned around group by group. */
const numbersWhole = (text: string): string =>
  text.replace(/\+?\d+(?:[ \u00a0\u202f-]\d+)+|\+\d+/g, (number) => `\u200e${number.replace(/\D/g, '\u200e$&\u200e')}`);

export function styled(source: string, { bold = false, raw = false, rtl }: StyleOptions = {}): StyledText {
  const parts = raw ? [{ text: source, code: true } as TextRun] : runs(source);
  let text = '';
  const faces: FaceName[] = [];
  const links: (string | undefined)[] = [];
  const struck: boolean[] = [];
  for (const run of parts) {
    const words = numbersWhole(run.text.replaceAll('\t', TAB).replaceAll('\r', ''));
    const families = familiesOf(words);
    const style = { bold: bold || run.bold, italic: run.italic };
    for (let unit = 0; unit < words.length; unit++) {
      const code = run.code && covers('mono', words.codePointAt(unit)!);
      faces.push(faceOf(code ? 'mono' : families[unit]!, style));
      links.push(run.link);
      struck.push(run.struck === true);
    }
    text += words;
  }
  const right = raw ? false : isRtl(text, rtl);
  return { text, rtl: right, faces, links, struck, levels: bidi.getEmbeddingLevels(text, right ? 'rtl' : 'ltr') };
}

/** Written right to left by the font itself, once it sees such a letter. */
const RTL_LETTER = /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u;
/** They steer the order or the breaks of a text, but a font would draw them. */
const UNSEEN = /[\u00ad\u200b\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff]/g;

function asSeen(text: string, level: number): string {
  const backwards = level % 2 === 1;
  const chars = Array.from(text, (char) => (backwards && bidi.getMirroredCharacter(char)) || char);
  return (RTL_LETTER.test(text) === backwards ? chars : chars.reverse()).join('');
}

const isShipped = (face: Face): face is FaceName => FACES.includes(face as FaceName);

export function createTypesetter(doc: PDFKit.PDFDocument) {
  const registered = new Set<Face>();
  const widths = new Map<string, number>();

  function font(face: Face, size: number): void {
    if (!registered.has(face)) doc.registerFont(face, isShipped(face) ? fontBytes(face) : (openTypeface(face) as unknown as Buffer));
    registered.add(face);
    doc.font(face).fontSize(size);
  }

  /** With a list of features, even an empty one, the writer shapes a text as a whole; else word by word, which is quicker but would leave words that are read from the right in the wrong order. */
  function shaping(text: string, face: Face): { features?: PDFKit.Mixins.OpenTypeFeatures[] } {
    // The code font would draw "=>" and "!=" as one sign; the writer's types know only the list.
    if (face.startsWith('mono')) return { features: { calt: false } as unknown as [] };
    return RTL_LETTER.test(text) ? { features: [] } : {};
  }

  function textWidth(text: string, face: Face, size: number): number {
    const key = `${face} ${size} ${text}`;
    let width = widths.get(key);
    if (width === undefined) {
      font(face, size);
      width = doc.widthOfString(text.replace(UNSEEN, ''), shaping(text, face));
      if (widths.size < MAX_WIDTHS) widths.set(key, width);
    }
    return width;
  }

  function width({ text, faces }: StyledText, { start, end }: Line, size: number): number {
    let total = 0;
    for (let from = start, to = start + 1; from < end; from = to, to++) {
      while (to < end && faces[to] === faces[from]) to++;
      total += textWidth(text.slice(from, to), faces[from]!, size);
    }
    return total;
  }

  /** As much of a text too long for one line as fits, at least one character. */
  function cut(content: StyledText, { start, end }: Line, room: number, size: number): number {
    const next = (at: number) => at + (content.text.codePointAt(at)! > 0xffff ? 2 : 1);
    let to = next(start);
    while (to < end && width(content, { start, end: next(to) }, size) <= room) to = next(to);
    return to;
  }

  function lines(content: StyledText, room: number, size: number, { keepIndent = false } = {}): Line[] {
    const found: Line[] = [];
    let offset = 0;
    for (const hard of content.text.split('\n')) {
      const stop = offset + hard.length;
      const breaks = Array.from(new LineBreaker(hard), ({ position }) => offset + position);
      const skipBlanks = (at: number) =>
        (keepIndent || content.faces[at]?.toString().startsWith('mono')) && at === offset ? at : at + /^ */.exec(content.text.slice(at, stop))![0].length;
      if (hard === '') found.push({ start: offset, end: offset });
      let at = skipBlanks(offset);
      let next = 0;
      while (at < stop) {
        let end = at;
        let total = 0;
        for (; next < breaks.length; next++) {
          const to = breaks[next]!;
          if (to <= at) continue;
          const word = content.text.slice(end, to).trimEnd().length;
          if (total + width(content, { start: end, end: end + word }, size) > room + 0.01) break;
          total += width(content, { start: end, end: to }, size);
          end = to;
        }
        if (end === at) end = cut(content, { start: at, end: breaks[next] ?? stop }, room, size);
        const shown = content.text.slice(at, end).trimEnd().length;
        found.push({ start: at, end: at + shown });
        at = skipBlanks(end);
      }
      offset = stop + 1;
    }
    return found;
  }

  function draw(content: StyledText, { start, end }: Line, at: { x: number; baseline: number }, size: number, color: string): void {
    if (start >= end) return;
    const { text, faces, links, struck, levels } = content;
    const shown = levels.levels.some((level) => level > 0)
      ? bidi.getReorderedIndices(text, levels, start, end - 1).slice(start, end)
      : Array.from({ length: end - start }, (_, index) => start + index);
    let x = at.x;
    for (let from = 0, to = 1; from < shown.length; from = to, to++) {
      const first = shown[from]!;
      const level = levels.levels[first]!;
      const step = level % 2 ? -1 : 1;
      const goesOn = (unit: number) =>
        levels.levels[unit]! % 2 === level % 2 && faces[unit] === faces[first] && links?.[unit] === links?.[first] && struck?.[unit] === struck?.[first];
      while (to < shown.length && shown[to] === shown[to - 1]! + step && goesOn(shown[to]!)) to++;
      const last = shown[to - 1]!;
      const piece = text.slice(Math.min(first, last), Math.max(first, last) + 1);
      const face = faces[first]!;
      font(face, size);
      doc
        .fillColor(color)
        .text(asSeen(piece, level).replace(UNSEEN, ''), x, at.baseline, { ...shaping(piece, face), lineBreak: false, baseline: 'alphabetic' });
      const end = x + textWidth(piece, face, size);
      const link = links?.[first];
      if (link) {
        const below = at.baseline + size * 0.12;
        doc.link(x, at.baseline - size, end - x, size * 1.25, link);
        doc.moveTo(x, below).lineTo(end, below).lineWidth(0.5).stroke(color);
      }
      if (struck?.[first]) {
        const middle = at.baseline - size * 0.28;
        doc
          .moveTo(x, middle)
          .lineTo(end, middle)
          .lineWidth(size * 0.06)
          .stroke(color);
      }
      x = end;
    }
  }

  return { width, lines, draw };
}
