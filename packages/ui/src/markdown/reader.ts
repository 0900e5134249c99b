/** Reads Markdown into the tokens that the views draw. Nothing here makes markup of what an answer holds. */
import { MARKDOWN_FORMS } from '@agent-vantle/contract/markdown-forms';
import { decodeHTMLStrict } from 'entities';
import { Marked, type MarkedToken, type Token, type Tokens } from 'marked';

/** A few kilobytes of opened brackets or lists in lists may keep the reader busy for minutes, and the window with it. */
const LONGEST_MS = { text: 5000, paragraph: 1000 };
let end = 0;

/** Asked wherever the next form begins; leaves finding it to the reader. */
function goOn(): false {
  if (Date.now() > end) throw new Error('This text takes too long to read.');
  return false;
}

const reader = new Marked(MARKDOWN_FORMS as never, {
  // Three dashes under a line are a rule to whoever writes answers, an address in brackets is there to be read, and a tag at a
  // line's start is a word like others: as a block it would take in everything up to its end.
  tokenizer: { lheading: () => undefined, def: () => undefined, html: () => undefined, space: goOn, escape: goOn },
});

const plain = (text: string): MarkedToken => ({ type: 'text', raw: text, text });

/** Quotes in quotes by the thousand exhaust the stack: such a text is shown as it is. */
function orPlain(text: string, longest: number, read: () => unknown): MarkedToken[] {
  end = Date.now() + longest;
  try {
    return read() as MarkedToken[];
  } catch {
    return [plain(text)];
  }
}

export const blocksOf = (text: string): MarkedToken[] =>
  orPlain(text, LONGEST_MS.text, () => new reader.Lexer(reader.defaults).blockTokens(text.replace(/\r\n?/g, '\n')));

/** What ends the sentence in other scripts is no part of an address. */
const SENTENCE_END = /[،؛؟。、]+$/;

function withoutSentenceEnd(token: MarkedToken): MarkedToken[] {
  const end = token.type === 'link' && token.href === token.text && SENTENCE_END.exec(token.href)?.[0];
  if (!end) return [token];
  const address = token.text.slice(0, -end.length);
  return [{ ...token, href: address, text: address, tokens: [plain(address)] }, plain(end)];
}

const read = new WeakMap<object, MarkedToken[]>();

/** The inline forms of a paragraph, heading or table cell; read once, for as long as it stays the same object. */
export function wordsOf(piece: { text: string; tokens?: Token[] }): MarkedToken[] {
  const known = read.get(piece);
  if (known) return known;
  const [first] = piece.tokens ?? [];
  const text = first?.type === 'checkbox' ? piece.text.slice(first.raw.length) : piece.text;
  const words = orPlain(text, LONGEST_MS.paragraph, () => reader.Lexer.lexInline(text, reader.defaults)).flatMap(withoutSentenceEnd);
  read.set(piece, words);
  return words;
}

export const isBreak = (token: MarkedToken): boolean => token.type === 'br' || (token.type === 'html' && /^<br\s*\/?>$/i.test(token.text.trim()));

/** Names of characters are read; everything else of HTML stands as it was written. */
export function textOf(token: MarkedToken): string {
  if (token.type === 'text') return decodeHTMLStrict(token.text);
  return 'text' in token ? token.text : token.raw;
}

export const plainText = (tokens: readonly MarkedToken[]): string =>
  tokens
    .map((token) => {
      if (isBreak(token)) return '\n';
      if ('tokens' in token && token.tokens?.length) return plainText(token.tokens as MarkedToken[]);
      return textOf(token);
    })
    .join('');

/** A link target without control characters; empty when its scheme is none that a reader would follow. */
export function safeHref(target: string): string {
  const href = target.replace(/[\u0000-\u001f\u007f-\u009f]/g, '').trim();
  return /^[a-z][a-z0-9+.-]*:/i.test(href) && !/^(?:https?|mailto|tel):/i.test(href) ? '' : href;
}

/** Blocks at a text's start that nothing written at its end can change: two blank lines and what stands between them part them from it. */
function settled(blocks: readonly MarkedToken[], text: string): MarkedToken[] {
  const gap = blocks.findLastIndex(({ type }) => type === 'space');
  const last = blocks.slice(0, Math.max(0, gap)).findLastIndex(({ type }) => type === 'space');
  let at = 0;
  const changed = blocks.slice(0, last + 1).findIndex(({ raw }) => {
    const stands = text.startsWith(raw, at);
    at += raw.length;
    return !stands;
  });
  return blocks.slice(0, changed < 0 ? last + 1 : changed);
}

const isSameRow = (old: Tokens.TableCell[] | undefined, row: Tokens.TableCell[]) =>
  old?.length === row.length && row.every(({ text }, column) => text === old[column]!.text);

/** The block, with what did not change taken from the one that stood in its place. */
function renewed(old: MarkedToken | undefined, block: MarkedToken): MarkedToken {
  if (old?.type === block.type && old.raw === block.raw) return old;
  if (old?.type === 'list' && block.type === 'list') {
    const items = block.items.map((item, at) => (old.items[at]?.raw.trimEnd() === item.raw.trimEnd() ? old.items[at]! : item));
    return { ...block, items };
  }
  if (old?.type === 'table' && block.type === 'table') {
    return { ...block, rows: block.rows.map((row, at) => (isSameRow(old.rows[at], row) ? old.rows[at]! : row)) };
  }
  return block;
}

/** A reader for one text that grows: blocks, table rows and list items that did not change stay the same objects. */
export function createReader(): (text: string) => MarkedToken[] {
  let blocks: MarkedToken[] = [];
  return (given) => {
    const text = given.replace(/\r\n?/g, '\n');
    const kept = settled(blocks, text);
    const rest = blocksOf(text.slice(kept.reduce((length, { raw }) => length + raw.length, 0)));
    blocks = [...kept, ...rest.map((block, at) => renewed(blocks[kept.length + at], block))];
    return blocks;
  };
}

const STRETCH_LINES = 150;

/** Cuts a long text between its blocks into texts that are quick to draw. Of a long list or table each part is one of its own. */
export function markdownStretches(text: string): string[] {
  const found: string[] = [];
  let open = '';
  let lines = 0;
  const add = (piece: string, head = '') => {
    if (lines >= STRETCH_LINES) {
      found.push(open);
      [open, lines] = [head, 0];
    }
    open += piece;
    lines += piece.split('\n').length - 1;
  };
  const addTable = ({ raw }: Tokens.Table) => {
    const [names, marks, ...rows] = raw.split(/(?<=\n)/);
    const head = `${names}${marks}`;
    add(head);
    for (const row of rows) add(row, head);
  };
  for (const token of blocksOf(text)) {
    if (token.type === 'list') for (const item of token.items) add(item.raw);
    else if (token.type === 'table') addTable(token);
    else add(token.raw);
  }
  return open ? [...found, open] : found;
}
