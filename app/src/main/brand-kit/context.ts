/** What every page of a brand book draws from: the record's colours, typefaces and pictures, ready to stand in the page's text. */
import { contrast, e, lum, on, readable, WHITE } from './colour';
import { type BrandApplications, type BrandRecord, type ColourEntry, type FontEntry, list } from './record';

export interface BookOptions {
  /** The book's style sheet, with names such as "__PRIM__" where the brand's own values go. */
  css: string;
  fontUrl?: (file: string) => string;
  assetUrl?: (path: string) => string;
  /** Lets a record with a design direction have its own kind of book. */
  directions?: boolean;
  preview?: boolean;
  /** The colours that the main logo is made of; where one of them would vanish, the logo is shown in one colour. */
  logoColours?: string[];
  symbolColours?: string[];
  /** How wide a text is in ems of a typeface; estimated when absent. */
  textWidth?: (family: string, text: string) => number | undefined;
}

/** A way to show a logo: as it is, or as a silhouette. */
export type Tone = '' | 'white' | 'black';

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
  img0: string;
  name: string;
  style: string;
  /** The main logo at a height in millimetres, so shown that it can be seen on the background. */
  logoOn: (background: string, height?: number) => string;
  /** The symbol in its own colours, or the logo of a brand without one: for places that say the name themselves. */
  markOn: (background: string, height: number) => string;
  /** The silhouette that can be seen on a background. */
  toneOf: (background: string) => Tone;
  /** The symbol as a white silhouette, or a black one where white would vanish. */
  symbolOn: (background: string, style?: string) => string;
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

/** A shape with less contrast than this is hard to see; between dark colours the figure promises more than the eye finds. */
const VANISHES = 1.7;
const VANISHES_IN_THE_DARK = 2.6;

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
    const fits = (points: number) => {
      const ems = words.map((word) => (textWidth?.(family, word) ?? estimatedWidth(word)) + ([...word].length * spacing) / size);
      return linesFor(ems, 0.28 + spacing / size, width / (points * POINT)) <= lines;
    };
    let points = size;
    while (points > 10 && !fits(points)) points -= 1;
    return points;
  };
}

const lastBy = (entries: ColourEntry[], isBetter: (one: number, best: number) => boolean, otherwise: string) =>
  entries.length === 0 ? otherwise : entries.reduce((best, entry) => (isBetter(lum(entry.hex), lum(best.hex)) ? entry : best)).hex;

export function bookContext(brand: BrandRecord, options: BookOptions): BookContext {
  const { css, fontUrl = (file) => `fonts/${file}`, assetUrl = (path) => path, logoColours = [], symbolColours = [], textWidth } = options;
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
  const toneOf = (background: string): Tone => (contrast(background, WHITE) < VANISHES ? 'black' : 'white');
  const toneOn = (background: string, colours = logoColours): Tone => {
    if (!colours.some((hex) => vanishes(hex, background))) return '';
    return on(background) === WHITE ? 'white' : 'black';
  };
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
    img0: imgs[0] ?? '',
    name: e(brand.name),
    style: Object.entries(values).reduce((text, [name, value]) => text.replaceAll(`__${name}__`, () => value), css),
    logoOn: (background, height) => picture(logo, toneOn(background), height === undefined ? '' : `height:${height}mm`),
    markOn: (background, height) => picture(sym, toneOn(background, symbolColours), `height:${height}mm`),
    toneOf,
    symbolOn: (background, style) => picture(sym, toneOf(background), style),
    fitted: createFitted(textWidth),
  };
}

export const picture = (source: string, tone: Tone = '', style = ''): string =>
  `<img${tone && ` class="${tone}"`}${style && ` style="${style}"`} src="${e(source)}" alt="">`;
