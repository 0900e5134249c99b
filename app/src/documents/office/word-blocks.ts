/** A Word document as the list of its blocks. Each has an address that lasts while its words do, whatever is added or removed around it. */
import { createHash } from 'node:crypto';
import type { Element } from '@xmldom/xmldom';
import { DocError } from '../paths';
import { chartLines, readChart } from './charts';
import { mark, signed } from './marks';
import type { Parts } from './parts';
import { wordCharts, wordMain } from './word-charts';
import { wordTexts } from './word-paragraphs';
import { childOf, isWord, type ListPlaceInFile, openWordStyles, settingOf } from './word-styles';
import { children, els, NS } from './xml';

export interface WordBlock {
  /**
   * The first letter of the kind, a hyphen and four characters made from the text, such as
   * "p-0k3z". Blocks that would share an address get their place and number added, as in
   * "p-0k3z.2/3".
   */
  address: string;
  kind: 'heading' | 'paragraph' | 'table';
  element: Element;
  /** Without anything deleted or remarked. */
  text: string;
  /** As it is told to the agent; nothing for what is told with its table. */
  shown?: string;
  /**
   * Such a block is told as "contents" in place of its address, because its words are written anew
   * by the table of contents.
   */
  isContents: boolean;
  list?: ListPlaceInFile;
}

/**
 * Eight hex digits of the hash are written in base 36 and the last four characters kept, padded
 * with zeros. That leaves 36^4, about 1.7 million, addresses for a kind, so different texts can
 * meet in one. `wordBlocks` tells these apart just as it does equal texts.
 */
const addressOf = (kind: string, text: string): string => {
  const digest = createHash('sha1').update(text).digest('hex').slice(0, 8);
  return `${kind[0]}-${Number.parseInt(digest, 16).toString(36).padStart(4, '0').slice(-4)}`;
};

export const stylesOf = (parts: Parts, main: string) => {
  const [styles, numbering] = ['styles', 'numbering'].map((type) => parts.linked(main, type)[0]);
  return openWordStyles(styles ? parts.xml(styles) : undefined, numbering ? parts.xml(numbering) : undefined);
};

/**
 * Rows and cells may be wrapped in a content control. Its content is put in its place, or they
 * would be missing from the table.
 */
const inControls = (parent: Element, name: string): Element[] =>
  children(parent)
    .flatMap((child) => (isWord(child, 'sdt') ? children(childOf(child, 'sdtContent') ?? child) : child))
    .filter((child) => isWord(child, name));
export const rowsOf = (table: Element): Element[] => inControls(table, 'tr');
export const cellsOf = (row: Element): Element[] => inControls(row, 'tc');

/**
 * Walks the body once, in document order. That order matters, since the reader of the texts and
 * the counter of the lists both carry state from one paragraph to the next.
 */
