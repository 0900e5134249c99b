import { type InlineNode, plainText } from './inline';
import type { MarkdownBlock } from './parse';

const RTL = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/g;
const LTR = /[A-Za-z\u00c0-\u024f\u0370-\u03ff\u0400-\u04ff]/g;

/** How many more letters of a text run right to left than left to right. */
const rtlSurplus = (text: string): number => (text.match(RTL)?.length ?? 0) - (text.match(LTR)?.length ?? 0);

/** The direction that most letters of a text are written in. */
export const textDirection = (text: string): 'rtl' | 'ltr' => (rtlSurplus(text) > 0 ? 'rtl' : 'ltr');

const counted = new WeakMap<object, number>();

/** Counts a piece once, for as long as it stays the same object. */
function once<T extends object>(piece: T, count: (piece: T) => number): number {
  const surplus = counted.get(piece) ?? count(piece);
  counted.set(piece, surplus);
  return surplus;
}

const sum = <T extends object>(pieces: readonly T[], count: (piece: T) => number) => pieces.reduce((total, piece) => total + once(piece, count), 0);

const ofWords = (nodes: InlineNode[]) => rtlSurplus(plainText(nodes));
const ofRow = (cells: InlineNode[][]) => cells.reduce((total, cell) => total + ofWords(cell), 0);
const ofBlocks = (blocks: MarkdownBlock[]): number => sum(blocks, ofBlock);

/** Code has no direction. */
function ofBlock(block: MarkdownBlock): number {
  if (block.type === 'heading' || block.type === 'paragraph') return ofWords(block.children);
  if (block.type === 'quote') return ofBlocks(block.children);
  if (block.type === 'list') return sum(block.items, ofBlocks);
  if (block.type === 'table') return ofRow(block.head) + sum(block.rows, ofRow);
  return 0;
}

/** The direction that most letters of some blocks are written in. */
export const blocksDirection = (blocks: MarkdownBlock[]): 'rtl' | 'ltr' => (ofBlocks(blocks) > 0 ? 'rtl' : 'ltr');
