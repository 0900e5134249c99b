/** The deck outline: what the agent may write, cleaned and clipped into one shape. A cleaned outline passes through unchanged. */
import { isRecord } from '@agent-vantle/contract/reading';
import { DocError } from '../paths';
import { sureNumber } from '../sure-number';
import type { OwnFiles } from '../typefaces';
import { type IconName, isIcon } from './icons';
import { type DeckTheme, isTheme, type ThemeName } from './themes';

/**
 * intentOf looks names up here after lowering their case, turning hyphens and blanks into
 * underscores and cutting them at 20 characters. A new entry must be spelled that way and fit that
 * length, or it can't be found.
 */
export const INTENTS = [
  'title',
  'agenda',
  'section',
  'bullets',
  'cards',
  'two_column',
  'comparison',
  'image',
  'full_image',
  'kpi',
  'timeline',
  'process',
  'quote',
  'chart',
  'table',
  'closing',
] as const;
export type LayoutName = (typeof INTENTS)[number];

export const CHART_TYPES = ['column', 'bar', 'line', 'area', 'pie', 'doughnut', 'stacked_column'] as const;

/**
 * Counts slides as they were given: the parts of one run count once, so a cleaned outline may hold
 * more entries than this.
 */
export const MAX_SLIDES = 60;

/**
 * In a slide's points at least one of title and text is filled; an icon alone doesn't keep a
 * point.
 */
export interface Point {
  title: string;
  text: string;
  icon?: IconName;
}

export interface Column {
  heading: string;
  points: Point[];
}

export interface Stat {
  value: string;
  label: string;
  detail: string;
}

export interface Step {
  title: string;
  detail: string;
  date: string;
}

export interface Chart {
  type: (typeof CHART_TYPES)[number];
  /**
   * Each series has exactly as many values as there are labels, so one index serves both.
   */
  labels: string[];
  /** Nothing where the chart has a gap. */
  series: { name: string; values: (number | null)[] }[];
  unit: string;
  source: string;
  title: string;
}

/**
 * There is at least one column and one row, and the rows are as long as the head.
 */
export interface Table {
  columns: string[];
  rows: string[][];
}

/** Where a picture may come from. */
export interface ImageWish {
  query?: string;
  url?: string;
  path?: string;
  fileId?: string;
  alt?: string;
  credit?: string;
  /** A logo, drawing or screenshot, of which nothing may be cropped. */
  whole?: boolean;
}

export interface OutlineSlide {
  /**
   * "auto" stands where no known kind was named.
   */
  intent: LayoutName | 'auto';
  title: string;
  subtitle: string;
  points: Point[];
  /**
   * The optional lists are absent rather than empty, so it is enough to test whether the field is
   * there.
   */
  columns?: Column[];
  stats?: Stat[];
  steps?: Step[];
  quote?: { text: string; by: string };
  chart?: Chart;
  table?: Table;
  image?: ImageWish;
  icon?: IconName;
  notes: string;
  run?: Run;
}

/** Where a slide is one of several that show together what was given as one. */
export interface Run {
  id: number;
  /** From 1. */
  part: number;
  of: number;
  /** How many items the parts before it show. */
  offset: number;
}

/** A brand's or a style's own theme. */
export type Look = DeckTheme & { name: string; logo?: ImageWish; files?: OwnFiles };

export interface DeckOutline {
  title: string;
  subtitle: string;
  author: string;
  date: string;
  theme: ThemeName | 'auto';
  /** Stands in the place of the theme. */
  look?: Look;
  direction: 'rtl' | 'ltr' | 'auto';
  slides: OutlineSlide[];
}

/** A refusal of the designer, in words for the agent. */
export type Given = Record<string, unknown>;

/** Also drops what no XML file can hold. */
function printable(value: unknown): string {
  // Numbers are written out; true, null or an object becomes empty text.
  if (typeof value !== 'string' && typeof value !== 'number') return '';
  return String(value).replace(/[\u0000-\u0008\u000B\u000C\u000E-\u001F\u007F\uFFFE\uFFFF]|\p{Surrogate}/gu, '');
}

