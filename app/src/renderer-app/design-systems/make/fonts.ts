/** The web fonts of a style, and the request with which its pages load them. */
import { FEATURED, type StyleSource } from './source';

const families = (stack: string) => stack.split(',').map((family) => family.trim());
const unquoted = (family: string) => family.replace(/^'|'$/g, '');

/** A featured stack begins with its web font; a product stack may begin with a typeface that only that company has. */
function webFont(style: StyleSource, stack: string): string {
  const quoted = families(stack).filter((family) => family.startsWith("'"));
  return unquoted((style.category === FEATURED ? families(stack)[0] : quoted.at(-1)) ?? '');
}

export function webFonts(style: StyleSource): string[] {
  return [...new Set([webFont(style, style.fonts.display), webFont(style, style.fonts.body)])];
}

/** Families that come in one weight only. */
const SINGLE = new Set(['Instrument Serif', 'Cal Sans']);

export function fontRequest(names: readonly string[], weights: string, display: string): string {
  const queries = names.map((name) => `family=${name.replaceAll(' ', '+')}${SINGLE.has(name) ? '' : `:wght@${weights}`}`);
  return `https://fonts.googleapis.com/css2?${queries.join('&amp;')}&amp;display=${display}`;
}
