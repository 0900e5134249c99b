/** Tells whether a printed brand book looks like one that was made for another brand. It knows layouts and page hashes, never contents. */
import { type DirectionPlan, FAMILIES, type FamilyId } from './direction';

export interface BookLayout {
  family: FamilyId;
  cover: string;
  grid: string;
  pages: number;
  seq: string[];
}

/** What a directed book says about itself in its "brand-layout" tag. */
export interface BrandLayoutMeta {
  layout: BookLayout;
  brandKey: string;
  preview: boolean;
}

export interface PrintedBook {
  brandKey: string;
  layout: BookLayout;
  /** One for each printed page, in page order. */
  hashes: string[];
}

export interface BookHistoryEntry extends PrintedBook {
  at: string;
}

export interface DistinctnessResult {
  compared: number;
  nearShare: number;
  sameFrame: boolean;
  tooSimilar: boolean;
  tryFamilies: FamilyId[];
  tryCovers: string[];
}

/** Pages whose hashes differ in no more bits look the same. */
export const NEAR_BITS = 10;
/** A greater share of such pages makes two books sisters. */
export const TOO_SIMILAR = 0.6;
const MAX_COMPARED = 20;

export const layoutFingerprint = ({ family, cover, seq }: DirectionPlan): BookLayout => ({
  family,
  cover,
  grid: FAMILIES[family].grid,
  pages: seq.length,
  seq,
});

export function readLayoutMeta(html: string): BrandLayoutMeta | null {
  const content = /<meta name="brand-layout" content="([^"]*)"/.exec(html)?.[1];
  if (content === undefined) return null;
  try {
    return JSON.parse(content.replaceAll('&quot;', '"').replaceAll('&amp;', '&')) as BrandLayoutMeta;
  } catch {
    return null;
  }
}

/** `grey` is a picture of nine by eight values; each bit says whether a value is greater than its right neighbour. */
export function dhash(grey: ArrayLike<number>): string {
  let digits = '';
  for (let row = 0; row < 8; row += 1) {
    for (const half of [0, 4]) {
      const bits = [0, 1, 2, 3].map((step) => row * 9 + half + step).map((at) => (grey[at]! > grey[at + 1]! ? '1' : '0'));
      digits += Number.parseInt(bits.join(''), 2).toString(16);
    }
  }
  return digits;
}

export function hamming(one: string, other: string): number {
  let bits = 0;
  for (let at = 0; at < 16; at += 1) {
    let differing = Number.parseInt(one[at]!, 16) ^ Number.parseInt(other[at]!, 16);
    for (; differing; differing >>= 1) bits += differing & 1;
  }
  return bits;
}

const sequenceOf = (layout: Partial<BookLayout> | undefined) => (layout?.seq ?? []).join();

export function distinctness(book: PrintedBook, earlier: (BookHistoryEntry | null | undefined)[] = []): DistinctnessResult {
  const others = earlier.filter((entry): entry is BookHistoryEntry => Boolean(entry) && entry?.brandKey !== book.brandKey).slice(0, MAX_COMPARED);
  let pick = { share: 0, sameFrame: false };
  for (const { layout, hashes = [] } of others) {
    const near = book.hashes.filter((hash, page) => hashes[page] !== undefined && hamming(hash, hashes[page]) <= NEAR_BITS).length;
    const share = near / Math.max(book.hashes.length, hashes.length, 1);
    const sameFrame = layout?.family === book.layout.family && layout.cover === book.layout.cover && sequenceOf(layout) === sequenceOf(book.layout);
    if (share > pick.share || (sameFrame && !pick.sameFrame)) pick = { share, sameFrame };
  }
  const tooSimilar = pick.share > TOO_SIMILAR || pick.sameFrame;
  const { family, cover } = book.layout;
  const taken = [family, ...others.slice(0, 3).map(({ layout }) => layout?.family)];
  return {
    compared: others.length,
    nearShare: Math.round(pick.share * 100) / 100,
    sameFrame: pick.sameFrame,
    tooSimilar,
    // Nothing here says whether the brand is Arabic.
    tryFamilies: tooSimilar ? (Object.keys(FAMILIES) as FamilyId[]).filter((id) => !taken.includes(id) && !FAMILIES[id].rtl) : [],
    tryCovers: tooSimilar ? FAMILIES[family].covers.filter((id) => id !== cover) : [],
  };
}
