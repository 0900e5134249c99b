/** From a cleaned outline to finished slides: theme, direction, layouts, splitting, numbering. */
import { DocError } from '../paths';
import { finish, type LayoutIssue } from './checks';
import { chooseLayout, type DeckPicture, footer, H, itemsOf, type LayoutContext, rect, type SlideElement, W } from './elements';
import { languageOf, wordsOf } from './language';
import { LAYOUTS } from './layouts';
import { ARABIC } from './measure';
import type { DeckOutline, LayoutName, OutlineSlide } from './outline';
import { divide, halves, partsOf, soundType } from './spread';
import { tableFace } from './tables';
import { type DeckTheme, themeOf } from './themes';

export interface DrawnSlide {
  /** In drawing order. */
  els: SlideElement[];
  notes: string;
  /** Where the slide is read in another direction than the deck. */
  rtl?: boolean;
}

export interface PlannedSlide extends DrawnSlide {
  layout: LayoutName;
  /** The outline slide it comes from, from 0. */
  source: number;
  /** Which part of that slide, from 1; 0 when it is the whole. */
  part: number;
  /** What it shows, as an outline slide of its own. */
  content: OutlineSlide;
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
/** These have no place for a part's number. */
const UNNUMBERED = new Set<LayoutName>(['title', 'section', 'closing', 'full_image', 'quote']);
/** They stay as long as they are however many slides they stand on. */
const HEADLINES = new Set(['title', 'subtitle']);
/** Where the second line is the slide's own text. */
const WORDY = new Set<LayoutName>(['closing', 'full_image', 'quote']);
const NEVER_EMPTY = new Set<LayoutName>(['title', 'section', 'closing', 'quote', 'full_image']);
const NOT_CONTENT = new Set(['title', 'subtitle', 'footer', 'page', 'deco-text']);
/** Splitting can turn a few long tables into a deck that nobody opens. */
const MAX_FINISHED = 500;

function runsRtl({ title, direction, slides }: DeckOutline): boolean {
  if (direction !== 'auto') return direction === 'rtl';
  const texts = slides.flatMap((slide) => [slide.title, slide.subtitle, ...slide.points.flatMap((point) => [point.title, point.text])]);
  const text = [title, ...texts].join(' ');
  const arabic = text.match(new RegExp(ARABIC, 'g'))?.length ?? 0;
  return arabic > 0 && arabic >= (text.match(/[a-z]/gi)?.length ?? 0);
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

/** An outline slide that fits on one slide, with its layout. */
interface Sheet {
  source: number;
  layout: LayoutName;
  slide: OutlineSlide;
}

/** A chart whose points all went on to other slides need not stand there twice. */
const isShown = ({ chart, points }: OutlineSlide, sheets: Sheet[]): boolean =>
  chart !== undefined && points.length === 0 && sheets.some(({ slide }) => JSON.stringify(slide.chart) === JSON.stringify(chart));

/** Numbers the sheets of each run anew: slides may have been deleted from it, or added. */
function numbered(sheets: Sheet[]): Sheet[] {
  const isCounted = ({ layout, slide }: Sheet) => slide.run !== undefined && !UNNUMBERED.has(layout);
  return sheets.map((sheet) => {
    const { run, ...slide } = sheet.slide;
    if (!run || !isCounted(sheet)) return { ...sheet, slide };
    const all = sheets.filter((other) => isCounted(other) && other.slide.run!.id === run.id);
    const before = all.slice(0, all.indexOf(sheet));
    const offset = before.reduce((sum, other) => sum + (other.layout === sheet.layout ? itemsOf(other.layout, other.slide).length : 0), 0);
    return { ...sheet, slide: all.length > 1 ? { ...slide, run: { id: run.id, part: before.length + 1, of: all.length, offset } } : slide };
  });
}

export interface Surroundings {
  images?: Map<number, DeckPicture>;
  logo?: DeckPicture;
  /** Where the slides go in a deck that has others: how many stand before them, and how many there will be. */
  before?: number;
  count?: number;
  /** That of the others. */
  language?: string;
}

export function planDeck(
  outline: DeckOutline,
  { images = new Map(), logo, before = 0, count = outline.slides.length, language = languageOf(wordsOf(outline)) }: Surroundings = {},
): DeckPlan {
  const { name: theme, t } = themeOf(outline);
  const rtl = runsRtl(outline);
  const fixes = new Set<string>();
  const issues: LayoutIssue[] = [];

  const contextOf = ({ slide, source }: Pick<Sheet, 'slide' | 'source'>, run: OutlineSlide[], more: Partial<LayoutContext> = {}): LayoutContext => ({
    t,
    rtl,
    outline,
    language,
    run,
    deckTitle: outline.title,
    number: 0,
    sectionNo: 0,
    image: (slide.image && images.get(source)) ?? null,
    logo,
    flip: false,
    offset: slide.run?.offset ?? 0,
    icon: slide.icon,
    ...more,
  });
  const build = (layout: LayoutName, slide: OutlineSlide, context: LayoutContext): SlideElement[] => [
    rect(0, 0, W, H, t.bg, { role: 'bg' }),
    ...LAYOUTS[layout](context, slide, itemsOf(layout, slide)),
  ];

  const fits = (layout: LayoutName, els: SlideElement[], context: LayoutContext): boolean =>
    !finish(els, context).some(({ kind, role }) => kind === 'overflow' && (WORDY.has(layout) || !HEADLINES.has(role)));

  function layoutOf(slide: OutlineSlide, source: number, place: number, fixed: (what: string) => void): LayoutName {
    const layout = chooseLayout(slide, place, count);
    const image = images.get(source);
    // A drawing has no room for words on it.
    if (layout === 'full_image' && image?.whole) return 'image';
    if (image || (layout !== 'image' && layout !== 'full_image')) return layout;
    const other = layout === 'image' ? 'bullets' : 'section';
    fixed(`no image was available, used a ${other} layout`);
    return other;
  }

  /** All that the outline slide holds, each part as large as one slide can show. */
  function sheetsOf(given: OutlineSlide, source: number, first: number): Sheet[] {
    const fixed = (what: string) => fixes.add(`slide ${first}: ${what}`);
    const sheets: Sheet[] = [];
    let waiting: OutlineSlide[] = [given];
    for (let slide = waiting.shift(); slide; slide = waiting.shift()) {
      // Only the first part is the one that opens or ends the deck.
      let layout = sheets.length ? chooseLayout(slide, 1, 3) : layoutOf(slide, source, before + source, fixed);
      const type = slide.chart && soundType(slide.chart);
      if (type && type !== slide.chart!.type) {
        fixed(`a ${slide.chart!.type} chart cannot show these values, drawn as a ${type} chart`);
        slide = { ...slide, chart: { ...slide.chart!, type } };
      }
      const [own, rest] = divide(layout, slide);
      if (rest) waiting = [rest, ...waiting];
      // A part of a table has its columns' widths from all of it, and fits by these.
      const together = given.run ? outline.slides.filter(({ run }) => run?.id === given.run!.id) : [];
      const amongThem = contextOf({ slide: own, source }, together);
      const isPart = layout === 'table' && together.length > 1 && fits(layout, build(layout, own, amongThem), amongThem);
      const parts = isPart ? [own] : partsOf(layout, own, tableFace({ t, rtl }));
      if (parts.length > 1) fixed(`split into ${parts.length} slides to keep the text readable`);
      const queue = parts.map((part) => ({ layout, slide: part }));
      while (queue.length) {
        const part = queue.shift()!;
        ({ layout } = part);
        const context = contextOf({ slide: part.slide, source }, isPart ? together : parts);
        const els = build(layout, part.slide, context);
        const tooLong = !fits(layout, els, context);
        const isCut = itemsOf(layout, part.slide).length > 1 && els.some((el) => el.t === 'text' && (el.role === 'heading' || el.role === 'stat') && el.cut);
        const alone = { ...part.slide, points: [] };
        const smaller = tooLong || isCut ? halves(layout, part.slide, fits(layout, build(layout, alone, context), context)) : undefined;
        if (smaller) {
          fixed('text was too long, split across slides');
          const next = smaller.flatMap((slide) => {
            const other = chooseLayout(slide, 1, 3);
            // Another layout has room for another number of items.
            const some = other === part.layout ? [slide] : partsOf(other, slide, tableFace({ t, rtl }));
            return some.map((one) => ({ layout: other, slide: one }));
          });
          queue.unshift(...next);
        } else if (isEmpty(layout, els)) {
          fixed('had no content, shown as a section title');
          sheets.push({ source, layout: 'section', slide: part.slide });
        } else if (!isShown(part.slide, sheets)) sheets.push({ source, ...part });
        if (first + sheets.length + queue.length > MAX_FINISHED) {
          throw new DocError(`This would make more than ${MAX_FINISHED} slides. Shorten the tables, or put them into a spreadsheet.`);
        }
      }
    }
    if (sheets.length === 1) return sheets;
    const id = given.run?.id ?? Math.max(0, ...outline.slides.map(({ run }) => run?.id ?? 0)) + source + 1;
    return sheets.map((sheet) => ({ ...sheet, slide: { ...sheet.slide, intent: sheet.layout, run: { id, part: 1, of: 1, offset: 0 } } }));
  }

  const found: Sheet[] = [];
  for (const [source, slide] of outline.slides.entries()) found.push(...sheetsOf(slide, source, before + found.length + 1));
  // One slide alone doesn't know the others of its run, nor how many sections come before it.
  const isWholeDeck = count === outline.slides.length;
  const sheets = isWholeDeck || found.length > 1 ? numbered(found) : found;
  let sections = 0;
  let pictures = 0;
  const slides = sheets.map(({ source, layout, slide }, index): PlannedSlide => {
    const { run } = slide;
    const number = before + index + 1;
    if (layout === 'section') sections += 1;
    if ((layout === 'image' || layout === 'full_image') && (run?.part ?? 1) === 1) pictures += 1;
    const together = run ? sheets.flatMap((other) => (other.slide.run?.id === run.id ? [other.slide] : [])) : [slide];
    const context = contextOf({ slide, source }, together, { number, sectionNo: isWholeDeck ? sections : 0, flip: pictures > 0 && pictures % 2 === 0 });
    const title = run && slide.title ? `${slide.title} (${run.part}/${run.of})` : slide.title;
    const els = build(layout, { ...slide, title }, context);
    if (!NO_FOOTER.has(layout)) footer(context, els);
    if (rtl) mirror(els);
    issues.push(...finish(els, context, true).map((issue) => ({ slide: number, ...issue })));
    const credit = images.get(source)?.credit;
    const notes = [slide.notes, credit && `Image: ${credit}`].filter(Boolean).join('\n\n');
    return { layout, els, notes, source, part: run?.part ?? 0, content: slide };
  });
  return { theme, t, rtl, slides, fixes: [...fixes], issues };
}
