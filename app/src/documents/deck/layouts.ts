/** The sixteen slide layouts. Positions and sizes are in inches, type sizes in points (largest, smallest). */
import { isCircular, reach } from './chart-values';
import {
  badge,
  type ChartElement,
  CONTENT,
  compact,
  ellipse,
  H,
  header,
  iconEl,
  imageEl,
  type LayoutContext,
  logoEls,
  MARGIN,
  pointParas,
  rect,
  type SlideElement,
  type SlideItem,
  spread,
  tuck,
  W,
} from './elements';
import { ARABIC, fitText, prep, type TextBox, textEl, textWidth } from './measure';
import { type Chart, type LayoutName, type OutlineSlide, type Point, type Stat, type Step, UNNAMED, written } from './outline';
import { measured, tableEnd, tableFace } from './tables';
import { type DeckTheme, readableOn } from './themes';

/**
 * `items` are the share of the slide's content that this slide shows, while `slide` holds the
 * rest, such as remarks. Elements are given from back to front, so grounds come before what stands
 * on them.
 */
export type Layout = (context: LayoutContext, slide: OutlineSlide, items: SlideItem[]) => SlideElement[];

type Place = [x: number, y: number, w: number, h: number];
type Size = [max: number, min: number];
type Style = Partial<TextBox> & { face: string; color: string };

/**
 * Content is spread last, so a paragraph list or any other text property in it wins over the style
 * and the place.
 */
const put = (role: string, [x, y, w, h]: Place, [max, min]: Size, style: Style, content: string | Partial<TextBox>): TextBox =>
  textEl({ role, x, y, w, h, max, min, ...style, ...(typeof content === 'string' ? { text: content } : content) });

const headline = (t: DeckTheme, color = t.text) => ({ face: t.head, bold: true, color });
const running = (t: DeckTheme, color = t.text) => ({ face: t.body, color });

/**
 * Roles that don't count when remarks looks for the end of the content, since they are decoration
 * or grounds that may reach further down than the words.
 */
const NOT_ABOVE = new Set(['bg', 'deco', 'deco-text', 'media']);

/** Where the content ends, with room for points below. */
const floorOf = ({ points }: OutlineSlide) => (points.length ? 5.65 : 6.75);

/** A point or two below what the slide is about. Without room for them they go on to the next one. */
function remarks({ points }: OutlineSlide, els: SlideElement[], context: LayoutContext): SlideElement[] {
  // Call this after compact and tuck: it measures where things have ended up, and a later shift
  // would leave the remarks behind.
  if (!points.length) return els;
  // A text ends where its words end, not its box, so half-empty columns leave room. At the bottom
  // of a box the words reach its edge, so there the whole height counts.
  const ends = els.flatMap((el) => {
    if (el.t === 'table') return [tableEnd(el)];
    if (NOT_ABOVE.has(el.role)) return [];
    if (el.t !== 'text') return [el.y + el.h];
    const { used } = fitText(prep(el, context));
    return [el.y + (el.valign === 'bottom' ? el.h : used)];
  });
  // Below a table the remarks follow closely: one that ends at 3.2 puts them at 3.5. Elsewhere
  // they don't start above 5.8; a panel that ends at 5.65 puts them at 5.95.
  const y = Math.max(els.some((el) => el.t === 'table') ? 0 : 5.8, Math.max(...ends) + 0.3);
  const paras = pointParas(points, context.t, { bullets: false, headColor: context.t.accent });
  // The height keeps to 0.1 or more even if the content reaches the foot, as a box of negative
  // height couldn't be measured or drawn.
  const box = put('body', [MARGIN, y, CONTENT, Math.max(0.1, 6.75 - y)], [20, 16], { ...running(context.t), after: 6 }, { paras });
  return [...els, box];
}

/** Colours of the even and odd items of a row. */
const turn = ({ accent, accent2 }: DeckTheme, index: number) => (index % 2 ? accent2 : accent);

/** The width of each of several items beside each other. */
const share = (count: number, gap: number, width = CONTENT) => (width - gap * (count - 1)) / count;

/**
 * Right to left alone is not enough, as Hebrew runs that way too; there must be Arabic letters
 * somewhere in the outline.
 */
const isArabic = ({ rtl, outline }: LayoutContext) => rtl && ARABIC.test(JSON.stringify(outline));

