import type { MarkedToken } from 'marked';
import { plainText, wordsOf } from './reader';

const RTL = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/g;
const LTR = /[A-Za-z\u00c0-\u024f\u0370-\u03ff\u0400-\u04ff]/g;

/** How many more letters of a text run right to left than left to right. */
const rtlSurplus = (text: string): number => (text.match(RTL)?.length ?? 0) - (text.match(LTR)?.length ?? 0);

/** The direction that most letters of a text are written in. */
export const textDirection = (text: string): 'rtl' | 'ltr' => (rtlSurplus(text) > 0 ? 'rtl' : 'ltr');

const counted = new WeakMap<object, number>();

/** Counts each piece once, for as long as it stays the same object. */
function sum<T extends object>(pieces: readonly T[], count: (piece: T) => number): number {
  return pieces.reduce((total, piece) => {
    const surplus = counted.get(piece) ?? count(piece);
    counted.set(piece, surplus);
    return total + surplus;
  }, 0);
}

const ofWords = (piece: { text: string }) => rtlSurplus(plainText(wordsOf(piece)));
const ofBlocks = (blocks: readonly MarkedToken[]): number => sum(blocks, ofBlock);

/** Code has no direction. */
function ofBlock(block: MarkedToken): number {
  switch (block.type) {
    case 'heading':
    case 'paragraph':
    case 'text':
      return ofWords(block);
    case 'blockquote':
      return ofBlocks(block.tokens as MarkedToken[]);
    case 'list':
      return sum(block.items, ({ tokens }) => ofBlocks(tokens as MarkedToken[]));
    case 'table':
      return sum([block.header, ...block.rows], (row) => row.reduce((total, cell) => total + ofWords(cell), 0));
    default:
      return 0;
  }
}

/** The direction that most letters of some blocks are written in. */
export const blocksDirection = (blocks: readonly MarkedToken[]): 'rtl' | 'ltr' => (ofBlocks(blocks) > 0 ? 'rtl' : 'ltr');