/** No slide holds more; what is longer is cut, and named among what the deck doesn't show. */
const LONGEST = 20_000;

/** The cut can leave a blank or half a character at the end. */
const clip = (text: string, limit: number) =>
  text
    .trim()
    .slice(0, limit)
    .replace(/\p{Surrogate}$/u, '')
    .trim();

/** Marks for bold letters stand around words. Others are part of the text, as in "2**10" and "__init__". */
const BOLD = /(?<![\w*])\*\*(?=[^\s*])((?:[^*\n]|\*(?!\*))*[^\s*])\*\*(?![\w*])|(?<!\w)__(?=[^\s_])([^_\n]*[^\w\n][^_\n]*)(?<=\S)__(?!\w)/g;

/**
 * The limit applies to the cleaned text, as the cut comes last. Line breaks stay, since just
 * blanks and tabs are merged, and slideOf needs them to split a slide's text into points.
 */
export function str(value: unknown, limit = LONGEST): string {
  let text = printable(value)
    .replace(/\r\n?/g, '\n')
    .replace(/[\u2013-\u2015]/g, '-')
    .replace(/[ \t]+/g, ' ');
  // Taking marks away can leave others around the same words.
  for (let before = ''; before !== text; ) {
    // "**__a b__**" loses its stars in the first pass and its underscores in the second. A pass
    // that changes anything shortens the text, so the loop ends, and cleaning the result again
    // finds no marks left to take.
    before = text;
    text = text.replace(BOLD, '$1$2');
  }
  return clip(text, limit);
}

/** Addresses and paths keep every character: "__" and long dashes are part of names. */
const place = (value: unknown) => clip(printable(value), 2000);

/**
 * A lone string counts as a list of one, so the agent may leave out the brackets. Numbers, records
 * and empty text give an empty list.
 */
export function list(value: unknown, limit = Number.POSITIVE_INFINITY): unknown[] {
  if (Array.isArray(value)) return value.slice(0, limit);
  return typeof value === 'string' && value ? [value] : [];
}

/**
 * Commas, blanks and signs of currency are taken out first, so "1,234.5 €" gives 1234.5. Nothing
 * at all reads as 0, not null, because Number('') is 0.
 */
export function num(value: unknown): number | null {
  if (typeof value === 'number' && Number.isFinite(value)) return value;
  const read = Number(String(value ?? '').replace(/[,\s%$€£]/g, ''));
  return Number.isFinite(read) ? read : null;
}

/** A chart's value; nothing for a gap. */
export function chartNumber(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  const text = typeof value === 'string' ? value.trim() : '';
  // "n/a" or "-" is a gap. Digits of other scripts count as digits here, so such text goes on to
  // sureNumber instead of silently becoming a gap.
  if (!/\p{Nd}/u.test(text)) return null;
  const number = sureNumber(text);
  if (number !== undefined) return number;
  // The refusal stops the whole outline; answering null would draw a gap where a figure was given.
  throw new DocError(`"${text}" in a chart is not surely one number. Give chart values as plain numbers such as 1250.5, and null for a gap.`);
}

/** The first of these fields that is there, even when it is empty. */
const first = (given: Given, ...keys: string[]) => keys.map((key) => given[key]).find((value) => value !== undefined && value !== null);

/** The names under which a slide's fields may come, the field's own first. */
export const SLIDE_KEYS = {
  intent: ['intent', 'layout'],
  subtitle: ['subtitle', 'kicker'],
  points: ['points', 'bullets', 'items'],
  stats: ['stats', 'kpis', 'metrics'],
  steps: ['steps', 'events', 'milestones'],
};

export function intentOf(value: unknown): OutlineSlide['intent'] {
  const name = str(value, 20).toLowerCase().replace(/[- ]/g, '_');
  // "Image Left" ends up here as image_left. The side isn't kept.
  if (name === 'image_left' || name === 'image_right') return 'image';
  return INTENTS.find((intent) => intent === name) ?? 'auto';
}

/**
 * Answers an object to spread, so an unknown name adds no icon field at all.
 */
