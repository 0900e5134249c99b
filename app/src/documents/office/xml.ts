/** The XML parts of Office files: read without ever defining an entity, searched by namespace, and written back. */
import { DOMParser, type Document, type Element, type Node, XMLSerializer } from '@xmldom/xmldom';
import { DocError } from '../paths';
import { xmlText } from '../xml-text';

const OFFICE = 'http://schemas.openxmlformats.org';
export const NS = {
  w: `${OFFICE}/wordprocessingml/2006/main`,
  a: `${OFFICE}/drawingml/2006/main`,
  p: `${OFFICE}/presentationml/2006/main`,
  r: `${OFFICE}/officeDocument/2006/relationships`,
  rel: `${OFFICE}/package/2006/relationships`,
  ct: `${OFFICE}/package/2006/content-types`,
} as const;
export type Namespace = keyof typeof NS;

export function parseXml(text: string): Document {
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text)) throw new DocError('This file contains XML the tools refuse to parse.');
  let failed = false;
  let document: Document | undefined;
  try {
    const onError = (level: string) => {
      if (level !== 'warning') failed = true;
    };
    document = new DOMParser({ locator: false, onError }).parseFromString(text.replace(/^\ufeff/, ''), 'text/xml');
  } catch {
    failed = true;
  }
  if (failed || !document?.documentElement) throw new DocError('This file contains damaged XML.');
  return document;
}

export const serialize = (node: Node): string => new XMLSerializer().serializeToString(node);

export const els = (node: Document | Element, namespace: Namespace, name: string): Element[] => Array.from(node.getElementsByTagNameNS(NS[namespace], name));

export const textOf = (node: Document | Element, namespace: Namespace): string =>
  els(node, namespace, 't')
    .map((element) => element.textContent ?? '')
    .join('');

export const children = (node: Node): Element[] => Array.from(node.childNodes).filter((child): child is Element => child.nodeType === 1);

/** Line feeds in an Office file are only blanks: the lines after the first go into elements of their own, after a break. */
function breakLines(element: Element): void {
  const [first = '', ...rest] = (element.textContent ?? '').split('\n');
  element.textContent = first;
  const word = element.namespaceURI === NS.w;
  const run = element.parentNode as Element;
  const [parent, next] = word ? [run, element.nextSibling] : [run.parentNode!, run.nextSibling];
  for (const line of rest) {
    const lineBreak = element.ownerDocument!.createElementNS(element.namespaceURI, `${element.prefix ? `${element.prefix}:` : ''}br`);
    const copy = (word ? element : run).cloneNode(true) as Element;
    (word ? copy : els(copy, 'a', 't')[0]!).textContent = line;
    parent.insertBefore(lineBreak, next);
    parent.insertBefore(copy, next);
  }
}

/** Replaces a text that may be spread over several elements; the new text takes the place and look of the old one's beginning. */
export function replaceAcross(elements: Element[], find: string, replacement: string): number {
  if (!find) return 0;
  const texts = elements.map((element) => element.textContent ?? '');
  const words = xmlText(replacement);
  let count = 0;
  for (let at = texts.join('').indexOf(find); at >= 0; at = texts.join('').indexOf(find, at + words.length)) {
    const end = at + find.length;
    let offset = 0;
    for (const [index, text] of texts.entries()) {
      const [from, to] = [offset, offset + text.length];
      offset = to;
      if (to <= at) continue;
      if (from >= end) break;
      texts[index] = (from <= at ? text.slice(0, at - from) + words : '') + text.slice(Math.min(text.length, end - from));
    }
    count++;
  }
  for (const [index, element] of elements.entries()) {
    if (element.textContent === texts[index]) continue;
    element.textContent = texts[index]!;
    element.setAttribute('xml:space', 'preserve');
    if (words.includes('\n')) breakLines(element);
  }
  return count;
}

function paragraphOf(element: Element, namespace: Namespace): Node | null {
  let node: Node | null = element.parentNode;
  while (node && !(node.namespaceURI === NS[namespace] && node.localName === 'p')) node = node.parentNode;
  return node;
}

export function replaceInParagraphs(part: Document, namespace: 'w' | 'a', find: string, replacement: string): number {
  let count = 0;
  for (const paragraph of els(part, namespace, 'p')) {
    const own = els(paragraph, namespace, 't').filter((element) => paragraphOf(element, namespace) === paragraph);
    count += replaceAcross(own, find, replacement);
  }
  return count;
}
