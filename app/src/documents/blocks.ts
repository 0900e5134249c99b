/** The content of a document as a list of blocks, whatever the agent gave it as. */
import { itemNumbers } from '@agent-vantle/contract/markdown-forms';
import { Parser } from 'htmlparser2';
import type { MarkedToken, Token, Tokens } from 'marked';
import { asWritten, type Direction, isRtl, markdown, plain } from './inline';
import { DocError } from './paths';
import { xmlText } from './xml-text';

export { imageInfo } from './images';
export { asWritten, isRtl, plain, runs, unstyled } from './inline';

/** Where an item of a nested list stands; items without a place are on the first level. */
export interface ListPlace {
  level: number;
  ordered: boolean;
}

/** Texts may hold inline Markdown. */
export type DocumentBlock =
  | { type: 'heading'; level: number; text: string }
  | { type: 'paragraph' | 'code'; text: string }
  | { type: 'list'; ordered: boolean; items: string[]; places?: ListPlace[]; start?: number }
  | { type: 'table'; header: boolean; rows: string[][] }
  | { type: 'image'; path: string; width?: number; caption?: string }
  | { type: 'pagebreak' };

export interface DocumentContent {
  blocks?: unknown;
  markdown?: unknown;
  text?: unknown;
}

const MAX_BLOCKS = 5000;
const DEEPEST_LIST = 8;

