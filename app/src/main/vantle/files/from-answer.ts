/** Keeps an answer of the agent as a document, PDF, spreadsheet or presentation in the project's `output` folder. */
import { existsSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { freeName } from '../../../base/free-name';
import { asWritten, type DocumentBlock, fromMarkdown, unstyled } from '../../../documents/blocks';
import type { Documents } from '../../../documents/documents';

const KINDS = ['docx', 'pdf', 'xlsx', 'pptx'] as const;

interface AnswerSlide {
  title: string;
  bullets: string[];
  table?: string[][];
}

export const sheetsFromBlocks = (blocks: DocumentBlock[]): { name: string; rows: { text: string }[][] }[] =>
  blocks
    .flatMap((block) => (block.type === 'table' && block.rows.length > 0 ? [block.rows] : []))
    .map((rows, index) => ({ name: `Table ${index + 1}`, rows: rows.map((row) => row.map((cell) => ({ text: unstyled(cell) }))) }));

/** What follows a table stands on a further slide with the same heading. */
function oneTableEach(blocks: DocumentBlock[], title: string): DocumentBlock[] {
  let heading: DocumentBlock = { type: 'heading', level: 1, text: title || 'Overview' };
  let isFull = false;
  return blocks.flatMap((block) => {
    if (block.type === 'pagebreak') return [];
    const again = isFull && block.type !== 'heading' ? [heading] : [];
    if (block.type === 'heading') heading = block;
    isFull = block.type === 'table';
    return [...again, block];
  });
}

export function slidesFromBlocks(blocks: DocumentBlock[], title: string): { title: string; bullets?: string[]; table?: string[][] }[] {
  const clean = (text: string, limit: number) => unstyled(text).trim().slice(0, limit);
  const slides: AnswerSlide[] = [];
  const current = (): AnswerSlide => {
    if (slides.length === 0) slides.push({ title: clean(title, 120) || 'Overview', bullets: [] });
    return slides.at(-1)!;
  };
  for (const block of oneTableEach(blocks, title)) {
    if (block.type === 'heading') slides.push({ title: clean(block.text, block.text.length), bullets: [] });
    else if (block.type === 'code') current().bullets.push(...block.text.split('\n').filter((line) => line.trim()));
    else if (block.type === 'image') current().bullets.push(block.caption || block.path);
    else if (block.type === 'list') current().bullets.push(...block.items.map((item) => clean(item, item.length)));
    else if (block.type === 'paragraph')
      current().bullets.push(
        ...clean(block.text, block.text.length)
          .split(/(?<=[.!?؟])(?<!\d\.)\s+(?![\s\p{Ll}~])/u)
          .filter(Boolean),
      );
    else if (block.type === 'table') current().table = block.rows.map((row) => row.map(unstyled));
  }
  return slides
    .filter((slide) => slide.title || slide.bullets.length > 0)
    .map(({ title: heading, bullets, table }) => ({
      title: heading,
      ...(bullets.length > 0 && { bullets }),
      ...(table && { table }),
    }));
}

/** The writer reads Markdown, which these texts aren't. */
const written = ({ title, bullets, table }: ReturnType<typeof slidesFromBlocks>[number]) => ({
  title: asWritten(title),
  ...(bullets && { bullets: bullets.map(asWritten) }),
  ...(table && { table: table.map((row) => row.map(asWritten)) }),
});

/** A picture that isn't in the project, such as one on the web, is named by its words: one that can't be read would keep the whole answer from being saved. */
function readable(block: DocumentBlock, folder: string): DocumentBlock {
  if (block.type !== 'image' || existsSync(resolve(folder, block.path))) return block;
  const words = block.caption ?? asWritten(block.path);
  return { type: 'paragraph', text: /^https?:/.test(block.path) ? `[${words}](<${block.path}>)` : words };
}

export function safeStem(blocks: DocumentBlock[], title: string): string {
  const heading = blocks.find((block) => block.type === 'heading');
  const name = (heading?.type === 'heading' ? heading.text : title)
    .replace(/[^\p{L}\p{M}\p{N} ._()-]+/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 80)
    .replace(/[. ]+$/, '');
  return name || 'Agent Vantle';
}

export async function createFromAnswer(documents: Documents, folder: string, answer: string, kindGiven: string, title: string) {
  const kind = KINDS.find((known) => known === kindGiven);
  if (!kind) throw new Error('Choose a Word document, a PDF, a spreadsheet or a presentation.');
  const markdown = answer.slice(0, 200_000);
  if (!markdown.trim()) throw new Error('This answer has no text to turn into a file.');
  const blocks = fromMarkdown(markdown);
  const stem = safeStem(blocks, title);
  const sheets = kind === 'xlsx' ? sheetsFromBlocks(blocks) : [];
  const slides = kind === 'pptx' ? slidesFromBlocks(blocks, title) : [];
  if (kind === 'xlsx' && sheets.length === 0) throw new Error('This answer has no table to put in a spreadsheet.');
  if (kind === 'pptx' && slides.length === 0) throw new Error('This answer has no outline to turn into slides.');

  const output = join(folder, 'output');
  const path = join(
    output,
    freeName(`${stem}.${kind}`, (name) => existsSync(join(output, name))),
  );
  if (kind === 'xlsx') await documents.create(kind, path, { sheets }, folder);
  else if (kind === 'pptx') await documents.create(kind, path, { title: stem, slides: slides.map(written) }, folder);
  else await documents.create(kind, path, blocks.length > 0 ? { blocks: blocks.map((block) => readable(block, folder)) } : { markdown }, folder);
  return { path, size: statSync(path).size };
}
