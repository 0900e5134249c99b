/** What every page of a brand book draws from: the record's colours, typefaces and pictures, ready to stand in the page's text. */

import { type BrandApplications, type BrandRecord, type ColourEntry, type FontEntry, list } from '../base/brand/record';
import { contrast, e, lum, on, readable, WHITE } from './colour';
import type { LogoLook } from './logo-check';

export interface BookOptions {
  /** The book's style sheet, with names such as "__PRIM__" where the brand's own values go. */
  css: string;
  fontUrl?: (file: string) => string;
  assetUrl?: (path: string) => string;
  /** Lets a record with a design direction have its own kind of book. */
  directions?: boolean;
  preview?: boolean;
  /** What the pictures' pixels say; without it they count as shapes that can be seen everywhere. */
  logoLook?: LogoLook;
  symbolLook?: LogoLook;
  /** How wide a text is in ems of a typeface; estimated when absent. */
  textWidth?: (family: string, text: string) => number | undefined;
}

/** A way to show a logo: as it is, in white or black, or as it is on a ground of another colour than the page. */
export type Tone = '' | 'white' | 'black' | `#${string}`;

export interface BookContext {
  P: NonNullable<BrandRecord['palette']>;
  F: NonNullable<BrandRecord['fonts']>;
  L: NonNullable<BrandRecord['logo']>;
  A: BrandApplications;
  prim: string;
  sec: ColourEntry[];
  neutrals: ColourEntry[];
  dark: string;
  light: string;
  /** The accent. */
  acc: string;
  soft: string;
  ff: string;
  disp: string;
  body: string;
  mono: string;
  logo: string;
  sym: string;
  imgs: string[];
  /** Each call gives the next picture, so that the pages of a book share them out; empty for a brand without any. */
  nextPhoto: () => string;
  name: string;
  style: string;
  /** For places that show nothing but the logo: the wanted background, or one that suits it better. */
  logoGround: (wanted: string) => string;
  /** The main logo at a height in millimetres, so shown that it can be seen on the background. */
  logoOn: (background: string, height?: number) => string;
  /** The symbol in its own colours, or the logo of a brand without one: for places that say the name themselves. */
  markOn: (background: string, height: number) => string;
  /** The symbol in the colour of the text on a background, or as it is when one colour would spoil it. */
  symbolOn: (background: string, style?: string) => string;
  /** Whether the symbol can stand in one colour. */
  silhouette: boolean;
  /** An area filled with the symbol, for a brand whose symbol can be a silhouette. */
  pattern: (background: string, kind?: string) => string;
  /** How the logo can hardly be seen: its style and its background. */
  faintLogo: [style: string, background: string];
  /** The accent as it is seen on dark things. */
  button: string;
  /** The brand's name beside its mark, unless the mark is a logo that already says it. */
  besideMark: (html: string) => string;
  /** The greatest type size, up to `size`, at which the text fits into a box of millimetres. */
  fitted: (family: string, text: string, size: number, box: TextBox) => number;
}

export interface TextBox {
  width: number;
  lines?: number;
  /** Letter spacing in points. */
  spacing?: number;
  capitals?: boolean;
}