function iconOf(value: unknown): { icon?: IconName } {
  const name = str(value, 30).toLowerCase();
  return isIcon(name) ? { icon: name } : {};
}

/** "Growth: 24% in Q3" has a lead-in; "https: ..." has none. A full-width colon needs no blank after it. */
const LEAD_IN = /^(?!https?[:：])([^:：]{2,48}|[\u3000-\u9fff])(?::\s+|：\s*)(\S.*)$/i;

/** A point in one line, with the colon of its script. */
export const written = ({ title, text }: Point): string => (title && text ? `${title}${/[\u3000-\u9fff]$/.test(title) ? '：' : ': '}${text}` : title || text);

/**
 * Just plain text is searched for a lead-in. A record keeps its fields as they are, which is why a
 * cleaned point such as {title: '', text: 'A: b'} isn't split on a second pass.
 */
export function point(given: unknown): Point {
  if (isRecord(given)) {
    return {
      title: str(first(given, 'title', 'heading', 'label')),
      text: str(first(given, 'text', 'detail', 'description')),
      ...iconOf(given.icon),
    };
  }
  const text = str(given);
  const [, title, rest] = LEAD_IN.exec(text) ?? [];
  // "Growth: 24% in Q3" gives the title "Growth" and the text "24% in Q3". Without a match both
  // names are undefined and the whole text goes into text.
  return title?.trim() ? { title: title.trim(), text: rest.trim() } : { title: '', text };
}

const points = (given: unknown) =>
  list(given)
    .map(point)
    .filter(({ title, text }) => title || text);

/**
 * Unlike stats and steps, a column must be a record; bare strings are dropped.
 */
const columnsOf = (given: unknown): Column[] =>
  list(given)
    .filter(isRecord)
    .map((column) => ({ heading: str(first(column, 'heading', 'title')), points: points(first(column, ...SLIDE_KEYS.points)) }))
    .filter(({ heading, points: own }) => heading || own.length > 0);

/**
 * A bare 24 becomes the value "24" with an empty label.
 */
const statsOf = (given: unknown): Stat[] =>
  list(given)
    .map((stat) => (isRecord(stat) ? stat : { value: stat }))
    .map((stat) => ({ value: str(stat.value), label: str(first(stat, 'label', 'title')), detail: str(first(stat, 'detail', 'text')) }))
    .filter(({ value, label, detail }) => value || label || detail);

/**
 * A bare "Start" becomes a step's title, so a list of words is enough for a timeline.
 */
const stepsOf = (given: unknown): Step[] =>
  list(given)
    .map((step) => (isRecord(step) ? step : { title: step }))
    .map((step) => ({
      title: str(first(step, 'title', 'label')),
      detail: str(first(step, 'detail', 'text', 'description')),
      date: str(first(step, 'date', 'when')),
    }))
    .filter(({ title, detail, date }) => title || detail || date);

/**
 * A name without words to quote counts as no quote.
 */
function quoteOf(given: unknown): OutlineSlide['quote'] {
  const quote = isRecord(given) ? { text: str(given.text), by: str(first(given, 'by', 'author')) } : { text: str(given), by: '' };
  return quote.text ? quote : undefined;
}

function chartType(value: unknown): Chart['type'] {
  const name = str(value, 20).toLowerCase().replace('-', '_');
  const known = { donut: 'doughnut', stacked: 'stacked_column' }[name] ?? name;
  // Unknown kinds are drawn as columns instead of being refused.
  return CHART_TYPES.find((type) => type === known) ?? 'column';
}

/** The name of a chart's only series when it was given none. */
export const UNNAMED = 'Value';

