/** The book's own words, such as headings, in the language of the brand. Whoever writes the record gives them. */

import type { BrandRecord } from '../base/brand/record';
import { e } from './colour';
import { isArabic } from './direction';

/** Measures, names of colours and samples of letters are the same everywhere. */
const NO_WORDS = /#|@|\d ?(?:pt|mm)\b|^[A-Z]{2,4}\b(?! large)|^Aa$|\w{20}|^\P{L}*\p{L}?\P{L}*$/u;

const textsIn = (value: unknown): string[] =>
  typeof value === 'string' ? [e(value)] : value && typeof value === 'object' ? Object.values(value).flatMap(textsIn) : [];

/** Answers the book in the record's words, and the phrases that it lacks; none for an English brand. */
export function inOwnLanguage(html: string, brand: BrandRecord): { html: string; missing: string[] } {
  if (/^en\b/i.test(brand.language || 'en') && !isArabic(brand)) return { html, missing: [] };
  const said = textsIn(brand).filter((text) => text.length > 2);
  const missing = new Set<string>();
  const [head = '', body = ''] = html.split('<body>');
  const spoken = body.replace(/(>\s*(?:\d+ · )?)([^<>]+?)(?=\s*<)/g, (all, before: string, phrase: string) => {
    const words = Object.hasOwn(brand.words ?? {}, phrase) ? brand.words![phrase] : undefined;
    if (typeof words === 'string' && words.trim()) return before + e(words);
    const isOwn = said.some((text) => phrase.startsWith(text) || text.startsWith(phrase));
    if (!isOwn && !NO_WORDS.test(phrase)) missing.add(phrase);
    return all;
  });
  return { html: `${head}<body>${spoken}`, missing: [...missing] };
}
