/** What a planned slide is made of, the pieces that layouts share, and which layout a slide gets. */
import { ICONS, type IconName, type IconShape, isIcon } from './icons';
import { evenOut, fitText, type Paragraph, prep, type TextBox, textEl } from './measure';
import { type Chart, type DeckOutline, type LayoutName, type OutlineSlide, type Point, type Stat, type Step, written } from './outline';
import type { MeasuredTable } from './tables';
import type { DeckTheme } from './themes';

/** A slide's width and height, its side margin and the width between, in inches. */
export const W = 13.333;
export const H = 7.5;
export const MARGIN = 0.75;
export const CONTENT = 11.833;

interface Placed {
  role: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

/** A picture ready to draw. */
export interface DeckPicture {
  data: Buffer;
  mime: string;
  /** As it is seen, in pixels. */
  width: number;
  height: number;
  /** The degrees by which its data must be turned clockwise to be seen so. */
  turn?: 0 | 90 | 180 | 270;
  /** A logo or drawing: it is fitted into its place, never cropped to it. */
  whole?: boolean;
  /** What a logo needs behind it to be seen in this deck. */
  ground?: string;
  /** A drawing whose words are no outlines: its own typeface is not in it. */
  lettered?: boolean;
  credit: string;
  alt: string;
  ref?: { path?: string; url?: string };
}

export type RectElement = Placed & { t: 'rect'; fill: string; radius?: number; transparency?: number };
type EllipseElement = Placed & { t: 'ellipse'; fill: string; transparency?: number };
export type LineElement = Placed & { t: 'line'; color: string; width: number };
export type IconElement = Placed & { t: 'icon'; shape: IconShape; fill: string };
export type ChartElement = Placed & {
  t: 'chart';
  chart: Chart;
  /** The language that its numbers are written in. */
  language: string;
  /** The values that its axis covers, where charts on several slides are to be compared. */
  span?: [least: number, most: number];
};
/** `widths` are those of the columns. */
export type TableElement = Placed & { t: 'table' } & MeasuredTable;
export type ImageElement = Placed & { t: 'image'; img: DeckPicture };
export type SlideElement = RectElement | EllipseElement | LineElement | IconElement | TextBox | ChartElement | TableElement | ImageElement;

export interface LayoutContext {
  t: DeckTheme;
  rtl: boolean;
  outline: DeckOutline;
  deckTitle: string;
  number: number;
  sectionNo: number;
  image: DeckPicture | null;
  logo?: DeckPicture;
  /** Every second picture slide has its picture on the other side. */
  flip: boolean;
  /** How many items of this slide earlier parts already show. */
  offset: number;
  /** The slides that show together what was given as one, this one included. */
  run: OutlineSlide[];
  /** Of the deck's texts. */
  language: string;
  icon?: IconName;
}

export type SlideItem = Point | Stat | Step | string[];

/** The most items that one slide of a layout shows. */
export const CAPACITY: Partial<Record<LayoutName, number>> = { agenda: 10, bullets: 6, cards: 4, image: 5, kpi: 4, timeline: 6, process: 5, chart: 4 };

export function itemsOf(layout: LayoutName, { points, stats = [], steps = [], table }: OutlineSlide): SlideItem[] {
  if (layout === 'kpi') return stats;
  if (layout === 'timeline' || layout === 'process') return steps;
  if (layout === 'table') return table?.rows ?? [];
  return layout in CAPACITY ? points : [];
}

const NEEDS: Partial<Record<LayoutName, keyof OutlineSlide>> = {
  chart: 'chart',
  table: 'table',
  kpi: 'stats',
  timeline: 'steps',
  process: 'steps',
  quote: 'quote',
  comparison: 'columns',
  two_column: 'columns',
  full_image: 'image',
  image: 'image',
};

/** The longest points that still make a card. */
const SHORT = 90;
const TITLED = 150;

function fitCards(points: Point[]): boolean {
  const within = (limit: number) => points.every(({ title, text }) => title.length + text.length <= limit);
  if (points.length < 2 || points.length > 4) return false;
  return (points.every(({ title, text }) => title && text) && within(TITLED)) || (points.length < 4 && within(SHORT));
}

export function chooseLayout(slide: OutlineSlide, index: number, count: number): LayoutName {
  const { intent, points, stats, steps, chart, table, quote, columns, image } = slide;
  if (intent !== 'auto') {
    const need = NEEDS[intent];
    const isBare = intent in CAPACITY && !need && !points.length && Boolean(chart || table || stats || steps || quote || columns);
    if (need ? slide[need] : !isBare) return intent;
  }
  if (index === 0 && !chart && !table && !stats && points.length <= 1) return 'title';
  if (chart) return 'chart';
  if (table) return 'table';
  if (stats) return 'kpi';
  if (quote) return 'quote';
  if (steps) return steps.some(({ date }) => date) ? 'timeline' : 'process';
  if (columns) return 'two_column';
  if (image) return points.length ? 'image' : 'full_image';
  if (points.length) return fitCards(points) ? 'cards' : 'bullets';
  return index > 0 && index === count - 1 ? 'closing' : 'section';
}

export const rect = (x: number, y: number, w: number, h: number, fill: string, more: Partial<RectElement> & { role: string }): RectElement => ({
  t: 'rect',
  x,
  y,
  w,
  h,
  fill,
  ...more,
});

export const ellipse = (x: number, y: number, size: number, fill: string, role: string, transparency = 0): SlideElement => ({
  t: 'ellipse',
  x,
  y,
  w: size,
  h: size,
  fill,
  role,
  transparency,
});

/** One paragraph a point; a lead-in stands out before its text. */
export function pointParas(points: Point[], { text: color }: DeckTheme, { bullets = true, headColor = color } = {}): Paragraph[] {
  return points.map(({ title, text }) => ({
    bullet: bullets,
    runs:
      title && text
        ? [{ text: written({ title, text }).slice(0, -text.length), bold: true, color: headColor }, { text }]
        : [{ text: title || text, bold: Boolean(title) }],
  }));
}

/** The headline band; gives where the slide's content starts. */
export function header({ t }: LayoutContext, { title, subtitle }: OutlineSlide, els: SlideElement[]): number {
  els.push(
    rect(MARGIN, 0.62, 0.1, 0.62, t.accent, { role: 'deco' }),
    textEl({ x: 1.07, y: 0.45, w: 11.513, h: 0.98, role: 'title', text: title, face: t.head, bold: true, color: t.text, max: 34, min: 24, valign: 'middle' }),
  );
  if (!subtitle) return 1.8;
  els.push(textEl({ x: 1.07, y: 1.42, w: 11.513, h: 0.5, role: 'subtitle', text: subtitle, face: t.body, color: t.muted, max: 18, min: 16 }));
  return 2.15;
}

export function footer({ t, number, deckTitle, logo }: LayoutContext, els: SlideElement[]): void {
  const line = { y: 6.95, h: 0.3, role: 'footer', face: t.body, color: t.muted, max: 12, min: 12 };
  els.push(textEl({ ...line, role: 'page', x: 11.583, w: 1, text: String(number), align: 'right' }));
  if (logo) els.push(...logoEls(logo, [9.9, 6.87, 1.6, 0.4], [1, 0.5]));
  if (deckTitle) els.push(textEl({ ...line, x: MARGIN, w: 7, text: deckTitle }));
}

export function badge(number: number, x: number, y: number, size: number, { t }: LayoutContext, fill = t.accent, color = t.onAccent): SlideElement[] {
  return [
    ellipse(x, y, size, fill, 'deco'),
    textEl({
      x,
      y,
      w: size,
      h: size,
      role: 'deco-text',
      text: String(number),
      face: t.head,
      bold: true,
      color,
      max: Math.round(size * 30),
      min: 12,
      align: 'center',
      valign: 'middle',
      on: fill,
    }),
  ];
}

export function iconEl(icon: string, x: number, y: number, size: number, color: string, disc: string): SlideElement[] {
  const inner = 0.52 * size;
  const shape = isIcon(icon) ? ICONS[icon] : (icon as IconShape);
  return [ellipse(x, y, size, disc, 'deco'), { t: 'icon', shape, x: x + 0.24 * size, y: y + 0.24 * size, w: inner, h: inner, fill: color, role: 'deco' }];
}

type Box = [x: number, y: number, w: number, h: number];

/** A picture as large as fits into the box with all of it, at the given sides of what is left. */
function wholeEl(img: DeckPicture, [x, y, w, h]: Box, [across, down] = [0.5, 0.5], role = 'media'): ImageElement {
  const scale = Math.min(w / img.width, h / img.height);
  const [width, height] = [img.width * scale, img.height * scale];
  return { t: 'image', x: x + (w - width) * across, y: y + (h - height) * down, w: width, h: height, img, role };
}

export function logoEls(logo: DeckPicture, box: Box, sides: [across: number, down: number]): SlideElement[] {
  const shown = wholeEl(logo, box, sides, 'logo');
  const { x, y, w, h } = shown;
  const rim = 0.08;
  return [...(logo.ground ? [rect(x - rim, y - rim, w + 2 * rim, h + 2 * rim, logo.ground, { role: 'logo-ground', radius: 0.06 })] : []), shown];
}

/** The air around a drawing that has the place of a photo. */
const AIR = 0.5;

export function imageEl({ t, image }: LayoutContext, x: number, y: number, w: number, h: number, role = 'media'): SlideElement[] {
  if (!image) return [rect(x, y, w, h, t.surface, { role: 'bg' })];
  const els: SlideElement[] = image.whole
    ? [rect(x, y, w, h, image.ground ?? t.surface, { role: 'bg' }), wholeEl(image, [x + AIR, y + AIR, w - 2 * AIR, h - 2 * AIR])]
    : [{ t: 'image', x, y, w, h, img: image, role }];
  if (image.credit) {
    const line = { x: x + 0.15, y: y + h - 0.36, w: w - 0.3, h: 0.3, role: 'credit', text: image.credit };
    // White words need something dark behind them on any photo.
    els.push(rect(x, y + h - 0.42, w, 0.42, '000000', { role: 'deco', transparency: 40 }));
    els.push(textEl({ ...line, face: t.body, color: 'FEFEFE', max: 12, min: 12, on: '000000' }));
  }
  return els;
}

/** Brings the text of cards up to the longest of their headings, so that all of them begin on one line. */
export function tuck(els: SlideElement[], context: LayoutContext): void {
  const boxes = els.filter((el) => el.t === 'text');
  const heads = boxes.filter(({ role }) => role === 'heading');
  if (!heads.length) return;
  for (const head of heads) fitText(prep(head, context));
  evenOut(heads);
  const end = heads[0].y + Math.max(...heads.map(({ used }) => used)) + 0.12;
  for (const body of boxes.filter(({ role, y }) => role === 'body' && y > end)) {
    body.h += body.y - end;
    body.y = end;
    // Text never stands out over its heading.
    body.max = Math.min(body.max, heads[0].size);
    body.min = Math.min(body.min, body.max);
  }
  for (const head of heads) head.h = Math.min(head.h, end - head.y);
}

/** Short panels shrink to their content, and all of it stands in the middle of the area. */
export function compact(els: SlideElement[], top: number, height: number, context: LayoutContext): void {
  const inside = els.filter((el) => el.y >= top - 0.001);
  const bottoms = inside.filter((el) => el.t === 'text').map((box) => box.y + (box.role === 'body' ? fitText(prep(box, context)).used : box.h));
  const content = Math.max(2.8, Math.max(top, ...bottoms) - top + 0.4);
  if (content >= height - 0.2) return;
  for (const el of inside) {
    if (el.role === 'panel') el.h = top + content - el.y;
    if (el.role === 'body') el.h = Math.min(el.h, top + content - el.y - 0.2);
    el.y += (height - content) / 2;
  }
}

/** A few short points get more air between them instead of an empty half below. */
export function spread(boxes: TextBox[], context: LayoutContext): void {
  for (const box of boxes) fitText(prep(box, context));
  const gaps = boxes.map(({ paras, h, used }) => ((h * 0.7 - used) * 72) / Math.max(1, paras.length - 1));
  const extra = Math.min(12, ...gaps);
  if (extra > 0) for (const box of boxes) box.after += extra;
}