/** The source with the word for it, unless it brings its own ("Quelle: ...") or the deck is in a language of which no word is known here. */
function sourceLine(source: string, context: LayoutContext): string {
  // One word and a colon, the full-width one included, count as a label. The look-ahead keeps the
  // "https:" of a web address from passing for one.
  if (/^\p{L}+\s?[:：](?!\/\/)/u.test(source)) return source;
  if (isArabic(context)) return `المصدر: ${source}`;
  // "Source" is put only before Latin letters in an English deck. A single letter of another
  // script leaves the source as it is.
  return context.language !== 'en' || /(?!\p{Script=Latin})\p{L}/u.test(source) ? source : `Source: ${source}`;
}

const title: Layout = (context, slide) => {
  const { t, image, outline, logo } = context;
  // With a picture, the right 44 percent belong to it: it starts at 7.467, and the text, 6.317
  // wide from the margin, ends 0.4 before it.
  const half = W * 0.44;
  const width = image ? W - half - 1.15 : 6.983;
  const lines = [slide.subtitle, ...slide.points.map(written)].filter(Boolean);
  // The slide's own lines come first; the deck's subtitle stands in only when there are none.
  const subtitle = lines.join('\n') || outline.subtitle;
  const heading = put('title', [MARGIN, 2.35, width, 2.3], [54, 32], { ...headline(t), valign: 'bottom' }, slide.title);
  // The heading stands at the bottom of its box, so the bar above it moves down by the height left
  // free. With 0.9 of 2.3 used, it goes from 2.05 to 3.45, and the words start at 3.75.
  const free = Math.max(0, heading.h - fitText(prep(heading, context)).used);
  const meta = [outline.author, outline.date].filter(Boolean).join('  |  ');
  return [
    ...(image
      ? imageEl(context, W - half, 0, half, H, 'bg')
      : [ellipse(8.733, -1.4, 6.2, t.accent, 'bg'), ellipse(10.733, 4.4, 2.4, t.accent2, 'bg'), ellipse(7.233, 4.9, 0.9, t.surface, 'bg')]),
    ...(logo ? logoEls(logo, [MARGIN, 0.6, 3.2, 0.9], [0, 0]) : []),
    rect(MARGIN, 2.05 + free, 1.2, 0.1, t.accent, { role: 'deco' }),
    heading,
    ...(subtitle ? [put('subtitle', [MARGIN, 4.8, Math.min(width, 6.35), 1.1], [24, 18], running(t, t.muted), subtitle)] : []),
    ...(meta ? [put('meta', [MARGIN, 6.45, width, 0.4], [16, 14], running(t, t.muted), meta)] : []),
  ];
};

const closing: Layout = (context, slide) => {
  const { t } = context;
  // A dark theme closes on its surface colour and a light one on its accent; the text colour has
  // to be chosen along with it.
  const fill = t.dark ? t.surface : t.accent;
  const color = t.dark ? t.text : t.onAccent;
  // Subtitle and points become paragraphs of one centred box, which is left out if there are none.
  const paras = [slide.subtitle, ...slide.points.map(written)].filter(Boolean).map((text) => ({ runs: [{ text }] }));
  return [
    rect(0, 0, W, H, fill, { role: 'bg' }),
    ellipse(-1.5, 4.2, 4.5, color, 'bg', 88),
    ellipse(11.133, -1.2, 3.6, color, 'bg', 88),
    put(
      'title',
      [1.5, 2.2, 10.333, 1.6],
      [54, 32],
      { ...headline(t, color), align: 'center', valign: 'bottom', on: fill },
      slide.title || (isArabic(context) ? 'شكرًا لكم' : 'Thank you'),
    ),
    ...(paras.length ? [put('subtitle', [1.5, 4.05, 10.333, 2], [24, 18], { ...running(t, color), align: 'center', on: fill }, { paras })] : []),
  ];
};

const section: Layout = ({ t, sectionNo }, slide) => {
  // The coloured field takes 38 percent, 5.067 wide. With 0.8 of air on both sides, the text
  // starts at 5.867 and is 6.667 wide.
  const field = W * 0.38;
  const x = field + 0.8;
  const width = W - x - 0.8;
  // Section 3 shows as "03". Without a number the text is empty and the field stays plain.
  const number = sectionNo ? String(sectionNo).padStart(2, '0') : '';
  return [
    rect(0, 0, field, H, t.accent, { role: 'bg' }),
    put('deco-text', [0.6, 2.3, field - 1.2, 2.4], [120, 60], { ...headline(t, t.onAccent), align: 'center', valign: 'middle', on: t.accent }, number),
    put('title', [x, 2, width, 2], [44, 28], { ...headline(t), valign: 'bottom' }, slide.title),
    rect(x, 4.2, 1, 0.08, t.accent2, { role: 'deco' }),
    ...(slide.subtitle ? [put('subtitle', [x, 4.5, width, 1.4], [22, 18], running(t, t.muted), slide.subtitle)] : []),
  ];
};

