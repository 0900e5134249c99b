/** Turns a deck that people have worked on to the other reading direction: every slide stays what it is, seen in a mirror. */
import type { Element } from '@xmldom/xmldom';
import { named } from '../../office/parts';
import { PRESENTATION, type Presentation } from '../../office/presentation';
import { children, els } from '../../office/xml';

/**
 * Other alignments, such as centred or justified, aren't listed and stay as they are.
 */
const SIDES: Record<string, string> = { l: 'r', r: 'l' };
const ARROWS: Record<string, string> = { rightArrow: 'leftArrow', leftArrow: 'rightArrow' };

/**
 * The attribute counts as off when it is missing, so taking it away is enough.
 */
const setOn = (node: Element, name: string, isOn: boolean) => (isOn ? node.setAttribute(name, '1') : node.removeAttribute(name));

/** Numbers stay where their digits line up. */
const isNumber = (cell: Element): boolean => /^[^\p{L}]*\p{Nd}[^\p{L}]*$/u.test(cell.textContent ?? '');

/**
 * Turns the columns and then sets the side of every paragraph that has properties. turnDeck must
 * call it after its own pass, which creates missing properties and would otherwise swap the sides
 * set here.
 */
function turnTable(table: Element, rtl: boolean): void {
  const rows = [...els(table, 'a', 'tblGrid'), ...els(table, 'a', 'tr')];
  // Cells that are merged belong to the one before them.
  if (!named(table, 'tc').some((cell) => cell.hasAttribute('gridSpan') || cell.hasAttribute('hMerge')))
    for (const row of rows) {
      const cells = children(row).filter(({ localName }) => localName === 'tc' || localName === 'gridCol');
      // Whatever follows the last cell, such as an extension list, must stay behind the cells.
      // They are put before it in reverse, so A B C becomes C B A.
      const next = cells.at(-1)?.nextSibling ?? null;
      for (const cell of cells.toReversed()) row.insertBefore(cell, next);
    }
  // Replaces the alignment outright, centred text included. From left to right "1,250 %" still
  // goes to the right, while "Q1" has a letter and goes to the left.
  for (const cell of els(table, 'a', 'tc')) for (const look of els(cell, 'a', 'pPr')) look.setAttribute('algn', rtl || isNumber(cell) ? 'r' : 'l');
}

/**
 * Positions are mirrored whatever the deck's present direction is, so a second call with the same
 * `rtl` would move the shapes back. Call it only when the direction changes.
 */
export function turnDeck({ parts, pres }: Presentation, rtl: boolean): void {
  const width = Number(els(pres, 'p', 'sldSz')[0]?.getAttribute('cx'));
  setOn(pres.documentElement!, 'rtl', rtl);
  const masters = parts.linked(PRESENTATION, 'slideMaster');
  const hasStyles = masters.some((master) => els(parts.xml(master), 'p', 'txStyles').length > 0);
  for (const part of [...masters, ...masters.flatMap((master) => parts.linked(master, 'slideLayout')), ...parts.linked(PRESENTATION, 'slide')]) {
    const page = parts.xml(part);
    for (const shape of els(page, 'p', 'spTree').flatMap(children)) {
      const frame = named(shape, 'xfrm')[0];
      const [at, size] = frame ? [els(frame, 'a', 'off')[0], els(frame, 'a', 'ext')[0]] : [];
      // On a slide 12,192,000 wide, a shape at 685,800 with a width of 6,400,800 moves to
      // 5,105,400. Only direct children of the tree move; what is inside a group goes along with
      // its frame. The tree's own grpSpPr isn't a shape and stays.
      if (shape.localName !== 'grpSpPr' && at && size) at.setAttribute('x', String(width - Number(at.getAttribute('x')) - Number(size.getAttribute('cx'))));
    }
    for (const form of els(page, 'a', 'prstGeom')) form.setAttribute('prst', ARROWS[form.getAttribute('prst')!] ?? form.getAttribute('prst')!);
    const paragraphs = els(page, 'a', 'p').map((paragraph) => {
      const [known] = els(paragraph, 'a', 'pPr');
      // Paragraph properties must come before the runs, so new ones go in front of the first
      // child.
      return known ?? (paragraph.insertBefore(page.createElementNS(paragraph.namespaceURI, 'a:pPr'), paragraph.firstChild) as Element);
    });
    const levels = Array.from({ length: 9 }, (_, level) => els(page, 'a', `lvl${level + 1}pPr`)).flat();
    // Placeholders take their side from the master's styles, which this loop turns too. Writing a
    // side on them as well would cut them off from the master.
    const inherited = new Set(els(page, 'p', 'sp').flatMap((shape) => (hasStyles && els(shape, 'p', 'ph').length > 0 ? els(shape, 'a', 'pPr') : [])));
    for (const look of [...paragraphs, ...levels]) {
      // Some programs leave out that a text stands at the left.
      const side = look.getAttribute('algn') ?? (rtl && !inherited.has(look) ? 'l' : '');
      if (side && side in SIDES) look.setAttribute('algn', SIDES[side]!);
      setOn(look, 'rtl', rtl);
    }
    for (const table of els(page, 'a', 'tbl')) turnTable(table, rtl);
  }
}
