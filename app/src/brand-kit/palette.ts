/** Finds the colours of pictures and logos, and what a brand could use them for. The same input always gives the same palette. */
import { contrast, e, INK, lum, type Rgb, rgb, sat, WHITE } from './colour';

export interface PaletteColour {
  hex: string;
  /** Per cent of the counted pixels; null for a colour that stands in an SVG's text. */
  share: number | null;
}

export interface FilePalette {
  file: string;
  palette: PaletteColour[];
  size?: [width: number, height: number];
  brightness?: number;
}

/**
 * What follows `palette` is filled in only when the record has a size, so an SVG without one has
 * no orientation and no `low_res`.
 */
interface AnalysedFile {
  file: string;
  role: 'logo' | 'image';
  palette: PaletteColour[];
  size?: [width: number, height: number];
  orientation?: 'landscape' | 'portrait' | 'square';
  brightness?: number | null;
  low_res?: boolean;
}

/**
 * `contrast` has an entry for each colour of `merged_palette`, under the same hex; the preview
 * page relies on that.
 */
export interface BrandAnalysis {
  files: AnalysedFile[];
  merged_palette: { hex: string; weight: number }[];
  suggested_roles: { primary: string; secondary: string[]; neutrals: string[] };
  contrast: Record<string, { vs_white: number; vs_ink: number }>;
  images: string[];
  notes: string[];
}

const COLOURS = 6;
const ITERATIONS = 20;
const MERGED = 12;
/**
 * A colour must be more saturated than this to be primary or secondary; the others go to the
 * neutrals.
 */
const CHROMATIC = 0.25;
const FALLBACK_PRIMARY = '#0F766E';
/**
 * Matches anywhere in the file's name, in capitals or not. The role it decides sets both the
 * weight of the file's colours and their claim to be primary.
 */
const LOGO_NAME = /logo|mark|symbol/i;

const NOTES = [
  'Logo colours are the anchor: primary comes from the logo unless the client says otherwise.',
  'Text on a colour needs contrast >= 4.5 (AA). Large titles need >= 3.0.',
  'Flag low_res images: do not use them full-page.',
];

/**
 * Takes parts from 0 to 255, fractions included, since centres are averages. Without the padding a
 * part of 5 would give one digit and a broken code.
 */
const toHex = (parts: readonly number[]) => `#${parts.map((part) => Math.round(part).toString(16).padStart(2, '0')).join('')}`.toUpperCase();

