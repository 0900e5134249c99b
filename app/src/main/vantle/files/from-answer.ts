/** Keeps an answer of the agent as a document, PDF, spreadsheet or presentation in the project's `output` folder. */
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { numberOf, readsBack } from '@agent-vantle/contract/figures';
import { freeName } from '../../../base/free-name';
import { asWritten, type DocumentBlock, fromMarkdown, unstyled } from '../../../documents/blocks';
import type { Documents } from '../../../documents/documents';
import { countedItems } from '../../../documents/list-numbers';
import { columnLetters } from '../../../documents/sheet-grid';

const KINDS = ['docx', 'pdf', 'xlsx', 'pptx'] as const;

/**
 * A slide while it is being filled. It has room for one table, so a second one would replace the
 * first; oneTableEach keeps them apart.
 */
interface AnswerSlide {
  title: string;
  bullets: string[];
  table?: string[][];
}

/**
 * Groups: sign, currency in front, digits with separators, currency behind. "-99,50 €" gives "-",
 * "", "99,50" and "€"; a sign after the currency does not match.
 */
const FIGURE = /^([-−]?)(\p{Sc}?) ?(\d[\d.,'’ \u00a0\u202f]*?)[ \u00a0\u202f]?(\p{Sc}?)$/u;

/** A column's numbers, if each of its texts is a count or an amount of one currency and all can be read one way only: "3.10" alone may be a version or a day. */
function numbersIn(texts: string[]): { values: (number | undefined)[]; format: string } | undefined {
  // Empty cells are left out here, so `parts` can be shorter than `texts`.
  const parts = texts.filter(Boolean).map((text) => FIGURE.exec(text));
  const [first] = parts;
  // One text that is no figure, or has another currency or the same one on the other side, turns
  // down the whole column. So does a column of empty cells.
  if (!first || parts.some((part) => !part || part[2] !== first[2] || part[4] !== first[4])) return undefined;
  const digits = parts.map((part) => part![3]!);
  const isCount = digits.every((each) => /^\d+$/.test(each));
  // Plain digits are a count. Anything with a separator needs a currency to be taken as an amount.
  if (!isCount && !first[2] && !first[4]) return undefined;
  // Reads the whole column once with a decimal point and once with a decimal comma, keeping a
  // reading only if every text gives a number.
  const readings = (['.', ','] as const).flatMap((decimal) => {
    const values = digits.map((each) => numberOf(each, { decimal }));
    return values.includes(undefined) ? [] : [{ decimal, values: values as number[] }];
  });
  const [reading, other] = readings;
  // If both readings work, they must agree on each value. "1,250" is 1250 one way and 1.25 the
  // other, so such a column stays text.
  if (!reading || !readsBack(digits, reading.decimal) || other?.values.some((value, index) => value !== reading.values[index])) return undefined;
  // The longest fraction sets the decimals for the whole column, so "12 500,00" gives two places.
  const places = Math.max(...digits.map((each) => each.split(reading.decimal)[1]?.length ?? 0));
  // The digits were read without their sign, so it is put back here. Both lists skip the empty
  // cells and therefore share their index.
  const signed = reading.values.map((value, index) => (parts[index]![1] ? -value : value));
  const number = `${isCount ? '0' : '#,##0'}${places ? `.${'0'.repeat(places)}` : ''}`;
  // Each filled cell takes the next number from `signed`, so "3", "12", "", "-4" becomes 3, 12,
  // undefined, -4. The currency is quoted in the format to be shown as plain text, as in
  // "€"#,##0.00.
  return {
    values: texts.map((text) => (text ? signed.shift() : undefined)),
    format: `${first[2] && `"${first[2]}"`}${number}${first[4] && ` "${first[4]}"`}`,
  };
}

/** A table as a sheet: what is surely a number can be added up, all else stays the text that the answer showed. */
function sheetOf({ rows, header }: Extract<DocumentBlock, { type: 'table' }>) {
  const first = header ? 1 : 0;
  const texts = rows.map((row) => row.map((cell) => unstyled(cell).trim()));
  // The widest row decides how many columns there are; a shorter row counts as empty in the rest.
  // The header is left out, as its words would turn every column into text.
  const columns = Array.from({ length: Math.max(...texts.map((row) => row.length)) }, (_, column) =>
    numbersIn(texts.slice(first).map((row) => row[column] ?? '')),
  );
  // For a header row `index - first` is -1, which finds no value, so the cell keeps its text.
  // Column letters count from 1, hence the added one.
  return {
    header,
    rows: texts.map((row, index) => row.map((text, column) => columns[column]?.values[index - first] ?? { text })),
    numberFormats: Object.fromEntries(columns.flatMap((found, column) => (found ? [[columnLetters(column + 1), found.format]] : []))),
  };
}

/**
 * Tables without rows are dropped before numbering, so the sheet names run on without gaps.
 */
export const sheetsFromBlocks = (blocks: DocumentBlock[]) =>
  blocks
    .flatMap((block) => (block.type === 'table' && block.rows.length > 0 ? [block] : []))
    .map((table, index) => ({ name: `Table ${index + 1}`, ...sheetOf(table) }));

/** What follows a table stands on a further slide with the same heading. */
function oneTableEach(blocks: DocumentBlock[], title: string): DocumentBlock[] {
  let heading: DocumentBlock = { type: 'heading', level: 1, text: title || 'Overview' };
  let isFull = false;
  return blocks.flatMap((block) => {
    // Leaves `isFull` as it is, so text after a table and a page break still gets a slide of its
    // own.
    if (block.type === 'pagebreak') return [];
    // Must be worked out before the two lines below change the state. Table, paragraph becomes
    // table, heading, paragraph; a second table gets the heading again too.
    const again = isFull && block.type !== 'heading' ? [heading] : [];
    if (block.type === 'heading') heading = block;
    isFull = block.type === 'table';
    return [...again, block];
  });
}

/**
 * A heading opens a slide and all other content goes to the last one opened. Empty bullets and
 * absent tables are left out of the result.
 */
export function slidesFromBlocks(blocks: DocumentBlock[], title: string): { title: string; bullets?: string[]; table?: string[][] }[] {
  const clean = (text: string, limit: number) => unstyled(text).trim().slice(0, limit);
  const slides: AnswerSlide[] = [];
  // Opens the title slide only when content comes before any heading, so an answer that begins
  // with a heading gets no extra slide.
  const current = (): AnswerSlide => {
    if (slides.length === 0) slides.push({ title: clean(title, 120) || 'Overview', bullets: [] });
    return slides.at(-1)!;
  };
  // Paragraphs are cut after a sentence mark, but not after a digit with a dot or before a small
  // letter. "We grew. Costs fell!" gives two points, "24. December" stays one.
  for (const block of oneTableEach(blocks, title)) {
    if (block.type === 'heading') slides.push({ title: clean(block.text, block.text.length), bullets: [] });
    else if (block.type === 'code') current().bullets.push(...block.text.split('\n').filter((line) => line.trim()));
    else if (block.type === 'image') current().bullets.push(block.caption || block.path);
    else if (block.type === 'list') {
      // Days of a month read as a list: without their numbers they would be lost.
      const items = block.start === undefined ? block.items : countedItems(block).map(({ ordered, count, text }) => (ordered ? `${count}. ${text}` : text));
      current().bullets.push(...items.map((item) => clean(item, item.length)));
    } else if (block.type === 'paragraph')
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

export function safeStem(blocks: DocumentBlock[], title: string): string {
  const heading = blocks.find((block) => block.type === 'heading');
  // Trailing dots and spaces go last, because the cut at 80 characters can leave new ones at the
  // end.
  const name = (heading?.type === 'heading' ? heading.text : title)
    .replace(/[^\p{L}\p{M}\p{N} ._()-]+/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 80)
    .replace(/[. ]+$/, '');
  return name || 'Agent Vantle';
}

/** Files that are being written, which nobody else finds yet. */
const underWay = new Set<string>();

/**
 * Nothing waits before the name is reserved, so two calls in one process cannot pick the same
 * path. All checks on the answer come earlier still, and a refused one reserves nothing.
 */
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
    freeName(`${stem}.${kind}`, (name) => underWay.has(join(output, name)) || existsSync(join(output, name))),
  );
  // The document appears on disk only later; until then this entry is what makes a second
  // "Plan.docx" become "Plan (2).docx".
  underWay.add(path);
  try {
    if (kind === 'xlsx') await documents.create(kind, path, { sheets }, folder);
    else if (kind === 'pptx') await documents.create(kind, path, { title: stem, slides: slides.map(written) }, folder);
    else await documents.create(kind, path, blocks.length > 0 ? { blocks } : { markdown }, folder);
  } finally {
    // Runs after a failure as well, so the name becomes free again. After a success the existing
    // file keeps it taken.
    underWay.delete(path);
  }
  return { path, size: statSync(path).size };
}