/** Code as inline Markdown, line by line. */
function codeLines(text: string): string {
  const fence = '`'.repeat(Math.max(0, ...(text.match(/`+/g) ?? []).map((run) => run.length)) + 1);
  const span = (line: string) => (/^`|`$|^ .* $/.test(line) ? `${fence} ${line} ${fence}` : fence + line + fence);
  return text
    .split('\n')
    .map((line) => (line.trim() ? span(line) : ''))
    .join('\n');
}

/** A table written in the language of web pages, after what stands in it beside its cells, such as its name. */
function tableIn(html: string): DocumentBlock[] {
  const rows: string[][] = [];
  /** For each column how many more rows its last cell goes down. */
  const held: number[] = [];
  let [header, name, column] = [false, '', -1];
  const goPast = (row: string[]) => {
    while (held[row.length]! > 0) held[row.push('') - 1]!--;
  };
  const add = (text: string): void => {
    if (column < 0) name += text;
    else rows.at(-1)![column] += text;
  };
  const parser = new Parser({
    onopentag(tag, { colspan, rowspan }) {
      if (tag === 'tr') {
        rows.push([]);
        column = -1;
      }
      const row = rows.at(-1);
      if (row && (tag === 'th' || tag === 'td')) {
        goPast(row);
        column = row.length;
        for (let wide = Math.min(50, Math.max(1, Number(colspan) || 1)); wide > 0; wide--) held[row.push('') - 1] = (Number(rowspan) || 1) - 1;
        if (tag === 'th' && rows.length === 1) header = true;
      }
      if (/^(?:br|p|li|div)$/.test(tag)) add('\n');
    },
    onclosetag(tag) {
      if (tag === 'td' || tag === 'th' || tag === 'tr') column = -1;
      if (tag === 'tr' && rows.length > 0) goPast(rows.at(-1)!);
    },
    ontext: (text) => add(asWritten(text.replace(/\s+/g, ' '))),
  });
  parser.end(html);
  const clean = (text: string) => text.trim().replace(/\s*\n\s*/g, '\n');
  return [...(name.trim() ? [{ type: 'paragraph', text: clean(name) } as const] : []), { type: 'table', header, rows: rows.map((row) => row.map(clean)) }];
}

/** What an item says itself. Code keeps its lines; tables can't stand in an item and are answered apart. */
function itemParts(tokens: MarkedToken[], isQuoted = false): { text: string; tables: DocumentBlock[] }[] {
  return tokens.flatMap((token) => {
    // Lists in an item have places of their own, except those in a quotation.
    if (token.type === 'list') return isQuoted ? token.items.flatMap((item) => itemParts(item.tokens as MarkedToken[], true)) : [];
    if (token.type === 'blockquote') return itemParts(token.tokens as MarkedToken[], true);
    if (token.type === 'code') return { text: codeLines(token.text), tables: [] };
    const tables = blockOf(token).filter(({ type }) => type === 'table');
    const text = tables.length === 0 && token.type !== 'html' && token.type !== 'checkbox' && 'text' in token ? token.text.trim().replace(/\n+/g, ' ') : '';
    return text || tables.length > 0 ? { text, tables } : [];
  });
}

interface ListParts {
  items: string[];
  places: ListPlace[];
  /** Tables, and how many items stand before each. */
  tables: { after: number; block: DocumentBlock }[];
}

/** "- 25. December" reads as a list of one item in another: there the number is a word like others. */
function itemTokens({ tokens }: Tokens.ListItem): { number: string; tokens: MarkedToken[] } {
  const [first, ...rest] = tokens as MarkedToken[];
  if (first?.type !== 'list' || !first.ordered || first.items.length !== 1) return { number: '', tokens: tokens as MarkedToken[] };
  return { number: `${first.start}. `, tokens: [...(first.items[0]!.tokens as MarkedToken[]), ...rest] };
}

/** Whether a document can count the items itself: by one, and in an inner list from 1 on. Else their numbers are words. */
const isCounted = (list: Tokens.List, level: number): boolean =>
  list.ordered && itemNumbers(list.items).every((number, index, [first = 1]) => number === (level === 0 ? first : 1) + index);

function listItems(list: Tokens.List, level: number, found: ListParts): void {
  const ordered = isCounted(list, level);
  const numbers = list.ordered && !ordered ? itemNumbers(list.items).map((number) => `${number}. `) : [];
  for (const [index, item] of list.items.entries()) {
    const { number, tokens } = itemTokens(item);
    const text = itemParts(tokens).flatMap((part) => part.text || []);
    // What is done and what isn't would be lost with the box.
    const box = item.task ? (item.checked ? '✓ ' : '□ ') : '';
    found.items.push(box + (numbers[index] ?? '') + number + text.join('\n'));
    found.places.push({ level, ordered });
    // A list that stops for a table goes on counting on its first level only.
    for (const token of tokens)
      if (token.type === 'list') listItems(token, Math.min(level + 1, DEEPEST_LIST), found);
      else
        for (const block of itemParts([token]).flatMap((part) => part.tables))
          found.tables.push({ after: level === 0 ? found.items.length : Number.POSITIVE_INFINITY, block });
    if (level === 0) for (const table of found.tables) table.after = Math.min(table.after, found.items.length);
  }
}

function listBlocks(list: Tokens.List): DocumentBlock[] {
  const found: ListParts = { items: [], places: [], tables: [] };
  listItems(list, 0, found);
  const blocks: DocumentBlock[] = [];
  const ordered = isCounted(list, 0);
  let [from, start] = [0, ordered ? Number(list.start) : 1];
  const add = (to: number) => {
    const [items, places] = [found.items.slice(from, to), found.places.slice(from, to)];
    const isNested = places.some(({ level }) => level > 0);
    if (items.length > 0) blocks.push({ type: 'list', ordered, items, ...(isNested && { places }), ...(start !== 1 && { start }) });
    start += ordered ? places.filter(({ level }) => level === 0).length : 0;
    from = to;
  };
  for (const { after, block } of found.tables.sort((a, b) => a.after - b.after)) {
    add(after);
    blocks.push(block);
  }
  add(found.items.length);
  return blocks;
}

function blockOf(token: MarkedToken): DocumentBlock[] {
  switch (token.type) {
    case 'heading':
      return [{ type: 'heading', level: token.depth, text: token.text }];
    case 'paragraph': {
      const only = token.tokens.length === 1 ? (token.tokens[0] as MarkedToken) : undefined;
      return only?.type === 'image'
        ? [{ type: 'image', path: only.href, ...(only.text && { caption: only.text }) }]
        : [{ type: 'paragraph', text: token.text }];
    }
    case 'list':
      return listBlocks(token);
    case 'table':
      return [{ type: 'table', header: true, rows: [token.header, ...token.rows].map((row) => row.map((cell) => cell.text)) }];
    case 'code':
      return [{ type: 'code', text: token.text.replace(/\n$/, '') }];
    case 'blockquote':
      return blocksIn(token.tokens);
    case 'html':
      if (/^\s*<table/i.test(token.raw)) return tableIn(token.raw);
      return /<!--\s*pagebreak\s*-->/i.test(token.raw) ? [{ type: 'pagebreak' }] : [];
    case 'text':
      return token.text.trim() ? [{ type: 'paragraph', text: token.text }] : [];
    default:
      return [];
  }
}

/** "25. Dezember 2026" on a line of its own reads as a list of one item: only a neighbour in the count makes it one. */
function withDates(blocks: DocumentBlock[]): DocumentBlock[] {
  const counted = blocks.filter((block) => block.type === 'list' && block.ordered) as Extract<DocumentBlock, { type: 'list' }>[];
  const first = (list?: { start?: number }) => list?.start ?? 1;
  const next = (list: (typeof counted)[number]) => first(list) + (list.places?.filter(({ level }) => level === 0) ?? list.items).length;
  return blocks.map((block) => {
    const place = counted.indexOf(block as (typeof counted)[number]);
    const [list, before, after] = [counted[place], counted[place - 1], counted[place + 1]];
    if (list?.items.length !== 1 || list.places || (before && next(before) === first(list)) || (after && first(after) === next(list))) return block;
    return { type: 'paragraph', text: `${first(list)}. ${list.items[0]}` };
  });
}

const blocksIn = (tokens: Token[]): DocumentBlock[] => withDates((tokens as MarkedToken[]).flatMap(blockOf));

export const fromMarkdown = (text: string): DocumentBlock[] => blocksIn(markdown.lexer(text));

const textOf = (value: unknown): string => xmlText(String(value ?? ''));

const placeOf = (place: Partial<ListPlace> | null): ListPlace => ({
  level: Math.min(DEEPEST_LIST, Math.max(0, Math.trunc(Number(place?.level)) || 0)),
  ordered: place?.ordered === true,
});

function normalise(given: unknown, index: number): DocumentBlock {
  const number = index + 1;
  if (typeof given !== 'object' || given === null || Array.isArray(given)) throw new DocError(`Block ${number} is not an object.`);
  const block = given as Record<string, unknown>;
  const type: unknown = block.type ?? 'paragraph';
  switch (type) {
    case 'heading':
      return { type, level: Math.min(6, Math.max(1, Math.trunc(Number(block.level)) || 1)), text: textOf(block.text) };
    case 'paragraph':
    case 'code':
      return { type, text: textOf(block.text) };
    case 'list':
      if (!Array.isArray(block.items)) throw new DocError(`List block ${number} needs items.`);
      return {
        type,
        ordered: block.ordered === true,
        items: block.items.map(textOf),
        ...(Array.isArray(block.places) && { places: block.places.map(placeOf) }),
        ...(Number.isInteger(block.start) && Number(block.start) >= 0 && block.start !== 1 && { start: Number(block.start) }),
      };
    case 'table':
      if (!Array.isArray(block.rows) || !block.rows.every(Array.isArray)) throw new DocError(`Table block ${number} needs rows (an array of arrays).`);
      return { type, header: block.header !== false, rows: block.rows.map((row: unknown[]) => row.map(textOf)) };
    case 'image': {
      if (typeof block.path !== 'string') throw new DocError(`Image block ${number} needs a path.`);
      const width = Number(block.width);
      return { type, path: block.path, ...(width > 0 && { width }), ...(block.caption ? { caption: textOf(block.caption) } : {}) };
    }
    case 'pagebreak':
      return { type };
    default:
      throw new DocError(`Block ${number} has an unknown type "${type}" (use heading, paragraph, list, table, image, code or pagebreak).`);
  }
}

export function blocksOf({ blocks, markdown: source, text }: DocumentContent): DocumentBlock[] {
  let given: unknown[];
  if (Array.isArray(blocks) && blocks.length > 0) given = blocks;
  else if (typeof source === 'string' && source) given = fromMarkdown(source);
  else if (typeof text === 'string') given = text.split(/\n\s*\n/).map((paragraph) => ({ type: 'paragraph', text: asWritten(paragraph) }));
  else throw new DocError('Give the content as blocks, markdown or text.');
  if (given.length > MAX_BLOCKS) throw new DocError(`Keep a document to ${MAX_BLOCKS} blocks or fewer.`);
  return given.map(normalise);
}

/** The direction for a document's texts, none where each goes by its own letters. */
export function directionOf(blocks: DocumentBlock[], title: string, given: unknown): Direction | undefined {
  if (typeof given === 'boolean') return given;
  const texts = blocks.flatMap((block) => {
    if (block.type === 'list') return block.items;
    if (block.type === 'table') return block.rows.flat();
    return 'text' in block && block.type !== 'code' ? [block.text] : [];
  });
  return isRtl([title, ...texts].map(plain).join(' ')) ? 'around' : undefined;
}

/** All items of a list stand on one side: where their letters leave it open, such as names of products, on that of the text before them. */
export function isListRtl(blocks: DocumentBlock[], list: Extract<DocumentBlock, { type: 'list' }>, direction: Direction | undefined): boolean {
  const own = isRtl(plain(list.items.join(' ')), direction);
  if (own || direction !== 'around') return own;
  const [before] = blocks
    .slice(0, blocks.indexOf(list))
    .flatMap((block) => (block.type === 'paragraph' || block.type === 'heading' ? [block.text] : []))
    .slice(-1);
  return before === undefined || isRtl(plain(before), direction);
}

/** Content often begins with the title that the document shows anyway. */
export function withoutTitle(blocks: DocumentBlock[], title: string): DocumentBlock[] {
  const [first] = blocks;
  return first?.type === 'heading' && title && plain(first.text).trim() === plain(title).trim() ? blocks.slice(1) : blocks;
}
