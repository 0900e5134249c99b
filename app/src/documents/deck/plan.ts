/** From a cleaned outline to finished slides: theme, direction, layouts, splitting, numbering. */
import { finish, type LayoutIssue } from './checks';
import { CAPACITY, chooseLayout, type DeckPicture, footer, H, itemsOf, type LayoutContext, rect, type SlideElement, type SlideItem, W } from './elements';
import { LAYOUTS } from './layouts';
import { ARABIC } from './measure';
import { DeckError, type DeckOutline, type LayoutName, type OutlineSlide } from './outline';
import { tableChunks } from './tables';
import { type DeckTheme, themeOf } from './themes';

export interface PlannedSlide {
  layout: LayoutName;
  /** In drawing order. */
  els: SlideElement[];
  notes: string;
  /** The outline slide it comes from, from 0. */
  source: number;
  /** Which part of that slide, from 1; 0 when it is the whole. */
  part: number;
  /** Where the slide is read in another direction than the deck. */
  rtl?: boolean;
}

export interface DeckPlan {
  /** The theme's name, or that of the brand or style in its place. */
  theme: string;
  t: DeckTheme;
  rtl: boolean;
  slides: PlannedSlide[];
  /** What the planner changed on its own, in sentences. */
  fixes: string[];
  issues: LayoutIssue[];
}

const NO_FOOTER = new Set<LayoutName>(['title', 'section', 'closing', 'full_image', 'quote', 'image']);
const NEVER_EMPTY = new Set<LayoutName>(['title', 'section', 'closing', 'quote', 'full_image']);
const NOT_CONTENT = new Set(['title', 'subtitle', 'footer', 'page', 'deco-text']);
/** Splitting can turn a few long tables into a deck that nobody opens. */
const MAX_FINISHED = 500;
/** How often text that doesn't fit may halve a part. */
const MAX_DEPTH = 3;

function runsRtl({ title, direction, slides }: DeckOutline): boolean {
  if (direction !== 'auto') return direction === 'rtl';
  const texts = slides.flatMap((slide) => [slide.title, slide.subtitle, ...slide.points.flatMap((point) => [point.title, point.text])]);
  const text = [title, ...texts].join(' ');
  const arabic = text.match(new RegExp(ARABIC, 'g'))?.length ?? 0;
  return arabic > 0 && arabic >= (text.match(/[a-z]/gi)?.length ?? 0);
}

export function chunk<T>(items: T[], capacity: number): T[][] {
  const size = Math.ceil(items.length / Math.ceil(items.length / capacity));
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) => items.slice(index * size, (index + 1) * size));
}

function isEmpty(layout: LayoutName, els: SlideElement[]): boolean {
  if (NEVER_EMPTY.has(layout)) return false;
  return !els.some((el) =>
    el.t === 'text'
      ? !NOT_CONTENT.has(el.role) && el.paras.some(({ runs }) => runs.some(({ text }) => text.trim()))
      : el.t === 'chart' || el.t === 'table' || el.t === 'image',
  );
}

function mirror(els: SlideElement[]): void {
  for (const el of els) {
    el.x = W - el.x - el.w;
    if (el.t === 'icon' && el.shape === 'rightArrow') el.shape = 'leftArrow';
    if (el.t !== 'text') continue;
    el.rtl = true;
    el.align = { left: 'right', right: 'left', center: 'center' }[el.align] as typeof el.align;
  }
}

function partsOf(layout: LayoutName, slide: OutlineSlide): SlideItem[][] {
  if (layout === 'table') return tableChunks(slide, slide.subtitle ? 2.15 : 1.8);
  const items = itemsOf(layout, slide);
  const capacity = CAPACITY[layout];
  return capacity && items.length > capacity ? chunk(items, capacity) : [items];
}

interface Part {
  items: SlideItem[];
  offset: number;
  depth: number;
}

export interface Surroundings {
  images?: Map<number, DeckPicture>;
  logo?: DeckPicture;
  /** Where the slides go in a deck that has others: how many stand before them, and how many there will be. */
  before?: number;
  count?: number;
}

