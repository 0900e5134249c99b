/** A sheet's settings for whole columns, which it keeps for several columns at once. */
import type { Document, Element } from '@xmldom/xmldom';
import { named } from '../office/parts';
import { children } from '../office/xml';

const USUAL_WIDTH = '9.140625';

/** The settings of one column alone. */
export function columnSettings(sheet: Document, column: number): Element {
  // New elements take the root's namespace and prefix, so they match a sheet that writes its tags
  // with a prefix.
  const root = sheet.documentElement!;
  const like = (name: string) => sheet.createElementNS(root.namespaceURI, root.prefix ? `${root.prefix}:${name}` : name);
  let [list] = named(sheet, 'cols');
  if (!list) {
    list = like('cols');
    root.insertBefore(list, named(sheet, 'sheetData')[0] ?? null);
  }
  const span = (node: Element) => [Number(node.getAttribute('min')), Number(node.getAttribute('max'))] as const;
  const whole = children(list).find((node) => span(node)[0] <= column && span(node)[1] >= column);
  const own = whole ?? like('col');
  if (!whole) {
    // A column without settings starts from the sheet's default width, so asking for its settings
    // doesn't change how wide it is.
    own.setAttribute('width', named(sheet, 'sheetFormatPr')[0]?.getAttribute('defaultColWidth') ?? USUAL_WIDTH);
    // Goes before the first entry that starts further right, which keeps the list in column order.
    list.insertBefore(own, children(list).find((node) => span(node)[0] > column) ?? null);
  }
  const [first, last] = whole ? span(whole) : [column, column];
  // Splits an entry for several columns, so that a change to one doesn't reach its neighbours. For
  // column 4 in an entry for 2 to 6, copies for 2 to 3 and 5 to 6 go around it, and the entry
  // itself shrinks to 4.
  for (const [min, max, before] of [
    [first, column - 1, own],
    [column + 1, last, own.nextSibling],
  ] as const) {
    // At the edge of an entry, or for a new one, there is nothing left on that side: column 2 of 2
    // to 6 gives 2 to 1.
    if (min > max) continue;
    const part = own.cloneNode(true) as Element;
    part.setAttribute('min', String(min));
    part.setAttribute('max', String(max));
    list.insertBefore(part, before);
  }
  own.setAttribute('min', String(column));
  own.setAttribute('max', String(column));
  return own;
}

export function setWidth(sheet: Document, column: number, width: number): void {
  const settings = columnSettings(sheet, column);
  settings.setAttribute('width', String(width));
  settings.setAttribute('customWidth', '1');
}

/**
 * Only reads, so unlike `columnSettings` it leaves shared entries whole.
 */
export function widthOf(sheet: Document, column: number): number {
  const own = named(sheet, 'col').find((node) => Number(node.getAttribute('min')) <= column && Number(node.getAttribute('max')) >= column);
  return Number(own?.getAttribute('width') ?? named(sheet, 'sheetFormatPr')[0]?.getAttribute('defaultColWidth') ?? USUAL_WIDTH);
}