function chartOf(given: unknown): Chart | undefined {
  if (!isRecord(given)) return undefined;
  const type = chartType(first(given, 'type', 'kind'));
  const labels = list(first(given, 'labels', 'categories')).map((label) => str(label));
  const series = list(given.series)
    .map((entry, index) => {
      const one = isRecord(entry) ? entry : {};
      // Names are given by position before empty series are dropped, so a second series stays
      // "Series 2" even when the first one goes. chartNumber may throw here and refuse the
      // outline.
      return { name: str(one.name) || (index ? `Series ${index + 1}` : UNNAMED), values: list(first(one, 'values', 'data')).map(chartNumber) };
    })
    .filter(({ values }) => values.some((value) => value !== null))
    .map(({ name, values }) => ({ name, values: labels.map((_, index) => values[index] ?? null) }));
  // Without labels or without any number there is nothing to draw, and the slide simply has no
  // chart.
  if (!labels.length || !series.length) return undefined;
  return { type, labels, series, unit: str(given.unit), source: str(given.source), title: str(given.title) };
}

function tableOf(given: unknown): Table | undefined {
  // A bare list of rows has its head in the first row; a record names head and rows apart.
  const { columns: head, rows: body } = Array.isArray(given)
    ? { columns: given[0], rows: given.slice(1) }
    : isRecord(given)
      ? { columns: first(given, 'columns', 'headers'), rows: given.rows }
      : {};
  // str would turn true and false into empty text, so they are written out before it sees them.
  const cells = (row: unknown) => list(row).map((cell) => str(typeof cell === 'boolean' ? String(cell) : cell));
  let columns = cells(head);
  let rows = list(body).map(cells);
  // With no head given, the first row moves up and becomes it. The default keeps columns a list
  // when there are no rows either.
  if (!columns.length) [columns = [], ...rows] = rows;
  if (!columns.length || !rows.length) return undefined;
  // The longest row sets the width. With the head Name, Score the row ["B"] becomes ["B", ""], and
  // a row of three would give the head an empty third cell.
  const width = Math.max(columns.length, ...rows.map((row) => row.length));
  const filled = (row: string[]) => Array.from({ length: width }, (_, index) => row[index] ?? '');
  return { columns: filled(columns), rows: rows.map(filled) };
}

function imageWish(given: unknown): ImageWish | undefined {
  if (typeof given === 'string') {
    const text = given.trim();
    if (/^https:\/\//i.test(text)) return { url: place(text) };
    // A path in plain text must be free of blanks: "bread.png" is a file, but "my bread.png" is
    // taken as words to search for. Paths with blanks have to come in a record's path field.
    if (/^\S+\.(png|jpe?g|gif|svg)$/i.test(text)) return { path: place(text) };
    const query = str(text, 200);
    return query ? { query } : undefined;
  }
  if (!isRecord(given)) return undefined;
  const wish = {
    query: str(given.query, 300) || str(given.prompt, 200),
    url: place(given.url),
    path: place(given.path),
    fileId: str(given.fileId, 300),
    alt: str(given.alt, 300),
    credit: str(given.credit, 300),
    whole: given.whole === true,
  };
  // A description, a credit or the wish to keep the picture whole names no picture by itself.
  if (!wish.query && !wish.url && !wish.path && !wish.fileId) return undefined;
  // Drops the empty texts and whole: false, so that just what was given is stored.
  return Object.fromEntries(Object.entries(wish).filter(([, value]) => value));
}

/**
 * Leaves out undefined fields and empty lists. slideOf relies on this when it looks for a slide
 * without content, as an empty list would count as something there.
 */
const present = <T extends object>(fields: T): Partial<T> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => (Array.isArray(value) ? value.length > 0 : value !== undefined))) as Partial<T>;

/**
 * The four numbers are taken together or not at all; one that is missing, negative or broken makes
 * the slide stand on its own.
 */
function runOf(given: unknown): Run | undefined {
  const { id, part, of, offset } = isRecord(given) ? given : {};
  const isWhole = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0;
  return isWhole(id) && isWhole(part) && isWhole(of) && isWhole(offset) ? { id, part, of, offset } : undefined;
}