const agenda: Layout = (context, slide, items) => {
  const { t, offset } = context;
  const els: SlideElement[] = [];
  const top = header(context, slide, els);
  // More than five entries go into two columns, filled downwards: seven make rows of four, so the
  // sixth is second in the right column.
  const columns = items.length > 5 ? 2 : 1;
  const rows = Math.ceil(items.length / columns);
  const width = share(columns, 0.6);
  // Rows share the height down to 6.7 but don't grow past 0.95. Five rows under a subtitle get
  // (6.7 - 2.15) / 5 = 0.91 each.
  const height = Math.min(0.95, (6.7 - top) / rows);
  for (const [index, item] of (items as Point[]).entries()) {
    const x = MARGIN + Math.floor(index / rows) * (width + 0.6);
    const y = top + (index % rows) * height;
    // The offset lets the numbers run on when an earlier slide has shown the first entries.
    els.push(...badge(offset + index + 1, x, y + (height - 0.6) / 2, 0.6, context));
    els.push(put('body', [x + 0.85, y, width - 0.85, height], [24, 16], { ...running(t), valign: 'middle', peers: 'agenda' }, written(item)));
  }
  return els;
};

const bullets: Layout = (context, slide, items) => {
  const { t, icon } = context;
  const els: SlideElement[] = [];
  const top = header(context, slide, els);
  // The icon stands from 10.183 on, so the text is narrowed to 8.633 and ends at 9.433. Without an
  // icon it has the full width.
  if (icon) els.push(...iconEl(icon, 10.183, top + 0.4, 2.4, t.onAccent, t.accent));
  const paras = pointParas(items as Point[], t, { headColor: t.accent });
  const body = put('body', [0.8, top + 0.1, icon ? 8.633 : CONTENT, 6.75 - top - 0.1], [26, 16], { ...running(t), after: 12 }, { paras });
  // This only widens the gaps between paragraphs of the box it is given; the box itself keeps its
  // place and size.
  spread([body], context);
  els.push(body);
  return els;
};

/** One card: its badge or icon above the text, or beside it when the card is low. */
function card({ title, text, icon }: Point, index: number, [x, y, w, h]: Place, context: LayoutContext, { many = false, low = false } = {}): SlideElement[] {
  const { t, offset } = context;
  const size = low ? 0.7 : 0.85;
  // In a low card the text stands to the right of the badge, which ends at 1.05. Otherwise it
  // starts under the badge, which ends at 1.25, at the card's own inner edge.
  const left = x + (low ? 1.3 : 0.35);
  const inner = x + w - 0.35 - left;
  const top = y + (low ? 0.35 : 1.45);
  // Without a title the text moves up into the heading's place instead of leaving a hole.
  const below = title ? (low ? 0.6 : 1.1) : 0;
  const els: SlideElement[] = [
    rect(x, y, w, h, t.surface, { role: 'panel', radius: 0.12 }),
    rect(x, y, w, 0.08, turn(t, index), { role: 'deco' }),
    ...(icon ? iconEl(icon, x + 0.35, y + 0.4, size, t.onAccent, t.accent) : badge(offset + index + 1, x + 0.35, y + 0.4, size, context)),
  ];
  if (title) {
    const style = { ...headline(t), on: t.surface, peers: 'card heading' };
    els.push(put('heading', [left, top, inner, low ? 0.5 : 1], [many ? 22 : 26, 18], style, title));
  }
  if (text) {
    const style = { ...running(t, t.muted), on: t.surface, peers: 'card text' };
    // The box ends 0.3 above the card's lower edge, whatever stands above it.
    els.push(put('body', [left, top + below, inner, y + h - top - below - 0.3], [many ? 20 : 22, 16], style, text));
  }
  return els;
}

