/** Changes an existing PowerPoint deck and leaves everything else in it as it is. */
import { readFileSync } from 'node:fs';
import type { Element } from '@xmldom/xmldom';
import { removeOldPdf } from '../deck/own-pdf';
import { leaveRun } from '../deck/pptx/runs';
import { forgetGone, readOutline } from '../deck/pptx/stored-outline';
import { chartLines } from '../office/charts';
import { named } from '../office/parts';
import { chartsOn, diagramsOn, openPptx, type SlideReference, slideText, tablesOn } from '../office/presentation';
import { els, replaceInParagraphs, serialize, textOf } from '../office/xml';
import { DocError, writeInProject } from '../paths';
import { replaceOnChart, setChart } from './chart-data';
import { type Operation, operationsOf, refusal, replaceText, textField } from './operations';
import { createSlideOrder, freePart, whole } from './slide-order';
import { fillText, lookAfter } from './slide-words';
import { type Places, slideXml } from './slide-xml';

/** The first of the ids that shapes taken from another slide get. */
const FURNITURE = 100;

/**
 * The operations run in order on one deck in memory, and each slide number counts the deck as the
 * operations before it left it: after slide 2 is deleted, the former slide 3 is slide 2. A refusal
 * throws before anything is written to `output`.
 */
export async function editPptx(input: string, output: string, given: unknown): Promise<string> {
  const deck = await openPptx(readFileSync(input));
  const { parts, pres, slides } = deck;
  const { slideAt, add, remove, move } = createSlideOrder(deck);
  const designed = readOutline(parts);

  async function replaceOn({ part }: SlideReference, find: string, replacement: string): Promise<number> {
    let count = replaceInParagraphs(parts.xml(part), 'a', find, replacement, true);
    for (const { data, drawing } of diagramsOn(parts, part)) {
      count += replaceInParagraphs(parts.xml(data), 'a', find, replacement, true);
      // The drawing holds the diagram's words once more. It must change along with the data, but
      // its hits are not counted: one word in a diagram counts as 1, not 2.
      if (drawing) replaceInParagraphs(parts.xml(drawing), 'a', find, replacement, true);
    }
    for (const chart of chartsOn(parts, part)) count += await replaceOnChart(parts, chart, find, replacement);
    return count;
  }

  /** Where a text that was replaced still stands: the agent would take the deck for finished. */
  function leftBehind(chosen: SlideReference[], find: string): string {
    // The chosen slides may be only some of the deck, so their numbers are looked up by part in
    // the full order.
    const numbers = new Map(slides().map(({ part }, index) => [part, index + 1]));
    const texts = chosen.map((slide) => ({ number: numbers.get(slide.part), ...slideText({ parts, pres, slides }, slide) }));
    const onSlides = (what: string, holds: (text: (typeof texts)[number]) => boolean) => {
      const found = texts.filter(holds).map(({ number }) => number);
      return found.length > 0 ? [`${what} of slide ${found.join(', ')}`] : [];
    };
    // This looks through each master and layout in the file, whether or not a chosen slide uses
    // it.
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
    // The answer begins with a full stop because it is appended to the sentence that reports the
    // replacement.
    return places.length > 0 ? `. It still stands in ${places.join(' and ')}, which this tool does not change` : '';
  }

  // Table, row and column count from 1, and the table is the first if none is given. A value that
  // is no number finds nothing and ends in the same refusal as one out of range.
  function setCell({ slide: wanted, table: tableNumber = 1, row, column, text }: Operation, number: number): string {
    const tables = tablesOn(parts.xml(slideAt(wanted, number).part));
    const table = tables[whole(tableNumber) - 1];
    if (!table) throw refusal(number, `slide ${wanted} has ${tables.length} table(s).`);
    const rows = els(table, 'a', 'tr').map((node) => els(node, 'a', 'tc'));
    const cell = rows[whole(row) - 1]?.[whole(column) - 1];
    if (!cell) throw refusal(number, `table ${tableNumber} has ${rows.length} rows and ${rows[0]?.length ?? 0} columns; give row and column from 1.`);
    // A covered cell still has an element in its row, so columns count on through a merge: after a
    // first cell that spans two columns, the next visible one is column 3.
    if (['hMerge', 'vMerge'].some((name) => /^(?:1|true)$/.test(cell.getAttribute(name) ?? '')))
      throw refusal(number, `row ${row}, column ${column} is covered by the merged cell before it. Change that one.`);
    fillText(cell, textField(text));
    return `set row ${row}, column ${column} of table ${tableNumber} on slide ${wanted}`;
  }

  /** A layout with one place for a title and one for text, taken from the slides around it where they have one. */
  function layoutFor(position: number): { layout: string; places?: Places } {
    const all = slides();
    // The slides before the position come first, nearest first, then those after it. For position
    // 2 in a deck of four the order is 2, 1, 3, 4.
    const near = [...all.slice(0, position).reverse(), ...all.slice(position)].flatMap(({ part }) => parts.linked(part, 'slideLayout'));
    // The search by name only helps when no slide leads to a layout, as in a deck without slides.
    const [first = parts.names().find((name) => /^ppt\/slideLayouts\/slideLayout\d+\.xml$/.test(name))] = near;
    if (!first) throw new DocError('This presentation has no slide layout to base a new slide on.');
    // Layouts of another master may have another background.
    const related = parts.linked(first, 'slideMaster').flatMap((master) => parts.linked(master, 'slideLayout'));
    // A divider has the same places as a slide with text.
    const layouts = new Set([...near, ...related].filter((layout) => parts.xml(layout).documentElement!.getAttribute('type') !== 'secHead'));
    // The set keeps the order of insertion, so layouts in use nearby are tried before the others
    // of the same master, and the first that fits wins.
    for (const layout of layouts) {
      const holders = els(parts.xml(layout), 'p', 'ph').filter((holder) => !/^(?:dt|ftr|sldNum)$/.test(holder.getAttribute('type') ?? ''));
      // The sort brings the title to the front wherever it stands in the layout, so that the three
      // names below fit.
      const [title, content, ...others] = holders.sort((a, b) => Number(b.getAttribute('type') === 'title') - Number(a.getAttribute('type') === 'title'));
      // A centred title, a missing or a third place, or one for something like a picture rules the
      // layout out. A place without a type takes any content, so it counts as one for text.
      if (title?.getAttribute('type') !== 'title' || !content || others.length > 0 || !/^(?:|body|obj)$/.test(content.getAttribute('type') ?? '')) continue;
      // Only attributes that the layout's place has are repeated, since the slide's shape finds
      // its place by them. Inside this loop the name hides the imported `named`.
      const named = ['type', 'idx'].flatMap((name) => (content.hasAttribute(name) ? [` ${name}="${content.getAttribute(name)}"`] : []));
      // The way up from `p:ph` leads through `p:nvPr` and `p:nvSpPr` to the shape.
      const shape = content.parentNode!.parentNode!.parentNode as Element;
      const isPlain = els(shape, 'a', 'buNone').length > 0;
      return { layout, places: { title: '<p:ph type="title"/>', content: `<p:ph${named.join('')}/>`, isPlain } };
    }
    // Without `places`, `slideXml` draws plain boxes. A divider layout is taken only if there is
    // no other.
    return { layout: [...layouts][0] ?? first };
  }

  /** The page number, the date and the footer of the nearest slide that has a page number, where the layout has places for them. */
  function furniture(position: number, layout: string): string[] {
    const all = slides().map(({ part }) => part);
    const near = [...all.slice(0, position).reverse(), ...all.slice(position)];
    // If no slide has a page number, the new one gets no date or footer either.
    const numbered = near.find((part) => named(parts.xml(part), 'fld').some((field) => field.getAttribute('type') === 'slidenum'));
    if (!numbered) return [];
    const holderOf = (shape: Element) => els(shape, 'p', 'ph')[0];
    return els(parts.xml(numbered), 'p', 'sp').flatMap((shape, index) => {
      const type = holderOf(shape)?.getAttribute('type') ?? '';
      const isNumber = named(shape, 'fld').some((field) => field.getAttribute('type') === 'slidenum');
      if (!isNumber && !/^(?:dt|ftr)$/.test(type)) return [];
      const copy = shape.cloneNode(true) as Element;
      const place = els(parts.xml(layout), 'p', 'ph').find((holder) => holder.getAttribute('type') === type);
      // The same kind of place can have another `idx` in this layout, and the copy must name the
      // one it now belongs to.
      if (place?.hasAttribute('idx')) holderOf(copy)!.setAttribute('idx', place.getAttribute('idx')!);
      // With neither a place in the layout nor a position of its own, the shape would have nowhere
      // to stand.
      if (!place && els(copy, 'a', 'xfrm').length === 0) return [];
      // The new slide knows none of the other's links.
      for (const link of named(copy, 'hlinkClick')) link.parentNode!.removeChild(link);
      // The index counts all shapes of the source slide, also those left out, so ids stay
      // distinct: the shapes at 3 and 5 get 103 and 105.
      named(copy, 'cNvPr')[0]!.setAttribute('id', String(FURNITURE + index));
      // The field stores the number it last showed, which is still that of the source slide. At
      // position 3 the new slide is the fourth, so it gets 4.
      for (const field of named(copy, 'fld')) if (field.getAttribute('type') === 'slidenum') els(field, 'a', 't')[0]!.textContent = String(position + 1);
      return [serialize(copy)];
    });
  }

  /** Some programs leave the master without text styles and write them on each slide, for the words that come next, too. */
  function takeLook(added: string, position: number): void {
    // This runs after `add`, so the new slide already stands at index `position`. The second slice
    // starts one later to keep it from being its own model.
    const all = slides().map(({ part }) => part);
    const near = [...all.slice(0, position).reverse(), ...all.slice(position + 1)];
    const typeOf = (shape: Element) => els(shape, 'p', 'ph')[0]?.getAttribute('type');
    for (const shape of els(parts.xml(added), 'p', 'sp')) {
      // Shapes are matched by the type of their place, so a title takes its look from a title.
      const others = near.flatMap((part) => els(parts.xml(part), 'p', 'sp')).filter((other) => typeOf(other) === typeOf(shape));
      const next = others.flatMap((other) => els(other, 'a', 'endParaRPr')).at(0);
      // Date, footer and page number were copied with their look and need none.
      if (!next || /^(?:dt|ftr|sldNum)$/.test(typeOf(shape) ?? '')) continue;
      // The alignment comes from the same paragraph as the look. It is set only where `slideXml`
      // gave none, so right-to-left words stay on the right.
      const align = els(next.parentNode as Element, 'a', 'pPr')[0]?.getAttribute('algn');
      for (const settings of els(shape, 'a', 'pPr')) if (align && !settings.hasAttribute('algn')) settings.setAttribute('algn', align);
      // The run's properties must stand before its text. Each run gets a new element, as one node
      // can only be in one place.
      for (const words of els(shape, 'a', 't')) words.parentNode!.insertBefore(lookAfter(next), words);
    }
  }

  // `after` is the number of slides that stay in front: 0 puts the new one first, and without it
  // the slide goes to the end.
  function addSlide({ after, title, bullets, text }: Operation, number: number): string {
    const count = slides().length;
    const position = after === undefined || after === null ? count : whole(after);
    // The condition is written as a negation so that NaN, which fails both comparisons, is refused
    // too.
    if (!(position >= 0 && position <= count)) throw refusal(number, `after must be 0-${count}.`);
    const { layout, places } = layoutFor(position);
    const size = els(pres, 'p', 'sldSz')[0];
    const content = { title: textField(title), text: textField(text), ...(Array.isArray(bullets) && { bullets: bullets.map(textField) }) };
    // A missing size gives NaN or 0, and both fall back to a wide slide of 13.333 by 7.5 inches.
    const [width, height] = [Number(size?.getAttribute('cx')) || 12_192_000, Number(size?.getAttribute('cy')) || 6_858_000];
    const part = freePart(parts, 'ppt/slides/slide');
    // Layout and furniture are worked out before `add` changes the deck, because `position` counts
    // the slides without the new one.
    add(part, slideXml(content, width, height, places, furniture(position, layout)), position);
    parts.link(part, layout, 'slideLayout');
    const [master] = parts.linked(layout, 'slideMaster');
    // Only now is the slide in the deck's order, which `takeLook` relies on. Plain boxes are left
    // out, as they state their own font and size.
    if (places && master && els(parts.xml(master), 'p', 'txStyles').length === 0) takeLook(part, position);
    return `added a slide at position ${position + 1}`;
  }

  async function apply(operation: Operation, number: number): Promise<string> {
    switch (operation.op) {
      case 'replaceText': {
        // Without a slide number the whole deck is searched.
        const chosen = operation.slide ? [slideAt(operation.slide, number)] : slides();
        const answer = await replaceText(operation, number, async (find, replacement) => {
          let count = 0;
          for (const slide of chosen) count += await replaceOn(slide, find, replacement);
          return count;
        });
        // If the new words contain the old ones, as when 2024 becomes 2024/25, finding them again
        // says nothing, so the search is skipped.
        return answer + (textField(operation.replace).includes(String(operation.find)) ? '' : leftBehind(chosen, String(operation.find)));
      }
      case 'setCell':
        return setCell(operation, number);
      case 'setChart':
        return setChart(parts, chartsOn(parts, slideAt(operation.slide, number).part), operation, number, `on slide ${operation.slide}`);
      case 'addSlide':
        return addSlide(operation, number);
      case 'deleteSlide': {
        const slide = slideAt(operation.slide, number);
        // This has to come before `remove`, while the slide is still part of the deck.
        const others = designed ? await leaveRun(deck, designed, slide.part) : '';
        remove(slide);
        return `deleted slide ${operation.slide}${others}`;
      }
      case 'moveSlide':
        return move(operation.from, operation.to, number);
      default:
        throw refusal(number, `unknown op "${operation.op}" (replaceText, setCell, setChart, addSlide, deleteSlide, moveSlide).`);
    }
  }

  const phrases: string[] = [];
  // Each operation is awaited before the next starts, since it may depend on the slides the last
  // one left. Refusals name operations from 1.
  for (const [index, operation] of operationsOf(given).entries()) phrases.push(await apply(operation, index + 1));
  if (designed) await forgetGone(deck, designed);
  writeInProject(output, await parts.save());
  // An empty answer about the PDF is dropped, so that no stray full stop follows.
  return [phrases.join('; '), removeOldPdf(output)].filter(Boolean).join('. ');
}
