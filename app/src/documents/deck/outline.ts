/** The deck outline: what the agent may write, cleaned and clipped into one shape. A cleaned outline passes through unchanged. */
import { isRecord } from '@agent-vantle/contract/reading';
import type { OwnFiles } from '../typefaces';
import { type IconName, isIcon } from './icons';
import { type DeckTheme, isTheme, type ThemeName } from './themes';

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

export const MAX_SLIDES = 60;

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
  labels: string[];
  series: { name: string; values: number[] }[];
  unit: string;
  source: string;
  title: string;
}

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
  intent: LayoutName | 'auto';
  title: string;
  subtitle: string;
  points: Point[];
  columns?: Column[];
  stats?: Stat[];
  steps?: Step[];
  quote?: { text: string; by: string };
  chart?: Chart;
  table?: Table;
  image?: ImageWish;
  icon?: IconName;
  notes: string;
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
export class DeckError extends Error {}

export type Given = Record<string, unknown>;

/** Also drops what no XML file can hold. */
function printable(value: unknown): string {
  if (typeof value !== 'string' && typeof value !== 'number') return '';
  return String(value).replace(/[\u0000-\u0008\u000B\u000C\u000E-\u001F\u007F\uFFFE\uFFFF]|\p{Surrogate}/gu, '');
}

/** The cut can leave a blank or half a character at the end. */
const clip = (text: string, limit: number) =>
  text
    .trim()
    .slice(0, limit)
    .replace(/\p{Surrogate}$/u, '')
    .trim();

export function str(value: unknown, limit = 400): string {
  let text = printable(value)
    .replace(/\r\n?/g, '\n')
    .replace(/[\u2013-\u2015]/g, '-');
  // Taking a mark out can join two halves of another.
  while (/\*\*|__/.test(text)) text = text.replace(/\*\*|__/g, '');
  return clip(text.replace(/[ \t]+/g, ' '), limit);
}

/** Addresses and paths keep every character: "__" and long dashes are part of names. */
const place = (value: unknown) => clip(printable(value), 2000);

export function list(value: unknown, limit: number): unknown[] {
  if (Array.isArray(value)) return value.slice(0, limit);
  return typeof value === 'string' && value ? [value] : [];
}

export function num(value: unknown): number | null {
  if (typeof value === 'number' && Number.isFinite(value)) return value;
  const read = Number(String(value ?? '').replace(/[,\s%$€£]/g, ''));
  return Number.isFinite(read) ? read : null;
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
  if (name === 'image_left' || name === 'image_right') return 'image';
  return INTENTS.find((intent) => intent === name) ?? 'auto';
}

function iconOf(value: unknown): { icon?: IconName } {
  const name = str(value, 30).toLowerCase();
  return isIcon(name) ? { icon: name } : {};
}

/** "Growth: 24% in Q3" has a lead-in; "https: ..." has none. A full-width colon needs no blank after it. */
const LEAD_IN = /^(?!https?[:：])([^:：]{2,48}|[\u3000-\u9fff])(?::\s+|：\s*)(\S.*)$/i;

/** A point in one line, with the colon of its script. */
export const written = ({ title, text }: Point): string => (title && text ? `${title}${/[\u3000-\u9fff]$/.test(title) ? '：' : ': '}${text}` : title || text);

export function point(given: unknown): Point {
  if (isRecord(given)) {
    return {
      title: str(first(given, 'title', 'heading', 'label'), 120),
      text: str(first(given, 'text', 'detail', 'description')),
      ...iconOf(given.icon),
    };
  }
  const text = str(given);
  const [, title, rest] = LEAD_IN.exec(text) ?? [];
  return title?.trim() ? { title: title.trim(), text: rest.trim() } : { title: '', text };
}

const points = (given: unknown, limit: number) =>
  list(given, limit)
    .map(point)
    .filter(({ title, text }) => title || text);

function columnsOf(given: unknown): Column[] {
  return list(given, 2)
    .filter(isRecord)
    .map((column) => ({ heading: str(first(column, 'heading', 'title'), 80), points: points(first(column, ...SLIDE_KEYS.points), 12) }));
}

function statsOf(given: unknown): Stat[] {
  return list(given, 6)
    .filter(isRecord)
    .map((stat) => ({
      value: str(stat.value, 16),
      label: str(first(stat, 'label', 'title'), 80),
      detail: str(first(stat, 'detail', 'text'), 140),
    }))
    .filter(({ value }) => value);
}

function stepsOf(given: unknown): Step[] {
  return list(given, 24)
    .map((step) =>
      isRecord(step)
        ? {
            title: str(first(step, 'title', 'label'), 80),
            detail: str(first(step, 'detail', 'text', 'description'), 200),
            date: str(first(step, 'date', 'when'), 30),
          }
        : { title: str(step, 80), detail: '', date: '' },
    )
    .filter(({ title }) => title);
}

function quoteOf(given: unknown): OutlineSlide['quote'] {
  const quote = isRecord(given) ? { text: str(given.text, 500), by: str(first(given, 'by', 'author'), 120) } : { text: str(given, 500), by: '' };
  return quote.text ? quote : undefined;
}

function chartType(value: unknown): Chart['type'] {
  const name = str(value, 20).toLowerCase().replace('-', '_');
  const known = { donut: 'doughnut', stacked: 'stacked_column' }[name] ?? name;
  return CHART_TYPES.find((type) => type === known) ?? 'column';
}