const cards: Layout = (context, slide, items) => {
  const els: SlideElement[] = [];
  const points = items as Point[];
  const top = header(context, slide, els) + 0.15;
  const height = 6.7 - top;
  const many = points.length > 3;
  const width = share(points.length, 0.35);
  const row = points.flatMap((point, index) => card(point, index, [MARGIN + index * (width + 0.35), top, width, height], context, { many }));
  // A row is tight if a text in it is cut or overflows even after fitting.
  const isTight = row.some((el) => el.t === 'text' && (fitText(prep(el, context)).cut || el.overflow));
  if (points.length === 4 && isTight) {
    // Long words need wider cards: two rows of two.
    const [wide, high] = [share(2, 0.35), (height - 0.35) / 2];
    const place = (index: number): Place => [MARGIN + (index % 2) * (wide + 0.35), top + Math.floor(index / 2) * (high + 0.35), wide, high];
    // Neither tuck nor compact follows here. tuck measures from the first heading for all cards
    // and would pull the texts of the second row up into the first.
    return [...els, ...points.flatMap((point, index) => card(point, index, place(index), context, { many, low: true }))];
  }
  // First tuck, then compact: the texts must have their final start before the panels shrink to
  // where they end.
  tuck(row, context);
  compact(row, top, height, context);
  return [...els, ...row];
};

/** How much higher than `room` these names are, in their smallest letters. */
function above(room: number, names: string[], width: number, context: LayoutContext): number {
  // Each name is set in a box just as high as the room, so what it uses beyond that is what it
  // lacks at its smallest size.
  const used = names.map((name) => fitText(prep(put('heading', [0, 0, width, room], [24, 18], headline(context.t), name), context)).used);
  return Math.max(0, ...used.map((height) => height - room));
}

const twoColumn: Layout = (context, slide) => {
  const { t } = context;
  const els: SlideElement[] = [];
  const top = header(context, slide, els);
  const columns = slide.columns ?? [];
  const width = share(columns.length, 0.7);
  const names = columns.map(({ heading }) => heading);
  // One line for all columns, pushed down by the tallest heading. With headings that fit, it lies
  // 0.78 below the top and the heading box is 0.6 high, the room that was measured.
  const line = top + 0.78 + above(0.6, names, width, context);
  for (const [index, { heading, points }] of columns.entries()) {
    const x = MARGIN + index * (width + 0.7);
    if (heading) els.push(put('heading', [x, top + 0.1, width, line - top - 0.18], [24, 18], { ...headline(t, t.accent), peers: 'column heading' }, heading));
    // The line is drawn even for a column without a heading, so that the columns still look alike.
    els.push(rect(x, line, width, 0.04, t.accent, { role: 'deco' }));
    const style = { ...running(t), after: 10, peers: 'column text' };
    // The box starts 0.22 below the line and ends at 6.75, however far the line was pushed down.
    els.push(put('body', [x, line + 0.22, width, 6.53 - line], [22, 16], style, { paras: pointParas(points, t) }));
  }
  // All columns go in together, as spread takes the smallest gap that suits them all; one by one
  // they would get different spacing.
  spread(els.filter((el) => el.t === 'text' && el.role === 'body') as TextBox[], context);
  return remarks(slide, els, context);
};

const comparison: Layout = (context, slide) => {
  const { t } = context;
  const els: SlideElement[] = [];
  const top = header(context, slide, els);
  const columns = slide.columns ?? [];
  const width = share(columns.length, 0.8);
  // Remarks cost the panels 1.1: under a headline without subtitle they are 3.75 high instead of
  // 4.85.
  const height = floorOf(slide) - top - 0.1;
  const y = top + 0.1;
  const names = columns.map(({ heading }) => heading);
  // The band grows with the tallest heading, and 0.15 of it stays free around the words: 0.8
  // leaves the 0.65 that was measured.
  const high = 0.8 + above(0.65, names, width - 0.6, context);
  for (const [index, { heading, points }] of columns.entries()) {
    const x = MARGIN + index * (width + 0.8);
    const band = turn(t, index);
    // The first band has the accent, for which the theme brings a text colour; for later bands one
    // is worked out from the band.
    const onBand = index ? readableOn(band) : t.onAccent;
    els.push(rect(x, y, width, height, t.surface, { role: 'panel', radius: 0.1 }));
    els.push(rect(x, y, width, high, band, { role: 'deco', radius: 0.1 }));
    const head = { ...headline(t, onBand), valign: 'middle' as const, on: band, peers: 'column heading' };
    if (heading) els.push(put('heading', [x + 0.3, y + 0.075, width - 0.6, high - 0.15], [24, 18], head, heading));
    const style = { ...running(t), after: 10, on: t.surface, peers: 'column text' };
    els.push(put('body', [x + 0.3, y + high + 0.25, width - 0.6, height - high - 0.5], [22, 16], style, { paras: pointParas(points, t) }));
  }
  // The discs below are placed from the panels, so the panels must have shrunk and moved before
  // that.
  compact(els, y, height, context);
  for (const panel of els.filter(({ role }) => role === 'panel').slice(1)) {
    // The disc is as wide as the gap of 0.8, so it sits exactly between two panels at half their
    // height. Starting from the second panel gives one disc for each gap.
    const [x, y] = [panel.x - 0.8, panel.y + panel.h / 2 - 0.4];
    const style = { ...headline(t, t.bg), align: 'center' as const, valign: 'middle' as const, on: t.text };
    els.push(ellipse(x, y, 0.8, t.text, 'deco'), put('deco-text', [x, y, 0.8, 0.8], [18, 14], style, isArabic(context) ? 'أم' : 'vs'));
  }
  return remarks(slide, els, context);
};

