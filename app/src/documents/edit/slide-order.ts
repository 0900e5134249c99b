/** Which slides a deck shows, one after the other: they are added, removed and moved, and all that knows them follows. */
import type { Element } from '@xmldom/xmldom';
import { named, type Parts } from '../office/parts';
import { PRESENTATION, type Presentation, type SlideReference } from '../office/presentation';
import { els, NS } from '../office/xml';
import { refusal } from './operations';

const SLIDE_TYPE = 'application/vnd.openxmlformats-officedocument.presentationml.slide+xml';

export const whole = (value: unknown): number => Math.trunc(Number(value));

export function freePart(parts: Parts, stem: string, extension = 'xml'): string {
  let number = 1;
  while (parts.has(`${stem}${number}.${extension}`)) number++;
  return `${stem}${number}.${extension}`;
}

export function createSlideOrder({ parts, pres, slides }: Presentation) {
  function slideAt(wanted: unknown, number: number): SlideReference {
    const all = slides();
    const slide = all[whole(wanted) - 1];
    if (!slide) throw refusal(number, `slide ${wanted} does not exist (the deck has ${all.length}).`);
    return slide;
  }

  function slideList(): Element {
    const list = els(pres, 'p', 'sldIdLst')[0];
    if (list) return list;
    const created = pres.createElementNS(NS.p, 'p:sldIdLst');
    const masters = els(pres, 'p', 'sldMasterIdLst')[0];
    pres.documentElement!.insertBefore(created, masters?.nextSibling ?? pres.documentElement!.firstChild);
    return created;
  }

  /** A deck may have sections, which list their slides once more: a slide belongs to the one of its neighbour. */
  function joinSection(id: string): void {
    const entryOf = (slide?: SlideReference) =>
      named(pres, 'sldId').find((node) => node.namespaceURI !== NS.p && Number(node.getAttribute('id')) === slide?.id);
    const all = slides();
    const at = all.findIndex((slide) => slide.id === Number(id));
    const [before, after] = [entryOf(all[at - 1]), entryOf(all[at + 1])];
    const beside = before ?? after;
    if (!beside) return;
    const entry = entryOf(all[at]) ?? (beside.cloneNode(true) as Element);
    entry.setAttribute('id', id);
    beside.parentNode!.insertBefore(entry, before ? before.nextSibling : beside);
  }

  /** Adds a slide's part after as many slides as `position` says. */
  function add(part: string, xml: string, position: number): void {
    const all = slides();
    const rid = parts.add(PRESENTATION, part, xml, 'slide', SLIDE_TYPE);
    const id = String(Math.max(255, ...all.map((slide) => slide.id)) + 1);
    const reference = pres.createElementNS(NS.p, 'p:sldId');
    reference.setAttribute('id', id);
    reference.setAttributeNS(NS.r, 'r:id', rid);
    const next = all[position]?.node;
    if (next) next.parentNode!.insertBefore(reference, next);
    else slideList().appendChild(reference);
    joinSection(id);
  }

  /** Links on other slides that lead to a removed one would make the deck need a repair. */
  function removeLinksTo(removed: string): void {
    for (const { part } of slides()) {
      const dead = parts.links(part).filter(({ target }) => target === removed);
      const ids = new Set(dead.map(({ id }) => id));
      for (const link of dead.length ? ['hlinkClick', 'hlinkHover', 'hlinkMouseOver'].flatMap((tag) => els(parts.xml(part), 'a', tag)) : [])
        if (ids.has(link.getAttributeNS(NS.r, 'id') ?? '')) link.parentNode!.removeChild(link);
      for (const { node } of dead) node.parentNode!.removeChild(node);
    }
  }

  function remove(slide: SlideReference): void {
    for (const node of Array.from(pres.getElementsByTagName('*'))) {
      const listed = node.localName === 'sldId' && Number(node.getAttribute('id')) === slide.id;
      // A custom show names the slide by its relationship.
      const shown = node.localName === 'sld' && node.getAttributeNS(NS.r, 'id') === slide.rid;
      if (listed || shown) node.parentNode!.removeChild(node);
    }
    for (const show of els(pres, 'p', 'custShow')) if (els(show, 'p', 'sld').length === 0) show.parentNode!.removeChild(show);
    for (const shows of els(pres, 'p', 'custShowLst')) if (els(shows, 'p', 'custShow').length === 0) shows.parentNode!.removeChild(shows);
    removeLinksTo(slide.part);
    // With it go its notes, comments and chart data: nobody expects them in a file that is passed on.
    parts.unlink(PRESENTATION, slide.rid);
  }

  function move(from: unknown, to: unknown, number: number): string {
    const { node, id } = slideAt(from, number);
    const count = slides().length;
    const position = whole(to);
    if (!(position >= 1 && position <= count)) throw refusal(number, `position ${to} is outside 1-${count}.`);
    const parent = node.parentNode!;
    parent.removeChild(node);
    parent.insertBefore(node, slides()[position - 1]?.node ?? null);
    joinSection(String(id));
    return `moved slide ${from} to ${position}`;
  }

  return { slideAt, add, remove, move };
}
