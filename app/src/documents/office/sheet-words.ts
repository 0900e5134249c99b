/** What a workbook's cells say by their looks: words that are struck through, and ticks that a font draws in place of letters. */
import type { Element } from '@xmldom/xmldom';
import { stringItem, stringItems } from '../edit/sheet-xml';
import { mark } from './marks';
import { named, type Parts } from './parts';
import { raisedText, symbolText } from './symbols';
import { children } from './xml';

interface Look {
  font: string;
  isStruck: boolean;
}
/**
 * Matches `<r>` with or without a prefix, but not `<rPr>` or `<rPh>`, as a space or the closing
 * bracket must follow the name. The `g` flag has to stay: `matchAll` throws without it.
 */
const RUN = /<(?:[\w.-]+:)?r(?:\s[^>]*)?>([\s\S]*?)<\/(?:[\w.-]+:)?r>/g;
/**
 * A strike without a value counts as on; one with `val="0"` doesn't match.
 */
const STRUCK = /<(?:[\w.-]+:)?strike(?:\s+val=["'](?:1|true)["'])?\s*\/>/;
const RAISED = /<(?:[\w.-]+:)?vertAlign\s+val=["']superscript["']/;
const FONT = /<(?:[\w.-]+:)?rFont\s+val=["']([^"']*)["']/;

/**
 * An absent strike reads as "0", one that is there without a value as "1".
 */
const lookOf = (font: Element): Look => {
  const setting = (name: string) => children(font).find(({ localName }) => localName === name);
  return {
    font: setting('name')?.getAttribute('val') ?? '',
    isStruck: !/^(?:0|false)$/.test(setting('strike')?.getAttribute('val') ?? (setting('strike') ? '1' : '0')),
  };
};

/** `xml` is the cell as it stands in the file, `text` what its value reads as. */
export function sheetWords(parts: Parts, workbook: string): (xml: string, style: number, text: string) => { plain: string; marked: string } {
  const [styles, strings] = ['styles', 'sharedStrings'].map((type) => parts.linked(workbook, type)[0]);
  const list = (name: string): Element[] => {
    const [found] = styles ? named(parts.xml(styles), name) : [];
    return found ? children(found) : [];
  };
  // Filled at the first cell and kept for the rest, so that a workbook's styles and strings are
  // read once.
  let looks: Look[] | undefined;
  let items: string[] | undefined;
  return (xml, style, text) => {
    if (!looks) {
      const fonts = list('fonts').map(lookOf);
      // A cell's style number is a place in `cellXfs`, whose `fontId` is a place in `fonts`. With
      // style 3 and `fontId` 1 the cell has the look of the second font.
      looks = list('cellXfs').map((look) => fonts[Number(look.getAttribute('fontId') ?? 0)] ?? { font: '', isStruck: false });
    }
    items ??= strings ? stringItems(parts.text(strings)) : [];
    const look = looks[style] ?? { font: '', isStruck: false };
    // With `t="s"` the cell's value is no text but a place in the shared strings. Without a value,
    // -1 finds nothing.
    const shared = /^<[^>]*\st=["']s["']/.test(xml) ? items[Number(/<(?:[\w.-]+:)?v[^>]*>([^<]*)/.exec(xml)?.[1] ?? -1)] : undefined;
    const runs: { text: string; isStruck: boolean }[] = [];
    for (const [, run = ''] of (shared ?? xml).matchAll(RUN)) {
      const words = symbolText(stringItem(run), FONT.exec(run)?.[1] ?? look.font);
      // A raised run is judged by the run before it: "10" and a raised "3" give "10³", while "m"
      // and a raised "2" stay "m2".
      runs.push({ text: RAISED.test(run) ? raisedText(runs.at(-1)?.text ?? '', words) : words, isStruck: STRUCK.test(run) });
    }
    const plain = runs.length > 0 ? runs.map((run) => run.text).join('') : symbolText(text, look.font);
    // A cell struck as a whole gets one mark around everything, so marks of its runs are not
    // nested in it.
    if (look.isStruck && plain) return { plain, marked: mark('struck through', plain) };
    return {
      plain,
      marked: runs.some(({ isStruck }) => isStruck) ? runs.map((run) => (run.isStruck ? mark('struck through', run.text) : run.text)).join('') : plain,
    };
  };
}
