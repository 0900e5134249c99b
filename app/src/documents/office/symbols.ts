/** Ticks, boxes and arrows that a font draws in place of letters, as the signs that every font has. */
import { codePoint } from 'dingbat-to-unicode';

export const SYMBOL_FONT = /^(?:Symbol|Webdings|Wingdings(?: [23])?)$/;
/** Where such fonts have their signs beside the places of the letters. */
const BESIDE = /[\uf020-\uf0ff]/g;
/** The boxes to tick of the usual such font; where no font is known, no other sign of it is certain. */
const BOXES = /[\uf06f\uf0a8\uf0fb-\uf0fe]/g;
const USUAL: Record<string, string> = { '🗹': '☑', '🗷': '☒', '🞎': '☐', '🞏': '☐', '🗸': '✓', '🗴': '✗' };

function signOf(code: number, font: string): string | undefined {
  const sign = codePoint(font, code)?.string;
  return sign && (USUAL[sign] ?? sign);
}

export const superscript = (text: string): string => text.replace(/\d/g, (digit) => '⁰¹²³⁴⁵⁶⁷⁸⁹'[Number(digit)]!);
export const lowered = (text: string): string => text.replace(/[⁰¹²³⁴-⁹]/g, (digit) => digit.normalize('NFKC'));
/** A raised digit behind a figure is a note's mark or a power: 1250³ is not 12503. */
export const raisedText = (before: string, text: string): string => (/[\d)⁰¹²³⁴-⁹]$/.test(before) ? superscript(text) : text);

export function symbolText(text: string, font = ''): string {
  if (SYMBOL_FONT.test(font))
    return Array.from(
      text.replace(BESIDE, (sign) => String.fromCharCode(sign.charCodeAt(0) & 0xff)),
      (sign) => signOf(sign.charCodeAt(0), font) ?? sign,
    ).join('');
  return text.replace(BOXES, (sign) => signOf(sign.charCodeAt(0) & 0xff, 'Wingdings') ?? sign);
}
