/** Fits and colours every text of a slide, and finds what would not look right. */

import { contrast } from '@agent-vantle/contract/contrast';
import { H, type LayoutContext, type SlideElement, W } from './elements';
import { balance, evenOut, fitText, prep, type TextBox } from './measure';
import { isTooTall, tableEnd } from './tables';

export interface LayoutIssue {
  /** In the finished deck, from 1. */
  slide: number;
  /**
   * Overflow is content too high for its box, overlap is two contents in the same place, bounds is
   * an element that leaves the slide.
   */
  kind: 'overflow' | 'overlap' | 'bounds';
  role: string;
}

/**
 * These roles skip the overlap check alone; overflow and, except for "bg", bounds are still looked
 * for.
 */
const UNCHECKED = new Set(['bg', 'deco', 'panel', 'deco-text', 'credit', 'logo', 'logo-ground']);

const HEADLINES = new Set(['title', 'subtitle', 'heading']);

function background(els: SlideElement[], { t }: LayoutContext): string {
  // The last opaque field that covers the whole slide counts; with only smaller or transparent
  // ones the theme's background is used.
  const field = els.findLast((el) => el.t === 'rect' && el.role === 'bg' && el.x <= 0 && el.y <= 0 && el.w >= W && el.h >= H && !el.transparency);
  return field?.t === 'rect' ? field.fill : t.bg;
}

/** Large text stays readable at a lower contrast. */
const leastContrast = (size: number, bold = false) => (size >= (bold ? 14 : 18) ? 3 : 4.5);

function recolor(box: TextBox, behind: string, { t }: LayoutContext): void {
  // Starts with the theme's text colour and moves on only for a strictly higher contrast, so a tie
  // keeps the earlier one. It replaces only colours below the least contrast: at size 16, 3 for
  // bold text and 4.5 for plain.
  const readable = [t.text, t.bg, 'FFFFFF', '111111'].reduce((best, color) => (contrast(color, behind) > contrast(best, behind) ? color : best));
  const keep = (color: string, bold?: boolean) => (contrast(color, behind) < leastContrast(box.size, bold) ? readable : color);
  box.color = keep(box.color, box.bold);
  for (const run of box.paras.flatMap(({ runs }) => runs)) if (run.color) run.color = keep(run.color, run.bold || box.bold);
}

/** The part of a box that its content covers. */
function covered(el: SlideElement) {
  if (el.t === 'table') return { ...el, h: tableEnd(el) - el.y };
  if (el.t !== 'text') return el;
  const h = Math.min(el.used, el.h);
  // A box 2 high with 0.5 used and set in the middle covers 0.75 to 1.25 from its top. Its empty
  // space may therefore lie over another element without an issue.
  const down = { top: 0, middle: (el.h - h) / 2, bottom: el.h - h }[el.valign];
  return { x: el.x, y: el.y + down, w: el.w, h };
}

function overlap(one: SlideElement, other: SlideElement): boolean {
  const [a, b] = [covered(one), covered(other)];
  // Both directions must share more than 0.05, so edges that merely touch don't count.
  return Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x) > 0.05 && Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y) > 0.05;
}

/** Rather small than not to be read at all. */
const LAST_SIZE = 8;

/** `isLast`: what still doesn't fit can't go on to another slide, and is set smaller than it should be. */
export function finish(els: SlideElement[], context: LayoutContext, isLast = false): Omit<LayoutIssue, 'slide'>[] {
  const behind = background(els, context);
  const boxes = els.filter((el) => el.t === 'text');
  // Fitting comes before recolor, which needs the size to know the least contrast. On the last try
  // an overflowing box is fitted again with a minimum of 8, or its own if that is smaller.
  for (const box of boxes) if (fitText(prep(box, context)).overflow && isLast) fitText(Object.assign(box, { min: Math.min(box.min, LAST_SIZE) }));
  evenOut(boxes);
  for (const box of boxes) if (HEADLINES.has(box.role) || box.align === 'center') balance(box);
  for (const box of boxes) recolor(box, box.on ?? behind, context);

  const checked = els.filter(({ role }) => !UNCHECKED.has(role));
  const tooLong = (el: SlideElement) => (el.t === 'text' ? el.overflow : el.t === 'table' && isTooTall(el));
  const outside = ({ x, y, w, h }: SlideElement) => x < -0.01 || y < -0.01 || x + w > W + 0.01 || y + h > H + 0.01;
  // The slice leaves only later elements, so a pair is compared once, and at least one of the two
  // must be text.
  return [
    ...els.filter(tooLong).map(({ role }) => ({ kind: 'overflow' as const, role })),
    ...checked.flatMap((one, index) =>
      checked
        .slice(index + 1)
        .filter((other) => (one.t === 'text' || other.t === 'text') && overlap(one, other))
        .map((other) => ({ kind: 'overlap' as const, role: `${one.role}/${other.role}` })),
    ),
    ...els.filter((el) => el.role !== 'bg' && outside(el)).map(({ role }) => ({ kind: 'bounds' as const, role })),
  ];
}
