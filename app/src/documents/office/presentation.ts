/** The slides of a presentation in the order they are shown, and what stands on them. */
import type { Document, Element } from '@xmldom/xmldom';
import { type ChartData, chartLines, readChart } from './charts';
import { mark } from './marks';
import { mathText } from './math';
import { REL } from './package';
import { named, openParts, type Parts } from './parts';
import { raisedText, symbolText } from './symbols';
import { children, els, NS } from './xml';

export const PRESENTATION = 'ppt/presentation.xml';

export interface SlideReference {
  node: Element;
  id: number;
  rid: string;
  part: string;
}
export interface Presentation {
  parts: Parts;
  pres: Document;
  /** Looks anew each time, as edits move slides. */
  slides(): SlideReference[];
}
export type SlideContent = { kind: 'text'; lines: string[] } | { kind: 'table'; rows: string[][] } | { kind: 'chart'; chart: ChartData };
export interface SlideText {
  title: string;
  contents: SlideContent[];
  notes: string;
}

export async function openPptx(data: Uint8Array): Promise<Presentation> {
  const parts = await openParts(data, 'presentation');
  const pres = parts.xml(PRESENTATION);
  return {
    parts,
    pres,
    slides: () => {
      const links = new Map(parts.links(PRESENTATION).map(({ id, target }) => [id, target]));
      return els(pres, 'p', 'sldId').flatMap((node) => {
        const rid = node.getAttributeNS(NS.r, 'id') ?? '';
        const part = links.get(rid);
        return part && parts.has(part) ? [{ node, id: Number(node.getAttribute('id')), rid, part }] : [];
      });
    },
  };
}

/** What stands on a slide, without groups around it. Of a thing that is there in several forms, newer programs show the first. */
function shapesIn(tree: Element): Element[] {
  return children(tree).flatMap((node) => {
    if (node.localName === 'AlternateContent') return children(node).slice(0, 1).flatMap(shapesIn);
    return node.localName === 'grpSp' ? shapesIn(node) : [node];
  });
}
const shapesOf = (slide: Document): Element[] => els(slide, 'p', 'spTree').slice(0, 1).flatMap(shapesIn);

/** A slide's tables in the order in which they are numbered for the agent. */
export const tablesOn = (slide: Document): Element[] => shapesOf(slide).flatMap((shape) => (shape.localName === 'graphicFrame' ? els(shape, 'a', 'tbl') : []));

const partBehind = (parts: Parts, slide: string, node: Element | undefined, attribute: string): string | undefined => {
  const id = node?.getAttributeNS(NS.r, attribute);
  const target = id && parts.links(slide).find((link) => link.id === id)?.target;
  return target && parts.has(target) ? target : undefined;
};
/** The chart parts of a slide in the order in which they are numbered for the agent. */
export const chartsOn = (parts: Parts, slide: string): string[] =>
  shapesOf(parts.xml(slide)).flatMap((shape) => partBehind(parts, slide, named(shape, 'chart')[0], 'id') ?? []);

/** The part with a diagram's words, and the one with the picture that programs keep of it. */
export function diagramsOn(parts: Parts, slide: string): { data: string; drawing?: string }[] {
  return shapesOf(parts.xml(slide)).flatMap((shape) => {
    const data = partBehind(parts, slide, named(shape, 'relIds')[0], 'dm');
    if (!data) return [];
    const id = named(parts.xml(data), 'dataModelExt')[0]?.getAttribute('relId');
    const drawing = parts.links(slide).find((link) => link.id === id)?.target;
    return [{ data, ...(drawing && parts.has(drawing) && { drawing }) }];
  });
}

function placeholder(shape: Element): string | undefined {
  const [holder] = els(shape, 'p', 'ph');
  return holder && (holder.getAttribute('type') || 'body');
}

/** Where links lead to by their ids. With them, a text is told with what its looks say: struck through, linked, ticked. */
type Links = Map<string, string>;

/** What a piece of text says, with raised digits as such. */
export function runWords(element: Element): string {
  const run = element.parentNode!;
  const baseline =
    children(run)
      .find(({ localName }) => localName === 'rPr')
      ?.getAttribute('baseline') ?? '0';
  const words = element.textContent ?? '';
  if (!(Number.parseInt(baseline, 10) > 0)) return words;
  const runs = children(run.parentNode!).filter(({ localName }) => localName === 'r');
  return raisedText(runs[runs.indexOf(run as Element) - 1]?.textContent ?? '', words);
}