const image: Layout = (context, slide, items) => {
  const { t, flip } = context;
  const half = W * 0.45;
  // The picture takes 45 percent, about 6 inches. When flipped it stands on the left, and the text
  // starts 0.6 to the right of it.
  const x = flip ? half + 0.6 : MARGIN;
  const width = W - half - 1.35;
  // The heading is set here and not by header, whose box runs across the full width and so into
  // the picture.
  const heading = put('title', [x + 0.3, 0.55, width - 0.3, 1.4], [34, 24], headline(t), slide.title);
  // Without a subtitle the text follows the heading's real end, but not above 2.1: a heading that
  // uses 1.4 puts it at 2.25. With one it starts 0.1 under the subtitle's box.
  const top = slide.subtitle ? 2.95 : Math.max(2.1, heading.y + fitText(prep(heading, context)).used + 0.3);
  const place: Place = [x + 0.3, top, width - 0.3, 6.85 - top];
  const paras = pointParas(items as Point[], t, { headColor: t.accent });
  const body = put('body', place, [24, 16], { ...running(t), after: 10 }, { paras });
  // The heading was measured before, as the free height by which the points are spread depends on
  // where this box starts.
  spread([body], context);
  return [
    ...imageEl(context, flip ? 0 : W - half, 0, half, H),
    rect(x, 0.72, 0.1, 0.62, t.accent, { role: 'deco' }),
    heading,
    ...(slide.subtitle ? [put('subtitle', [x + 0.3, 2.1, width - 0.3, 0.75], [20, 16], running(t, t.muted), slide.subtitle)] : []),
    ...(items.length ? [body] : []),
  ];
};

/** White that is no theme's colour: it stays when the theme changes. */
const ON_PHOTO = 'FEFEFE';

const fullImage: Layout = (context, slide) => {
  const { t, image } = context;
  const credit = image?.credit;
  const on = '262626';
  // This layout has no list of its own, so points join the subtitle as lines of one text.
  const line = [slide.subtitle, ...slide.points.map(written)].filter(Boolean).join('\n');
  // The credit is taken out of the copy given to imageEl, which would draw its own strip at the
  // foot. It is set last instead, over the dark band. With no picture at all, a plain ground is
  // drawn.
  return [
    ...imageEl({ ...context, image: image && { ...image, credit: '' } }, 0, 0, W, H, 'bg'),
    rect(0, 3.9, W, 3.6, '000000', { role: 'bg', transparency: 35 }),
    put('title', [MARGIN, 4.2, CONTENT, 1.45], [44, 28], { ...headline(t, ON_PHOTO), valign: 'bottom', on }, slide.title),
    ...(line ? [put('subtitle', [MARGIN, 5.75, CONTENT, 1], [22, 16], { ...running(t, 'F2F2F2'), on }, line)] : []),
    ...(credit ? [put('credit', [MARGIN, 7.1, CONTENT, 0.3], [12, 12], { ...running(t, 'E5E5E5'), align: 'right', on }, credit)] : []),
  ];
};

