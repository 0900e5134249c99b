/** Decides what a brand's book looks like: its design family, cover and pages, from the brand's business and three taste dials. */
import { type BrandRecord, list } from '../base/brand/record';

/**
 * A point in taste space, each value from 1 to 10. `rankFamilies` builds the brand's point in the
 * same order, so the order here must stay.
 */
type Dials = [variance: number, energy: number, density: number];

export interface Family {
  name: string;
  dials: Dials;
  /**
   * At least one cover must not be drawn from the symbol, or a brand without a flat symbol would
   * have nothing to choose from. Geometric has just one such cover, `colour-blocks`.
   */
  covers: readonly [string, string, string];
  imagery: 'photography' | 'illustration';
  /** How pictures are treated. */
  treatment: string;
  /**
   * Printed in the book under the components tile, as `devices` is under the signature tile, so
   * both are wording for readers and not just settings.
   */
  grid: string;
  devices: string;
  /**
   * Page ids in book order. Each order needs `story` and `colour`, because `pagesOf` places other
   * pages behind them.
   */
  order: readonly string[];
  /**
   * Set on a family that suits only Arabic brands: the ranking puts it last for others, though a
   * brand can still name it.
   */
  rtl?: true;
}

/**
 * The spread comes after the default, so an entry's own `imagery` wins. Pages are split at single
 * spaces, so a double space in an order would make an empty page id.
 */
const family = (of: Omit<Family, 'order' | 'imagery'> & { order: string; imagery?: Family['imagery'] }): Family => ({
  imagery: 'photography',
  ...of,
  order: of.order.split(' '),
});

/** "@apps" stands for the pages of the brand's sector. */
export const FAMILIES = {
  swiss: family({
    name: 'Swiss editorial',
    dials: [3, 3, 7],
    covers: ['grid-name', 'symbol-crop', 'index'],
    treatment: 'strict grid, square corners, numbered captions',
    grid: 'left rail + 12 columns',
    devices: 'hairline rules, section numerals, flush-left type',
    order: 'cover contents story logo clearspace variations misuse colour access type imagery devices @apps voice back',
  }),
  geometric: family({
    name: 'Bold geometric',
    dials: [7, 7, 5],
    covers: ['symbol-giant', 'shape-field', 'colour-blocks'],
    treatment: 'duotone in brand colours, cut into circles and blocks',
    grid: '6 columns, full-bleed colour fields',
    devices: 'oversized brand shapes, colour blocks',
    order: 'cover story logo variations devices colour type imagery @apps misuse voice back',
  }),
  luxury: family({
    name: 'Luxury minimal',
    dials: [2, 2, 2],
    covers: ['centered-mark', 'monogram-frame', 'hairline'],
    treatment: 'one large framed photograph, generous margins',
    grid: 'centred single column, wide margins',
    devices: 'thin frames, letter-spaced capitals, hairlines',
    order: 'cover story logo clearspace colour type imagery @apps voice back',
  }),
  tech: family({
    name: 'Tech product',
    dials: [5, 6, 8],
    covers: ['ui-grid', 'glow-mark', 'spec-sheet'],
    treatment: 'product screens in device frames on dark',
    grid: 'dark pages, 12 columns, dot grid',
    devices: 'dot grid, glow, monospace labels, UI chips',
    order: 'cover contents story logo variations colour access type devices @apps imagery voice back',
  }),
  playful: family({
    name: 'Playful',
    dials: [9, 9, 4],
    covers: ['sticker-burst', 'symbol-pattern', 'wave'],
    imagery: 'illustration',
    treatment: 'tilted rounded cards, bright backgrounds',
    grid: 'loose, rotated cards on colour pages',
    devices: 'stickers, blobs, the symbol as pattern',
    order: 'cover story voice logo variations colour type imagery devices @apps misuse back',
  }),
  heritage: family({
    name: 'Arabic heritage',
    dials: [5, 4, 5],
    covers: ['arch', 'girih-field', 'calligraphic'],
    treatment: 'arched windows, warm light, craft details',
    grid: 'right-to-left, framed with an ornamental border',
    devices: 'geometric star pattern, arches, calligraphic display',
    order: 'cover story devices logo clearspace colour type imagery @apps voice back',
    rtl: true,
  }),
  magazine: family({
    name: 'Editorial magazine',
    dials: [6, 5, 7],
    covers: ['masthead', 'story-quote', 'full-bleed'],
    treatment: 'full-bleed photographs with column text',
    grid: '3 text columns, full-bleed spreads',
    devices: 'masthead, drop caps, pull quotes, rules',
    order: 'cover contents story imagery logo variations colour type @apps voice misuse back',
  }),
  brutalist: family({
    name: 'Brutalist',
    dials: [9, 7, 9],
    covers: ['type-wall', 'raw-grid', 'stamp'],
    treatment: 'high-contrast greyscale in hard black boxes',
    grid: 'visible grid, heavy borders',
    devices: 'heavy rules, boxes, uppercase labels, raw numbers',
    order: 'cover contents logo misuse colour access type devices @apps imagery story voice back',
  }),
};

