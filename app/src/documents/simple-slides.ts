/** Writes a plain presentation from titles, points, texts, tables and pictures, without any design work. */
import { type DeckPicture, rect, type SlideElement } from './deck/elements';
import { fitText, type Paragraph, type TextBox, textEl, textWidth } from './deck/measure';
import type { DrawnSlide } from './deck/plan';
import { renderPptx } from './deck/pptx/render';
import { middleOf } from './deck/spread';
import { isTooTall } from './deck/tables';
import { THEMES } from './deck/themes';
import { loadPicture } from './drawings';
import { fit } from './images';
import { isRtl, plain } from './inline';
import { DocError, writeInProject } from './paths';
import { columnWidths } from './tables';
import { xmlText } from './xml-text';

/**
 * Counts the slides that are given. goingOn can turn one of them into several, so the finished
 * presentation may hold more than this.
 */
const MAX_SLIDES = 300;
const [WIDTH, HEIGHT, MARGIN] = [13.333, 7.5, 0.6];
const FULL = WIDTH - 2 * MARGIN;
/**
 * What two columns share once both outer margins and a gap of one margin between them are taken
 * off: 13.333 - 1.8 = 11.533.
 */
const HALVES = WIDTH - 3 * MARGIN;
/** Black on white; the accent is behind a table's header. */
const LOOK = { ...THEMES.ink, surface: 'FFFFFF', text: '1F1E1C', muted: '57534E', accent: 'EDEBE7', onAccent: '1F1E1C', head: 'Arial', body: 'Arial' };

export interface SimpleSlide {
  title?: string;
  subtitle?: string;
  bullets?: string[];
  text?: string;
  table?: unknown[][];
  image?: string;
  notes?: string;
}

const shown = (text: unknown): string => xmlText(plain(text));
/** Smaller letters are for the next slide. */
const LEAST = 16;
/**
 * Only for finding the reading direction. Table cells and notes are left out, so a slide with
 * nothing but a table gives an empty text here.
 */
const wordsOf = ({ title, subtitle, text, bullets }: SimpleSlide): string => [title, subtitle, text, ...(bullets ?? [])].filter(Boolean).join(' ');

type Box = Pick<TextBox, 'x' | 'y' | 'w' | 'h'>;

/** What a slide shows; `isPart` where its table goes on on others. */
type Content = SimpleSlide & { isPart?: boolean };

/**
 * Lays out one slide in one of three ways: a centred title, one block over the full width, or
 * words beside a picture. Of bullets, text and table only the first that is filled is drawn, so
 * goingOn hands them over one at a time. Nothing is cut here: text that doesn't fit is only
 * marked, and goingOn decides what to divide.
 */
async function elementsOf({ title, subtitle, bullets, text, table, image, isPart }: Content, rtl: boolean): Promise<SlideElement[]> {
  const align = rtl ? 'right' : 'left';
  /** As large as fits, and no larger than `max`. */
  const words = (role: string, box: Box, max: number, content: string | Paragraph[], style: Partial<TextBox> = {}): TextBox => {
    const paras = typeof content === 'string' ? [{ runs: [{ text: content }] }] : content;
    // `style` comes last so that it can replace the colour and alignment set before it. The floor
    // of 8 lies below LEAST on purpose: body text between the two gets divided by goingOn, and
    // keeps its small letters only where it can't be.
    return fitText(textEl({ role, ...box, face: 'Arial', color: LOOK.text, max, min: 8, align, paras, ...style }));
  };
  const written = Boolean(bullets?.length || text || table?.length);
  if (!written && !image) {
    const middle = { align: 'center', valign: 'middle' } as const;
    return [
      words('title', { x: MARGIN, y: 2.4, w: FULL, h: 1.4 }, 40, title ?? '', { ...middle, bold: true }),
      ...(subtitle ? [words('subtitle', { x: MARGIN, y: 3.9, w: FULL, h: 1 }, 22, subtitle, { align: 'center', color: LOOK.muted })] : []),
    ];
  }
  const els: SlideElement[] = title ? [words('title', { x: MARGIN, y: 0.35, w: FULL, h: 1 }, 30, title, { bold: true, valign: 'middle' })] : [];
  // A title ends at 0.35 + 1 = 1.35, so the content starts just below it and has 7.5 - 1.5 - 0.5 =
  // 5.5 of height; without a title it has 6.5.
  const y = title ? 1.5 : 0.5;
  const h = HEIGHT - y - 0.5;
  const split = written && Boolean(image);
  const w = split ? HALVES * 0.55 : FULL;
  // Beside a picture, words stand where reading begins: on the left from 0.6 to 6.943, or flush
  // with the right margin for right-to-left text. `left` below mirrors this for the picture.
  const x = split && rtl ? WIDTH - MARGIN - w : MARGIN;
  if (bullets?.length) {
    const points = bullets.map((point) => ({ runs: [{ text: point }], bullet: true }));
    els.push(words('body', { x, y, w, h }, 20, points, { after: 8 }));
  } else if (text) els.push(words('body', { x, y, w, h }, 20, text));
  else if (table?.length) {
    // Rows may differ in length. All are filled up with empty cells to the longest one, and the
    // first row becomes the header.
    const count = Math.max(...table.map((row) => row.length));
    const [columns = [], ...rows] = table.map((row) => Array.from({ length: count }, (_, column) => String(row[column] ?? '')));
    const widths = columnWidths([columns, ...rows], w, (cell) => textWidth(cell, 'Arial', 14, true) + 0.25);
    els.push({ t: 'table', role: 'media', x, y, w, h, columns, rows, widths, face: 'Arial', isPart });
  }
  if (image) {
    const picture = await loadPicture(image);
    const room = split ? HALVES - w : FULL;
    const left = split && !rtl ? WIDTH - MARGIN - room : MARGIN;
    // The room goes in as hundredths and the result is divided by 100 again: beside words under a
    // title it is about 519 by 550. The picture is then centred across its room but stays at the
    // top of it.
    const size = fit(picture, { maxWidth: room * 100, maxHeight: h * 100 });
    const img: DeckPicture = { ...picture, credit: '', alt: title ?? '' };
    els.push({ t: 'image', role: 'media', x: left + (room - size.width / 100) / 2, y, w: size.width / 100, h: size.height / 100, img });
  }
  return els;
}

