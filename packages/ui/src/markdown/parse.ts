/** Turns Markdown into blocks. A fixed subset: headings, paragraphs, fenced code, rules, quotes, lists and tables. */
import { type InlineNode, parseInline, plainText } from './inline';

export type Align = 'left' | 'center' | 'right';

export type MarkdownBlock =
  | { type: 'heading'; level: number; children: InlineNode[] }
  | { type: 'paragraph'; children: InlineNode[] }
  | { type: 'code'; language: string; text: string }
  | { type: 'rule' }
  | { type: 'quote'; children: MarkdownBlock[] }
  | { type: 'list'; ordered: boolean; start: number; items: MarkdownBlock[][] }
  | { type: 'table'; head: InlineNode[][]; align: Align[]; rows: InlineNode[][][] };

/** A block that is found but not yet parsed: its lines as text, so that an unchanged block can be recognised. */
export interface BlockSource {
  source: string;
  parse(): MarkdownBlock;
}

/** Quotes and lists nest; beyond this the rest is shown as text rather than exhausting the stack. */
const DEEPEST = 50;

/** A line of three or more marks, and the language after an opening one. */
export const CODE_FENCE = /^ {0,3}(`{3,}|~{3,}) *([\w+.#-]*) *$/;
const RULE = /^ {0,3}(?:(?:- *){3,}|(?:\* *){3,}|(?:_ *){3,})$/;
const HEADING = /^(#{1,6})\s+(.*)$/;
const QUOTE = /^ {0,3}> ?/;
const DELIMITERS = /^\s*\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/;
const ITEM = /^(\s*)(?:[-*+]|(\d{1,9})[.)])\s+(.*)$/;

const isBlank = (line: string | undefined) => line === undefined || !line.trim();
const indentOf = (line: string) => line.length - line.trimStart().length;
const opensBlock = (line: string) => CODE_FENCE.test(line) || HEADING.test(line) || RULE.test(line) || QUOTE.test(line) || ITEM.test(line);

type Found = { end: number; parse(): MarkdownBlock };

function fenced(lines: string[], at: number, [, fence, language]: RegExpExecArray): Found {
  const closing = new RegExp(`^ {0,3}${fence![0]}{3,} *$`);
  const close = lines.findIndex((line, index) => index > at && closing.test(line));
  const last = close < 0 ? lines.length : close;
  return {
    end: close < 0 ? last : last + 1,
    parse: () => ({ type: 'code', language: language!.toLowerCase(), text: lines.slice(at + 1, last).join('\n') }),
  };
}

function quote(lines: string[], at: number, depth: number): Found {
  let end = at;
  while (end < lines.length && QUOTE.test(lines[end]!)) end += 1;
  return {
    end,
    parse: () => ({
      type: 'quote',
      children: blocksOf(
        lines.slice(at, end).map((line) => line.replace(QUOTE, '')),
        depth + 1,
      ),
    }),
  };
}

/** A pipe after a backslash is part of its cell: "string \| null" is one type, not two columns. */
const cellTexts = (row: string): string[] =>
  row
    .trim()
    .replace(/^\|/, '')
    .replace(/(?<!\\)\|$/, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim().replaceAll('\\|', '|'));

const cells = (row: string): InlineNode[][] => cellTexts(row).map((cell) => parseInline(cell));

function alignments(row: string): Align[] {
  return cellTexts(row).map((mark) => {
    if (!mark.endsWith(':')) return 'left';
    return mark.startsWith(':') ? 'center' : 'right';
  });
}

function table(lines: string[], at: number): Found {
  let end = at + 2;
  while (!isBlank(lines[end]) && lines[end]!.includes('|')) end += 1;
  return {
    end,
    parse: () => ({ type: 'table', head: cells(lines[at]!), align: alignments(lines[at + 1]!), rows: lines.slice(at + 2, end).map(cells) }),
  };
}

function list(lines: string[], at: number, [, space, number]: RegExpExecArray, depth: number): Found {
  const indent = space!.length;
  const ordered = number !== undefined;
  const items: string[][] = [];
  let end = at;
  while (end < lines.length) {
    const line = lines[end]!;
    const item = ITEM.exec(line);
    if (isBlank(line) && ITEM.test(lines[end + 1] ?? '')) {
      end += 1;
    } else if (item && item[1]!.length === indent && (item[2] !== undefined) === ordered) {
      items.push([item[3]!]);
      end += 1;
    } else if (!isBlank(line) && indentOf(line) > indent) {
      items.at(-1)!.push(line.slice(Math.min(indentOf(line), indent + 2)));
      end += 1;
    } else break;
  }
  return {
    end,
    parse: () => ({ type: 'list', ordered, start: ordered ? Number(number) : 1, items: items.map((item) => blocksOf(item, depth + 1)) }),
  };
}

function paragraph(lines: string[], at: number): Found {
  let end = at + 1;
  while (!isBlank(lines[end]) && !opensBlock(lines[end]!)) end += 1;
  return { end, parse: () => ({ type: 'paragraph', children: parseInline(lines.slice(at, end).join('\n')) }) };
}

function blockAt(lines: string[], at: number, depth: number): Found {
  const line = lines[at]!;
  const fence = CODE_FENCE.exec(line);
  if (fence) return fenced(lines, at, fence);
  if (RULE.test(line)) return { end: at + 1, parse: () => ({ type: 'rule' }) };
  const heading = HEADING.exec(line);
  if (heading) {
    const text = heading[2]!.trimEnd().replace(/(?<!#)#+$/, '');
    return { end: at + 1, parse: () => ({ type: 'heading', level: heading[1]!.length, children: parseInline(text.trim()) }) };
  }
  if (QUOTE.test(line)) return quote(lines, at, depth);
  if (line.includes('|') && lines[at + 1]?.includes('-') && DELIMITERS.test(lines[at + 1]!)) return table(lines, at);
  const item = ITEM.exec(line);
  return item ? list(lines, at, item, depth) : paragraph(lines, at);
}

function findBlocks(lines: string[], depth: number): BlockSource[] {
  if (depth > DEEPEST) {
    const source = lines.join('\n');
    return source.trim() ? [{ source, parse: () => ({ type: 'paragraph', children: [{ type: 'text', text: source }] }) }] : [];
  }
  const found: BlockSource[] = [];
  let at = 0;
  while (at < lines.length) {
    if (isBlank(lines[at])) {
      at += 1;
      continue;
    }
    const { end, parse } = blockAt(lines, at, depth);
    found.push({ source: lines.slice(at, end).join('\n'), parse });
    at = end;
  }
  return found;
}

const blocksOf = (lines: string[], depth: number) => findBlocks(lines, depth).map((block) => block.parse());

export const blockSources = (text: string | null | undefined): BlockSource[] => findBlocks((text ?? '').replace(/\r\n?/g, '\n').split('\n'), 0);

export const parseMarkdown = (text: string | null | undefined): MarkdownBlock[] => blockSources(text).map((block) => block.parse());

/** The words of blocks, for finding their writing direction: code has none. */
export function textOf(blocks: MarkdownBlock[]): string {
  return blocks
    .map((block) => {
      if (block.type === 'heading' || block.type === 'paragraph') return plainText(block.children);
      if (block.type === 'quote') return textOf(block.children);
      if (block.type === 'list') return block.items.map(textOf).join(' ');
      if (block.type === 'table') return [block.head, ...block.rows].flat().map(plainText).join(' ');
      return '';
    })
    .join(' ');
}