export type FamilyId = keyof typeof FAMILIES;
/**
 * The order of the keys settles ties in the ranking.
 */
const FAMILY_IDS = Object.keys(FAMILIES) as FamilyId[];

export const SECTOR_APPS = {
  cafe: ['packaging', 'signage', 'social'],
  retail: ['packaging', 'signage', 'social'],
  saas: ['ui', 'social'],
  personal: ['photography', 'social', 'stationery'],
  logistics: ['uniforms', 'vehicles', 'stationery'],
  general: ['stationery', 'social'],
};

export type Sector = keyof typeof SECTOR_APPS;

/** Tried in this order: the first that fits a text decides. */
const SECTOR_PATTERNS: [Sector, RegExp][] = [
  ['cafe', /caf[eé]|coffee|bakery|restaurant|food|bistro|\btea\b|patisserie|juice|\bbar\b|boulangerie|مقهى|مطعم|قهوة|مخبز/i],
  ['logistics', /logistic|transport|deliver|shipping|freight|courier|moving|fleet|cargo|livraison|شحن|نقل|توصيل/i],
  ['personal', /personal brand|\bcoach|consultant|creator|artist|photographer|influencer|speaker|freelance|portfolio|شخصي|مدرب/i],
  ['saas', /saas|software|\bapps?\b|platform|\btech|startup|\bai\b|digital|cloud|fintech|logiciel|تطبيق|منصة|برمج/i],
  ['retail', /retail|\bshop|store|boutique|fashion|beauty|cosmetic|e-?commerce|متجر|أزياء/i],
];

/** They show the symbol larger than the page or many times, which only a flat shape can bear. */
const DRAWN_FROM_SYMBOL = ['symbol-crop', 'symbol-giant', 'shape-field', 'symbol-pattern'];

/** The covers that a book can have. */
export const coversFor = (id: FamilyId, silhouette = true): string[] => FAMILIES[id].covers.filter((cover) => silhouette || !DRAWN_FROM_SYMBOL.includes(cover));

/**
 * The choices that the rest of the book follows. The same brand record and options give the same
 * plan, since nothing here depends on chance or on earlier books.
 */
export interface DirectionPlan {
  family: FamilyId;
  name: string;
  cover: string;
  sector: Sector;
  seq: string[];
  /** All families, closest to the taste dials first. */
  ranked: FamilyId[];
  /**
   * True for a right-to-left family, an Arabic brand or a brand that asks for it, so it does not
   * by itself mean that the text is Arabic.
   */
  rtl: boolean;
  imagery: Family['imagery'];
}

export const SELF_CHECK = 'Could this guideline belong to any other brand if the logo were swapped?';

/**
 * Missing values, words and also 0 become the middle value 5. Other numbers are rounded and held
 * within the range: "7" gives 7, 12 gives 10 and -3 gives 1.
 */
const dial = (value: unknown): number => Math.min(10, Math.max(1, Math.round(Number(value) || 5)));

/** FNV-1a over the text's code points. */
export function hashStr(text: string): number {
  let hash = 2_166_136_261;
  // `Math.imul` keeps the exact low 32 bits, which a normal product of this size would lose to
  // rounding.
  for (const sign of text) hash = Math.imul(hash ^ sign.codePointAt(0)!, 16_777_619);
  // Makes the result unsigned, so that a remainder of it is a valid index and never negative.
  // Covers and brand keys rest on this value, so another hash would change both for existing
  // brands.
  return hash >>> 0;
}

/**
 * `Object.hasOwn` keeps out names that every object inherits, such as "toString", which `in` would
 * accept as a family.
 */
const isOneOf = <Key extends string>(table: Record<Key, unknown>, key: unknown): key is Key => typeof key === 'string' && Object.hasOwn(table, key);

/** The book's own words decide where its language is left as the form has it. */
export const isArabic = ({ language, story }: BrandRecord): boolean =>
  /^ar/i.test(String(language ?? '')) || /^\P{L}*\p{Script=Arabic}/u.test(String(story?.mission ?? ''));

/**
 * The texts go from most to least telling: a match in the first one ends the search, even if a
 * later text fits a pattern higher in the table. Missing texts count as empty and fit none.
 */
export function sectorOf(...texts: unknown[]): Sector {
  for (const text of texts) {
    const found = SECTOR_PATTERNS.find(([, words]) => words.test(String(text ?? '')));
    if (found) return found[0];
  }
  return 'general';
}

export function rankFamilies(
  taste: { variance?: unknown; energy?: unknown; density?: unknown } = {},
  { arabic = false, avoid = [] }: { arabic?: boolean; avoid?: string[] } = {},
): FamilyId[] {
  const place = [taste.variance, taste.energy, taste.density].map(dial);
  const score = (id: FamilyId) => {
    const { dials, rtl } = FAMILIES[id];
    const distance = Math.hypot(...dials.map((value, axis) => value - place[axis]!));
    // A right-to-left family fits only Arabic brands, and an avoided family fits none.
    const fits = !avoid.includes(id) && (arabic || !rtl);
    // The lower score is better. Two points can be at most about 15.6 apart, so the penalty of 100
    // puts every unfit family behind all fitting ones while still keeping it in the list. For an
    // Arabic brand, heritage at distance 5 counts as 2.
    return distance * (arabic && rtl ? 0.4 : 1) + (fits ? 0 : 100);
  };
  // Sorts a copy, since `sort` works in place and would change the shared list. Equal scores keep
  // the order of `FAMILIES`.
  return [...FAMILY_IDS].sort((a, b) => score(a) - score(b));
}