function chartOf(given: unknown): Chart | undefined {
  if (!isRecord(given)) return undefined;
  const type = chartType(first(given, 'type', 'kind'));
  const labels = list(first(given, 'labels', 'categories'), 24).map((label) => str(label, 40));
  const series = list(given.series, 6)
    .map((entry, index) => {
      const one = isRecord(entry) ? entry : {};
      return {
        name: str(one.name, 40) || (index ? `Series ${index + 1}` : 'Value'),
        values: list(first(one, 'values', 'data'), 24).map(num),
      };
    })
    .filter(({ values }) => values.some((value) => value !== null))
    .map(({ name, values }) => ({ name, values: labels.map((_, index) => values[index] ?? 0) }));
  if (!labels.length || !series.length) return undefined;
  return {
    type,
    labels,
    series: type === 'pie' || type === 'doughnut' ? series.slice(0, 1) : series,
    unit: str(given.unit, 20),
    source: str(given.source, 160),
    title: str(given.title, 120),
  };
}

function tableOf(given: unknown): Table | undefined {
  const { columns: head, rows: body } = Array.isArray(given)
    ? { columns: given[0], rows: given.slice(1) }
    : isRecord(given)
      ? { columns: first(given, 'columns', 'headers'), rows: given.rows }
      : {};
  const cells = (row: unknown) => list(row, 8).map((cell) => str(cell, 160));
  let columns = list(head, 8).map((name) => str(name, 60));
  let rows = list(body, 200).map(cells);
  if (!columns.length) [columns = [], ...rows] = rows;
  if (!columns.length || !rows.length) return undefined;
  return { columns, rows: rows.map((row) => columns.map((_, index) => row[index] ?? '')) };
}

function imageWish(given: unknown): ImageWish | undefined {
  if (typeof given === 'string') {
    const text = given.trim();
    if (/^https:\/\//i.test(text)) return { url: place(text) };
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
  if (!wish.query && !wish.url && !wish.path && !wish.fileId) return undefined;
  return Object.fromEntries(Object.entries(wish).filter(([, value]) => value));
}

const present = <T extends object>(fields: T): Partial<T> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => (Array.isArray(value) ? value.length > 0 : value !== undefined))) as Partial<T>;

function slideOf(entry: unknown, index: number, deckTitle: string): OutlineSlide {
  const given = isRecord(entry) ? entry : { title: entry };
  const own = points(first(given, ...SLIDE_KEYS.points), 24);
  const columns = columnsOf(given.columns);
  const slide: OutlineSlide = {
    intent: intentOf(first(given, ...SLIDE_KEYS.intent)),
    title: str(given.title, 160),
    subtitle: str(first(given, ...SLIDE_KEYS.subtitle), 240),
    points: own.length ? own : points(str(given.text, 1200).split(/\n+/), 24),
    ...present({
      columns: columns.length === 2 ? columns : undefined,
      stats: statsOf(first(given, ...SLIDE_KEYS.stats)),
      steps: stepsOf(first(given, ...SLIDE_KEYS.steps)),
      quote: given.quote ? quoteOf(given.quote) : undefined,
      chart: chartOf(given.chart),
      table: tableOf(given.table),
      image: imageWish(given.image),
    }),
    ...iconOf(given.icon),
    notes: str(given.notes, 3000),
  };
  const { title, chart, table, quote, stats, steps, image } = slide;
  if (!title && !slide.points.length && !chart && !table && !quote && !stats && !steps && !image) {
    slide.title = (index === 0 && str(deckTitle, 160)) || 'Untitled';
  }
  return slide;
}

const COLOURS = ['bg', 'surface', 'text', 'muted', 'accent', 'accent2', 'onAccent'] as const;

const ownFiles = (given: Given): OwnFiles => Object.fromEntries(Object.entries(given).map(([family, files]) => [family, list(files, 2).map(place)]));

/** Looks are made by the tools; anything else under that name counts as none. */
function lookOf(given: unknown): { look?: Look } {
  if (!isRecord(given) || !COLOURS.every((name) => /^[\dA-F]{6}$/.test(String(given[name])))) return {};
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

function directionOf({ direction, rtl }: Given): DeckOutline['direction'] {
  if (direction === 'rtl' || direction === 'ltr') return direction;
  return typeof rtl === 'boolean' ? (rtl ? 'rtl' : 'ltr') : 'auto';
}

export function normalizeOutline(given: unknown): DeckOutline {
  if (!isRecord(given)) throw new DeckError('Give the presentation as an outline: {title, slides: [...]}.');
  const slides = list(given.slides, 1000);
  if (!slides.length) throw new DeckError('Add at least one slide to the outline.');
  if (slides.length > MAX_SLIDES) throw new DeckError(`Keep a presentation to ${MAX_SLIDES} slides or fewer.`);
  const title = str(given.title, 160);
  const theme = str(given.theme, 20).toLowerCase();
  return {
    title,
    subtitle: str(given.subtitle, 240),
    author: str(given.author, 120),
    date: str(given.date, 60),
    theme: isTheme(theme) ? theme : 'auto',
    ...lookOf(given.look),
    direction: directionOf(given),
    slides: slides.map((slide, index) => slideOf(slide, index, title)),
  };
}
