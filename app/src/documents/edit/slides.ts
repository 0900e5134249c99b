/** Changes an existing PowerPoint deck and leaves everything else in it as it is. */
import { readFileSync } from 'node:fs';
import { posix } from 'node:path';
import type { Document } from '@xmldom/xmldom';
import { CONTENT_TYPES, REL, readXml, relationships, relsName } from '../office/package';
import { openPptx, PRESENTATION, type SlideReference } from '../office/presentation';
import { els, NS, replaceInParagraphs, serialize } from '../office/xml';
import { DocError, writeInProject } from '../paths';
import { type Operation, operationsOf, refusal, replaceText, textField } from './operations';
import { slideXml } from './slide-xml';

const SLIDE_TYPE = 'application/vnd.openxmlformats-officedocument.presentationml.slide+xml';

const whole = (value: unknown): number => Math.trunc(Number(value));
const free = (taken: (number: number) => boolean): number => {
  let number = 1;
  while (taken(number)) number++;
  return number;
};

export async function editPptx(input: string, output: string, given: unknown): Promise<string> {
  const { zip, pres, presRels, slides } = await openPptx(readFileSync(input));
  const types = await readXml(zip, CONTENT_TYPES);
  const list = els(pres, 'p', 'sldIdLst')[0];
  const parsed = new Map<string, Document>();

  async function slideXmlOf(part: string): Promise<Document> {
    const slide = parsed.get(part) ?? (await readXml(zip, part));
    parsed.set(part, slide);
    return slide;
  }

  function slideAt(wanted: unknown, number: number): SlideReference {
    const all = slides();
    const slide = all[whole(wanted) - 1];
    if (!slide) throw refusal(number, `slide ${wanted} does not exist (the deck has ${all.length}).`);
    return slide;
  }

  function removePart(name: string): void {
    zip.remove(name);
    zip.remove(relsName(name));
    for (const entry of els(types, 'ct', 'Override')) if (entry.getAttribute('PartName') === `/${name}`) entry.parentNode!.removeChild(entry);
  }

  /** Links on other slides that lead to a removed one would make the deck need a repair. */
  async function removeLinksTo(part: string): Promise<void> {
    for (const slide of slides()) {
      const { name, doc, list: links } = await relationships(zip, slide.part);
      const dead = links.filter(({ target }) => target === part);
      if (!doc || dead.length === 0) continue;
      const ids = new Set(dead.map(({ id }) => id));
      for (const link of ['hlinkClick', 'hlinkHover', 'hlinkMouseOver'].flatMap((tag) => els(parsed.get(slide.part)!, 'a', tag)))
        if (ids.has(link.getAttributeNS(NS.r, 'id') ?? '')) link.parentNode!.removeChild(link);
      for (const { node } of dead) node.parentNode!.removeChild(node);
      zip.file(name, serialize(doc));
    }
  }

  async function deleteSlide({ slide: wanted }: Operation, number: number): Promise<string> {
    const slide = slideAt(wanted, number);
    const { list: links } = await relationships(zip, slide.part);
    for (const { type, target } of links) if (type === REL.notes && target) removePart(target);
    for (const node of Array.from(pres.getElementsByTagName('*'))) {
      const listed = node.localName === 'sldId' && Number(node.getAttribute('id')) === slide.id;
      // A custom show names the slide by its relationship.
      const shown = node.localName === 'sld' && node.getAttributeNS(NS.r, 'id') === slide.rid;
      if (listed || shown) node.parentNode!.removeChild(node);
    }
    for (const show of els(pres, 'p', 'custShow')) if (els(show, 'p', 'sld').length === 0) show.parentNode!.removeChild(show);
    for (const shows of els(pres, 'p', 'custShowLst')) if (els(shows, 'p', 'custShow').length === 0) shows.parentNode!.removeChild(shows);
    const relationship = presRels.list.find(({ id }) => id === slide.rid)!;
    relationship.node.parentNode!.removeChild(relationship.node);
    presRels.list.splice(presRels.list.indexOf(relationship), 1);
    parsed.delete(slide.part);
    removePart(slide.part);
    for (const { part } of slides()) await slideXmlOf(part);
    await removeLinksTo(slide.part);
    return `deleted slide ${wanted}`;
  }

  function moveSlide({ from, to }: Operation, number: number): string {
    const { node } = slideAt(from, number);
    const count = slides().length;
    const position = whole(to);
    if (!(position >= 1 && position <= count)) throw refusal(number, `position ${to} is outside 1-${count}.`);
    const parent = node.parentNode!;
    parent.removeChild(node);
    parent.insertBefore(node, slides()[position - 1]?.node ?? null);
    return `moved slide ${from} to ${position}`;
  }

  async function layoutPart(): Promise<string> {
    for (const { part } of slides()) {
      const layout = (await relationships(zip, part)).list.find(({ type, target }) => type === REL.layout && target);
      if (layout) return layout.target!;
    }
    const first = Object.keys(zip.files).find((name) => /^ppt\/slideLayouts\/slideLayout\d+\.xml$/.test(name));
    if (!first) throw new DocError('This presentation has no slide layout to base a new slide on.');
    return first;
  }

  function slideList() {
    if (list) return list;
    const created = pres.createElementNS(NS.p, 'p:sldIdLst');
    const masters = els(pres, 'p', 'sldMasterIdLst')[0];
    pres.documentElement!.insertBefore(created, masters?.nextSibling ?? pres.documentElement!.firstChild);
    return created;
  }

  async function addSlide({ after, title, bullets, text }: Operation, number: number): Promise<string> {
    const all = slides();
    const position = after === undefined || after === null ? all.length : whole(after);
    if (!(position >= 0 && position <= all.length)) throw refusal(number, `after must be 0-${all.length}.`);
    const layout = await layoutPart();
    const part = `ppt/slides/slide${free((count) => zip.file(`ppt/slides/slide${count}.xml`) !== null)}.xml`;
    const size = els(pres, 'p', 'sldSz')[0];
    const content = { title: textField(title), text: textField(text), ...(Array.isArray(bullets) && { bullets: bullets.map(textField) }) };
    zip.file(part, slideXml(content, Number(size?.getAttribute('cx')) || 12_192_000, Number(size?.getAttribute('cy')) || 6_858_000));
    const target = posix.relative('ppt/slides', layout);
    zip.file(
      relsName(part),
      `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><Relationships xmlns="${NS.rel}"><Relationship Id="rId1" Type="${REL.layout}" Target="${target}"/></Relationships>`,
    );

    const type = types.createElementNS(NS.ct, 'Override');
    type.setAttribute('PartName', `/${part}`);
    type.setAttribute('ContentType', SLIDE_TYPE);
    types.documentElement!.appendChild(type);

    const id = `rId${free((count) => presRels.list.some((relationship) => relationship.id === `rId${count}`))}`;
    const node = presRels.doc!.createElementNS(NS.rel, 'Relationship');
    for (const [name, value] of Object.entries({ Id: id, Type: REL.slide, Target: posix.relative('ppt', part) })) node.setAttribute(name, value);
    presRels.doc!.documentElement!.appendChild(node);
    presRels.list.push({ node, id, type: REL.slide, external: false, target: part });

    const reference = pres.createElementNS(NS.p, 'p:sldId');
    reference.setAttribute('id', String(Math.max(255, ...all.map((slide) => slide.id)) + 1));
    reference.setAttributeNS(NS.r, 'r:id', id);
    const next = all[position]?.node;
    if (next) next.parentNode!.insertBefore(reference, next);
    else slideList().appendChild(reference);
    return `added a slide at position ${position + 1}`;
  }

  async function apply(operation: Operation, number: number): Promise<string> {
    switch (operation.op) {
      case 'replaceText': {
        const chosen = operation.slide ? [slideAt(operation.slide, number)] : slides();
        return replaceText(operation, number, async (find, replacement) => {
          let count = 0;
          for (const { part } of chosen) count += replaceInParagraphs(await slideXmlOf(part), 'a', find, replacement, true);
          return count;
        });
      }
      case 'addSlide':
        return addSlide(operation, number);
      case 'deleteSlide':
        return deleteSlide(operation, number);
      case 'moveSlide':
        return moveSlide(operation, number);
      default:
        throw refusal(number, `unknown op "${operation.op}" (replaceText, addSlide, deleteSlide, moveSlide).`);
    }
  }

  const phrases: string[] = [];
  for (const [index, operation] of operationsOf(given).entries()) phrases.push(await apply(operation, index + 1));
  for (const [part, slide] of parsed) zip.file(part, serialize(slide));
  zip.file(PRESENTATION, serialize(pres));
  if (presRels.doc) zip.file(presRels.name, serialize(presRels.doc));
  zip.file(CONTENT_TYPES, serialize(types));
  writeInProject(output, await zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' }));
  return phrases.join('; ');
}