/** Minimal standard generator; always from the same seed, so that a palette can be made again. */
function createDraw(): () => number {
  // Must not be 0, or each later state would be 0 too.
  let state = 1;
  return () => {
    // The product stays far below 2^53, so the remainder is exact and the series is the same on
    // each machine.
    state = (state * 16_807) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

/** Runs millions of times for each picture, hence without anything that makes objects. */
function nearest(centres: Rgb[], point: Rgb): number {
  let best = 0;
  let least = Number.POSITIVE_INFINITY;
  for (let index = 0; index < centres.length; index += 1) {
    const centre = centres[index]!;
    const r = point[0] - centre[0];
    const g = point[1] - centre[1];
    const b = point[2] - centre[2];
    const distance = r * r + g * g + b * b;
    // Strictly less, so of equal centres the first takes all the points and its doubles stay
    // empty.
    if (distance < least) {
      least = distance;
      best = index;
    }
  }
  return best;
}

/** Needs at least `k` points. */
export function kmeans(points: Rgb[], k = COLOURS, iterations = ITERATIONS): PaletteColour[] {
  const draw = createDraw();
  const seeds = new Set<number>();
  // The set holds different positions, not different colours, so two centres may start out equal.
  // With fewer than `k` points it could never fill and the loop would not end.
  while (seeds.size < k) seeds.add(Math.floor(draw() * points.length));
  const centres = [...seeds].map((index): Rgb => [...points[index]!]);
  let counts: number[] = centres.map(() => 0);
  for (let round = 0; round < iterations; round += 1) {
    const sums = centres.map((): Rgb => [0, 0, 0]);
    counts = centres.map(() => 0);
    for (const point of points) {
      const index = nearest(centres, point);
      const sum = sums[index]!;
      counts[index]! += 1;
      sum[0] += point[0];
      sum[1] += point[1];
      sum[2] += point[2];
    }
    // A centre without points stays where it is; dividing by its count of 0 would give NaN and
    // spoil its hex.
    for (const [index, count] of counts.entries()) if (count > 0) centres[index] = sums[index]!.map((part) => part / count) as Rgb;
  }
  // The counts come from the last round's sorting, before the centres moved for the last time.
  // Shares are rounded to a tenth: 60 of 90 points give 66.7. Rounded shares need not add up to
  // exactly 100.
  return centres
    .map((centre, index) => ({ hex: toHex(centre), share: Math.round((counts[index]! / points.length) * 1000) / 10 }))
    .sort((a, b) => b.share - a.share);
}

/** `bytes` are red, green, blue and alpha, pixel by pixel; what is see-through doesn't count. */
export function paletteFromRgba(bytes: ArrayLike<number>, k = COLOURS): PaletteColour[] {
  const points: Rgb[] = [];
  // The bound skips an unfinished pixel at the end. Alpha must be above 200, so half-transparent
  // edges don't bring in mixed colours.
  for (let at = 0; at + 3 < bytes.length; at += 4) if (bytes[at + 3]! > 200) points.push([bytes[at]!, bytes[at + 1]!, bytes[at + 2]!]);
  // This check keeps the seeding in kmeans from looping for ever; a nearly empty picture gets an
  // empty palette.
  return points.length < k ? [] : kmeans(points, k);
}

export function paletteFromSvg(text: string): PaletteColour[] {
  // The lookahead refuses a code that runs on, so #1234 and #12345678 give nothing instead of
  // their first digits. Short codes are doubled digit by digit, #abc to #AABBCC, so that both
  // spellings count as one colour.
  const found = [...text.matchAll(/#([0-9a-f]{6}|[0-9a-f]{3})(?!\w)/gi)].map(([, digits = '']) =>
    `#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`.toUpperCase(),
  );
  return [...new Set(found)].map((hex) => ({ hex, share: null }));
}

interface Weighted {
  hex: string;
  weight: number;
}

/** Puts colours that look alike together under the first of them; heaviest first. */
function merge(colours: Weighted[], threshold = 28): Weighted[] {
  const clusters: (Weighted & { parts: Rgb })[] = [];
  for (const { hex, weight } of colours) {
    const parts = rgb(hex);
    // Adds up the differences in red, green and blue: with 28 the sum must be under 84. Each
    // colour is compared with the first of a cluster, which never moves, so a chain of small steps
    // can't drift away. The order of the input therefore decides which hex stands for a cluster.
    const like = clusters.find((cluster) => cluster.parts.reduce((sum, part, index) => sum + Math.abs(part - parts[index]!), 0) < 3 * threshold);
    if (like) like.weight += weight;
    else clusters.push({ hex, weight, parts });
  }
  return clusters.map(({ hex, weight }) => ({ hex, weight })).sort((a, b) => b.weight - a.weight);
}

const twoDecimals = (value: number) => Math.round(value * 100) / 100;

function describeFile({ file, palette, size, brightness }: FilePalette): AnalysedFile {
  const described: AnalysedFile = { file, role: LOGO_NAME.test(file) ? 'logo' : 'image', palette };
  if (!size) return described;
  const [width, height] = size;
  // Sides within a tenth of each other count as square: 1000 by 950 does, as 1000 is not above
  // 1045.
  const orientation = width > 1.1 * height ? 'landscape' : height > 1.1 * width ? 'portrait' : 'square';
  return { ...described, size, orientation, brightness: brightness ?? null, low_res: width * height < 1200 * 800 };
}

export function analyzePalettes(records: FilePalette[]): BrandAnalysis {
  const files = records.map(describeFile);
  const coloursOf = (role: AnalysedFile['role'], weigh: (share: number | null) => number): Weighted[] =>
    files.filter((file) => file.role === role).flatMap(({ palette }) => palette.map(({ hex, share }) => ({ hex, weight: weigh(share) })));
  // Logo colours weigh the same whatever their share, as those from an SVG have none.
  const logo = coloursOf('logo', () => 5);
  // Logo colours go first, so a similar picture colour adds its weight to the logo's exact hex. A
  // share of 90 weighs 9; a share of null or 0 counts as 10 and weighs 1. merge has sorted by
  // weight, so the cut drops the lightest.
  const merged = merge([...logo, ...coloursOf('image', (share) => (share || 10) / 10)]).slice(0, MERGED);

  const isChromatic = ({ hex }: Weighted) => sat(hex) > CHROMATIC;
  const chromatic = merged.filter(isChromatic).map(({ hex }) => hex);
  const muted = merged.filter((colour) => !isChromatic(colour)).map(({ hex }) => hex);
  // Looks at the logo's colours alone first, so a large photo can't outweigh them. Then comes the
  // heaviest chromatic colour of all files, and the fixed one only when each colour is a neutral
  // or there are none.
  const primary = merge(logo).find(isChromatic)?.hex ?? chromatic[0] ?? FALLBACK_PRIMARY;
  return {
    files,
    merged_palette: merged,
    suggested_roles: {
      primary,
      secondary: chromatic.filter((hex) => hex !== primary).slice(0, 2),
      neutrals: [...new Set([...muted, WHITE, INK])].sort((a, b) => lum(a) - lum(b)).slice(0, 5),
    },
    contrast: Object.fromEntries(merged.map(({ hex }) => [hex, { vs_white: twoDecimals(contrast(hex, WHITE)), vs_ink: twoDecimals(contrast(hex, INK)) }])),
    images: files.filter(({ role, size }) => role === 'image' && size).map(({ file }) => file),
    notes: [...NOTES],
  };
}

/** The page from which the palette's picture is taken: 160 by 220 pixels for each colour. */
export function palettePreviewHtml({ merged_palette: colours, contrast: figures }: BrandAnalysis): string {
  const columns = colours.map(({ hex }) => {
    // Never undefined for an analysis made above, since both lists come from the same merged
    // colours.
    const { vs_white: white, vs_ink: ink } = figures[hex]!;
    const swatch = `<div style="height:160px;margin-right:6px;background:${e(hex)}"></div>`;
    return `<div style="width:160px;flex:none">${swatch}<div style="padding:6px;white-space:pre">${e(hex)}<br>W ${white}  K ${ink}</div></div>`;
  });
  return `<!doctype html><meta charset="utf-8"><body style="margin:0;display:flex;background:#fff;color:#000;font:13px sans-serif">${columns.join('')}</body>`;
}