function slideOf(entry: unknown, index: number, deckTitle: string): OutlineSlide {
  const given = isRecord(entry) ? entry : { title: entry };
  // Each line of a slide's text becomes a point of its own, ahead of the listed ones. A cleaned
  // slide has no text field, so a second pass adds nothing twice.
  const lines = points(str(given.text).split(/\n+/));
  const slide: OutlineSlide = {
    intent: intentOf(first(given, ...SLIDE_KEYS.intent)),
    title: str(given.title),
    subtitle: str(first(given, ...SLIDE_KEYS.subtitle)),
    points: [...lines, ...points(first(given, ...SLIDE_KEYS.points))],
    ...present({
      columns: columnsOf(given.columns),
      stats: statsOf(first(given, ...SLIDE_KEYS.stats)),
      steps: stepsOf(first(given, ...SLIDE_KEYS.steps)),
      quote: given.quote ? quoteOf(given.quote) : undefined,
      chart: chartOf(given.chart),
      table: tableOf(given.table),
      image: imageWish(given.image),
      run: runOf(given.run),
    }),
    ...iconOf(given.icon),
    notes: str(given.notes),
  };
  const { title, chart, table, quote, stats, steps, image } = slide;
  // A slide with none of these gets a title, so that it isn't blank: the deck's for the first
  // slide, "Untitled" for others. Subtitle, columns, icon and notes don't count as content here.
  if (!title && !slide.points.length && !chart && !table && !quote && !stats && !steps && !image) {
    slide.title = (index === 0 && deckTitle) || 'Untitled';
  }
  return slide;
}

/**
 * A look must bring a colour for each of these, as six digits or capital letters without "#", or
 * lookOf drops it whole.
 */
const COLOURS = ['bg', 'surface', 'text', 'muted', 'accent', 'accent2', 'onAccent'] as const;

const ownFiles = (given: Given): OwnFiles => Object.fromEntries(Object.entries(given).map(([family, files]) => [family, list(files, 2).map(place)]));

/** Looks are made by the tools; anything else under that name counts as none. */
function lookOf(given: unknown): { look?: Look } {
  if (!isRecord(given) || !COLOURS.every((name) => /^[\dA-F]{6}$/.test(String(given[name])))) return {};
  // The cast is backed by nothing but the check of the colours, so the other fields are cleaned
  // one by one below, and fields not named there are left behind.
  const { name, head, body, dark, logo: picture, files, ...rest } = given as unknown as Look;
  const colours = Object.fromEntries(COLOURS.map((role) => [role, rest[role]])) as Pick<Look, (typeof COLOURS)[number]>;
  const logo = imageWish(picture);
  return {
    look: {
      ...colours,
      name: str(name, 100),
      head: str(head, 100),
      body: str(body, 100),
      dark: dark === true,
      ...(logo && { logo }),
      ...(isRecord(files) && { files: ownFiles(files) }),
    },
  };
}

/**
 * A clear direction wins over rtl. Here rtl: false means "ltr", while a missing rtl leaves the
 * choice open as "auto".
 */
function directionOf({ direction, rtl }: Given): DeckOutline['direction'] {
  if (direction === 'rtl' || direction === 'ltr') return direction;
  return typeof rtl === 'boolean' ? (rtl ? 'rtl' : 'ltr') : 'auto';
}

/**
 * Throws a DocError when the outline is no record, has no slides or too many, or holds an unclear
 * chart value. Most other odd input is dropped or replaced by a default.
 */
export function normalizeOutline(given: unknown): DeckOutline {
  if (!isRecord(given)) throw new DocError('Give the presentation as an outline: {title, slides: [...]}.');
  const slides = list(given.slides).map((slide, index) => slideOf(slide, index, str(given.title)));
  if (!slides.length) throw new DocError('Add at least one slide to the outline.');
  // What goes on over several slides was given as one.
  const ownCount = slides.filter(({ run }) => !run || run.part === 1).length;
  // 59 single slides and one run of three parts make 62 entries but count as 60, and pass.
  if (ownCount > MAX_SLIDES) throw new DocError(`Keep a presentation to ${MAX_SLIDES} slides or fewer.`);
  const theme = str(given.theme, 20).toLowerCase();
  return {
    title: str(given.title),
    subtitle: str(given.subtitle),
    author: str(given.author),
    date: str(given.date),
    theme: isTheme(theme) ? theme : 'auto',
    ...lookOf(given.look),
    direction: directionOf(given),
    slides,
  };
}
