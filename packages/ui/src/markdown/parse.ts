/** Turns Markdown into blocks. A fixed subset: headings, paragraphs, fenced code, rules, quotes, lists and tables. */
import { type InlineNode, parseInline } from './inline';

export type Align = 'left' | 'center' | 'right';

export type MarkdownBlock =
  | { type: 'heading'; level: number; children: InlineNode[] }
  | { type: 'paragraph'; children: InlineNode[] }
  | { type: 'code'; language: string; text: string }
  | { type: 'rule' }
  | { type: 'quote'; children: MarkdownBlock[] }
  | { type: 'list'; ordered: boolean; start: number; items: MarkdownBlock[][] }
  | { type: 'table'; head: InlineNode[][]; align: Align[]; rows: InlineNode[][][] };

/** Gives what the same source became in the text before, so that of a growing answer only the changed pieces are parsed and drawn again. */
type Recall = <T extends object>(kind: 'block' | 'row' | 'align' | 'item', source: string, parse: () => T) => T;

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
  let last = at + 1;
  while (last < lines.length && !closing.test(lines[last]!)) last += 1;
  // Code under a list item stands as far in as its fence: those blanks are not the code's own.
  const margin = new RegExp(`^ {0,${indentOf(lines[at]!)}}`);
  return {
    end: Math.min(last + 1, lines.length),
    parse: () => ({
      type: 'code',
      language: language!.toLowerCase(),
      text: lines
        .slice(at + 1, last)
        .map((line) => line.replace(margin, ''))
        .join('\n'),
    }),
  };
}