export function planDeck(outline: DeckOutline, { images = new Map(), logo, before = 0, count = outline.slides.length }: Surroundings = {}): DeckPlan {
  const { name: theme, t } = themeOf(outline);
  const rtl = runsRtl(outline);
  const slides: PlannedSlide[] = [];
  const fixes = new Set<string>();
  const issues: LayoutIssue[] = [];
  let sections = 0;
  let pictures = 0;

  for (const [source, slide] of outline.slides.entries()) {
    const first = before + slides.length + 1;
    const fixed = (what: string) => fixes.add(`slide ${first}: ${what}`);
    const image = images.get(source) ?? null;
    let layout = chooseLayout(slide, before + source, count);
    // A drawing has no room for words on it.
    if (layout === 'full_image' && image?.whole) layout = 'image';
    if (layout === 'section') sections += 1;
    if (layout === 'image' || layout === 'full_image') {
      pictures += 1;
      if (!image) {
        layout = layout === 'image' ? 'bullets' : 'section';
        if (layout === 'section') sections += 1;
        fixed(`no image was available, used a ${layout} layout`);
      }
    }

    const contextOf = (offset: number): LayoutContext => ({
      t,
      rtl,
      outline,
      deckTitle: outline.title,
      number: 0,
      // One section alone doesn't know how many come before it.
      sectionNo: count === outline.slides.length ? sections : 0,
      image,
      logo,
      flip: pictures % 2 === 0,
      offset,
      icon: slide.icon,
    });
    const build = (name: LayoutName, content: OutlineSlide, items: SlideItem[], context: LayoutContext): SlideElement[] => [
      rect(0, 0, W, H, t.bg, { role: 'bg' }),
      ...LAYOUTS[name](context, content, items),
    ];

    const planned = partsOf(layout, slide);
    if (slides.length + planned.length > MAX_FINISHED) {
      throw new DeckError(`This would make more than ${MAX_FINISHED} slides. Shorten the tables, or put them into a spreadsheet.`);
    }
    if (planned.length > 1) fixed(`split into ${planned.length} slides to keep the text readable`);
    let shown = 0;
    const queue: Part[] = planned.map((items) => {
      const offset = shown;
      shown += items.length;
      return { items, offset, depth: 0 };
    });
    const accepted: Part[] = [];
    while (queue.length) {
      const part = queue.shift()!;
      const { items, offset, depth } = part;
      const context = contextOf(offset);
      const els = build(layout, slide, items, context);
      // A headline stays as long as it is however many slides it stands on.
      const tooLong = finish(els, context).some(({ kind, role }) => kind === 'overflow' && role !== 'title' && role !== 'subtitle');
      const overflows = tooLong || els.some((el) => el.t === 'text' && el.role === 'heading' && el.cut);
      if (overflows && items.length > 1 && depth < MAX_DEPTH) {
        const half = Math.ceil(items.length / 2);
        queue.unshift({ items: items.slice(0, half), offset, depth: depth + 1 }, { items: items.slice(half), offset: offset + half, depth: depth + 1 });
        fixed('text was too long, split across slides');
      } else accepted.push(part);
    }

    for (const [index, { items, offset }] of accepted.entries()) {
      const number = before + slides.length + 1;
      const split = accepted.length > 1;
      let name = layout;
      let context = contextOf(offset);
      let els = build(name, split ? { ...slide, title: `${slide.title} (${index + 1}/${accepted.length})` } : slide, items, context);
      if (isEmpty(name, els)) {
        sections += 1;
        name = 'section';
        context = contextOf(offset);
        els = build(name, slide, [], context);
        fixed('had no content, shown as a section title');
      }
      context.number = number;
      if (!NO_FOOTER.has(name)) footer(context, els);
      if (rtl) mirror(els);
      issues.push(...finish(els, context).map((issue) => ({ slide: number, ...issue })));
      const notes = [slide.notes, image?.credit && `Image: ${image.credit}`].filter(Boolean).join('\n\n');
      slides.push({ layout: name, els, notes, source, part: split ? index + 1 : 0 });
    }
  }
  return { theme, t, rtl, slides, fixes: [...fixes], issues };
}
