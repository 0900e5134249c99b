/** What a run's look makes of its letters. Reading and replacing must agree on it, or words that were read can't be found. */
import type { Node } from '@xmldom/xmldom';
import { raisedText, symbolText } from './symbols';

const childrenOf = (node: Node | null | undefined): Node[] => Array.from(node?.childNodes ?? []);
const partOf = (node: Node | null | undefined, name: string): Node | undefined => childrenOf(node).find(({ localName }) => localName === name);
const settingOf = (node: Node | null | undefined, name: string): string =>
  Array.from((node as { attributes?: Iterable<{ localName: string | null; value: string }> } | undefined)?.attributes ?? []).find(
    ({ localName }) => localName === name,
  )?.value ?? '';

const heightOf = (run: Node): number => Number(settingOf(partOf(partOf(run, 'rPr'), 'position'), 'val')) || 0;

/** Some programs write a raised digit as one that is lifted above the letters before it. A line that is lifted as a whole has none. */
function isLifted(run: Node): boolean {
  const height = heightOf(run);
  let before = height > 0 ? run.previousSibling : null;
  while (before && (before.localName !== 'r' || heightOf(before) === height)) before = before.previousSibling;
  return before !== null && height > heightOf(before);
}

export interface RunLook {
  /** What draws the letters. */
  font: string;
  /** They stand above those before them. */
  isRaised: boolean;
  /** What was crossed out and what holds are two texts. */
  isStruck: boolean;
}

/** Of a run in a document or on a slide. */
export function lookOfRun(run: Node): RunLook {
  const look = partOf(run, 'rPr');
  const isOn = (name: string) => partOf(look, name) !== undefined && !/^(?:0|false|off)$/.test(settingOf(partOf(look, name), 'val'));
  return {
    isStruck: isOn('strike') || isOn('dstrike') || /^(?:sng|dbl)Strike$/.test(settingOf(look, 'strike')),
    font: settingOf(partOf(look, 'rFonts'), 'ascii') || settingOf(partOf(look, 'sym') ?? partOf(look, 'latin'), 'typeface'),
    isRaised: settingOf(partOf(look, 'vertAlign'), 'val') === 'superscript' || Number.parseInt(settingOf(look, 'baseline'), 10) > 0 || isLifted(run),
  };
}

/** The sign that a Word document names by its place in a font. */
export const namedSign = (sign: Node): string =>
  symbolText(String.fromCodePoint(Number.parseInt(settingOf(sign, 'char'), 16) || 0x20), settingOf(sign, 'font'));

/** The texts of runs as they are read: "45²", "☑". Each keeps its length, so that a place in one is the same place in the other. */
export function textsAsRead(looks: readonly RunLook[], texts: readonly string[]): string[] {
  let before = '';
  return texts.map((text, index) => {
    const { font, isRaised } = looks[index]!;
    const signs = symbolText(text, font);
    const read = isRaised ? raisedText(before, signs) : signs;
    before = text ? read : before;
    return read.length === text.length ? read : text;
  });
}
