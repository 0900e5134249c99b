/** Many fonts draw the Arabic letters lam and alef as one sign. The library turns a line around letter by letter, which swaps the two; here their words are put right. */
import type { PDFPageProxy } from 'pdfjs-dist';

const SWAPPED = /[اأإآ]ل/;
const JOINED = /^ل[اأإآ]$/;
const LETTERS = /^[\p{L}\p{M}]+$/u;

type Glyphs = ({ unicode?: string } | number)[];

/** The words of a page as the library has them, with the same words as they are written. */
export async function swappedWords(page: PDFPageProxy, texts: string[], showText: number): Promise<Map<string, string>> {
  const found = new Map<string, string>();
  if (!texts.some((text) => SWAPPED.test(text))) return found;
  const { fnArray, argsArray } = await page.getOperatorList();
  for (const [index, operator] of fnArray.entries()) {
    if (operator !== showText) continue;
    const signs = (argsArray[index][0] as Glyphs).flatMap((glyph) => (typeof glyph === 'object' && glyph?.unicode ? [glyph.unicode] : []));
    let word: string[] = [];
    for (const sign of [...signs, ' ']) {
      if (LETTERS.test(sign)) word.push(sign);
      else {
        if (word.some((part) => JOINED.test(part))) found.set(Array.from(word.join('')).reverse().join(''), word.toReversed().join(''));
        word = [];
      }
    }
  }
  return found;
}
