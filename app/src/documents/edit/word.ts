/** Changes an existing Word document and leaves everything else in it as it is. */
import { readFileSync } from 'node:fs';
import type { Document, Element, Node } from '@xmldom/xmldom';
import { openParts } from '../office/parts';
import { wordCharts, wordMain } from '../office/word-charts';
import { children, els, NS, parseXml, replaceInParagraphs, serialize, textOf } from '../office/xml';
import { DocError, writeInProject } from '../paths';
import { replaceOnChart, setChart } from './chart-data';
import { NOT_THERE, type Operation, operationsOf, refusal, replaceText, textField, textToFind } from './operations';
import { blocksXml, type Surroundings } from './word-xml';

const TEXT_PARTS = ['footnotes', 'endnotes', 'header', 'footer'];

const isWord = (node: Node | null, name: string): boolean => node?.namespaceURI === NS.w && node.localName === name;

/** The document's own names for its heading styles; they differ by the language that Word had. */
function headingStyles(styles: Document): Surroundings['headings'] {
  const found: Surroundings['headings'] = new Map();
  for (const style of els(styles, 'w', 'style')) {
    const level = /^heading ([1-6])$/i.exec(els(style, 'w', 'name')[0]?.getAttributeNS(NS.w, 'val') ?? '')?.[1];
    const id = style.getAttributeNS(NS.w, 'styleId');
    if (level && id) found.set(Number(level), id);
  }
  return found;
}

/** The properties of a paragraph that stands in a list, by itself or by its style. */
function itemProperties(paragraph: Element, headings: Surroundings['headings'], styles: Document | undefined): string | undefined {
  const [properties] = children(paragraph).filter((child) => isWord(child, 'pPr'));
  const settingOf = (node: Element | undefined, name: string) => node && els(node, 'w', name)[0]?.getAttributeNS(NS.w, 'val');
  let holder: Element | undefined = properties;
  let seen = 0;
  while (holder && els(holder, 'w', 'numPr').length === 0 && seen++ < 10) {
    const id = settingOf(holder, holder === properties ? 'pStyle' : 'basedOn');
    holder = id && styles ? els(styles, 'w', 'style').find((style) => style.getAttributeNS(NS.w, 'styleId') === id) : undefined;
  }
  // Numbered headings are no list.
  if ([...headings.values()].includes(settingOf(properties, 'pStyle') ?? '')) return undefined;
  if (!properties || !holder || settingOf(holder, 'numId') === '0' || els(holder, 'w', 'numPr').length === 0) return undefined;
  const own = properties.cloneNode(true) as Element;
  for (const child of children(own)) if (['rPr', 'sectPr', 'pPrChange'].includes(child.localName!)) own.removeChild(child);
  return serialize(own);
}

function remove(paragraph: Element): void {
  const parent = paragraph.parentNode!;
  const [section] = els(paragraph, 'w', 'sectPr');
  const needed = isWord(parent, 'tc') && children(parent).filter((child) => child !== paragraph && isWord(child, 'p')).length === 0;
  // A cell must keep a paragraph, and the last one of a section holds the look of its pages.
  if (section || needed) for (const child of children(paragraph)) if (!isWord(child, 'pPr')) paragraph.removeChild(child);
  if (!section && !needed) parent.removeChild(paragraph);
}

export async function editDocx(input: string, output: string, given: unknown): Promise<string> {
  const parts = await openParts(readFileSync(input), 'Word document');
  const mainPart = wordMain(parts) ?? '';
  if (!mainPart) throw new DocError('This is not a Word document.');
  const main = parts.xml(mainPart);
  const [body] = els(main, 'w', 'body');
  if (!body) throw new DocError('This is not a Word document.');
  const [styles] = parts.linked(mainPart, 'styles');
  const headings = styles ? headingStyles(parts.xml(styles)) : new Map<number, string>();
  const linked = (...types: string[]): string[] => [...new Set(types.flatMap((type) => parts.linked(mainPart, type)))];

  const contentOf = (operation: Operation, item?: string): Node[] =>
    children(parseXml(`<w:body xmlns:w="${NS.w}">${blocksXml(operation, { headings, ...(item && { item }) })}</w:body>`).documentElement!).map((node) =>
      main.importNode(node, true),
    );
  const place = (nodes: Node[], before: Node | null) => {
    for (const node of nodes) body.insertBefore(node, before);
  };

  function insert(operation: Operation, number: number): string {
    const after = 'after' in operation;
    const anchor = textField(after ? operation.after : operation.before);
    if (!anchor) throw refusal(number, 'insert needs after or before (text of an existing paragraph).');
    const paragraph = els(body!, 'w', 'p').find((candidate) => textOf(candidate, 'w').includes(anchor));
    if (!paragraph) throw refusal(number, `no paragraph contains "${anchor}".`);
    const nodes = contentOf(operation, paragraph.parentNode === body ? itemProperties(paragraph, headings, styles ? parts.xml(styles) : undefined) : undefined);
    let found: Node = paragraph;
    while (found.parentNode !== body) found = found.parentNode!;
    place(nodes, after ? found.nextSibling : found);
    return `inserted ${nodes.length} element(s)`;
  }

  async function apply(operation: Operation, number: number): Promise<string> {
    switch (operation.op) {
      case 'replaceText':
        return replaceText(operation, number, async (find, replacement) => {
          const replaceIn = (names: string[], namespace: 'w' | 'a') =>
            names.reduce((sum, name) => sum + replaceInParagraphs(parts.xml(name), namespace, find, replacement, true), 0);
          let count = replaceIn([mainPart, ...linked(...TEXT_PARTS)], 'w') + replaceIn(linked('diagramData'), 'a');
          // The picture that programs keep of a diagram holds its words once more.
          replaceIn(linked('diagramDrawing'), 'a');
          for (const chart of wordCharts(parts)) count += await replaceOnChart(parts, chart, find, replacement);
          return count;
        });
      case 'setChart':
        return setChart(parts, wordCharts(parts), operation, number, 'in the document');
      case 'append': {
        const nodes = contentOf(operation);
        const last = children(body!).at(-1) ?? null;
        place(nodes, isWord(last, 'sectPr') ? last : null);
        return `appended ${nodes.length} element(s)`;
      }
      case 'insert':
        return insert(operation, number);
      case 'deleteParagraph': {
        const find = textToFind(operation, number);
        const found = els(body!, 'w', 'p').filter((paragraph) => textOf(paragraph, 'w').includes(find));
        for (const paragraph of found) remove(paragraph);
        return `deleted ${found.length} paragraph(s)${found.length ? '' : NOT_THERE}`;
      }
      default:
        throw refusal(number, `unknown op "${operation.op}" (replaceText, append, insert, deleteParagraph, setChart).`);
    }
  }

  const phrases: string[] = [];
  for (const [index, operation] of operationsOf(given).entries()) phrases.push(await apply(operation, index + 1));
  writeInProject(output, await parts.save());
  return phrases.join('; ');
}