/**
 * Starts from the family's order with the sector's pages put in, then applies the personal rule
 * and the density rules. Densities from 4 to 6 leave the pages as they are.
 */
function pagesOf(id: FamilyId, sector: Sector, density: number): string[] {
  let pages = FAMILIES[id].order.flatMap((page) => (page === '@apps' ? SECTOR_APPS[sector] : page));
  // Moves a page or adds it if absent. The old copy goes first, so that it does not appear twice
  // and the position is looked up in the shortened list. A missing `before` would give index 0 and
  // put the page ahead of the cover.
  const putAfter = (page: string, before: string) => {
    pages = pages.filter((other) => other !== page);
    pages.splice(pages.indexOf(before) + 1, 0, page);
  };
  if (sector === 'personal' && pages.includes('voice')) putAfter('voice', 'story');
  if (density <= 3) pages = pages.filter((page) => page !== 'contents' && page !== 'access');
  // Adds the page only where the family lacks it: luxury gets it behind colour, while swiss keeps
  // its own.
  if (density >= 7 && !pages.includes('access')) putAfter('access', 'colour');
  return pages;
}

export function directionPlan(brand: BrandRecord, { preview = false, silhouette = true }: { preview?: boolean; silhouette?: boolean } = {}): DirectionPlan {
  const { family: wanted, cover, sector: named, taste, avoid, rtl } = brand.direction ?? {};
  // Either sign is enough for the ranking to favour the Arabic family, so a brand with Latin text
  // can ask for it through `rtl`.
  const arabic = isArabic(brand) || rtl === true;
  const ranked = rankFamilies(taste ?? {}, { arabic, avoid: list(avoid) });
  // A valid family named by the brand wins even if it is also in `avoid`, which only affects the
  // ranking. An unknown name is passed over, and the closest family takes its place.
  const id = isOneOf(FAMILIES, wanted) ? wanted : ranked[0]!;
  const chosen: Family = FAMILIES[id];
  const covers = coversFor(id, silhouette);
  // A known sector named in the direction wins. Otherwise the brief's sector is read before its
  // description, and the tagline last.
  const sector = isOneOf(SECTOR_APPS, named) ? named : sectorOf(brand.brief?.sector, brand.brief?.what, brand.tagline);
  // A wished cover counts only if it is among the covers left for this family. Otherwise the hash
  // of the name picks one, so a brand keeps its cover from build to build. A preview has three
  // pages and ignores the density.
  return {
    family: id,
    name: chosen.name,
    cover: covers.find((one) => one === cover) ?? covers[hashStr(String(brand.name ?? '')) % covers.length]!,
    sector,
    seq: preview ? ['cover', SECTOR_APPS[sector][0]!, 'imagery'] : pagesOf(id, sector, dial(taste?.density)),
    ranked,
    rtl: Boolean(chosen.rtl) || arabic,
    imagery: chosen.imagery,
  };
}

const lengthOf = (text: unknown) => String(text ?? '').trim().length;

/** What the direction still lacks, in sentences for the agent that writes it. */
export function checkDirection({ direction = {}, imagery }: BrandRecord, { preview = false } = {}): string[] {
  // The default in the parameters covers only a missing direction, so `??` is needed for one that
  // is null.
  const { taste, family: wanted, self_check: answer } = direction ?? {};
  const problems: string[] = [];
  if (lengthOf(taste?.read) < 12) problems.push('direction.taste.read: one sentence that reads this brand (who it is for, how it should feel)');
  for (const name of ['variance', 'energy', 'density'] as const) {
    const value = Number(taste?.[name]);
    // Written as a negated range so that NaN, from a missing or wordy value, is reported too;
    // comparing with "below 1 or above 10" would let it through. Unlike `dial`, which quietly
    // turns 12 into 10, this reports it.
    if (!(value >= 1 && value <= 10)) problems.push(`direction.taste.${name} must be a number from 1 to 10`);
  }
  // An empty family is no problem, because the ranking then chooses one.
  if (wanted && !isOneOf(FAMILIES, wanted)) problems.push(`direction.family must be one of: ${FAMILY_IDS.join(', ')}`);
  // A preview is judged on taste and family alone, so pictures and the self-check can follow
  // later.
  if (preview) return problems;
  if (list(imagery?.images).length === 0 && imagery?.mode !== 'none') {
    problems.push('imagery.images is empty: add 6 to 10 on-brand images, or set imagery.mode to "none" when the person chose no images (vector plates)');
  }
  if (lengthOf(answer) < 20) {
    problems.push(
      `direction.self_check: answer "${SELF_CHECK}" for this book in a sentence (if yes, redo the cover, graphic devices and two key spreads first)`,
    );
  }
  return problems;
}
