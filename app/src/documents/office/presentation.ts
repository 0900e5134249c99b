/** The slides of a presentation in the order they are shown, and the words on them. */
import type { Document, Element } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { loadZip } from '../zip';
import { REL, type Relationships, readXml, relationships } from './package';
import { children, els, NS, textOf } from './xml';

export const PRESENTATION = 'ppt/presentation.xml';

export interface SlideReference {
  node: Element;
  id: number;
  rid: string;
  part: string;
}
export interface Presentation {
  zip: JSZip;
  pres: Document;
  presRels: Relationships;
  /** Looks anew each time, as edits move slides. */
  slides(): SlideReference[];
}
export interface SlideText {
  title: string;
  body: string[];
  notes: string;
}

export async function openPptx(data: Uint8Array): Promise<Presentation> {
  const zip = await loadZip(data, 'presentation');
  const pres = await readXml(zip, PRESENTATION);
  const presRels = await relationships(zip, PRESENTATION);
  return {
    zip,
    pres,
    presRels,
    slides: () =>
      els(pres, 'p', 'sldId').flatMap((node) => {
        const rid = node.getAttributeNS(NS.r, 'id') ?? '';
        const part = presRels.list.find(({ id }) => id === rid)?.target;
        return part && zip.file(part) ? [{ node, id: Number(node.getAttribute('id')), rid, part }] : [];
      }),
  };
}

function placeholder(shape: Element): string | undefined {
  const [holder] = els(shape, 'p', 'ph');
  return holder && (holder.getAttribute('type') || 'body');
}

const linesOf = (shape: Element): string[] =>
  els(shape, 'a', 'p')
    .map((paragraph) => textOf(paragraph, 'a'))
    .filter((line) => line.trim());

async function notesOf(zip: JSZip, slide: string): Promise<string> {
  const { list } = await relationships(zip, slide);
  const notes = list.find(({ type, target }) => type === REL.notes && target && zip.file(target));
  if (!notes) return '';
  const shapes = els(await readXml(zip, notes.target!), 'p', 'sp').filter((shape) => placeholder(shape) === 'body');
  const texts = shapes.map((shape) =>
    els(shape, 'a', 'p')
      .map((paragraph) => textOf(paragraph, 'a'))
      .join('\n'),
  );
  return texts.join('\n').trim();
}

export async function slideText({ zip }: Presentation, { part }: SlideReference): Promise<SlideText> {
  const slide = await readXml(zip, part);
  let title = '';
  const body: string[] = [];

  const walk = (tree: Element): void => {
    for (const node of children(tree)) {
      if (node.localName === 'sp') {
        const lines = linesOf(node);
        if (!title && ['title', 'ctrTitle'].includes(placeholder(node) ?? '')) title = lines.join(' ');
        else body.push(...lines);
      } else if (node.localName === 'graphicFrame') {
        for (const row of els(node, 'a', 'tr'))
          body.push(
            `| ${els(row, 'a', 'tc')
              .map((cell) => textOf(cell, 'a'))
              .join(' | ')} |`,
          );
      } else if (node.localName === 'grpSp') walk(node);
    }
  };
  const [tree] = els(slide, 'p', 'spTree');
  if (tree) walk(tree);

  if (!title) {
    const candidates = els(slide, 'p', 'sp')
      .map((shape) => ({ text: linesOf(shape).join(' '), y: Number(els(shape, 'a', 'off')[0]?.getAttribute('y') ?? Number.NaN) }))
      .filter(({ text, y }) => text && text.length <= 200 && Number.isFinite(y))
      .sort((a, b) => a.y - b.y);
    title = candidates[0]?.text ?? '';
    const same = body.indexOf(title);
    if (title && same >= 0) body.splice(same, 1);
  }
  return { title, body, notes: await notesOf(zip, part) };
}
