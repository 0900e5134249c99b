/** Ticks, boxes and arrows that a font draws in place of letters, as the signs that every font has. */
import { codePoint } from 'dingbat-to-unicode';

export const SYMBOL_FONT = /^(?:Symbol|Webdings|Wingdings(?: [23])?)$/;
/** Where such fonts have their signs beside the place of the letters. */
const [FIRST, LAST] = [0xf000, 0xf0ff];

export const symbolText = (text: string, font = ''): string =>
  SYMBOL_FONT.test(font)
    ? Array.from(text, (sign) => {
        const code = sign.codePointAt(0)!;
        return codePoint(font, code >= FIRST && code <= LAST ? code - FIRST : code)?.string ?? sign;
      }).join('')
    : text;