const kpi: Layout = (context, slide, items) => {
  const { t } = context;
  const els: SlideElement[] = [];
  const top = header(context, slide, els);
  const width = share(items.length, 0.35);
  // Remarks take 1.1 off the panels, which then end at 5.65, above the fixed place of that text at
  // 5.8.
  const height = 6.75 - top - 0.1 - (slide.points.length ? 1.1 : 0);
  const y = top + 0.1;
  const inner = width - 0.6;
  const stats = items as Stat[];
  // A number is read at one glance, so it keeps to one line.
  const lines = stats.map(({ value }) => Math.floor((inner * 0.96) / textWidth(value, t.head, 1, true)));
  // One size for all numbers: the largest at which the widest still fits on its line, within 24
  // and the cap for the count. If a value of four is 0.05 wide at size 1, its 2.012 of room allows
  // 40, below the cap of 54.
  const most = Math.max(24, Math.min(items.length > 3 ? 54 : 66, ...lines));
  // With a text below, the numbers take no more room than they need.
  const valueHeight = Math.min(1.7, 0.45 * height, stats.some(({ detail }) => detail) ? (most * 1.5) / 72 : height);
  // The label starts 0.1 below the number's box. With details, a size of 48 gives that box 48 *
  // 1.5 / 72 = 1 inch, unless 1.7 or 45 percent of the panel is less.
  const labelAt = y + 0.45 + valueHeight;
  for (const [index, { value, label, detail }] of stats.entries()) {
    const x = MARGIN + index * (width + 0.35);
    const style = { on: t.surface };
    els.push(rect(x, y, width, height, t.surface, { role: 'panel', radius: 0.12 }));
    const big = { ...headline(t, t.accent), ...style, valign: 'middle' as const, peers: 'value' };
    els.push(put('stat', [x + 0.3, y + 0.35, inner, valueHeight], [most, 24], big, value));
    if (label) els.push(put('heading', [x + 0.3, labelAt, inner, 0.9], [22, 16], { ...running(t), bold: true, ...style, peers: 'label' }, label));
    if (detail) {
      // The detail starts under the label's 0.9 and ends 0.2 above the panel's edge. tuck may move
      // it up when the labels are short.
      const place: Place = [x + 0.3, labelAt + 0.95, inner, y + height - labelAt - 1.15];
      els.push(put('body', place, [18, 16], { ...running(t, t.muted), ...style, peers: 'detail' }, detail));
    }
  }
  tuck(els, context);
  compact(els, y, height, context);
  const panels = els.filter(({ role }) => role === 'panel');
  // The bars at the foot come after compact, which changes the height and place of the panels but
  // wouldn't keep a bar at their lower edge.
  els.push(...panels.map((panel, index) => rect(panel.x, panel.y + panel.h - 0.1, width, 0.1, turn(t, index), { role: 'deco' })));
  if (slide.points.length) {
    const paras = pointParas(slide.points, t, { bullets: false, headColor: t.accent });
    // This text has a fixed place and doesn't go through remarks, since the panels already left
    // room for it.
    els.push(put('body', [MARGIN, 5.8, CONTENT, 0.95], [22, 16], { ...running(t), after: 6 }, { paras }));
  }
  return els;
};

const timeline: Layout = (context, slide, items) => {
  const { t } = context;
  const els: SlideElement[] = [];
  const top = header(context, slide, els);
  const floor = floorOf(slide);
  // The axis lies 0.2 above the middle. With content from 1.8 to 6.75 that is 4.075, and the texts
  // on both sides get 1.925.
  const axis = top + (floor - top) / 2 - 0.2;
  const slot = CONTENT / items.length;
  // A text keeps within its own slot, less a small gap, and with few steps it doesn't grow past
  // 3.2, where lines would get too long beside the dot.
  const width = Math.min(slot - 0.15, 3.2);
  els.push({ t: 'line', x: MARGIN, y: axis, w: CONTENT, h: 0, color: t.muted, width: 2, role: 'deco' });
  for (const [index, { title, detail, date }] of (items as Step[]).entries()) {
    const center = MARGIN + slot * (index + 0.5);
    // Steps alternate, the first one above. Texts above stand at the bottom of their box and those
    // below at the top, so both sit close to the axis.
    const above = index % 2 === 0;
    els.push(ellipse(center - 0.17, axis - 0.17, 0.34, turn(t, index), 'deco'));
    const paras = [
      ...(date ? [{ runs: [{ text: date, bold: true, color: t.accent }], after: 4 }] : []),
      ...(title ? [{ runs: [{ text: title, bold: true }], after: 4 }] : []),
      ...(detail ? [{ runs: [{ text: detail, color: t.muted }] }] : []),
    ];
    const place: Place = [center - width / 2, above ? top : axis + 0.35, width, axis - top - 0.35];
    els.push(put('body', place, [20, 16], { ...running(t), align: 'center', valign: above ? 'bottom' : 'top', peers: 'step' }, { paras }));
  }
  return remarks(slide, els, context);
};

