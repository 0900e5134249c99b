/** Sets the planner's lines on a PDF page: each at its place, in its colours, all of a box in one size. */
import bidiFactory from 'bidi-js';
import { faceOf, familiesOf } from '../../fonts';
import { createTypesetter, type StyledText } from '../../pdf/typeset';
import { type OwnFiles, openTypeface, type TypefaceFile, typefaceFiles } from '../../typefaces';
import type { SlideElement } from '../elements';
import { BULLET_INDENT, type Paragraph, type TextBox } from '../measure';

/**
 * Finds the planner's lines again in the paragraphs' runs, so that each piece keeps its run's
 * colour and weight, and sets them on the page. A caller first asks for the factors of a slide's
 * boxes, then hands each box its factor when it is drawn. Measuring and drawing prepare text in
 * the same way, with the same faces and directions, so a measured width holds for what is drawn.
 * The typeface files found are kept for the setter's whole life.
 */
export const PT = 72;
const bidi = bidiFactory();

export interface Look {
  bold?: boolean;
  italic?: boolean;
  rtl?: boolean;
  /** Else that of the deck's running text. */
  face?: string;
}

interface Segment extends Look {
  text: string;
  color: string;
}

interface SetLine {
  segments: Segment[];
  size: number;
  /** The height it takes, and the space after it, in points before shrinking. */
  height: number;
  after: number;
  indent: number;
  bullet: boolean;
}

/** The runs' shares of a stretch of the paragraph's text. */
function shares({ runs }: Paragraph, from: number, to: number, box: TextBox): Segment[] {
  const segments: Segment[] = [];
  let start = 0;
  for (const run of runs) {
    // The bounds are held at 0 because slice counts negative ones from the end. For the stretch 3
    // to 8 of "Hello " and "world", the first run gives "lo " and the second "wo".
    const text = run.text.slice(Math.max(0, from - start), Math.max(0, to - start));
    const look = { bold: run.bold || box.bold, italic: box.italic, rtl: box.rtl, face: box.face };
    if (text) segments.push({ text, color: run.color ?? box.color, ...look });
    start += run.text.length;
  }
  return segments;
}

function linesOf(box: TextBox): SetLine[] {
  return box.paras.flatMap((para, paraIndex) => {
    const text = para.runs.map((run) => run.text).join('');
    const lines = box.lines[paraIndex] ?? [];
    let at = 0;
    return lines.map((line, index) => {
      // The planner's lines have one blank where the text may have several.
      const words = new RegExp(line.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/ /g, ' +'), 'g');
      // The search goes on where the last line ended, so a repeated word is found in its own
      // place: in "a  b a", the line "a b" ends at 4 and the next line "a" is found at 5, not at
      // 0.
      words.lastIndex = at;
      const found = words.exec(text);
      const start = found?.index ?? 0;
      const end = found ? words.lastIndex : line.length;
      if (found) at = end;
      // Space follows a paragraph's last line only, and none follows the last paragraph of the
      // box.
      const last = index === lines.length - 1 && paraIndex < box.paras.length - 1;
      return {
        segments: shares(para, start, end, box),
        size: box.size,
        height: box.size * box.lh,
        after: last ? (para.after ?? box.after) : 0,
        indent: para.bullet ? BULLET_INDENT * PT : 0,
        bullet: para.bullet === true && index === 0,
      };
    });
  });
}

