/** Changes an existing Word document and leaves everything else in it as it is. */
import { readFileSync } from 'node:fs';
import type { Element, Node } from '@xmldom/xmldom';
import { named, openParts } from '../office/parts';
import { type WordBlock, wordBlocks } from '../office/word-blocks';
import { wordCharts, wordMain } from '../office/word-charts';
import { childOf, isWord } from '../office/word-styles';
import { children, els, NS, parseXml, replaceInParagraphs } from '../office/xml';
import { DocError, writeInProject } from '../paths';
import { replaceOnChart, setChart } from './chart-data';
import { NOT_THERE, type Operation, operationsOf, refusal, replaceText, textField, textToFind } from './operations';
import { setCell } from './word-cells';
import { lookOf, type TextLook, usualLook } from './word-look';
import { blocksXml, paragraphXml } from './word-xml';

/**
 * The parts besides the main one in which replaceText looks for words in paragraphs.
 */
const TEXT_PARTS = ['footnotes', 'endnotes', 'header', 'footer'];
/**
 * How many matches a refusal lists before it just counts the rest.
 */
const MOST_PLACES = 12;

/**
 * Both sides of a text search pass through this, so line breaks and double blanks don't prevent a
 * match.
 */
const squashed = (text: string): string => text.replace(/\s+/g, ' ').trim();
/**
 * The elements that new blocks may be put into directly. A table cell is not among them, which is
 * why besideWhat climbs out of tables.
 */
const isContainer = (node: Node | null): boolean => ['body', 'txbxContent', 'sdtContent'].some((name) => isWord(node, name));
/**
 * The search starts with the element itself, so a text box or a table finds itself. It compares
 * local names without the namespace, and gives undefined once the root is passed.
 */
const around = (element: Node, name: string): Element | undefined => {
  let node: Node | null = element;
  while (node && node.localName !== name) node = node.parentNode;
  return (node as Element) ?? undefined;
};
const placeOf = ({ address, text, element }: WordBlock): string => {
  const words = squashed(text);
  return `[${address}] "${words.length > 60 ? `${words.slice(0, 60)}…` : words}"${element.localName === 'p' && around(element, 'tbl') ? ' in a table' : ''}`;
};

/**
 * Skips nodes without a local name, such as the white space between two elements, which would
 * otherwise hide a neighbouring table.
 */
const beside = (node: Node, side: 'previousSibling' | 'nextSibling'): Node | null => {
  let next = node[side];
  while (next && !next.localName) next = next[side];
  return next;
};

/** Older programs show a second copy of a text box. */
function copyToFallback(place: Element): void {
  // Changes go into the copy that the block stands in, and the fallback copies are then rebuilt
  // from clones of it. Outside a text box, or without alternate forms, nothing happens. The place
  // must still hang in the document, as the way up leads through its parents.
  const box = around(place, 'txbxContent');
  const forms = box && around(box, 'AlternateContent');
  for (const other of forms ? els(forms, 'w', 'txbxContent') : [])
    if (around(other, 'Fallback')) {
      for (const child of Array.from(other.childNodes)) other.removeChild(child);
      for (const child of Array.from(box!.childNodes)) other.appendChild(child.cloneNode(true));
    }
}

/** What a block is put beside: a table stays whole, and so does a control that holds only this. */
function besideWhat(element: Element): Element {
  // The climb ends at the text box or the body, and each table on the way replaces the one found
  // before, so a paragraph in a nested table leads to the outermost one. A control counts only if
  // what was found so far is the sole element in it; otherwise the new blocks go inside the
  // control.
  let found = element;
  for (let node: Node | null = element; node && node.localName !== 'txbxContent' && node.localName !== 'body'; node = node.parentNode)
    if (isWord(node, 'tbl') || (isWord(node, 'sdt') && found.parentNode === childOf(node as Element, 'sdtContent') && children(found.parentNode!).length === 1))
      found = node as Element;
  // If the result still has a parent that can't take blocks, go up until it has one that can.
  while (!isContainer(found.parentNode)) found = found.parentNode as Element;
  return found;
}

/** Placeholders of a form that have been filled in are no placeholders any more, and don't look like one. */
function watchPlaceholders(within: Element): () => void {
  // Call this before a change, and the function it returns after it. The text of each control that
  // still shows its placeholder is noted now and compared then, so untouched controls keep their
  // flag and their look.
  const empty = els(within, 'w', 'showingPlcHdr').map((flag) => ({ flag, control: around(flag, 'sdt')! }));
  const before = empty.map(({ control }) => control.textContent);
  return () => {
    for (const [index, { flag, control }] of empty.entries()) {
      if (control.textContent === before[index]) continue;
      flag.parentNode!.removeChild(flag);
      // The placeholder's look may sit in each run, so the runs' direct settings go as well and
      // the text falls back on its paragraph.
      for (const run of els(control, 'w', 'r')) for (const look of children(run)) if (isWord(look, 'rPr')) run.removeChild(look);
    }
  };
}