const process: Layout = (context, slide, items) => {
  const { t, offset } = context;
  const els: SlideElement[] = [];
  const top = header(context, slide, els) + 0.3;
  const floor = floorOf(slide);
  const width = share(items.length, 0.45);
  for (const [index, { title, detail, date }] of (items as Step[]).entries()) {
    const x = MARGIN + index * (width + 0.45);
    const fill = turn(t, index);
    const inner = width - 0.44;
    const style = { on: t.surface, align: 'center' as const };
    // Numbers run on from earlier slides. The accent has a text colour in the theme, while for the
    // second colour one is worked out.
    els.push(...badge(offset + index + 1, x + width / 2 - 0.45, top, 0.9, context, fill, index % 2 ? readableOn(fill) : t.onAccent));
    // The arrow is 0.33 wide in a gap of 0.45, with 0.06 free on both sides, and at the height of
    // the badges' middle. The last step has none.
    if (index < items.length - 1) {
      els.push({ t: 'icon', shape: 'rightArrow', x: x + width + 0.06, y: top + 0.3, w: 0.33, h: 0.3, fill: t.muted, role: 'deco' });
    }
    els.push(rect(x, top + 1.15, width, floor - top - 1.15, t.surface, { role: 'panel', radius: 0.1 }));
    els.push(
      put(
        'heading',
        [x + 0.22, top + 1.35, inner, 0.95],
        [22, 16],
        { ...headline(t), ...style, peers: 'step heading' },
        [date, title].filter(Boolean).join('\n'),
      ),
    );
    if (detail) {
      // The detail ends 0.2 above the panel's lower edge, which lies at the floor until compact
      // shrinks it.
      const place: Place = [x + 0.22, top + 2.35, inner, floor - top - 2.55];
      els.push(put('body', place, [18, 16], { ...running(t, t.muted), ...style, peers: 'step text' }, detail));
    }
  }
  tuck(els, context);
  // `top` lies below the headline, and compact moves only what starts there or lower. Badges and
  // arrows therefore move with the panels while the headline stays.
  compact(els, top, floor - top, context);
  return remarks(slide, els, context);
};

const quote: Layout = (context, slide) => {
  const { t } = context;
  // A slide without a quote has its title set as one, with nobody named.
  const { text, by } = slide.quote ?? { text: slide.title, by: '' };
  const on = t.surface;
  // Without a headline of its own, the slide is known by the quote.
  const heading = { ...slide, ...((!slide.title || slide.title === text) && { title: slide.subtitle, subtitle: '' }) };
  const hasTitle = Boolean(heading.title);
  const top = hasTitle ? 1.1 : 0;
  const style = { face: t.head, italic: true, color: t.text, valign: 'middle' as const, on };
  // Without a headline the quote itself has the title's role, so the slide still has one. With a
  // headline, the box starts 1.1 lower and ends at the same place.
  const words = put(hasTitle ? 'body' : 'title', [1.65, 1.7 + top, 10.033, 3.6 - top], [36, 22], style, text);
  // A short quote keeps its mark and its author close.
  const free = Math.max(0, words.h - fitText(prep(words, context)).used) / 2;
  const els: SlideElement[] = [rect(0, 0, W, H, t.surface, { role: 'bg' })];
  if (hasTitle) header(context, heading, els);
  return [
    ...els,
    put('deco-text', [MARGIN, 0.35 + top + free, 2, 2.3], [120, 96], { face: 'Georgia', bold: true, color: t.accent, on }, '“'),
    words,
    rect(1.65, 5.55 - free, 0.9, 0.06, t.accent, { role: 'deco' }),
    ...(by ? [put('subtitle', [1.65, 5.75 - free, 10.033, 0.6], [20, 16], { ...running(t, t.muted), bold: true, on }, by)] : []),
  ];
};

