/** What a request asks to be delivered, read from its words. */

export interface WordRange {
  label: string;
  min: number;
  max: number;
}

export interface Checklist {
  zip: boolean;
  document: boolean;
  spreadsheet: boolean;
  website: boolean;
  /** How many images; 0 unless the request names a pixel size. */
  images: number;
  /** As "1080x1350", in the order in which they are named. */
  sizes: string[];
  wordRanges: WordRange[];
}

const READ = 8000;
/**
 * The guards at both ends reject parts of longer numbers: "11080x1350" gives no size at all.
 */
const SIZE = /(?<!\w)(\d{3,4})\s*[x×]\s*(\d{3,4})(?!\w)/g;

const COUNTS: Record<string, number> = { a: 1, an: 1, one: 1, two: 2, three: 3, four: 4, five: 5, six: 6, seven: 7, eight: 8, nine: 9, ten: 10, twelve: 12 };
const QUALIFIERS = 'matching|instagram|social|feed|square|portrait|tiktok|linkedin|x';
const PICTURES = 'posts?|story|stories|images?|thumbnails?|banners?|posters?|slides?';
/**
 * Qualifiers may stand between count and picture, in any number: "three matching Instagram posts"
 * counts as 3.
 */
const COUNTED = new RegExp(`\\b(\\d{1,2}|${Object.keys(COUNTS).join('|')})\\s+(?:(?:${QUALIFIERS})\\s+)*(${PICTURES})\\b`, 'gi');
const VERSION = /\b(?:arabic|french|english|darija) version of (?:post|story|image|the poster)\b/gi;

const LABELS = /\b(blog|article|post|essay|story|newsletter|intro|script|report|summary)\b/i;
const RANGE = /(?:\b(?:of|about|around)\s+)?\b(\d{2,4})\s*(?:[-–]|to)\s*(\d{2,4})\s*-?\s*words?\b/gi;
const WORDS_BEFORE = 5;

/** Each pixel size in a text once. */
export const sizesIn = (text: string): string[] => [...new Set([...text.matchAll(SIZE)].map(([, width, height]) => `${Number(width)}x${Number(height)}`))];

/**
 * Adds up all counted pictures and one for each language version: "a poster, three stories and a
 * French version of the poster" gives 1 + 3 + 1 = 5.
 */
function imagesIn(text: string): number {
  // Digits aren't in the table of number words, so they fall through to Number.
  const counted = [...text.matchAll(COUNTED)].map(([, count = '']) => COUNTS[count.toLowerCase()] ?? Number(count));
  return counted.reduce((sum, count) => sum + count, 0) + (text.match(VERSION)?.length ?? 0);
}

function wordRangesIn(text: string): WordRange[] {
  // A range counts only if one of the five words before it names a kind of text. "A blog post of
  // 800-1000 words" leaves "A blog post" in front, and the first label found there wins: blog, 800
  // to 1000. A range that runs backwards or starts at zero is dropped.
  return [...text.matchAll(RANGE)].flatMap(({ 1: from, 2: to, index }) => {
    const before = text.slice(0, index).trimEnd().split(/\s+/).slice(-WORDS_BEFORE).join(' ');
    const label = LABELS.exec(before)?.[1]?.toLowerCase();
    const [min, max] = [Number(from), Number(to)];
    return label && min > 0 && max >= min ? [{ label, min, max }] : [];
  });
}

export function parseDeliverables(request: string): Checklist {
  // All patterns below see the same first 8000 characters, so nothing named later is expected.
  const text = request.slice(0, READ);
  const sizes = sizesIn(text);
  return {
    zip: /\bzip\b/i.test(text),
    document: /\b(?:docx|word document|word file|pdf|downloadable document|as a document|full report|the report|report as)\b/i.test(text),
    spreadsheet: /\b(?:spreadsheet|xlsx|excel)\b/i.test(text),
    website: /\b(?:build|make|create)\b[^.\n]{0,60}\b(?:website|landing page|web page|one-page site)\b/i.test(text),
    images: sizes.length ? imagesIn(text) : 0,
    sizes,
    wordRanges: wordRangesIn(text),
  };
}

/**
 * Word ranges and sizes don't count here: a request that has only those still gives an empty
 * checklist.
 */
export const isEmptyChecklist = ({ zip, document, spreadsheet, website, images }: Checklist): boolean =>
  !zip && !document && !spreadsheet && !website && images === 0;
