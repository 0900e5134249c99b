/** The looks that a workbook's cells refer to by number. New ones are added at the end, so that all others keep their number. */
import type { Document, Element } from '@xmldom/xmldom';
import { isDateFormat } from 'numfmt';
import { named } from '../office/parts';
import { children } from '../office/xml';

/**
 * Lower ids belong to the built-in formats, so a workbook without formats of its own gets 164 for
 * its first.
 */
const FIRST_OWN = 164;
const KNOWN: Record<string, number> = { General: 0, '@': 49 };
/** Formats that a file only names by number, as they are in English. */
const USUAL: Record<number, string> = {
  1: '0',
  2: '0.00',
  3: '#,##0',
  4: '#,##0.00',
  9: '0%',
  10: '0.00%',
  11: '0.00E+00',
  12: '# ?/?',
  13: '# ??/??',
  14: 'mm-dd-yy',
  15: 'd-mmm-yy',
  16: 'd-mmm',
  17: 'mmm-yy',
  18: 'h:mm AM/PM',
  19: 'h:mm:ss AM/PM',
  20: 'h:mm',
  21: 'h:mm:ss',
  22: 'm/d/yy h:mm',
  37: '#,##0 ;(#,##0)',
  38: '#,##0 ;[Red](#,##0)',
  39: '#,##0.00 ;(#,##0.00)',
  40: '#,##0.00 ;[Red](#,##0.00)',
  45: 'mm:ss',
  46: '[h]:mm:ss',
  47: 'mm:ss.0',
  48: '##0.0E+0',
  49: '@',
};
/** East Asian dates. */
const isOtherDate = (id: number): boolean => (id >= 27 && id <= 36) || (id >= 50 && id <= 58);

const isLine = ({ localName }: Element): boolean => localName === 'strike';

/**
 * All changes go straight into the given document. It must already have `cellXfs`, as the looks
 * are read without a check.
 */
