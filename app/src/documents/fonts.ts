/** The font files that ship with the program, and which of them draws a character. Used by everything that writes a PDF. */
import { existsSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';
import { create } from 'fontkit';
import files from './font-files.json';

/** Each family has the faces "<family>-400" and "<family>-700"; Latin also has both in italic. Its letters are as wide as Arial's. */
export type Family = 'latin' | 'arabic' | 'devanagari' | 'japanese' | 'chinese' | 'korean' | 'symbols' | 'mono';
export type FaceName = keyof typeof files;
export const FACES = Object.keys(files) as FaceName[];

/** In this order a character looks for a family that has it. Latin also holds Greek, Cyrillic and Hebrew. */
export const FAMILIES: Exclude<Family, 'mono'>[] = ['latin', 'arabic', 'devanagari', 'japanese', 'chinese', 'korean', 'symbols'];

/** Built programs find the fonts in a folder beside their own; sources find them where they are installed. */
export function fontPath(face: FaceName): string {
  const shipped = fileURLToPath(new URL(`../fonts/${face}.ttf`, import.meta.url));
  return existsSync(shipped) ? shipped : createRequire(import.meta.url).resolve(files[face]);
}

const loaded = new Map<FaceName, Buffer>();
export function fontBytes(face: FaceName): Buffer {
  let bytes = loaded.get(face);
  if (!bytes) {
    bytes = readFileSync(fontPath(face));
    loaded.set(face, bytes);
  }
  return bytes;
}

const coverage = new Map<Family, (codePoint: number) => boolean>();
export function covers(family: Family, codePoint: number): boolean {
  let test = coverage.get(family);
  if (!test) {
    const font = create(fontBytes(`${family}-400`));
    if (!('hasGlyphForCodePoint' in font)) throw new Error(`The font "${family}" is a collection, not one font.`);
    test = (code) => font.hasGlyphForCodePoint(code);
    coverage.set(family, test);
  }
  return test(codePoint);
}

const ARABIC = /[\u0600-\u06ff\u0750-\u077f\u08a0-\u08ff\ufb50-\ufdff\ufe70-\ufeff]/;
/** Marks and joiners are drawn with the letter before them. */
const ATTACHED = /^(?:\p{M}|\u200c|\u200d)$/u;

const families = new Map<string, Family | undefined>();
/** The family that draws a character, or nothing when none of the shipped fonts has it. */
function familyOf(char: string): Family | undefined {
  if (families.has(char)) return families.get(char);
  const code = char.codePointAt(0)!;
  const family = ARABIC.test(char) && covers('arabic', code) ? 'arabic' : FAMILIES.find((name) => covers(name, code));
  families.set(char, family);
  return family;
}

/** The family for each UTF-16 unit of a text; what no font has is left to Latin, which draws a box. */
export function familiesOf(text: string): Family[] {
  const result: Family[] = [];
  // Japanese and Chinese share most signs but draw some of them differently.
  const chinese = Array.from(text, familyOf).includes('chinese');
  for (const char of text) {
    const before = result.at(-1);
    const code = char.codePointAt(0)!;
    let family = before && ATTACHED.test(char) && covers(before, code) ? before : (familyOf(char) ?? before ?? 'latin');
    if (chinese && family === 'japanese' && covers('chinese', code)) family = 'chinese';
    for (let unit = 0; unit < char.length; unit++) result.push(family);
  }
  return result;
}

export function faceOf(family: Family, { bold = false, italic = false } = {}): FaceName {
  const face = `${family}-${bold ? 700 : 400}` as const;
  return italic && family === 'latin' ? (`${face}-italic` as FaceName) : face;
}

/** The characters of a text that no shipped font can draw, each once. */
export function missingGlyphs(text: string): string[] {
  return [...new Set(text)].filter((char) => !/[\p{Cc}\p{Cf}\p{Z}\p{M}]/u.test(char) && !familyOf(char));
}