export function wordBlocks(parts: Parts, main: string): WordBlock[] {
  const styles = stylesOf(parts, main);
  const textOf = wordTexts(parts, main);
  const count = styles.counter();
  const blocks: WordBlock[] = [];

  function paragraph(element: Element, place: 'cell' | 'text box' | undefined): string {
    // Must run exactly once for each paragraph, empty ones too: it moves the numbers of notes and
    // comments on and opens or closes fields that later paragraphs depend on.
    const { plain, full, isContents, boxes } = textOf(element);
    const level = styles.headingLevel(element);
    const list = styles.listOf(element);
    const marker = list && count(list);
    const numbered = `${marker ? `${marker} ` : ''}${full}`;
    // A heading without words of its own, such as one whose text was deleted, counts as a
    // paragraph.
    const kind = level && plain.trim() ? 'heading' : 'paragraph';
    // A heading of level 2 starts with "##", a list entry of level 2 with four spaces.
    const look = level ? '#'.repeat(level) : '  '.repeat(list?.level ?? 0);
    const shown = `${look}${level ? ' ' : ''}${place === 'text box' ? `${mark(place)} ` : ''}${numbered}`;
    // Where nothing plain is left, the address comes from the marked text, so that a paragraph
    // with just a picture or a deletion differs from an empty one.
    const block: WordBlock = { address: addressOf(kind, plain || full), kind, element, text: plain, isContents, ...(list && { list }) };
    // Words in a cell are told with their table. They still make a block, so that they can be
    // found by their address, and so do empty paragraphs, which are not shown.
    if (place !== 'cell' && full.trim()) block.shown = shown;
    blocks.push(block);
    // Text boxes become blocks behind the paragraph they hang on. What `visit` returns is dropped,
    // so their words don't end up in a cell's text; they are shown by themselves even when they
    // hang in a cell.
    for (const box of boxes) visit(box, 'text box');
    return full.trim() && numbered;
  }
  /** The lines of a table, and of those inside it. */
  function table(element: Element, place: 'cell' | 'text box' | undefined): string[] {
    const block: WordBlock = { address: '', kind: 'table', element, text: '', isContents: false };
    // Pushed before its rows are read, so that the table stands ahead of the blocks in its cells.
    // Its text and address are filled in below, once the lines are known.
    blocks.push(block);
    const lines = rowsOf(element).map((row) => {
      const cells = cellsOf(row);
      const texts = cells.map((cell) => {
        const span = Number(settingOf(childOf(cell, 'tcPr'), 'gridSpan') ?? 1);
        // Else a sum behind it would seem to stand in an earlier column.
        const wide = span > 1 && cell !== cells.at(-1) ? mark(`over ${span} columns`) : '';
        // A row must stay on one line, so the paragraphs of a cell, and the lines of a table
        // inside it, are joined by spaces.
        return [...visit(cell, 'cell').filter(Boolean), wide].filter(Boolean).join(' ').replaceAll('\n', ' ');
      });
      const change = children(childOf(row, 'trPr') ?? row).find((child) => isWord(child, 'ins') || isWord(child, 'del'));
      const kind = change && signed(isWord(change, 'ins') ? 'row inserted' : 'row deleted', change.getAttributeNS(NS.w, 'author'));
      return `${kind ? `${mark(kind)} ` : ''}| ${texts.join(' | ')} |`;
    });
    block.text = lines.join('\n');
    block.address = addressOf('table', block.text);
    // A table within a cell has its lines in the text of the outer one already.
    if (place !== 'cell') block.shown = `Table:\n${block.text}`;
    return lines;
  }
  function visit(container: Element, place?: 'cell' | 'text box'): string[] {
    return children(container).flatMap((child) => {
      if (isWord(child, 'p')) return paragraph(child, place);
      if (isWord(child, 'tbl')) return table(child, place);
      // Anything else, such as a content control or a tracked change around whole paragraphs, is
      // searched further. Elements with settings are passed over.
      return ['pPr', 'sdtPr', 'tcPr', 'sectPr'].includes(child.localName!) ? [] : visit(child, place);
    });
  }
  const [body] = els(parts.xml(main), 'w', 'body');
  if (body) visit(body);

  // Where words stand more than once, an address that counts them can't lead to another one once they are fewer or more.
  const [total, seen] = [new Map<string, number>(), new Map<string, number>()];
  for (const { address } of blocks) total.set(address, (total.get(address) ?? 0) + 1);
  for (const block of blocks) {
    const { address } = block;
    seen.set(address, (seen.get(address) ?? 0) + 1);
    // Of three equal paragraphs the second is "p-0k3z.2/3". Once one of them is removed, the rest
    // end in "/2", and the old address finds nothing instead of the wrong paragraph.
    if (total.get(address)! > 1) block.address = `${address}.${seen.get(address)}/${total.get(address)}`;
  }
  return blocks;
}

/** All that a Word document says, for the agent. */
export function wordLines(parts: Parts, addresses: boolean): string[] {
  const main = wordMain(parts);
  if (!main || els(parts.xml(main), 'w', 'body').length === 0) throw new DocError('This is not a Word document.');
  const lines = wordBlocks(parts, main).flatMap(({ address, shown, isContents }) =>
    shown === undefined ? [] : `${addresses ? `[${isContents ? 'contents' : address}] ` : ''}${shown}`,
  );
  const edges = ['header', 'footer'].flatMap((kind) =>
    parts.linked(main, kind).map((part) => {
      // Each header and footer needs a reader of its own, as its links and notes are looked up
      // from its own part, and no field left open in the body may reach into it.
      const textOf = wordTexts(parts, part);
      const words = els(parts.xml(part), 'w', 'p').map((paragraph) => textOf(paragraph).full.trim());
      return `${kind === 'header' ? 'Header' : 'Footer'}: ${words.filter(Boolean).join(' / ')}`;
    }),
  );
  // The numbers agree with the "chart 1, below" marks in the text, because both are places in the
  // list from `wordCharts`.
  const charts = wordCharts(parts).flatMap((part, index) => chartLines(readChart(parts.xml(part)), index + 1));
  // The words of an edge are trimmed, so just an empty one ends in ": ". The set keeps one of
  // several equal headers, which sections often repeat.
  return [...lines, ...new Set(edges.filter((line) => !line.endsWith(': '))), ...charts];
}
