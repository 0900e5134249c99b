/** The language of a deck's texts, by which the numbers on its charts are written. */
import { eld } from 'eld/extrasmall';
import type { DeckOutline } from './outline';

/** Numbers that can be read in only one way say how the others are meant. */
const POINT = /(?<![\d.,])(?:\d{1,3}(?:,\d{3})+\.\d+|\d{1,3}(?:,\d{3}){2,}|\d+\.\d{1,2})(?![\d.,]*\d)/g;
const COMMA = /(?<![\d.,])(?:\d{1,3}(?:\.\d{3})+,\d+|\d{1,3}(?:\.\d{3}){2,}|\d+,\d{1,2})(?![\d.,]*\d)/g;

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return value && typeof value === 'object' ? Object.values(value).flatMap(textsIn) : [];
}

export const wordsOf = ({ title, subtitle, slides }: DeckOutline): string =>
  textsIn([title, subtitle, slides.map(({ image, intent, icon, ...shown }) => shown)]).join('\n');

/** English where it can't be told. */
export function languageOf(words: string): string {
  const found = eld.detect(words.slice(0, 5000));
  const language = found.isReliable() && Intl.NumberFormat.supportedLocalesOf(found.language).length > 0 ? found.language : 'en';
  const [points, commas] = [POINT, COMMA].map((form) => words.match(form)?.length ?? 0);
  if (points === commas) return language;
  const isWrittenSo = new Intl.NumberFormat(language).format(1.5).includes(points! > commas! ? '.' : ',');
  return isWrittenSo ? language : points! > commas! ? 'en' : 'de';
}
