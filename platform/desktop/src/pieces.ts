// Chromium slows down, and may even drop the page, over very long texts; notes travel in pieces that arrive in order.

const LENGTH = 256 * 1024;
const MORE = '+';
const LAST = '=';

export function* cut(text: string, length = LENGTH): Generator<string> {
  let start = 0;
  while (text.length - start > length) {
    // Half of a surrogate pair would not survive the way.
    const split = text.charCodeAt(start + length - 1) >> 10 === 0xd800 >> 10;
    const end = start + length + (split ? 1 : 0);
    yield MORE + text.slice(start, end);
    start = end;
  }
  yield LAST + text.slice(start);
}

export function createJoiner(onText: (text: string) => void) {
  let pieces: string[] = [];
  return {
    add(piece: string) {
      pieces.push(piece.slice(1));
      if (piece[0] !== LAST) return;
      const text = pieces.join('');
      pieces = [];
      onText(text);
    },
    reset() {
      pieces = [];
    },
  };
}