export function createSetter(doc: PDFKit.PDFDocument, running: string, own?: OwnFiles) {
  const type = createTypesetter(doc);
  const known = new Map<string, TypefaceFile[]>();

  function filesOf(face: string, look: Look): TypefaceFile[] {
    const key = `${face} ${look.bold} ${look.italic}`;
    const files = known.get(key) ?? typefaceFiles(face, look, own);
    known.set(key, files);
    return files;
  }

  function styled(text: string, { rtl = false, face = running, ...look }: Look): StyledText {
    const files = filesOf(face, look);
    // Picks a face for each place in the text: for Latin, the first file of the wanted typeface
    // that has the glyph, and otherwise the general face of that family.
    const faces = familiesOf(text).map((family, unit) => {
      const code = text.codePointAt(unit)!;
      return (family === 'latin' && files.find((file) => openTypeface(file)!.hasGlyphForCodePoint(code))) || faceOf(family, look);
    });
    return { text, rtl, faces, levels: bidi.getEmbeddingLevels(text, rtl ? 'rtl' : 'ltr') };
  }

  const whole = ({ text }: StyledText) => ({ start: 0, end: text.length });

  function width(text: string, size: number, look: Look = {}): number {
    const content = styled(text, look);
    return type.width(content, whole(content), size);
  }

  const lineWidth = (segments: Segment[], size: number) => segments.reduce((sum, segment) => sum + width(segment.text, size, segment), 0);

  function draw(text: string, at: { x: number; baseline: number }, size: number, color: string, look: Look = {}): void {
    const content = styled(text, look);
    doc.fillOpacity(1);
    type.draw(content, whole(content), at, size, `#${color}`);
  }

  /** How much the box's lines must shrink, as the fonts here run wider than those the planner reckoned with. */
  const shrink = (box: TextBox) =>
    Math.min(1, ...linesOf(box).map(({ segments, size, indent }) => (box.w * PT - indent) / Math.max(1, lineWidth(segments, size))));

  /** One factor for the boxes that go together on a slide. */
  function factors(els: SlideElement[]): Map<TextBox, number> {
    const boxes = els.filter((el) => el.t === 'text');
    const own = new Map(boxes.map((box) => [box, shrink(box)]));
    // Boxes without peers stand alone; comparing their missing values would join them all into one
    // group.
    const among = (box: TextBox) => (box.peers ? boxes.filter(({ peers }) => peers === box.peers) : [box]);
    // The smallest factor wins: if one box needs 0.9 and its peer fits at 1, both are set at 0.9.
    return new Map(boxes.map((box) => [box, Math.min(...among(box).map((peer) => own.get(peer)!))]));
  }

  function textBox(box: TextBox, factor: number): void {
    const lines = linesOf(box);
    // Only the lines shrink; the space after paragraphs stays as planned.
    const height = lines.reduce((sum, line) => sum + line.height * factor + line.after, 0);
    // May be negative when the text is too tall: it then runs over at both ends if centred, and at
    // the top if it stands at the bottom.
    const free = box.h * PT - height;
    let top = box.y * PT + { top: 0, middle: free / 2, bottom: free }[box.valign];
    for (const line of lines) {
      const size = line.size * factor;
      const step = line.height * factor;
      // Puts the letters about the middle of the line: at size 20 and a step of 24, the baseline
      // lies 12 + 7 = 19 points below the top.
      const baseline = top + step / 2 + size * 0.35;
      const left = box.x * PT + (box.rtl ? 0 : line.indent);
      const right = (box.x + box.w) * PT - (box.rtl ? line.indent : 0);
      const room = right - left - lineWidth(line.segments, size);
      let x = left + { left: 0, center: room / 2, right: room }[box.align];
      // The pen moves from left to right, so in right-to-left text the segment read last has to be
      // drawn first.
      for (const segment of box.rtl ? line.segments.toReversed() : line.segments) {
        draw(segment.text, { x, baseline }, size, segment.color, segment);
        x += width(segment.text, size, segment);
      }
      if (line.bullet) {
        const side = 0.32 * size;
        const at = (line.indent - side) / 2 - (box.rtl ? 2 : 4);
        // A square centred on the line's middle, which lies 0.35 of the size above the baseline.
        // It stands within the indent, on the side where reading starts.
        doc.rect(box.rtl ? right + at : box.x * PT + at, baseline - 0.35 * size - side / 2, side, side).fill(`#${box.color}`);
      }
      top += step + line.after;
    }
  }

  return { width, draw, factors, textBox };
}

export type Setter = ReturnType<typeof createSetter>;
