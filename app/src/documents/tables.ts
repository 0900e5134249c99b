/** How the cells of a table are set, whatever the file they go into. */
import type { DocumentBlock } from './blocks';
import { plain } from './inline';

const SIGNS = /[\s\d\u0660-\u066c\u06f0-\u06f9.,:;'’/+\-−–()%‰~≈±\p{Sc}]/gu;
const isNumber = (text: string): boolean => /\p{Nd}/u.test(text) && /^(?:[A-Z]{3}|[kKmMxX])?$/.test(text.replace(SIGNS, ''));

/** For each column whether it holds numbers, which stand flush with the column's far edge so that their digits line up. */
export function numberColumns(rows: string[][], header: boolean): boolean[] {
  const body = rows.slice(header ? 1 : 0);
  const columns = Math.max(1, ...rows.map((row) => row.length));
  return Array.from({ length: columns }, (_, column) => {
    const texts = body.map((row) => plain(row[column]).trim()).filter((text) => text && !/^[-–—]$/.test(text));
    return texts.length > 0 && texts.every(isNumber);
  });
}

/** What a line can't break in: a blank that holds together is none. */
const WORD = /[^ \t\n]+/g;
/** A number with blanks between its groups stays on one line. */
export const wholeNumbers = (text: string): string => text.replace(/(?<=\d)[ \u202f](?=\d{3}(?!\d))/g, '\u00a0');

/** How wide a usual letter is for its size. */
const LETTER = 0.62;
const paddingFor = (size: number): number => (size < 9 ? 3 : 5);
const SMALLER = [9, 8, 7];
/** In points, between the margins of a page that stands and one that lies. */
const [STANDING, LYING] = [451, 698];

export interface TableFit {
  /** Of the letters, in points. */
  size: number;
  /** On each side of a cell's text. */
  padding: number;
  /** No word and no number has to break. */
  isWhole: boolean;
}

/** The largest letters with which every word and number of a table stays whole. */
export function fitTable(rows: string[][], room: number, usual = 11): TableFit {
  const words = Array.from({ length: Math.max(1, ...rows.map((row) => row.length)) }, (_, column) =>
    Math.max(1, ...rows.flatMap((row) => plain(wholeNumbers(row[column] ?? '')).match(WORD) ?? []).map((word) => word.length)),
  );
  const needs = (size: number) => words.reduce((sum, letters) => sum + Math.min(letters * size * LETTER + 2 * paddingFor(size) + 1, room / 3), 0);
  const found = [usual, ...SMALLER].find((candidate) => needs(candidate) <= room);
  const size = found ?? SMALLER.at(-1)!;
  return { size, padding: paddingFor(size), isWhole: found !== undefined };
}

/** Blocks that share pages which stand or lie. */
export interface Stretch {
  lies: boolean;
  blocks: DocumentBlock[];
}
/** A letter around its table stays on one page; longer texts are read on pages that stand. */
const SHORT_TEXT = 2000;

/** Pages lie where a table needs them, and what to tell of those that are too wide even so. */
export function pagesFor(blocks: DocumentBlock[]): { stretches: Stretch[]; note: string } {
  const isWide = (block?: DocumentBlock) => block?.type === 'table' && !fitTable(block.rows, STANDING).isWhole;
  if (!blocks.some(isWide)) return { stretches: [{ lies: false, blocks }], note: '' };
  const isShort = blocks.reduce((sum, block) => sum + (block.type === 'table' ? 0 : JSON.stringify(block).length), 0) < SHORT_TEXT;
  const stretches: Stretch[] = [];
  let next = 0;
  for (const [index, block] of blocks.entries()) {
    // Headings go with what they stand above.
    next = Math.max(next, index);
    while (blocks[next]?.type === 'heading') next++;
    const lies = isShort || isWide(blocks[next]);
    if (stretches.at(-1)?.lies !== lies) stretches.push({ lies, blocks: [] });
    stretches.at(-1)!.blocks.push(block);
  }
  const tables = blocks.filter((block) => block.type === 'table');
  const broken = tables.flatMap(({ rows }, index) => (fitTable(rows, LYING).isWhole ? [] : [index + 1]));
  const note = broken.length > 0 ? `. Too wide for a page, so that words and numbers break: table ${broken.join(', ')}. Give it fewer columns` : '';
  return { stretches: stretches.map(withoutEdges), note: `. ${isShort ? 'The' : 'Some'} pages are in landscape format, as a table is wide${note}` };
}

/** Where pages turn, a new one begins anyway. */
const withoutEdges = ({ lies, blocks }: Stretch, index: number, all: Stretch[]): Stretch => ({
  lies,
  blocks: blocks.filter(({ type }, at) => type !== 'pagebreak' || !((at === 0 && index > 0) || (at === blocks.length - 1 && index < all.length - 1))),
});

/**
 * The columns' widths: equal, as long as nothing has to wrap for it; otherwise room goes to the columns that need it.
 * `measure` gives the width of a cell with this text, with the space around it.
 */
export function columnWidths(rows: string[][], room: number, measure: (text: string) => number): number[] {
  const columns = Math.max(1, ...rows.map((row) => row.length));
  const equal = room / columns;
  const widest = (parts: RegExp) =>
    Array.from({ length: columns }, (_, column) =>
      rows.reduce((most, row) => Math.max(most, ...((row[column] ?? '').match(parts) ?? []).map(measure)), measure('')),
    );
  const wanted = widest(/[^\n]+/g);
  if (wanted.every((width) => width <= equal)) return wanted.map(() => equal);
  const least = widest(WORD).map((width) => Math.min(width, room / 3));
  const leastTotal = least.reduce((sum, width) => sum + width, 0);
  if (leastTotal >= room) return least.map((width) => (width * room) / leastTotal);
  // What is left after the longest words goes by how much more each column could use; long texts don't take it all.
  const more = wanted.map((width, column) => Math.sqrt(Math.max(0, width - least[column]!)) + 1);
  const moreTotal = more.reduce((sum, share) => sum + share, 0);
  return least.map((width, column) => width + ((room - leastTotal) * more[column]!) / moreTotal);
}