/** A family name that can stand between single quotes in a style sheet. */
export const familyName = (name: unknown) =>
  String(name ?? '')
    .replace(/['"<>\\;{}]|[^\P{C}]/gu, '')
    .trim();

/** An address that can stand in url('…') and in an attribute. */
const address = (url: string) => url.replace(/[\s'"()<>\\]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')}`);

function fontFaces(fonts: Partial<Record<string, FontEntry>>, fontUrl: (file: string) => string): string {
  const rule = (family: string, file: string, weight: unknown) =>
    `@font-face{font-family:'${familyName(family)}';src:url('${address(fontUrl(file))}');font-weight:${String(weight).replace(/[^\w ]/g, '')}}`;
  return Object.values(fonts)
    .flatMap((font) => {
      if (!font?.family || !font.file) return [];
      const regular = rule(font.family, font.file, font.weight ?? 400);
      return font.file_bold ? [regular, rule(font.family, font.file_bold, 700)] : [regular];
    })
    .join('\n');
}

const LETTER_WIDTHS: [RegExp, number][] = [
  [/[ijl.,:;'|!]/, 0.3],
  [/[frt\s()-]/, 0.4],
  [/[mwMW@]/, 0.92],
  [/\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Hangul}/u, 1],
  [/\p{Lu}|\d/u, 0.7],
];

const estimatedWidth = (text: string) => [...text].reduce((sum, sign) => sum + (LETTER_WIDTHS.find(([signs]) => signs.test(sign))?.[1] ?? 0.6), 0);

/** A picture this much wider than high is taken for a logo with the name in it. */
const HAS_NAME = 2;

/** A shape with less contrast than this is hard to see; between dark colours the figure promises more than the eye finds. */
const VANISHES = 1.7;
const VANISHES_IN_THE_DARK = 3;

/** Carries black and white alike. */
const GREY = '#808080';

const vanishes = (hex: string, background: string) => contrast(hex, background) < (on(background) === WHITE ? VANISHES_IN_THE_DARK : VANISHES);

/** A pale colour darkened until it reads on white would only look dirty: then the text colour speaks for it. */
const onWhite = (hex: string, dark: string) => readable(contrast(hex, WHITE) < 2 ? dark : hex, WHITE);

const POINT = 25.4 / 72;

/** How many lines the words take when each line holds `width` ems. */
function linesFor(widths: number[], space: number, width: number): number {
  let [lines, used] = [1, 0];
  for (const word of widths) {
    if (word > width) return Number.POSITIVE_INFINITY;
    if (used > 0 && used + space + word > width) [lines, used] = [lines + 1, word];
    else used += (used > 0 ? space : 0) + word;
  }
  return lines;
}

function createFitted(textWidth: BookOptions['textWidth']): BookContext['fitted'] {
  return (family, given, size, { width, lines = 1, spacing = 0, capitals = false }) => {
    const text = capitals ? given.toUpperCase() : given;
    const words = text.split(/\s+/).filter(Boolean);
    // The style sheet parts Arabic words further.
    const space = /\p{Script=Arabic}/u.test(text) ? 0.48 : 0.28;
    const fits = (points: number) => {
      const ems = words.map((word) => (textWidth?.(family, word) ?? estimatedWidth(word)) + ([...word].length * spacing) / size);
      return linesFor(ems, space + spacing / size, width / (points * POINT)) <= lines;
    };
    let points = size;
    while (points > 10 && !fits(points)) points -= 1;
    return points;
  };
}

const lastBy = (entries: ColourEntry[], isBetter: (one: number, best: number) => boolean, otherwise: string) =>
  entries.length === 0 ? otherwise : entries.reduce((best, entry) => (isBetter(lum(entry.hex), lum(best.hex)) ? entry : best)).hex;

export function bookContext(brand: BrandRecord, options: BookOptions): BookContext {
  const { css, fontUrl = (file) => `fonts/${file}`, assetUrl = (path) => path, logoLook, symbolLook, textWidth } = options;
  const asset = (path: unknown) => address(assetUrl(String(path)));
  const { palette: P = {}, fonts: F = {}, logo: L = {}, applications } = brand;
  const prim = P.primary![0]!.hex;
  const secondary = list(P.secondary);
  const sec = secondary.length > 0 ? secondary : [{ hex: prim }];
  const neutrals = list(P.neutrals);
  const dark = lastBy(neutrals, (one, best) => one < best, '#0A0A0A');
  const light = lastBy(neutrals, (one, best) => one > best, '#F5F5F5');
  const acc = sec[0]!.hex;
  const disp = familyName(F.display!.family);
  const body = familyName(F.body!.family);
  const mono = familyName(F.mono?.family) || body;
  const logo = asset(L.primary);
  const sym = asset(L.symbol || L.primary);
  const imgs = list(brand.imagery?.images).map(asset);
  const values = {
    PRIMTEXT: onWhite(prim, dark),
    ONPRIM: on(prim),
    ACCTEXT: readable(acc, dark),
    PRIM: prim,
    ACC: acc,
    DARK: dark,
    LIGHT: light,
    DISP: disp,
    BODY: body,
    MONO: mono,
    SYM: sym,
  };
  const silhouetteOn = (background: string): Tone => (on(background) === WHITE ? 'white' : 'black');
  /** The wanted background, or one on which the whole logo is seen in its own colours. */
  const groundFor = (wanted: string, look: LogoLook | undefined): string => {
    const outline = look?.outline ?? [];
    // A box is widened to a field of its own colour, if it has one.
    if (look?.filled) return outline.length > 0 && outline.every((hex) => contrast(hex, outline[0]!) < 1.1) ? outline[0]! : wanted;
    return [wanted, WHITE, dark, light, prim, acc, GREY].find((ground) => !outline.some((hex) => vanishes(hex, ground))) ?? WHITE;
  };
  const toneOn = (background: string, look: LogoLook | undefined): Tone => {
    const ground = groundFor(background, look);
    if (ground === background) return '';
    return look?.silhouette ? silhouetteOn(background) : (ground as Tone);
  };
  const silhouette = symbolLook?.silhouette ?? true;
  const symbolTone = (background: string) => (silhouette ? silhouetteOn(background) : toneOn(background, symbolLook));
  const hasName = !L.symbol && (logoLook?.shape ?? 1) > HAS_NAME;
  let photos = 0;
  return {
    P,
    F,
    L,
    A: applications ?? {},
    prim,
    sec,
    neutrals,
    dark,
    light,
    acc,
    soft: secondary.length >= 2 ? secondary.at(-1)!.hex : light,
    ff: fontFaces(F, fontUrl),
    disp,
    body,
    mono,
    logo,
    sym,
    imgs,
    nextPhoto: () => (imgs.length > 0 ? imgs[photos++ % imgs.length]! : ''),
    name: e(brand.name),
    style: Object.entries(values).reduce((text, [name, value]) => text.replaceAll(`__${name}__`, () => value), css),
    logoGround: (wanted) => groundFor(wanted, logoLook),
    logoOn: (background, height) => picture(logo, toneOn(background, logoLook), height === undefined ? '' : `height:${height}mm`),
    markOn: (background, height) => picture(sym, toneOn(background, symbolLook), `height:${height}mm`),
    symbolOn: (background, style) => picture(sym, symbolTone(background), style),
    silhouette,
    pattern: (background, kind = '') => (silhouette ? `<div class="pattern ${silhouetteOn(background)} ${kind}"></div>` : ''),
    faintLogo: logoLook?.filled ? ['opacity:.12', WHITE] : ['', `color-mix(in srgb,${logoLook?.outline[0] ?? prim} 82%,#888)`],
    button: readable(acc, dark, VANISHES),
    besideMark: (html) => (hasName ? '' : html),
    fitted: createFitted(textWidth),
  };
}

export function picture(source: string, tone: Tone = '', given = ''): string {
  const field = tone.startsWith('#');
  const margin = Number(/height:(\d+)/.exec(given)?.[1] ?? 14) / 8;
  const style = `${field ? `background:${tone};padding:${margin.toFixed(1)}mm;` : ''}${given}`;
  return `<img${tone && !field ? ` class="${tone}"` : ''}${style && ` style="${style}"`} src="${e(source)}" alt="">`;
}
