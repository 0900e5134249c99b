/** What the styles of a Word document say about its paragraphs: which are headings, and which stand in a list under which number. */
import type { Document, Element } from '@xmldom/xmldom';
import { children, els, NS } from './xml';

/**
 * Compares the namespace address and not the prefix, so an element matches whatever prefix the
 * file binds to it.
 */
export const isWord = (node: { namespaceURI?: string | null; localName?: string | null } | null, name: string): boolean =>
  node?.namespaceURI === NS.w && node.localName === name;
export const childOf = (node: Element | undefined, name: string): Element | undefined => node && children(node).find((child) => isWord(child, name));
/**
 * A missing child and a missing attribute both come out as undefined, so callers can chain
 * fallbacks with `??`.
 */
export const settingOf = (node: Element | undefined, name: string): string | undefined => childOf(node, name)?.getAttributeNS(NS.w, 'val') ?? undefined;

/**
 * `level` counts from 0, as in the file. `ordered` is true for every format but bullets, also for
 * a level that names none.
 */
export interface ListPlaceInFile {
  numId: string;
  level: number;
  ordered: boolean;
}

/**
 * The letter repeats after each round of 26: 26 is "z", 27 is "aa", 28 is "bb". 0 gives an empty
 * text.
 */
const letters = (count: number): string => String.fromCharCode(97 + ((count - 1) % 26)).repeat(Math.ceil(count / 26));
/**
 * Must stay in falling order, since `roman` takes each value as often as it fits before it goes
 * on: 1994 becomes m, cm, xc, iv.
 */
const ROMAN = Object.entries({ m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 });
const roman = (count: number): string => {
  let left = count;
  return ROMAN.map(([sign, value]) => {
    const times = Math.floor(left / value);
    left -= times * value;
    return sign.repeat(times);
  }).join('');
};
/**
 * Formats that are not listed here are written as plain numbers by the counter.
 */
const COUNTED: Record<string, (count: number) => string> = {
  lowerLetter: letters,
  upperLetter: (count) => letters(count).toUpperCase(),
  lowerRoman: roman,
  upperRoman: (count) => roman(count).toUpperCase(),
  decimalZero: (count) => String(count).padStart(2, '0'),
  none: () => '',
};

