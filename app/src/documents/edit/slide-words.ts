/** Writes into what stands on a slide, and keeps its look. */
import type { Element } from '@xmldom/xmldom';
import { lookOfRun, textsAsRead } from '../office/run-looks';
import { children, els, NS, replaceAcross } from '../office/xml';

/** Writes into a cell or a box, line by line into its paragraphs. */
export function fillText(cell: Element, text: string): void {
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
    const looks = words.map((word) => lookOfRun(word.parentNode!));
    const old = textsAsRead(
      looks,
      words.map(({ textContent }) => textContent ?? ''),
    ).join('');
    // What is written anew holds, also where a part of the old words was crossed out.
    for (const look of words.flatMap((word) => children(word.parentNode!))) if (look.localName === 'rPr') look.removeAttribute('strike');
    if (old) replaceAcross(words, old, line, true, true);
    else if (words[0]) words[0].textContent = line;
    else if (line) addRun(paragraph, line);
  }
  for (const paragraph of paragraphs.slice(lines.length)) paragraph.parentNode!.removeChild(paragraph);
}

/** The look of words that go on from a paragraph's end. */
export function lookAfter(end: Element): Element {
  const look = end.ownerDocument!.createElementNS(NS.a, end.prefix ? `${end.prefix}:rPr` : 'rPr');
  for (const { name, value } of Array.from(end.attributes)) look.setAttribute(name, value);
  for (const inner of children(end)) look.appendChild(inner.cloneNode(true));
  return look;
}

/** Words for an empty paragraph, in the look that it was given for them. */
function addRun(paragraph: Element, text: string): void {
  const make = (name: string) => paragraph.ownerDocument!.createElementNS(NS.a, paragraph.prefix ? `${paragraph.prefix}:${name}` : name);
  const end = children(paragraph).find(({ localName }) => localName === 'endParaRPr');
  const run = make('r');
  if (end) run.appendChild(lookAfter(end));
  run.appendChild(make('t')).textContent = text;
  paragraph.insertBefore(run, end ?? null);
}
