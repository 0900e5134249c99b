/** Many PDFs hold the words of a line as they are seen, from left to right. Lines that are read from the right are put back into order here. */

export interface PlacedText {
  str: string;
  transform: number[];
  width: number;
  height: number;
  hasEOL: boolean;
}

const RTL_LETTER = /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u;
const ARABIC_LETTER = /(?=\p{L})\p{Script=Arabic}/u;

function isMostlyRtl(text: string): boolean {
  const letters = text.match(/\p{L}/gu) ?? [];
  return letters.filter((letter) => RTL_LETTER.test(letter)).length * 2 >= letters.length;
}

/** Signs that look the other way where a text is read from the right. */
export const MIRRORED: Record<string, string> = { '(': ')', ')': '(', '[': ']', ']': '[', '{': '}', '}': '{', '<': '>', '>': '<', '«': '»', '»': '«' };

/** After Arabic letters, numbers and the signs between them follow each other from the right: "24%" is seen as "%24". The groups of one number don't. */
const numbersInOrder = (seen: string): string =>
  seen
    .split(/(\+?\p{Nd}(?:[.,:/٫٬ \u00a0\u202f-]?\p{Nd})*)/u)
    .reverse()
    .map((part) =>
      /\p{Nd}/u.test(part)
        ? part
        : Array.from(part, (sign) => MIRRORED[sign] ?? sign)
            .reverse()
            .join(''),
    )
    .join('');

function ordered<T extends PlacedText>(line: T[]): T[] {
  const text = line.map(({ str }) => str).join('');
  const isSeen = line.every(({ transform }, index) => index === 0 || transform[4]! >= line[index - 1]!.transform[4]!);
  if (line.length < 2 || !isSeen || !RTL_LETTER.test(text)) return line;
  const ends = [line.find(({ str }) => /\p{L}/u.test(str)), line.findLast(({ str }) => /\p{L}/u.test(str))];
  const rtl = ends.every((end) => end && RTL_LETTER.test(end.str)) || isMostlyRtl(text);
  const hasArabic = ARABIC_LETTER.test(text);
  // What has no direction of its own, such as a blank, goes with its neighbours where both agree, else with the line.
  const own = line.map(({ str }) => (RTL_LETTER.test(str) ? true : /\p{L}/u.test(str) || (rtl && /\p{Nd}/u.test(str)) ? false : undefined));
  const directions = own.map((direction, index) => {
    if (direction !== undefined) return direction;
    const before = own.slice(0, index).findLast((other) => other !== undefined);
    const after = own.slice(index).find((other) => other !== undefined);
    return before === after && before !== undefined ? before : rtl;
  });
  const runs: { isRtl: boolean; items: T[] }[] = [];
  for (const [index, item] of line.entries()) {
    const isNumber = rtl && hasArabic && !/\p{L}/u.test(item.str);
    const turned = isNumber ? { ...item, str: numbersInOrder(item.str) } : item;
    const direction = directions[index]!;
    if (runs.at(-1)?.isRtl === direction) runs.at(-1)!.items.push(turned);
    else runs.push({ isRtl: direction, items: [turned] });
  }
  const read = runs.map((run) => (run.isRtl ? run.items.toReversed() : run.items));
  return (rtl ? read.reverse() : read).flat();
}

/** Pieces with a wide gap between them, such as the cells of a table, keep the order in which the file has them. */
function continues({ transform: last, width, height }: PlacedText, { transform: next, width: nextWidth }: PlacedText): boolean {
  const gap = Math.max(next[4]! - last[4]! - width, last[4]! - next[4]! - nextWidth);
  return Math.abs(next[5]! - last[5]!) < 1 && gap <= 1.5 * (height || 12);
}

export function inReadingOrder<T extends PlacedText>(items: readonly T[]): T[] {
  const found: T[] = [];
  let line: T[] = [];
  const close = (hasEOL: boolean) => {
    const read = ordered(line).map((item) => ({ ...item, hasEOL: false }));
    if (read.length > 0) read[read.length - 1]!.hasEOL = hasEOL;
    found.push(...read);
    line = [];
  };
  for (const item of items) {
    if (item.str === '' && item.hasEOL) {
      if (line.length > 0) close(true);
      else found.push(item);
      continue;
    }
    if (line.length > 0 && !continues(line.at(-1)!, item)) close(false);
    line.push(item);
    if (item.hasEOL) close(true);
  }
  close(false);
  return found;
}
