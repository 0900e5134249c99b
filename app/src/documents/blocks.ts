/** The content of a document as a list of blocks, whatever the agent gave it as. */
import type { MarkedToken, Token, Tokens } from 'marked';
import { type Direction, isRtl, markdown, plain } from './inline';
import { DocError } from './paths';
import { xmlText } from './xml-text';

export { imageInfo } from './images';
export { isRtl, plain, runs } from './inline';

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

function listItems(list: Tokens.List, level: number, items: string[], places: ListPlace[]): void {
  for (const item of list.items) {
    const inner = item.tokens.filter((token): token is Tokens.List => token.type === 'list');
    const own = inner.length > 0 ? item.tokens.filter((token) => token.type !== 'list' && token.type !== 'checkbox') : [];
    const text = inner.length > 0 ? own.map((token) => ('text' in token ? String(token.text) : '')).join('\n') : item.text;
    // What is done and what isn't would be lost with the box.
    const box = item.task ? (item.checked ? '✓ ' : '□ ') : '';
    items.push(box + text.trim().replace(/\n+/g, ' '));
    places.push({ level, ordered: list.ordered });
    for (const nested of inner) listItems(nested, Math.min(level + 1, DEEPEST_LIST), items, places);
  }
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
    case 'list': {
      const [items, places]: [string[], ListPlace[]] = [[], []];
      listItems(token, 0, items, places);
      const nested = places.some(({ level }) => level > 0);
      return [{ type: 'list', ordered: token.ordered, items, ...(nested && { places }), ...(Number(token.start) > 1 && { start: Number(token.start) }) }];
    }
    case 'table':
      return [{ type: 'table', header: true, rows: [token.header, ...token.rows].map((row) => row.map((cell) => cell.text)) }];
    case 'code':
      return [{ type: 'code', text: token.text.replace(/\n$/, '') }];
    case 'blockquote':
      return blocksIn(token.tokens);
    case 'html':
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
    if (list?.items.length !== 1 || (before && next(before) === first(list)) || (after && first(after) === next(list))) return block;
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
        ...(Number.isInteger(block.start) && Number(block.start) > 1 && { start: Number(block.start) }),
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
  else if (typeof text === 'string') given = text.split(/\n\s*\n/).map((paragraph) => ({ type: 'paragraph', text: paragraph }));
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
