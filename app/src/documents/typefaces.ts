/** The typefaces of brands and design styles: those that ship with the application, and files of the project. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { create, type Font } from 'fontkit';
import { readShelf } from '../base/brand/fonts';
import { fontPath } from './fonts';
import { resolveRead } from './paths';

/** A font file at a weight: "/fonts/inter.woff2@700". */
export type TypefaceFile = `${string}@${number}`;
/** The files of a family that is the person's own, the regular one first. */
export type OwnFiles = Record<string, string[]>;

const folder = (): string => process.env.AV_DOC_TYPEFACES ?? fileURLToPath(new URL('../brand-fonts', import.meta.url));

const opened = new Map<TypefaceFile, Font | undefined>();
export function openTypeface(file: TypefaceFile): Font | undefined {
  if (!opened.has(file)) opened.set(file, open(file));
  return opened.get(file);
}

function open(file: TypefaceFile): Font | undefined {
  const at = file.lastIndexOf('@');
  const wght = Number(file.slice(at + 1));
  try {
    const font = create(readFileSync(file.slice(0, at)));
    if (!('layout' in font)) return undefined;
    const range = font.variationAxes?.wght;
    // The PDF writer can take the letters of this format only from a font with several weights.
    if (!range) return (font as { type?: string }).type === 'WOFF2' ? undefined : font;
    const one = font.getVariation({ wght: Math.min(range.max, Math.max(range.min, wght)) });
    // It takes fonts of one name for one font.
    return Object.defineProperty(one, 'postscriptName', { value: `${font.postscriptName}-${wght}` });
  } catch {
    return undefined;
  }
}

/** The files that together hold a family's letters; none for a family that can't be had. */
export function typefaceFiles(family: string, { bold = false, italic = false } = {}, own: OwnFiles = {}): TypefaceFile[] {
  const wght = bold ? 700 : 400;
  // A free typeface with the same proportions.
  if (family === 'Georgia') return [`${fontPath(`serif-${wght}${italic ? '-italic' : ''}`)}@${wght}`];
  const faces = readShelf(folder())[family] ?? [];
  const isWanted = (weight: string) => weight.includes(' ') || weight === String(wght);
  const shipped = faces.filter(({ weight }, _, all) => isWanted(weight) || !all.some((face) => isWanted(face.weight)));
  const paths = own[family]?.flatMap((path, index, { length }) => {
    try {
      return (index === 1) === (bold && length > 1) ? [resolveRead(path)] : [];
    } catch {
      return []; // it has been moved
    }
  });
  const files = [...(paths ?? []), ...shipped.map(({ file }) => join(folder(), file))].map((path): TypefaceFile => `${path}@${wght}`);
  return files.filter(openTypeface);
}

const SAMPLE = 'Sales grew in every quarter of 2026, and most of it online';

/** How wide a family that ships sets a common text, in units of its size. */
export function sampleWidth(family: string): { text: string; width: number } | undefined {
  const font = typefaceFiles(family)
    .map(openTypeface)
    .find((one) => one?.hasGlyphForCodePoint(0x61));
  return font && { text: SAMPLE, width: font.layout(SAMPLE).advanceWidth / font.unitsPerEm };
}