/** What neither a legend nor an axis says stands above the chart: the name of its only series, and the unit of its parts. */
function captioned({ chart: given, title }: OutlineSlide): Chart {
  const { series, unit } = given!;
  const [{ name }] = series;
  const isSaid = series.length > 1 || name === UNNAMED || [title, given!.title].some((text) => text.toLowerCase().includes(name.toLowerCase()));
  const caption = [given!.title, !isSaid && name].filter(Boolean).join(': ');
  // A pie titled "Sales" with the series "Online" in € becomes "Sales: Online (€)". A percent
  // sign, or a unit that the caption already has, is not added.
  const parts = isCircular(given!) && unit && unit !== '%' && !caption.includes(unit) ? (caption ? `${caption} (${unit})` : unit) : caption;
  return { ...given!, title: parts };
}

const chart: Layout = (context, slide, items) => {
  const { t } = context;
  const els: SlideElement[] = [];
  const top = header(context, slide, els);
  // A slide can have this layout without any chart; then only its headline is drawn.
  if (!slide.chart) return els;
  const { source } = slide.chart;
  const others = context.run.flatMap((other) => (other.chart && other.chart.type === slide.chart!.type ? [other.chart] : []));
  // A shared axis needs at least two different charts of this type in the run. The same chart
  // repeated beside further points counts once and keeps its own.
  const isOneAxis = !isCircular(slide.chart) && new Set(others.map((other) => JSON.stringify(other))).size > 1;
  const reaches = isOneAxis ? others.map(reach) : [];
  // From the least to the most of all: charts that reach from 0 to 40 and from -5 to 90 share -5
  // to 90. Without a shared axis the lists are empty and this value isn't used.
  const span: ChartElement['span'] = [Math.min(...reaches.map(([least]) => least)), Math.max(...reaches.map(([, most]) => most))];
  const y = top + 0.05;
  // Points take the right side: the chart then ends at 7.983, 0.4 before their panel.
  const width = items.length ? 7.233 : CONTENT;
  els.push({
    t: 'chart',
    x: MARGIN,
    y,
    w: width,
    h: 6.75 - y - (source ? 0.4 : 0),
    chart: captioned(slide),
    language: context.language,
    ...(isOneAxis && { span }),
    role: 'media',
  });
  // The chart gave up 0.4 for this line and ends at 6.35, just above it.
  if (source) els.push(put('meta', [MARGIN, 6.4, width, 0.32], [12, 12], running(t, t.muted), sourceLine(source, context)));
  if (items.length) {
    els.push(rect(8.383, y, 4.2, 6.75 - y, t.surface, { role: 'panel', radius: 0.1 }));
    els.push(rect(8.383, y, 0.08, 6.75 - y, t.accent, { role: 'deco' }));
    const paras = pointParas(items as Point[], t, { bullets: false, headColor: t.accent });
    els.push(put('body', [8.733, top + 0.35, 3.6, 6.75 - top - 0.65], [22, 16], { ...running(t), after: 14, on: t.surface, valign: 'middle' }, { paras }));
  }
  return els;
};

const table: Layout = (context, slide, items) => {
  const els: SlideElement[] = [];
  const top = header(context, slide, els) + 0.1;
  const columns = slide.table?.columns ?? [];
  // The columns keep their widths on the next slide.
  const rows = context.run.flatMap(({ table: other }) => (other?.columns.join('\n') === columns.join('\n') ? other.rows : []));
  // Measured with the rows of the whole run, but drawn with this slide's: `rows` after the spread
  // replaces the full list, while widths and sizes stay. Without matching rows in the run, the
  // slide's own are measured.
  const whole = measured({ columns, rows: rows.length ? rows : (items as string[][]) }, tableFace(context));
  if (columns.length)
    els.push({
      t: 'table',
      x: MARGIN,
      y: top,
      w: CONTENT,
      h: 6.75 - top,
      ...whole,
      rows: items as string[][],
      isPart: rows.length > items.length,
      role: 'media',
    });
  // The points follow the table's measured end, not its box, which reaches down to 6.75.
  return remarks(slide, els, context);
};

/**
 * The type asks for an entry for each layout name, so a new name doesn't compile until it has a
 * function here.
 */
export const LAYOUTS: Record<LayoutName, Layout> = {
  title,
  agenda,
  section,
  bullets,
  cards,
  two_column: twoColumn,
  comparison,
  image,
  full_image: fullImage,
  kpi,
  timeline,
  process,
  quote,
  chart,
  table,
  closing,
};