/** The slide's texts as they are read. */
const read = ({ title, subtitle, bullets, text, table, ...rest }: SimpleSlide): SimpleSlide => ({
  ...rest,
  ...(title && { title: shown(title) }),
  ...(subtitle && { subtitle: shown(subtitle) }),
  ...(bullets && { bullets: bullets.map(shown) }),
  ...(text && { text: shown(text) }),
  ...(table && { table: table.map((row) => row.map(shown)) }),
});

/** A text in two, at the end of a sentence or word. */
const inTwo = (text: string): string[] => {
  const at = middleOf(text);
  return [text.slice(0, at).trim(), text.slice(at).trim()].filter(Boolean);
};

function smaller({ bullets, text, table, ...rest }: Content): Content[] {
  // The first half takes the odd item: five become three and two. Empty halves are dropped, so a
  // single item gives one part, which tells goingOn that nothing was divided.
  const half = <T>(items: T[]) => [items.slice(0, Math.ceil(items.length / 2)), items.slice(Math.ceil(items.length / 2))].filter((some) => some.length > 0);
  if (bullets?.length) return half(bullets.length > 1 ? bullets : inTwo(bullets[0]!)).map((some) => ({ ...rest, bullets: some }));
  if (text) return inTwo(text).map((some) => ({ ...rest, text: some }));
  const [columns = [], ...rows] = (table ?? []) as string[][];
  // Each part repeats the header row, without which the rows on later slides couldn't be
  // understood.
  if (rows.length > 1) return half(rows).map((some) => ({ ...rest, table: [columns, ...some], isPart: true }));
  // A single row that is still too tall becomes points: columns "Name" and "Note" with "Ann" and a
  // long text give "Name: Ann" and "Note: ...". Those can be divided further, as a row can't.
  return [{ ...rest, bullets: (rows[0] ?? []).map((cell, index) => [columns[index], cell].filter(Boolean).join(': ')).filter(Boolean) }];
}

/** Whatever one slide has no room for goes on to the next. */
async function goingOn(given: SimpleSlide, rtl: boolean): Promise<SlideElement[][]> {
  const { bullets, text, table, image, ...rest } = read(given);
  const contents: SimpleSlide[] = [...(bullets?.length ? [{ bullets }] : []), ...(text ? [{ text }] : []), ...(table?.length ? [{ table }] : [])];
  // Title and notes go with every content, the picture only with the first. A slide without any
  // content still gets one entry, so that its title or picture is drawn.
  const waiting = (contents.length > 0 ? contents : [{}]).map((content, index): Content => ({ ...rest, ...content, ...(image && index === 0 && { image }) }));
  const done: SlideElement[][] = [];
  // A queue whose parts go back to its front, which keeps the reading order: nine points become
  // five and four, and if the five are still too many, three and two come before the four.
  for (let slide = waiting.shift(); slide; slide = waiting.shift()) {
    const els = await elementsOf(slide, rtl);
    // Only body text and tables count. A long title just gets smaller, since dividing the content
    // wouldn't help it.
    const isFull = els.some((el) => (el.t === 'text' ? el.role === 'body' && (el.overflow || el.size < LEAST) : el.t === 'table' && isTooTall(el)));
    const parts = isFull ? smaller(slide) : [];
    // A single word can't be divided.
    if (parts.length > 1 || (parts.length === 1 && slide.table)) waiting.unshift(...parts);
    else done.push(els);
  }
  return done;
}

export async function createPptx(output: string, { title, rtl, slides }: { title?: string; rtl?: unknown; slides?: SimpleSlide[] }): Promise<string> {
  if (!Array.isArray(slides) || slides.length === 0) throw new DocError('Give slides: [{ title, bullets | text | table | image, notes }].');
  if (slides.length > MAX_SLIDES) throw new DocError(`Keep a presentation to ${MAX_SLIDES} slides or fewer.`);
  // Only a real boolean forces the direction; with anything else the words decide, for the deck as
  // a whole and again for each slide.
  const forced = typeof rtl === 'boolean' ? rtl : undefined;
  const deckRtl = isRtl(slides.map(wordsOf).join(' '), forced);
  const planned: DrawnSlide[] = [];
  for (const slide of slides) {
    const own = isRtl(wordsOf(slide), forced);
    for (const els of await goingOn(slide, own))
      planned.push({ els: [rect(0, 0, WIDTH, HEIGHT, LOOK.bg, { role: 'bg' }), ...els], notes: xmlText(slide.notes ?? ''), rtl: own });
  }
  // Written only once every slide is drawn and rendered, so an error on the way leaves no
  // half-made presentation.
  writeInProject(output, await renderPptx({ theme: 'ink', t: LOOK, rtl: deckRtl, slides: planned }, { title: xmlText(title ?? ''), author: '' }));
  return `${planned.length} slide(s)`;
}