export function openStyles(document: Document) {
  const root = document.documentElement!;
  const list = (name: string): Element | undefined => children(root).find(({ localName }) => localName === name);
  const looks = (): Element[] => children(list('cellXfs')!);

  // The answer is the item's index, by which cells and looks refer to it: added to five, it gets 5
  // and `count` becomes 6. The list must exist.
  function append(name: string, item: Element): number {
    const home = list(name)!;
    home.appendChild(item);
    const count = children(home).length;
    home.setAttribute('count', String(count));
    return count - 1;
  }
  function formatId(format: string): number {
    if (Object.hasOwn(KNOWN, format)) return KNOWN[format]!;
    // Conditional formats can hold a `numFmt` as well, outside this list, and those are no formats
    // for cells.
    const formats = named(document, 'numFmt').filter((node) => (node.parentNode as Element).localName === 'numFmts');
    const known = formats.find((node) => node.getAttribute('formatCode') === format);
    if (known) return Number(known.getAttribute('numFmtId'));
    const like = (name: string) => document.createElementNS(root.namespaceURI, root.prefix ? `${root.prefix}:${name}` : name);
    // The schema wants `numFmts` before all other lists, hence the first place.
    if (!list('numFmts')) root.insertBefore(like('numFmts'), root.firstChild);
    // With 164 and 170 in use the next id is 171. With none, or only ids below 164, it is 164.
    const id = Math.max(FIRST_OWN - 1, ...formats.map((node) => Number(node.getAttribute('numFmtId')))) + 1;
    const node = like('numFmt');
    node.setAttribute('numFmtId', String(id));
    node.setAttribute('formatCode', format);
    append('numFmts', node);
    return id;
  }
  // Both `withFormat` and `uncrossed` remember their results here. Keys with a format contain a
  // space and those without do not, so "5 0.00" and "5" stay apart.
  const made = new Map<string, number>();

  const codes = new Map<number, string>();
  function formatOf(style: number): string {
    const known = codes.get(style);
    if (known !== undefined) return known;
    const id = Number(looks()[style]?.getAttribute('numFmtId') ?? 0);
    const own = children(list('numFmts') ?? document.createElement('none')).find((node) => Number(node.getAttribute('numFmtId')) === id);
    // The workbook's own code comes first, then the built-in meaning: id 14 gives mm-dd-yy, id 30
    // gives yyyy-mm-dd, and an unknown one General.
    const code = own?.getAttribute('formatCode') ?? (isOtherDate(id) ? 'yyyy-mm-dd' : (USUAL[id] ?? 'General'));
    codes.set(style, code);
    return code;
  }

  return {
    formatOf,
    isDate: (style: number): boolean => isDateFormat(formatOf(style)),
    /** The same look with another number format. */
    withFormat(style: number, format: string): number {
      const key = `${style} ${format}`;
      const known = made.get(key);
      if (known !== undefined) return known;
      // A clone keeps font, fill and borders, and the original stays as it is for the other cells
      // that use it. A style that does not exist starts from look 0.
      const look = (looks()[style] ?? looks()[0]!).cloneNode(true) as Element;
      look.setAttribute('numFmtId', String(formatId(format)));
      look.setAttribute('applyNumberFormat', '1');
      const number = append('cellXfs', look);
      made.set(key, number);
      return number;
    },
    /** The same look for what holds, if this one crosses its text out. */
    uncrossed(style: number): number {
      const known = made.get(`${style}`);
      if (known !== undefined) return known;
      const old = looks()[style];
      const font = list('fonts') && children(list('fonts')!)[Number(old?.getAttribute('fontId') ?? 0)];
      let number = style;
      // If nothing is crossed out, or the style is unknown, the answer is the number that was
      // given.
      if (old && font && children(font).some(isLine)) {
        const [look, plain] = [old.cloneNode(true) as Element, font.cloneNode(true) as Element];
        for (const line of children(plain).filter(isLine)) plain.removeChild(line);
        // The font is copied and not changed, because other looks may share it.
        look.setAttribute('fontId', String(append('fonts', plain)));
        number = append('cellXfs', look);
      }
      made.set(`${style}`, number);
      return number;
    },
    /** Takes over the looks of another workbook; answers their new numbers. Its plain cells look as they do here. */
    adopt(other: Document): number[] {
      // The answer is indexed by the old numbers: the entry at 3 is what the other workbook's
      // style 3 is called here.
      const from = (name: string) => children(children(other.documentElement!).find(({ localName }) => localName === name) ?? other.createElement('none'));
      const moved = new Map<string, number>();
      const take = (name: string, index: number): number => {
        const key = `${name} ${index}`;
        // Each font, fill or border is brought over once. If font 2 arrives as number 4, later
        // looks with font 2 get 4 as well, and index 0 stays this workbook's first.
        const known = index === 0 ? 0 : moved.get(key);
        const number = known ?? append(name, document.importNode(from(name)[index]!, true));
        moved.set(key, number);
        return number;
      };
      return from('cellXfs').map((look, index) => {
        if (index === 0) return 0;
        const copy = document.importNode(look, true);
        for (const [name, attribute] of Object.entries({ fonts: 'fontId', fills: 'fillId', borders: 'borderId' }))
          copy.setAttribute(attribute, String(take(name, Number(look.getAttribute(attribute) ?? 0))));
        const id = Number(look.getAttribute('numFmtId') ?? 0);
        const format = from('numFmts').find((node) => Number(node.getAttribute('numFmtId')) === id);
        // Only formats with a code of their own need a new id, since the built-in ones mean the
        // same in each workbook.
        if (format) copy.setAttribute('numFmtId', String(formatId(format.getAttribute('formatCode')!)));
        // The named styles of the other workbook do not come along, so the look is tied to the
        // first one here.
        copy.setAttribute('xfId', '0');
        return append('cellXfs', copy);
      });
    },
  };
}
