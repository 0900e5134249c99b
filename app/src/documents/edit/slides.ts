/** Changes an existing PowerPoint deck and leaves everything else in it as it is. */
import { readFileSync } from 'node:fs';
import { posix } from 'node:path';
import type { Element } from '@xmldom/xmldom';
import { chartLines } from '../office/charts';
import { REL, relsName } from '../office/package';
import { chartsOn, diagramsOn, openPptx, PRESENTATION, type SlideReference, slideText, tablesOn } from '../office/presentation';
import { children, els, NS, replaceAcross, replaceInParagraphs, textOf } from '../office/xml';
import { DocError, writeInProject } from '../paths';
import { replaceOnChart, setChart } from './chart-data';
import { type Operation, operationsOf, refusal, replaceText, textField } from './operations';
import { type Places, slideXml } from './slide-xml';

const SLIDE_TYPE = 'application/vnd.openxmlformats-officedocument.presentationml.slide+xml';

const whole = (value: unknown): number => Math.trunc(Number(value));

/** Writes into a cell, line by line into its paragraphs, which keep their look. */
function fillCell(cell: Element, text: string): void {
  const lines = text.split('\n');
  const paragraphs = els(cell, 'a', 'p');
  for (const [index, line] of lines.entries()) {
    const last = paragraphs.at(-1)!;
    const paragraph = paragraphs[index] ?? (last.cloneNode(true) as Element);
    if (!paragraphs[index]) {
      last.parentNode!.insertBefore(paragraph, last.nextSibling);
      paragraphs.push(paragraph);
    }
    for (const lineBreak of els(paragraph, 'a', 'br')) lineBreak.parentNode!.removeChild(lineBreak);
    const words = els(paragraph, 'a', 't');
    const old = words.map(({ textContent }) => textContent).join('');
    if (old) replaceAcross(words, old, line, true);
    else if (words[0]) words[0].textContent = line;
    else if (line) addRun(paragraph, line);
  }
  for (const paragraph of paragraphs.slice(lines.length)) paragraph.parentNode!.removeChild(paragraph);
}

/** Words for an empty paragraph, in the look that it was given for them. */
function addRun(paragraph: Element, text: string): void {
  const make = (name: string) => paragraph.ownerDocument!.createElementNS(NS.a, paragraph.prefix ? `${paragraph.prefix}:${name}` : name);
  const end = children(paragraph).find(({ localName }) => localName === 'endParaRPr');
  const run = make('r');
  if (end) {
    const look = make('rPr');
    run.appendChild(look);
    for (const { name, value } of Array.from(end.attributes)) look.setAttribute(name, value);
    for (const inner of children(end)) look.appendChild(inner.cloneNode(true));
  }
  run.appendChild(make('t')).textContent = text;
  paragraph.insertBefore(run, end ?? null);
}

