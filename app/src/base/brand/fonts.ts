/** The typefaces for one book: those of the project and those that ship with the application, which are copied beside the book. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { create, type Font } from 'fontkit';
import type { BrandRecord, FontEntry } from './record';

interface Face {
  file: string;
  script: string;
  range: string;
  weight: string;
}

export type FontShelf = Record<string, Face[]>;

/** `folder` is the one that the build fills. */
export function readShelf(folder: string): FontShelf {
  const list = join(folder, 'fonts.json');
  return existsSync(list) ? (JSON.parse(readFileSync(list, 'utf8')) as FontShelf) : {};
}

const HEAVY = 800;

/** At the weight of titles, as far as the typeface goes. */
function asInTitles(font: Font): Font {
  const weight = font.variationAxes?.wght;
  return weight ? font.getVariation({ wght: Math.min(HEAVY, weight.max) }) : font;
}

function openFont(path: string): Font | null {
  try {
    const font = create(readFileSync(path));
    return 'layout' in font ? asInTitles(font) : null;
  } catch {
    return null; // the browser may still read it; its widths are estimated
  }
}

export interface BookFonts {
  /** The record with a file for each typeface that ships. */
  brand: BrandRecord;
  /** The rules for letters that stand in further files. */
  css: string;
  textWidth: (family: string, text: string) => number | undefined;
  /** The files of the application that the book needs beside it, in a folder "fonts". */
  shipped: () => string[];
}

const sameFamily = (one: unknown, other: string) => String(one ?? '').toLowerCase() === other.toLowerCase();

/** `always` names typefaces that the book needs beside the brand's own; `find` gives the path of a file that the record names. */
export function bookFonts(
  given: BrandRecord,
  { folder, always, find }: { folder: string; always: string[]; find: (file: string) => string | null },
): BookFonts {
  const shelf = readShelf(folder);
  const used = new Map<string, Face[]>();
  const paths = new Map<string, string[]>();

  function shipped(family: unknown): [name: string, faces: Face[]] | null {
    const name = Object.keys(shelf).find((one) => sameFamily(family, one));
    if (!name) return null;
    used.set(name, shelf[name]!);
    return [name, shelf[name]!];
  }

  function complete(font: FontEntry): FontEntry {
    if (!font?.family) return font;
    if (font.file) {
      const path = find(font.file);
      if (path) paths.set(font.family, [path]);
      return font;
    }
    const found = shipped(font.family);
    if (!found) return font;
    const [family, faces] = found;
    const [regular, bold] = faces.filter(({ script }) => script === 'latin');
    return regular ? { source: 'Open Font License', ...font, family, file: regular.file, weight: regular.weight, ...(bold && { file_bold: bold.file }) } : font;
  }

  const fonts = Object.fromEntries(Object.entries(given.fonts ?? {}).map(([role, font]) => [role, complete(font)]));
  for (const family of always) shipped(family);
  for (const [family, faces] of used) paths.set(family, faces.map(({ file }) => join(folder, file)).reverse());

  const inRecord = new Set(Object.values(fonts).flatMap((font) => [font?.file, font?.file_bold]));
  const css = [...used].flatMap(([family, faces]) =>
    faces
      .filter(({ file }) => !inRecord.has(file))
      .map(({ file, range, weight }) => `@font-face{font-family:'${family}';src:url('fonts/${file}');font-weight:${weight};unicode-range:${range}}`),
  );

  const open = new Map<string, Font | null>();
  function fontAt(path: string): Font | null {
    if (!open.has(path)) open.set(path, openFont(path));
    return open.get(path)!;
  }
  function textWidth(family: string, text: string): number | undefined {
    const letters = [...text].map((letter) => letter.codePointAt(0)!);
    for (const path of paths.get(family) ?? []) {
      const font = fontAt(path);
      if (font && letters.every((code) => font.hasGlyphForCodePoint(code))) return font.layout(text).advanceWidth / font.unitsPerEm;
    }
    return undefined;
  }

  return {
    brand: given.fonts ? { ...given, fonts } : given,
    css: css.join('\n'),
    textWidth,
    shipped: () => [...used.values()].flat().map(({ file }) => join(folder, file)),
  };
}