function runText(element: Element, links: Links): string {
  const look = children(element.parentNode!).find(({ localName }) => localName === 'rPr');
  const font = look && (els(look, 'a', 'sym')[0] ?? els(look, 'a', 'latin')[0])?.getAttribute('typeface');
  const text = symbolText(runWords(element), font ?? '');
  const address = links.get((look && els(look, 'a', 'hlinkClick')[0]?.getAttributeNS(NS.r, 'id')) ?? '') ?? '';
  const struck = /^(?:sng|dbl)Strike$/.test(look?.getAttribute('strike') ?? '') && text.trim() ? mark('struck through', text) : text;
  return address && address.replace(/^mailto:/, '') !== text ? struck + mark('link', address) : struck;
}

/** A paragraph's text; a line break inside it is one here, too. */
const paragraphText = (paragraph: Element, links?: Links): string =>
  Array.from(paragraph.getElementsByTagName('*'), (element) => {
    const { localName, namespaceURI, textContent } = element;
    if (localName === 'oMath') return links ? mathText(element) : '';
    if (namespaceURI !== NS.a) return '';
    return localName === 't' ? (links ? runText(element, links) : textContent) : localName === 'br' ? '\n' : '';
  }).join('');

const linesOf = (shape: Element | Document, links?: Links): string[] =>
  els(shape, 'a', 'p')
    .flatMap((paragraph) => paragraphText(paragraph, links).split('\n'))
    .filter((line) => line.trim());

export const cellText = (cell: Element, links?: Links): string => linesOf(cell, links).join(' ');

function notesOf(parts: Parts, slide: string): string {
  const notes = parts.links(slide).find(({ type, target }) => type === REL.notes && target && parts.has(target));
  if (!notes) return '';
  const shapes = els(parts.xml(notes.target!), 'p', 'sp').filter((shape) => placeholder(shape) === 'body');
  return shapes
    .map((shape) =>
      els(shape, 'a', 'p')
        .map((paragraph) => paragraphText(paragraph))
        .join('\n'),
    )
    .join('\n')
    .trim();
}

/** With `marked`, also what the looks of the words say. */
export function slideText({ parts }: Presentation, { part }: SlideReference, { marked = false } = {}): SlideText {
  const slide = parts.xml(part);
  const links = marked ? new Map(parts.links(part).map(({ id, external, node }) => [id, external ? (node.getAttribute('Target') ?? '') : ''])) : undefined;
  const shapes = shapesOf(slide);
  const texts = shapes.filter(({ localName }) => localName === 'sp').map((shape) => ({ shape, lines: linesOf(shape, links) }));
  const headline = texts.find(({ shape, lines }) => lines.length > 0 && ['title', 'ctrTitle'].includes(placeholder(shape) ?? ''));
  const [topmost] = texts
    .map((text) => ({ ...text, y: Number(els(text.shape, 'a', 'off')[0]?.getAttribute('y') ?? Number.NaN) }))
    .filter(({ lines, y }) => lines.length > 0 && lines.join(' ').length <= 200 && Number.isFinite(y))
    .sort((a, b) => a.y - b.y);
  const title = headline ?? topmost;

  const contents = shapes.flatMap((shape): SlideContent[] => {
    if (shape === title?.shape) return [];
    if (shape.localName === 'sp') return [{ kind: 'text', lines: texts.find((text) => text.shape === shape)!.lines }];
    if (shape.localName !== 'graphicFrame') return [];
    const tables = els(shape, 'a', 'tbl');
    if (tables.length > 0)
      return tables.map((table) => ({ kind: 'table', rows: els(table, 'a', 'tr').map((row) => els(row, 'a', 'tc').map((cell) => cellText(cell, links))) }));
    const chart = partBehind(parts, part, named(shape, 'chart')[0], 'id');
    if (chart) return [{ kind: 'chart', chart: readChart(parts.xml(chart)) }];
    const diagram = partBehind(parts, part, named(shape, 'relIds')[0], 'dm');
    return diagram ? [{ kind: 'text', lines: linesOf(parts.xml(diagram), links) }] : [];
  });
  return { title: title?.lines.join(' ') ?? '', contents, notes: notesOf(parts, part) };
}

/** A slide's content as lines for the agent, who may name a table or a chart by its number. */
export function contentLines(contents: SlideContent[]): string[] {
  const count = { text: 0, table: 0, chart: 0 };
  return contents.flatMap((content) => {
    const number = ++count[content.kind];
    if (content.kind === 'text') return content.lines;
    if (content.kind === 'chart') return chartLines(content.chart, number);
    return [`Table ${number}:`, ...content.rows.map((cells) => `| ${cells.join(' | ')} |`)];
  });
}