/** A box to tick says twice whether it is ticked: by the sign that is seen, and by a setting that programs go by. */
function watchBoxes(within: Element): () => void {
  // Boxes without a surrounding control or without a stored state have nothing to keep in step and
  // are passed over.
  const boxes = named(within, 'checkbox').flatMap((box) => {
    const [control, [state]] = [around(box, 'sdt'), named(box, 'checked')];
    return control && state ? [{ control, state, before: control.textContent }] : [];
  });
  // Runs once after the last operation and compares with the text before the first. A box changed
  // from ☐ to ☒ gets 1, one changed back to ☐ gets 0, and one whose control reads as before keeps
  // its state.
  return () => {
    for (const { control, state, before } of boxes)
      if (control.textContent !== before)
        state.setAttributeNS(state.namespaceURI, `${state.prefix}:val`, /[☑☒✓✔✗✘]/.test(control.textContent ?? '') ? '1' : '0');
  };
}

/** The last paragraph of a section holds the look of its pages: another one takes its place. */
function endSection(from: Element, to: Node | null | undefined): void {
  const layoutOf = (paragraph: Element) => childOf(childOf(paragraph, 'pPr'), 'sectPr');
  const layout = layoutOf(from);
  // Nothing moves if there is no layout, if the neighbour is no paragraph, or if it ends a section
  // itself and would lose its own layout.
  if (!layout || !isWord(to ?? null, 'p') || layoutOf(to as Element)) return;
  const last = to as Element;
  // The settings must be a paragraph's first child. Inside them the layout has to stand before
  // pPrChange; inserting it there also takes it out of the old paragraph.
  const settings = childOf(last, 'pPr') ?? (last.insertBefore(last.ownerDocument!.createElementNS(NS.w, 'w:pPr'), last.firstChild) as Element);
  settings.insertBefore(layout, childOf(settings, 'pPrChange') ?? null);
}

/** Answers whether the paragraph is gone: a cell must keep one, the last one of a section holds the look of its pages, and two tables without one between them become one. */
function remove(element: Element): boolean {
  const parent = element.parentNode!;
  // This comes before the test below: once the layout has moved to the paragraph before, this one
  // no longer holds a sectPr and may go. If it couldn't move, the paragraph is kept and emptied.
  endSection(element, beside(element, 'previousSibling'));
  const isNeeded =
    isWord(element, 'p') &&
    ((isWord(beside(element, 'previousSibling'), 'tbl') && isWord(beside(element, 'nextSibling'), 'tbl')) ||
      els(element, 'w', 'sectPr').length > 0 ||
      (!isWord(parent, 'body') && !children(parent).some((child) => child !== element && isWord(child, 'p'))));
  // Its settings stay, and with them the layout of the section and the look for text written there
  // later.
  if (isNeeded) for (const child of children(element)) if (!isWord(child, 'pPr')) element.removeChild(child);
  if (!isNeeded) parent.removeChild(element);
  return !isNeeded;
}

/** The beginnings of the fields that write tables of contents. */
function contentsFields(document: Element): Element[] {
  // Fields can be nested, as page references are inside a table of contents. The stack holds the
  // beginnings not yet closed, so the last one is the field that an instruction belongs to. A
  // fldSimple has no separate beginning and is returned itself.
  const open: Element[] = [];
  return els(document, 'w', '*').flatMap((node) => {
    const kind = node.getAttributeNS(NS.w, 'fldCharType');
    if (kind === 'begin') open.push(node);
    if (kind === 'end') open.pop();
    if (node.localName === 'fldSimple' && /^\s*TOC\b/.test(node.getAttributeNS(NS.w, 'instr') ?? '')) return node;
    return node.localName === 'instrText' && /^\s*TOC\b/.test(node.textContent ?? '') ? open.slice(-1) : [];
  });
}

/**
 * All operations work on the parts in memory, one after the other, and the file is written at the
 * very end. A refusal thrown by any of them therefore leaves the output untouched, even if earlier
 * operations succeeded.
 */
