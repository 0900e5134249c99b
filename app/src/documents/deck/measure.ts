/** Estimates text widths without any font file, wraps text, and finds the largest type size that fits a box. */
import { sampleWidth } from '../typefaces';

/** The advance widths of the printable ASCII characters, in thousandths of the type size. */
const ASCII = [
  278, 278, 355, 556, 556, 889, 667, 191, 333, 333, 389, 584, 278, 333, 278, 278, 556, 556, 556, 556, 556, 556, 556, 556, 556, 556, 278, 278, 584, 584, 584,
  556, 1015, 667, 667, 722, 722, 667, 611, 778, 722, 278, 500, 667, 556, 833, 722, 778, 667, 778, 722, 667, 611, 722, 667, 944, 667, 667, 611, 278, 278, 278,
  469, 556, 333, 556, 556, 500, 556, 556, 278, 556, 556, 222, 222, 500, 222, 833, 556, 556, 556, 556, 333, 500, 278, 556, 500, 722, 500, 500, 500, 334, 260,
  334, 584,
];
export const ARABIC = /[\u0600-\u06FF\u0750-\u077F\u08A0-\u08FF\uFB50-\uFDFF\uFE70-\uFEFF]/;
/** East Asian characters, and half of a character outside the basic plane. */
const WIDE = /[\u1100-\u115F\u2E80-\uA4CF\uAC00-\uD7A3\uF900-\uFAFF\uFE30-\uFE4F\uFF00-\uFF60\uFFE0-\uFFE6\uD800-\uDFFF]/;

const FACE: Record<string, number> = { Calibri: 0.93, Georgia: 1.1, 'Trebuchet MS': 1.03, Arial: 1.02 };
const OTHER_FACE = 1.05;
const BOLD = 1.08;

/** How far a bulleted paragraph stands in, in inches. */
export const BULLET_INDENT = 0.34;

export interface TextRun {
  text: string;
  bold?: boolean;
  color?: string;
}

export interface Paragraph {
  runs: TextRun[];
  bullet?: boolean;
  /** Space after it, in points. */
  after?: number;
}

export interface TextBox {
  t: 'text';
  x: number;
  y: number;
  w: number;
  h: number;
  role: string;
  text?: string;
  paras: Paragraph[];
  face: string;
  bold?: boolean;
  italic?: boolean;
  color: string;
  /** The largest and smallest type size to try, in whole points. */
  max: number;
  min: number;
  align: 'left' | 'center' | 'right';
  valign: 'top' | 'middle' | 'bottom';
  after: number;
  /** Line height as a multiple of the type size. */
  lh: number;
  /** The colour behind the box, when it isn't the slide's background. */
  on?: string;
  /** Boxes of one name on a slide are set in one size. */
  peers?: string;
  rtl?: boolean;
  /** Set by fitting: the size in points, each paragraph's lines, the height they take in inches. */
  size: number;
  lines: string[][];
  used: number;
  overflow: boolean;
  /** Whether a word is longer than a line and was cut. */
  cut: boolean;
}

type GivenBox = Pick<TextBox, 'x' | 'y' | 'w' | 'h' | 'role' | 'face' | 'color' | 'max' | 'min'> & Partial<TextBox>;

export const textEl = (given: GivenBox): TextBox => ({
  t: 'text',
  valign: 'top',
  align: 'left',
  after: 0,
  lh: 1.25,
  paras: [{ runs: [{ text: given.text ?? '' }] }],
  size: given.max,
  lines: [],
  used: 0,
  overflow: false,
  cut: false,
  ...given,
});

export function charEm(char: string): number {
  const unit = char.charCodeAt(0);
  if (unit >= 32 && unit <= 126) return ASCII[unit - 32] / 1000;
  if (unit >= 0x300 && unit <= 0x36f) return 0;
  if (ARABIC.test(char[0])) return 0.5;
  return WIDE.test(char[0]) ? 1 : 0.6;
}

/** How wide a typeface runs beside others; where it isn't installed, another stands in for a narrow one. */
export function widthOf(face: string): number {
  if (!(face in FACE)) {
    const sample = sampleWidth(face);
    FACE[face] = Math.max(OTHER_FACE, sample ? sample.width / ems(sample.text) : 0);
  }
  return FACE[face]!;
}

const inchesPerEm = (face: string, size: number, bold = false) => (widthOf(face) * (bold ? BOLD : 1) * size) / 72;

const ems = (text: string) => Array.from(text).reduce((sum, char) => sum + charEm(char), 0);

export const textWidth = (text: string, face: string, size: number, bold = false): number => ems(text) * inchesPerEm(face, size, bold);