function quote(lines: string[], at: number, depth: number, recall: Recall): Found {
  let end = at;
  while (end < lines.length && QUOTE.test(lines[end]!)) end += 1;
  return {
    end,
    parse: () => ({
      type: 'quote',
      children: blocksOf(
        lines.slice(at, end).map((line) => line.replace(QUOTE, '')),
        depth + 1,
        recall,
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

function table(lines: string[], at: number, recall: Recall): Found {
  let end = at + 2;
  while (!isBlank(lines[end]) && lines[end]!.includes('|')) end += 1;
  return {
    end,
    parse: () => ({
      type: 'table',
      head: cells(lines[at]!),
      align: recall('align', lines[at + 1]!, () => alignments(lines[at + 1]!)),
      rows: lines.slice(at + 2, end).map((line) => recall('row', line, () => cells(line))),
    }),
  };
}

function list(lines: string[], at: number, [, space, number]: RegExpExecArray, depth: number, recall: Recall): Found {
  const indent = space!.length;
  const ordered = number !== undefined;
  const items: string[][] = [];
  let end = at;
  /** The mark of a fence that is open in the current item: blank lines in code end no list. */
  let fence = '';
  const add = (text: string) => {
    items.at(-1)!.push(text);
    const [, marks, language] = CODE_FENCE.exec(text.trimStart()) ?? [];
    if (marks && !fence) fence = marks[0]!;
    else if (marks?.startsWith(fence) && !language) fence = '';
    end += 1;
  };
  while (end < lines.length) {
    const line = lines[end]!;
    const item = ITEM.exec(line);
    if (fence && (isBlank(line) || indentOf(line) > indent)) {
      add(line.slice(Math.min(indentOf(line), indent + 2)));
    } else if (isBlank(line) && ITEM.test(lines[end + 1] ?? '')) {
      end += 1;
    } else if (item && item[1]!.length === indent && (item[2] !== undefined) === ordered) {
      items.push([]);
      fence = '';
      add(item[3]!);
    } else if (!isBlank(line) && indentOf(line) > indent) {
      add(line.slice(Math.min(indentOf(line), indent + 2)));
    } else break;
  }
  return {
    end,
    parse: () => ({
      type: 'list',
      ordered,
      start: ordered ? Number(number) : 1,
      items: items.map((item) => recall('item', item.join('\n'), () => blocksOf(item, depth + 1, recall))),
    }),
  };
}

function paragraph(lines: string[], at: number): Found {
  let end = at + 1;
  while (!isBlank(lines[end]) && !opensBlock(lines[end]!)) end += 1;
  return { end, parse: () => ({ type: 'paragraph', children: parseInline(lines.slice(at, end).join('\n')) }) };
}

function blockAt(lines: string[], at: number, depth: number, recall: Recall): Found {
  const line = lines[at]!;
  const fence = CODE_FENCE.exec(line);
  if (fence) return fenced(lines, at, fence);
  if (RULE.test(line)) return { end: at + 1, parse: () => ({ type: 'rule' }) };
  const heading = HEADING.exec(line);
  if (heading) {
    const text = heading[2]!.trimEnd().replace(/(?<=^|\s)#+$/, '');
    return { end: at + 1, parse: () => ({ type: 'heading', level: heading[1]!.length, children: parseInline(text.trim()) }) };
  }
  if (QUOTE.test(line)) return quote(lines, at, depth, recall);
  if (line.includes('|') && lines[at + 1]?.includes('-') && DELIMITERS.test(lines[at + 1]!)) return table(lines, at, recall);
  const item = ITEM.exec(line);
  return item ? list(lines, at, item, depth, recall) : paragraph(lines, at);
}

function blocksOf(lines: string[], depth: number, recall: Recall): MarkdownBlock[] {
  if (depth > DEEPEST) {
    const text = lines.join('\n');
    return text.trim() ? [{ type: 'paragraph', children: [{ type: 'text', text }] }] : [];
  }
  const blocks: MarkdownBlock[] = [];
  let at = 0;
  while (at < lines.length) {
    if (isBlank(lines[at])) {
      at += 1;
      continue;
    }
    const { end, parse } = blockAt(lines, at, depth, recall);
    blocks.push(depth === 0 ? recall('block', lines.slice(at, end).join('\n'), parse) : parse());
    at = end;
  }
  return blocks;
}

const linesOf = (text: string) => text.replace(/\r\n?/g, '\n').split('\n');

const STRETCH_LINES = 150;

/** Cuts a long text between its blocks into texts that are quick to draw. Of a long list or table each part is one of its own. */
export function markdownStretches(text: string): string[] {
  const lines = linesOf(text);
  const found: string[] = [];
  let open: string[] = [];
  const close = () => {
    if (open.length > 0) found.push(open.join('\n'));
    open = [];
  };
  for (let at = 0; at < lines.length; ) {
    const line = lines[at]!;
    const { end } = isBlank(line) ? { end: at + 1 } : blockAt(lines, at, 0, (_kind, _source, parse) => parse());
    const isFence = CODE_FENCE.test(line);
    const margin = isFence ? undefined : ITEM.exec(line)?.[1];
    const head = !isFence && end > at + 2 && line.includes('|') && DELIMITERS.test(lines[at + 1]!) ? lines.slice(at, at + 2) : null;
    for (let next = at; next < end; next++) {
      const mayCut = next === at || (head ? next > at + 2 : margin !== undefined && ITEM.exec(lines[next]!)?.[1] === margin);
      if (mayCut && open.length >= STRETCH_LINES) {
        close();
        if (head && next > at) open.push(...head);
      }
      open.push(lines[next]!);
    }
    at = end;
  }
  close();
  return found;
}

/** A parser for one text that grows: what did not change since the last call stays the same object. */
export function createParser(): (text: string | null | undefined) => MarkdownBlock[] {
  let before = new Map<string, object>();
  let now = new Map<string, object>();
  const recall: Recall = (kind, source, parse) => {
    const key = `${kind} ${source}`;
    const piece = now.get(key) ?? before.get(key) ?? parse();
    now.set(key, piece);
    return piece as ReturnType<typeof parse>;
  };
  return (text) => {
    before = now;
    now = new Map();
    return blocksOf(linesOf(text ?? ''), 0, recall);
  };
}

export const parseMarkdown = (text: string | null | undefined): MarkdownBlock[] => createParser()(text);