export function openWordStyles(styles: Document | undefined, numbering: Document | undefined) {
  const all = styles ? els(styles, 'w', 'style') : [];
  const idOf = (style: Element): string => style.getAttributeNS(NS.w, 'styleId') ?? '';
  const byId = new Map(all.map((style) => [idOf(style), style]));
  // Stands in for paragraphs that name no style, or one that the file doesn't define.
  const usual = all.find((style) => style.getAttributeNS(NS.w, 'type') === 'paragraph' && /^(?:1|true|on)$/.test(style.getAttributeNS(NS.w, 'default') ?? ''));
  /** Built-in styles have the same names in every language, but other ids. */
  const named = (name: string): string | undefined => {
    const found = all.find((style) => settingOf(style, 'name')?.toLowerCase() === name);
    return found && idOf(found);
  };
  // Kept by style id, with '' for paragraphs that name none. Callers share these arrays and must
  // not change them.
  const chains = new Map<string, Element[]>();
  /** The style of a paragraph and those that it builds on. */
  function stylesOf(paragraph: Element): Element[] {
    const id = settingOf(childOf(paragraph, 'pPr'), 'pStyle') ?? '';
    const found = chains.get(id) ?? [];
    if (chains.has(id)) return found;
    chains.set(id, found);
    let next = byId.get(id) ?? usual;
    // Nearest style first. The check for styles already found ends a circle: A based on B based on
    // A gives A, B.
    while (next && !found.includes(next)) {
      found.push(next);
      next = byId.get(settingOf(next, 'basedOn') ?? '');
    }
    return found;
  }
  // The paragraph's own properties come before those of its styles, so the first setting found is
  // the one that holds.
  const propertiesOf = (paragraph: Element): Element[] =>
    [childOf(paragraph, 'pPr'), ...stylesOf(paragraph).map((style) => childOf(style, 'pPr'))].filter((found) => found !== undefined);

  function headingLevel(paragraph: Element): number | undefined {
    // A style's name decides before any outline level does, also when it is only a style further
    // down the chain that has such a name.
    for (const style of stylesOf(paragraph)) {
      const name = settingOf(style, 'name')?.toLowerCase() ?? '';
      const level = /^heading ([1-9])$/.exec(name)?.[1] ?? { title: 1, subtitle: 2 }[name];
      if (level) return Number(level);
    }
    const outline = propertiesOf(paragraph).map((properties) => settingOf(properties, 'outlineLvl'));
    // Outline levels 0 to 8 become headings 1 to 9, and 9 is body text. A 9 in the paragraph
    // itself therefore hides a heading level of its style.
    const level = Number(outline.find((found) => found !== undefined) ?? 9);
    return level < 9 ? level + 1 : undefined;
  }

  const nums = new Map((numbering ? els(numbering, 'w', 'num') : []).map((num) => [num.getAttributeNS(NS.w, 'numId') ?? '', num]));
  const abstracts = new Map((numbering ? els(numbering, 'w', 'abstractNum') : []).map((node) => [node.getAttributeNS(NS.w, 'abstractNumId') ?? '', node]));
  function abstractOf(numId: string): Element | undefined {
    const found = abstracts.get(settingOf(nums.get(numId), 'abstractNumId') ?? '');
    // An abstract list may hold no levels but link to a numbering style, whose own number leads to
    // the list that has them. Only one such link is followed.
    const link = settingOf(found, 'numStyleLink');
    const real = link && settingOf(childOf(childOf(byId.get(link), 'pPr'), 'numPr'), 'numId');
    return real && real !== numId ? abstracts.get(settingOf(nums.get(real), 'abstractNumId') ?? '') : found;
  }
  const atLevel = (node: Element | undefined, name: string, level: number): Element | undefined =>
    node && children(node).find((child) => isWord(child, name) && Number(child.getAttributeNS(NS.w, 'ilvl')) === level);
  // An override that only sets a new start has no `lvl`, so the level of the abstract list is used
  // then.
  const levelOf = (numId: string, level: number): Element | undefined =>
    childOf(atLevel(nums.get(numId), 'lvlOverride', level), 'lvl') ?? atLevel(abstractOf(numId), 'lvl', level);

  function listOf(paragraph: Element): ListPlaceInFile | undefined {
    const found = propertiesOf(paragraph).flatMap((properties) => childOf(properties, 'numPr') ?? []);
    // Number and level are looked up separately: a paragraph with only level 1 still takes the
    // number from its style. A number "0" takes the paragraph out of the list of its style.
    const numId = found.map((node) => settingOf(node, 'numId')).find((id) => id !== undefined);
    if (!numId || numId === '0' || !abstractOf(numId)) return undefined;
    const own = found.map((node) => settingOf(node, 'ilvl')).find((level) => level !== undefined);
    const ids = stylesOf(paragraph).map(idOf);
    // A level may be tied to a style. The '-' keeps levels without a style from matching a style
    // without an id, which is ''.
    const byStyle = children(abstractOf(numId)!).find((level) => isWord(level, 'lvl') && ids.includes(settingOf(level, 'pStyle') ?? '-'));
    const level = Number(own ?? byStyle?.getAttributeNS(NS.w, 'ilvl') ?? 0);
    return { numId, level, ordered: settingOf(levelOf(numId, level), 'numFmt') !== 'bullet' };
  }

  /** Counts the items as Word does, when each paragraph is shown to it in order. */
  function counter(): (place: ListPlaceInFile) => string {
    // Kept by abstract list, so two numbers that share one go on counting together.
    const counts = new Map<Element, number[]>();
    const begun = new Set<string>();
    return ({ numId, level }) => {
      const abstract = abstractOf(numId)!;
      const own = counts.get(abstract) ?? [];
      counts.set(abstract, own);
      const startAt = (place: number) => Number(settingOf(levelOf(numId, place), 'start') ?? 1);
      // A new start holds only for the first item of this number on this level; later ones count
      // on.
      const restart = settingOf(atLevel(nums.get(numId), 'lvlOverride', level), 'startOverride');
      const isFirst = !begun.has(`${numId} ${level}`);
      begun.add(`${numId} ${level}`);
      // Levels that were skipped begin at their start: a first item on level 2 can read 1.1.1.
      for (let place = 0; place < level; place++) own[place] ??= startAt(place);
      own[level] = restart !== undefined && isFirst ? Number(restart) : own[level] === undefined ? startAt(level) : own[level] + 1;
      // Forgets the deeper levels, so that after 1.2 and 2 the next sub-item is 2.1 and not 2.3.
      own.length = level + 1;
      const shape = levelOf(numId, level);
      if (settingOf(shape, 'numFmt') === 'bullet') return '•';
      // "%1.%2" with counts 2 and 3 gives "2.3". Digits count levels from 1, and each number is
      // written in the format of its own level.
      return (settingOf(shape, 'lvlText') ?? '').replace(/%(\d)/g, (_, digit: string) => {
        const place = Number(digit) - 1;
        return (COUNTED[settingOf(levelOf(numId, place), 'numFmt') ?? ''] ?? String)(own[place] ?? startAt(place));
      });
    };
  }

  return { named, headingLevel, listOf, counter, abstractOf, levelOf };
}