/** Characters of scripts that write no spaces; a line may end after each, but not begin with closing marks. */
const UNSPACED = /[\u2E80-\uA4CF\uF900-\uFAFF\uFF00-\uFF60]|\p{Script=Han}/u;
const CLOSING = /[\u3001\u3002\u3005\u3009\u300B\u300D\u300F\u3011\u3015\u3017\u30FB\u30FC\uFF01\uFF09\uFF0C\uFF0E\uFF1A\uFF1B\uFF1F\uFF5D,.!?;:)\]}%]/;
const OPENING = /[\u3008\u300A\u300C\u300E\u3010\u3014\u3016\uFF08\uFF5B([{]/;

/** The pieces that stay together on a line, each with whether a blank stands before it. */
function pieces(text: string): { text: string; spaced: boolean }[] {
  return text
    .split(/ +/)
    .filter(Boolean)
    .flatMap((word) => {
      if (!UNSPACED.test(word)) return [{ text: word, spaced: true }];
      const parts: string[] = [];
      let last = '';
      for (const char of word) {
        const breaks = UNSPACED.test(last) || UNSPACED.test(char);
        if (!last || (breaks && !CLOSING.test(char) && !OPENING.test(last))) parts.push(char);
        else parts[parts.length - 1] += char;
        last = char;
      }
      return parts.map((part, index) => ({ text: part, spaced: index === 0 }));
    });
}

export function wrap(text: string, width: number, face: string, size: number, bold = false): { lines: string[]; broken: boolean } {
  const room = width / inchesPerEm(face, size, bold);
  const lines: string[] = [];
  let broken = false;
  for (const hard of text.split('\n')) {
    let line = '';
    let taken = 0;
    for (let { text: word, spaced } of pieces(hard)) {
      let need = ems(word);
      const joint = line && spaced ? ' ' : '';
      if (taken + ems(joint) + need <= room) {
        line += joint + word;
        taken += ems(joint) + need;
        continue;
      }
      if (line) lines.push(line);
      while (need > room && Array.from(word).length > 1) {
        broken = true;
        const chars = Array.from(word);
        let cut = 1;
        let part = charEm(chars[0]);
        while (cut < chars.length - 1 && part + charEm(chars[cut]) <= room) part += charEm(chars[cut++]);
        lines.push(chars.slice(0, cut).join(''));
        word = chars.slice(cut).join('');
        need = ems(word);
      }
      broken ||= need > room;
      line = word;
      taken = need;
    }
    lines.push(line);
  }
  return { lines, broken };
}

const textOf = ({ runs }: Paragraph) => runs.map((run) => run.text).join('');
const isBold = (box: TextBox, { runs }: Paragraph) => box.bold === true || runs.every((run) => run.bold);

function measureText(box: TextBox, size: number): { lines: string[][]; height: number; broken: boolean } {
  let height = 0;
  let broken = false;
  const lines = box.paras.map((para, index) => {
    const width = (box.w - (para.bullet ? BULLET_INDENT : 0)) * 0.96;
    const wrapped = wrap(textOf(para), width, box.face, size, isBold(box, para));
    broken ||= wrapped.broken;
    height += (wrapped.lines.length * size * box.lh) / 72;
    if (index < box.paras.length - 1) height += (para.after ?? box.after) / 72;
    return wrapped.lines;
  });
  return { lines, height, broken };
}

/** How many points below its smallest size a box may go when that keeps a word whole. */
const WORD_ROOM = 3;

export function fitText(box: TextBox): TextBox {
  const at = (size: number) => ({ size, ...measureText(box, size) });
  const fits = ({ height, broken }: { height: number; broken: boolean }) => !broken && height <= box.h + 0.001;
  const sizes = Array.from({ length: box.max - box.min + 1 + WORD_ROOM }, (_, index) => box.max - index);
  const least = at(box.min);
  let found = least;
  for (const size of sizes) {
    // Below the smallest size only a cut word is a reason to go on.
    if (size < box.min && !least.broken) break;
    const tried = at(size);
    if (!fits(tried)) continue;
    found = tried;
    break;
  }
  const { size, lines, height, broken } = found;
  return Object.assign(box, { size, lines, used: height, overflow: height > box.h + 0.001, cut: broken });
}

/** Right-to-left decks are set in one face, with room for marks above and below the letters. */
export function prep(box: TextBox, { rtl }: { rtl: boolean }): TextBox {
  return rtl ? Object.assign(box, { rtl, face: 'Arial', lh: Math.max(box.lh, 1.45) }) : box;
}

/** Cards beside each other read as one row only when their texts have one size. */
export function evenOut(boxes: TextBox[]): void {
  const smallest = new Map<string, number>();
  for (const { peers, size } of boxes) if (peers) smallest.set(peers, Math.min(size, smallest.get(peers) ?? size));
  for (const box of boxes) {
    const size = smallest.get(box.peers ?? '') ?? box.size;
    if (size >= box.size) continue;
    const { lines, height } = measureText(box, size);
    Object.assign(box, { size, lines, used: height });
  }
}

/** Narrows a text of several lines until they are about equally long, so that no word stands alone on the last. */
export function balance(box: TextBox): void {
  if (box.cut || box.lines.every((lines) => lines.length < 2)) return;
  let least = box.w;
  let { lines } = box;
  for (let w = box.w - 0.1; w > 0.5; w -= 0.1) {
    const narrower = measureText({ ...box, w }, box.size);
    if (narrower.broken || narrower.lines.some((para, index) => para.length > box.lines[index].length)) break;
    least = w;
    lines = narrower.lines;
  }
  const spare = box.w - least;
  Object.assign(box, { lines, w: least, x: box.x + { left: 0, center: spare / 2, right: spare }[box.align] });
}