export async function editDocx(input: string, output: string, given: unknown): Promise<string> {
  const parts = await openParts(readFileSync(input), 'Word document');
  const mainPart = wordMain(parts) ?? '';
  if (!mainPart) throw new DocError('This is not a Word document.');
  const main = parts.xml(mainPart);
  const [body] = els(main, 'w', 'body');
  if (!body) throw new DocError('This is not a Word document.');
  // Several links may lead to the same part. The set keeps it from being searched and counted
  // twice.
  const linked = (...types: string[]): string[] => [...new Set(types.flatMap((type) => parts.linked(mainPart, type)))];

  /** Addresses are those that the agent has read, also for a block that an operation before this one has changed. */
  const asRead = wordBlocks(parts, mainPart);
  const byAddress = new Map(asRead.map((block) => [block.address, block]));
  // The blocks as they are at the moment. The loop below clears this after each operation, and
  // blocksNow reads them again when they are next needed.
  let now: WordBlock[] | undefined = asRead;
  const blocksNow = (): WordBlock[] => {
    now ??= wordBlocks(parts, mainPart);
    return now;
  };
  // A removed element, or one inside a removed table, no longer has a way up to the body.
  const isThere = (element: Element): boolean => around(element, 'body') === body;

  /** The one block that an address or a text means. */
  function blockFor(words: string, number: number): WordBlock | undefined {
    // An address is accepted with or without the brackets that placeOf puts around it. Addresses
    // go before texts, and one that was removed is refused instead of being searched for as words.
    const known = byAddress.get(words.replace(/^\[(.*)\]$/, '$1'));
    if (known && !isThere(known.element)) throw refusal(number, `${placeOf(known)} was removed by an operation before this one.`);
    if (known) return known;
    const wanted = squashed(words);
    // The words may be any part of a block's text, in the same case. Tables and lines of a
    // contents table are left out, so a table can be meant by its address alone.
    const found = blocksNow().filter(({ kind, text, isContents }) => kind !== 'table' && !isContents && squashed(text).includes(wanted));
    // No match gives undefined, and the caller decides whether that is a refusal or a harmless
    // nothing. With 15 matches, the message below lists 12 and adds "and 3 more".
    if (found.length <= 1) return found[0];
    const places = found.slice(0, MOST_PLACES).map(placeOf).join('; ');
    const more = found.length > MOST_PLACES ? `; and ${found.length - MOST_PLACES} more` : '';
    throw refusal(number, `"${words}" stands in ${found.length} places. Nothing was changed. Give the address of the one that is meant: ${places}${more}.`);
  }

  // The wrapper declares the w prefix for the fragment. The nodes belong to the parsed fragment's
  // document and must be imported before they can be put into this one.
  const nodesFrom = (xml: string): Node[] =>
    children(parseXml(`<w:body xmlns:w="${NS.w}">${xml}</w:body>`).documentElement!).map((node) => main.importNode(node, true));

  // Worked out at the first operation that needs it and then kept, so that all new text in one
  // edit gets the same look.
  let bodyLook: TextLook | undefined;
  function contentOf(operation: Operation, beside: WordBlock | undefined, inList: boolean): Node[] {
    // What a block looks like doesn't depend on what was changed elsewhere.
    const blocks = !beside || asRead.includes(beside) ? asRead : blocksNow();
    // The index is only valid in the list that holds this very block object. One found by its text
    // after an earlier change comes from the newer list.
    const at = beside ? blocks.indexOf(beside) : blocks.length - 1;
    bodyLook ??= usualLook(asRead);
    return nodesFrom(blocksXml(operation, { look: lookOf(parts, mainPart), body: bodyLook, blocks, at, inList }));
  }

  /** Two tables without a line between them would become one. */
  function putBefore(nodes: Node[], parent: Node, next: Node | null): void {
    // Here beside is the function again, not the block that contentOf calls so. Only the front
    // needs a look, because tableXml ends each table with a paragraph.
    const last = next ? beside(next, 'previousSibling') : children(parent as Element).at(-1);
    if (isWord(nodes[0] ?? null, 'tbl') && isWord(last ?? null, 'tbl')) parent.insertBefore(nodesFrom('<w:p/>')[0]!, next);
    // Inserting each node before the same neighbour keeps their order; null puts them at the end.
    for (const node of nodes) parent.insertBefore(node, next);
  }

  function insert(operation: Operation, number: number): string {
    const isAfter = 'after' in operation;
    const anchor = textField(isAfter ? operation.after : operation.before);
    if (!anchor) throw refusal(number, 'insert needs after or before (the address or the text of an existing paragraph).');
    const block = blockFor(anchor, number);
    if (!block) throw refusal(number, `no paragraph contains "${anchor}", and no block has this address now. Read the file again.`);
    const whole = besideWhat(block.element);
    // New items join the list only if they really stand beside the item. For one in a table cell
    // they go beside the whole table, and a numbered heading is no list to continue.
    const nodes = contentOf(operation, block, whole === block.element && block.list !== undefined && block.kind !== 'heading');
    const next = isAfter ? whole.nextSibling : whole;
    putBefore(nodes, whole.parentNode!, next);
    // Blocks put after the last paragraph of a section would fall into the next one, so the layout
    // moves on to the last of them.
    if (isAfter) endSection(whole, nodes.at(-1));
    copyToFallback(whole);
    const isAround = isWord(whole, 'tbl') && whole !== block.element;
    return `inserted ${nodes.length} element(s) ${isAfter ? 'after' : 'before'} ${isAround ? 'the whole table that holds ' : ''}${placeOf(block)}`;
  }

  async function replaceEverywhere(find: string, replacement: string, only: WordBlock | undefined): Promise<number> {
    // With a place given, nothing outside that block is touched: no headers, notes, diagrams or
    // charts.
    if (only) return replaceInParagraphs(only.element, 'w', find, replacement, true);
    const replaceIn = (names: string[], namespace: 'w' | 'a') =>
      names.reduce((sum, name) => sum + replaceInParagraphs(parts.xml(name), namespace, find, replacement, true), 0);
    let count = replaceIn([mainPart, ...linked(...TEXT_PARTS)], 'w') + replaceIn(linked('diagramData'), 'a');
    // The picture that programs keep of a diagram holds its words once more.
    replaceIn(linked('diagramDrawing'), 'a');
    for (const chart of wordCharts(parts)) count += await replaceOnChart(parts, chart, find, replacement);
    return count;
  }

  async function apply(operation: Operation, number: number): Promise<string> {
    switch (operation.op) {
      case 'replaceText': {
        const at = textField(operation.at);
        const only = at ? blockFor(at, number) : undefined;
        if (at && !only) throw refusal(number, `no block has the address "${at}" now. Read the file again.`);
        // Has to be noted before the words are replaced, and released after it, as the two states
        // are compared.
        const release = watchPlaceholders(body!);
        const phrase = await replaceText(operation, number, (find, replacement) => replaceEverywhere(find, replacement, only));
        release();
        if (only) copyToFallback(only.element);
        return phrase;
      }
      case 'setCell': {
        const table = blockFor(textField(operation.table), number);
        if (table?.kind !== 'table') throw refusal(number, 'setCell needs table: the address of a table from document_read.');
        // The text is passed as a piece, so it goes into the cell as it is and not as Markdown.
        const write = (text: string, look: TextLook) => nodesFrom(paragraphXml([{ text }], look))[0] as Element;
        return `${setCell(table.element, operation, number, write)} of [${table.address}]`;
      }
      case 'setChart':
        return setChart(parts, wordCharts(parts), operation, number, 'in the document');
      case 'append': {
        const nodes = contentOf(operation, undefined, false);
        const last = children(body!).at(-1) ?? null;
        // The body's own sectPr has to stay its last element, so appended blocks go in front of
        // it.
        putBefore(nodes, body!, isWord(last, 'sectPr') ? last : null);
        return `appended ${nodes.length} element(s)`;
      }
      case 'insert':
        return insert(operation, number);
      case 'deleteParagraph': {
        const block = blockFor(textToFind(operation, number), number);
        if (!block) return `deleted 0 paragraph(s)${NOT_THERE}`;
        // Read before the removal: the removed block has no parent any more from which its text
        // box could be found.
        const parent = block.element.parentNode as Element;
        const isGone = remove(block.element);
        copyToFallback(parent);
        if (block.kind === 'table') return `deleted the table ${placeOf(block)}`;
        return isGone ? `deleted 1 paragraph(s): ${placeOf(block)}` : `emptied 1 paragraph(s) that the document needs: ${placeOf(block)}`;
      }
      default:
        throw refusal(
          number,
          `unknown op "${operation.op}" (replaceText, append, insert, deleteParagraph, setCell, setChart). It can't answer or resolve comments.`,
        );
    }
  }

  /** What a table of contents is made from: the headings, and how much stands between them. */
  const outline = (blocks: WordBlock[]): string => blocks.map(({ kind, text }) => (kind === 'heading' ? text : '')).join('\n');
  // Other blocks count as empty lines, so adding or deleting a paragraph changes the outline too,
  // while new words in one don't.
  const before = outline(asRead);
  const settleBoxes = watchBoxes(body);
  const phrases: string[] = [];
  for (const [index, operation] of operationsOf(given).entries()) {
    phrases.push(await apply(operation, index + 1));
    // A later operation given by text must find what this one has written, and not what it
    // removed.
    now = undefined;
  }
  settleBoxes();
  const contents = outline(blocksNow()) === before ? [] : contentsFields(main.documentElement!);
  // The dirty mark tells Word to update the field on opening; the entries themselves aren't
  // changed here.
  for (const field of contents) field.setAttributeNS(NS.w, 'w:dirty', 'true');
  if (contents.length > 0) phrases.push('marked the contents table, which shows the old headings and pages until Word updates it on opening');
  const [settings] = linked('settings');
  if (settings && named(parts.xml(settings), 'trackRevisions').length > 0) phrases.push('the document tracks changes, but these are not tracked');
  writeInProject(output, await parts.save());
  return phrases.join('; ');
}
