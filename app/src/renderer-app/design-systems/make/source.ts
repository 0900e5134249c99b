/** Reads a style's source, `<id>/style.md`: its tokens and catalog texts in front, its guide below them. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parse } from 'yaml';

export const FOLDER = fileURLToPath(new URL('..', import.meta.url));

export const FEATURED = 'Top features';
/** The colours that every page can count on, whatever else a style names. */
export const SHORT_NAMES = ['bg', 'fg', 'accent', 'on-accent', 'surface', 'border', 'muted'] as const;
export type ShortName = (typeof SHORT_NAMES)[number];

export interface Colour {
  name: string;
  value: string;
  use: string;
}

export interface TypeRole {
  name: string;
  size: string;
  weight: string;
  lineHeight: string;
  tracking: string;
  use: string;
}

export interface Fonts {
  display: string;
  body: string;
  mono?: string;
}

export interface StyleSource {
  id: string;
  name: string;
  category: string;
  summary: string;
  dark: boolean;
  colours: Colour[];
  short: Record<ShortName, string>;
  fonts: Fonts;
  type: TypeRole[];
  radii: Record<string, string>;
  spacing: Record<string, string>;
  /** Motion, layout and shape properties of a featured style, written as they stand. */
  extras: Record<string, string>;
  /** What the catalog says of a product style's shapes and headline; a featured style's follow from its tokens. */
  row?: { radius: string; radiusButton: string; displaySize: string; displayWeight: number };
  do: string[];
  dont: string[];
  /** The guide's sections, without its title. */
  guide: string;
  /** The hand-made page of a featured style, with a place for its tokens. */
  template?: string;
}

const FEATURED_SPACING = Object.fromEntries([4, 8, 12, 16, 24, 32, 48, 64, 96, 128].map((px, index) => [String(index + 1), `${px}px`]));
const COLOUR = /^([a-z0-9-]+) (#[0-9a-f]{6}|rgba\([^)]*\))(?: (.+))?$/;
const TYPE_ROLE = /^([a-z0-9-]+) (clamp\([^)]*\)|\S+) (\d+) (\S+) (\S+)(?: (.+))?$/;

const lines = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

/** Pairs written in one line: "sm 8px, md 12px". */
const pairs = (text: string | undefined) =>
  Object.fromEntries(
    (text ?? '')
      .split(/,(?![^(]*\))/)
      .map((pair) => pair.trim())
      .filter(Boolean)
      .map((pair) => [pair.slice(0, pair.indexOf(' ')), pair.slice(pair.indexOf(' ') + 1)]),
  );

function matched(id: string, line: string, pattern: RegExp): string[] {
  const found = pattern.exec(line);
  if (!found) throw new Error(`${id}: "${line}" is not written as the others are.`);
  return found.slice(1).map((part) => part ?? '');
}

export function parseSource(id: string, text: string, template?: string): StyleSource {
  const [, front, guide] = /^---\n([\s\S]*?)\n---\n([\s\S]*)$/.exec(text) ?? [];
  if (front === undefined || guide === undefined) throw new Error(`${id}: style.md has no front matter.`);
  const data = parse(front);
  const colours = lines(data.colours).map((line) => {
    const [name, value, use] = matched(id, line, COLOUR) as [string, string, string];
    return { name, value, use };
  });
  const named = (word: string) => colours.find(({ name }) => name === word)?.value ?? word;
  const short = (data.short as string).split(/ (?![^(]*\))/).map(named);
  return {
    id,
    name: data.name,
    category: data.category,
    summary: data.summary,
    dark: data.dark === true,
    colours,
    short: Object.fromEntries(SHORT_NAMES.map((name, index) => [name, short[index] ?? ''])) as Record<ShortName, string>,
    fonts: { body: data.fonts.display, ...data.fonts },
    type: lines(data.type).map((line) => {
      const [name, size, weight, lineHeight, tracking, use] = matched(id, line, TYPE_ROLE) as [string, string, string, string, string, string];
      return { name, size, weight, lineHeight, tracking, use };
    }),
    radii: pairs(data.radii),
    spacing: data.spacing ? pairs(data.spacing) : FEATURED_SPACING,
    extras: data.extras ?? {},
    row: data.row,
    do: data.do ?? [],
    dont: data.dont ?? [],
    guide: guide.trim(),
    template,
  };
}

function readOptional(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
}

/** Every style in the catalog's order, which stands in `order.txt`. */
export function readSources(folder = FOLDER): StyleSource[] {
  const order = lines(readFileSync(join(folder, 'order.txt'), 'utf8'));
  const found = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory() && readOptional(join(folder, entry.name, 'style.md')));
  const forgotten = found.filter(({ name }) => !order.includes(name)).map(({ name }) => name);
  if (forgotten.length) throw new Error(`order.txt doesn't name ${forgotten.join(', ')}.`);
  return order.map((id) => parseSource(id, readFileSync(join(folder, id, 'style.md'), 'utf8'), readOptional(join(folder, id, 'template.html'))));
}
