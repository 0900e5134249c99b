/** The XML parts of Office files: read without ever defining an entity, searched by namespace, and written back. */
import { DOMParser, type Document, type Element, type Node, XMLSerializer } from '@xmldom/xmldom';
import { DocError } from '../paths';
import { xmlText } from '../xml-text';
import { lookOfRun, namedSign, textsAsRead } from './run-looks';
import { lowered } from './symbols';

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

/** How many characters two texts share at their beginnings and at their ends. */
function shared(old: string, words: string): { head: number; tail: number } {
  const shorter = Math.min(old.length, words.length);
  let [head, tail] = [0, 0];
  while (head < shorter && old[head] === words[head]) head++;
  // Not between the halves of one character.
  if (/[\ud800-\udbff]/.test(old[head - 1] ?? '')) head--;
  while (tail < shorter - head && old.at(-1 - tail) === words.at(-1 - tail)) tail++;
  if (/[\udc00-\udfff]/.test(old.at(-tail || old.length) ?? '')) tail--;
  return { head, tail };
}

/** A sign that is named by its place in a font becomes a text like others when it changes. */
function textElement(element: Element): Element {
  if (element.localName === 't') return element;
  const text = element.ownerDocument!.createElementNS(element.namespaceURI, element.tagName.replace(/sym$/, 't'));
  element.parentNode!.replaceChild(text, element);
  return text;
}

/** As most write them: blanks that hold a number together, and the apostrophes of books. */
const asTyped = (text: string): string => text.replace(/[\u00a0\u202f]/g, ' ').replaceAll('’', "'");

/**
 * Replaces a text that may be spread over several elements. The new text takes the place and look of the old one's
 * beginning; with `keepsLook` only the part that differs does, so that a bold number in an unchanged half stays bold.
 * With `asRead` the text is named as reading the file gives it.
 */
export function replaceAcross(elements: Element[], find: string, replacement: string, keepsLook = false, asRead = false): number {
  if (!find) return 0;
  const old = elements.map((element) => (element.localName === 'sym' ? namedSign(element) : (element.textContent ?? '')));
  const texts = [...old];
  const looks = asRead ? elements.map((element) => lookOfRun(element.parentNode!)) : [];
  const wanted = asRead ? asTyped(find) : find;
  const whole = () => (asRead ? asTyped(textsAsRead(looks, texts).join('')) : texts.join(''));
  const words = xmlText(replacement);
  let count = 0;
  for (let at = whole().indexOf(wanted); at >= 0; at = whole().indexOf(wanted, at + words.length)) {
    const { head, tail } = keepsLook ? shared(find, words) : { head: 0, tail: 0 };
    const [start, end] = [at + head, at + find.length - tail];
    let rest: string | null = words.slice(head, words.length - tail);
    let offset = 0;
    for (const [index, text] of texts.entries()) {
      const [from, to] = [offset, offset + text.length];
      offset = to;
      // What is only added goes to the words before it.
      if (to < start || (to === start && (!head || end > start))) continue;
      if (from >= end && rest === null) break;
      texts[index] = text.slice(0, Math.max(0, start - from)) + (rest ?? '') + text.slice(Math.max(0, Math.min(text.length, end - from)));
      if (looks[index]?.isRaised) texts[index] = lowered(texts[index]!);
      rest = null;
    }
    count++;
  }
  for (const [index, given] of elements.entries()) {
    if (old[index] === texts[index]) continue;
    const element = textElement(given);
    element.textContent = texts[index]!;
    element.setAttribute('xml:space', 'preserve');
    if (words.includes('\n')) breakLines(element);
  }
  return count;
}

function around(element: Element, isWanted: (node: Node) => boolean): Node | null {
  let node: Node | null = element.parentNode;
  while (node && !isWanted(node)) node = node.parentNode;
  return node;
}

const isStruck = (text: Element): boolean => lookOfRun(text.parentNode!).isStruck;

/** Between two texts each of these is a sign of its own: "1⇥9" is no 19. */
const SIGNS = /^(?:p?tab|br|cr|noBreakHyphen)$/;

export function replaceInParagraphs(part: Document | Element, namespace: 'w' | 'a', find: string, replacement: string, keepsLook = false): number {
  let count = 0;
  const isParagraph = (node: Node) => node.namespaceURI === NS[namespace] && node.localName === 'p';
  for (const paragraph of [...(isParagraph(part) ? [part as Element] : []), ...els(part, namespace, 'p')]) {
    const stretches: Element[][] = [[]];
    for (const element of els(paragraph, namespace, '*')) {
      const isSign = SIGNS.test(element.localName!);
      const isText = element.localName === 't' || (namespace === 'w' && element.localName === 'sym');
      if ((!isSign && !isText) || around(element, isParagraph) !== paragraph) continue;
      if (isSign) stretches.push([]);
      else {
        const before = stretches.at(-1)!.at(-1);
        if (before && isStruck(before) !== isStruck(element)) stretches.push([]);
        stretches.at(-1)!.push(element);
      }
    }
    const replaced = stretches.reduce((sum, own) => sum + replaceAcross(own, find, replacement, keepsLook, true), 0);
    // What only older programs show is the same text again.
    if (!around(paragraph, ({ localName }) => localName === 'Fallback')) count += replaced;
  }
  return count;
}