export async function editPptx(input: string, output: string, given: unknown): Promise<string> {
  const { parts, pres, slides } = await openPptx(readFileSync(input));

  function slideAt(wanted: unknown, number: number): SlideReference {
    const all = slides();
    const slide = all[whole(wanted) - 1];
    if (!slide) throw refusal(number, `slide ${wanted} does not exist (the deck has ${all.length}).`);
    return slide;
  }

  async function replaceOn({ part }: SlideReference, find: string, replacement: string): Promise<number> {
    let count = replaceInParagraphs(parts.xml(part), 'a', find, replacement, true);
    for (const { data, drawing } of diagramsOn(parts, part)) {
      count += replaceInParagraphs(parts.xml(data), 'a', find, replacement, true);
      if (drawing) replaceInParagraphs(parts.xml(drawing), 'a', find, replacement, true);
    }
    for (const chart of chartsOn(parts, part)) count += await replaceOnChart(parts, chart, find, replacement);
    return count;
  }

  /** Where a text that was replaced still stands: the agent would take the deck for finished. */
  function leftBehind(chosen: SlideReference[], find: string): string {
    const numbers = new Map(slides().map(({ part }, index) => [part, index + 1]));
    const texts = chosen.map((slide) => ({ number: numbers.get(slide.part), ...slideText({ parts, pres, slides }, slide) }));
    const onSlides = (what: string, holds: (text: (typeof texts)[number]) => boolean) => {
      const found = texts.filter(holds).map(({ number }) => number);
      return found.length > 0 ? [`${what} of slide ${found.join(', ')}`] : [];
    };
    const isOnMaster = parts
      .names()
      .some(
        (name) => /^ppt\/slide(?:Master|Layout)s\/[^/]+\.xml$/.test(name) && els(parts.xml(name), 'a', 'p').some((node) => textOf(node, 'a').includes(find)),
      );
    const places = [
      ...onSlides('the notes', ({ notes }) => notes.includes(find)),
      ...onSlides('a chart', ({ contents }) =>
        contents.some((content) => content.kind === 'chart' && chartLines(content.chart, 1).some((line) => line.includes(find))),
      ),
      ...(isOnMaster ? ['the slide master or a layout'] : []),
    ];
    return places.length > 0 ? `. It still stands in ${places.join(' and ')}, which this tool does not change` : '';
  }

  function setCell({ slide: wanted, table: tableNumber = 1, row, column, text }: Operation, number: number): string {
    const tables = tablesOn(parts.xml(slideAt(wanted, number).part));
    const table = tables[whole(tableNumber) - 1];
    if (!table) throw refusal(number, `slide ${wanted} has ${tables.length} table(s).`);
    const rows = els(table, 'a', 'tr').map((node) => els(node, 'a', 'tc'));
    const cell = rows[whole(row) - 1]?.[whole(column) - 1];
    if (!cell) throw refusal(number, `table ${tableNumber} has ${rows.length} rows and ${rows[0]?.length ?? 0} columns; give row and column from 1.`);
    if (['hMerge', 'vMerge'].some((name) => /^(?:1|true)$/.test(cell.getAttribute(name) ?? '')))
      throw refusal(number, `row ${row}, column ${column} is covered by the merged cell before it. Change that one.`);
    fillCell(cell, textField(text));
    return `set row ${row}, column ${column} of table ${tableNumber} on slide ${wanted}`;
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

  function deleteSlide({ slide: wanted }: Operation, number: number): string {
    const slide = slideAt(wanted, number);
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

  /** A layout with one place for a title and one for text, taken from the slides around it where they have one. */
  function layoutFor(position: number): { layout: string; places?: Places } {
    const all = slides();
    const near = [...all.slice(0, position).reverse(), ...all.slice(position)].flatMap(({ part }) => parts.linked(part, 'slideLayout'));
    const [first = parts.names().find((name) => /^ppt\/slideLayouts\/slideLayout\d+\.xml$/.test(name))] = near;
    if (!first) throw new DocError('This presentation has no slide layout to base a new slide on.');
    // Layouts of another master may have another background.
    const related = parts.linked(first, 'slideMaster').flatMap((master) => parts.linked(master, 'slideLayout'));
    const layouts = new Set([...near, ...related]);
    for (const layout of layouts) {
      const holders = els(parts.xml(layout), 'p', 'ph').filter((holder) => !/^(?:dt|ftr|sldNum)$/.test(holder.getAttribute('type') ?? ''));
      const [title, content, ...others] = holders.sort((a, b) => Number(b.getAttribute('type') === 'title') - Number(a.getAttribute('type') === 'title'));
      if (title?.getAttribute('type') !== 'title' || !content || others.length > 0 || !/^(?:|body|obj)$/.test(content.getAttribute('type') ?? '')) continue;
      const named = ['type', 'idx'].flatMap((name) => (content.hasAttribute(name) ? [` ${name}="${content.getAttribute(name)}"`] : []));
      const shape = content.parentNode!.parentNode!.parentNode as Element;
      const isPlain = els(shape, 'a', 'buNone').length > 0;
      return { layout, places: { title: '<p:ph type="title"/>', content: `<p:ph${named.join('')}/>`, isPlain } };
    }
    return { layout: first };
  }

  function slideList(): Element {
    const list = els(pres, 'p', 'sldIdLst')[0];
    if (list) return list;
    const created = pres.createElementNS(NS.p, 'p:sldIdLst');
    const masters = els(pres, 'p', 'sldMasterIdLst')[0];
    pres.documentElement!.insertBefore(created, masters?.nextSibling ?? pres.documentElement!.firstChild);
    return created;
  }

  function addSlide({ after, title, bullets, text }: Operation, number: number): string {
    const all = slides();
    const position = after === undefined || after === null ? all.length : whole(after);
    if (!(position >= 0 && position <= all.length)) throw refusal(number, `after must be 0-${all.length}.`);
    const { layout, places } = layoutFor(position);
    let free = 1;
    while (parts.has(`ppt/slides/slide${free}.xml`)) free++;
    const part = `ppt/slides/slide${free}.xml`;
    const size = els(pres, 'p', 'sldSz')[0];
    const content = { title: textField(title), text: textField(text), ...(Array.isArray(bullets) && { bullets: bullets.map(textField) }) };
    const xml = slideXml(content, Number(size?.getAttribute('cx')) || 12_192_000, Number(size?.getAttribute('cy')) || 6_858_000, places);
    const id = parts.add(PRESENTATION, part, xml, 'slide', SLIDE_TYPE);
    const target = posix.relative('ppt/slides', layout);
    parts.put(
      relsName(part),
      `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><Relationships xmlns="${NS.rel}"><Relationship Id="rId1" Type="${REL.layout}" Target="${target}"/></Relationships>`,
    );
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
        const answer = await replaceText(operation, number, async (find, replacement) => {
          let count = 0;
          for (const slide of chosen) count += await replaceOn(slide, find, replacement);
          return count;
        });
        return answer + (textField(operation.replace).includes(String(operation.find)) ? '' : leftBehind(chosen, String(operation.find)));
      }
      case 'setCell':
        return setCell(operation, number);
      case 'setChart':
        return setChart(parts, chartsOn(parts, slideAt(operation.slide, number).part), operation, number, `on slide ${operation.slide}`);
      case 'addSlide':
        return addSlide(operation, number);
      case 'deleteSlide':
        return deleteSlide(operation, number);
      case 'moveSlide':
        return moveSlide(operation, number);
      default:
        throw refusal(number, `unknown op "${operation.op}" (replaceText, setCell, setChart, addSlide, deleteSlide, moveSlide).`);
    }
  }

  const phrases: string[] = [];
  for (const [index, operation] of operationsOf(given).entries()) phrases.push(await apply(operation, index + 1));
  writeInProject(output, await parts.save());
  return phrases.join('; ');
}
