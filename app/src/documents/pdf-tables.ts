/** Finds tables on a page by where their words lie: a PDF has no cells, and an empty one leaves no trace in the order of the words. */
import type { PlacedText } from '@agent-vantle/contract/pdf-order';
import { isRtl } from './inline';

export interface FoundTable {
  /** The places of its pieces in the list of them all. */
  pieces: Set<number>;
  text: string;
}
/** Words that stand close to each other on one line. */
interface Words {
  text: string;
  left: number;
  right: number;
  y: number;
  height: number;
  pieces: number[];
}
interface Column {
  left: number;
  right: number;
}
type Cells = (Words | undefined)[];

/** In letter heights. */
const [SAME_LINE, SAME_WORDS, FARTHEST_ROW] = [0.35, 0.5, 8];
const FIGURE = /^[-+−(△▲▼]?\s?(?:\p{Sc}|[A-Z]{3}\s)?\s?[-−]?\d[\d.,:'’\s]*(?:\s?(?:\p{Sc}|%|[A-Z]{1,3}))?[-)]?[⁰¹²³⁴-⁹]*$/u;
const AMOUNT = /[.,:]\d\d(?:\s?(?:\p{Sc}|%))?[-)]?$|^[-−(△▲▼]?\p{Sc}/u;
/** Dots that lead from an entry to its page or price. */
const LEADERS = /(?:\. ?){5}/;
const YEAR = /^(?:\d\d?[./]\d\d?[./])?(?:19|20)\d\d$/;
const HEAD_ROWS = 4;
/** The number of a list's item is none. */
const ITEM = /^(?:[•◦▪▫‣·●○■□\uf0b7\uf0a7]|\d+[.)])$/;
const isFigure = ({ text }: Words): boolean => FIGURE.test(text) && !ITEM.test(text);
/** Dates and codes as well: more digits than letters. */
const isCounted = ({ text }: Words): boolean => !ITEM.test(text) && (text.match(/\d/g)?.length ?? 0) >= Math.max(1, text.match(/\p{L}/gu)?.length ?? 0);
const isHead = (words: Words): boolean => !isFigure(words) || YEAR.test(words.text);
const widthOf = ({ left, right }: Column): number => right - left;
const overlap = (a: Column, b: Column): number => Math.min(a.right, b.right) - Math.max(a.left, b.left);

/** The direction in which most of a page is written: pages on their side hold turned words. */
function directionOf(pieces: readonly PlacedText[]): [along: number, up: number] {
  const signs = new Map<string, number>();
  for (const { str, transform } of pieces) {
    const size = Math.hypot(transform[0]!, transform[1]!) || 1;
    const direction = [transform[0]! / size, transform[1]! / size].map((part) => part.toFixed(2)).join();
    signs.set(direction, (signs.get(direction) ?? 0) + str.trim().length);
  }
  const [[most] = ['1,0']] = [...signs].sort((a, b) => b[1] - a[1]);
  return most.split(',').map(Number) as [number, number];
}

/** In typewriter faces a blank is as wide as a letter; answers that width in letter heights. */
function evenLetter(pieces: readonly PlacedText[]): number {
  const widths = pieces.flatMap(({ str, width, height }) => (str.trim().length > 2 && height ? width / str.length / height : [])).sort((a, b) => a - b);
  const middle = widths[Math.floor(widths.length / 2)] ?? 0;
  return widths.filter((width) => Math.abs(width - middle) < 0.01 * middle).length > 0.8 * widths.length ? middle : 0;
}

/** A list's item and its text, or the sign that accounts put at the far side of a cell: "$      12.50", "-      €". */
const belongTogether = (before: string, after: string): boolean =>
  ITEM.test(before) || (/^\p{Sc}$/u.test(before) && /^[-–(]?(?:\d|$)/.test(after.trim())) || (/^[-–]$/.test(before) && /^\p{Sc}$/u.test(after.trim()));

function wordsOn(pieces: readonly PlacedText[]): Words[] {
  const found: Words[] = [];
  const [along, up] = directionOf(pieces);
  const near = Math.max(SAME_WORDS, 1.2 * evenLetter(pieces));
  for (const [index, { str, transform, width, height }] of pieces.entries()) {
    const size = Math.hypot(transform[0]!, transform[1]!) || 1;
    // Words that are turned against the others belong to no row.
    if (!str.trim() || Math.abs(transform[0]! / size - along) + Math.abs(transform[1]! / size - up) > 0.02) continue;
    const [left, y] = [transform[4]! * along + transform[5]! * up, transform[5]! * along - transform[4]! * up];
    const last = found.at(-1);
    const gap = last ? Math.max(left - last.right, last.left - left - width) : 0;
    if (last && Math.abs(last.y - y) < SAME_LINE * last.height && (gap < near * last.height || (left > last.left && belongTogether(last.text, str)))) {
      const between = gap > 0.1 * last.height || !pieces[index - 1]!.str.trim() ? ' ' : '';
      // A sign in another font may be written after the figure that it stands before.
      last.text = left < last.left && !isRtl(last.text + str) ? str + between + last.text : last.text + between + str;
      last.left = Math.min(last.left, left);
      last.right = Math.max(last.right, left + width);
      last.pieces.push(index);
    } else found.push({ text: str, left, right: left + width, y, height: height || 12, pieces: [index] });
  }
  return found.map((words) => ({ ...words, text: words.text.replace(/\s+/g, ' ').trim() }));
}

function rowsOf(words: Words[]): Words[][] {
  const rows: Words[][] = [];
  for (const each of words.toSorted((a, b) => b.y - a.y)) {
    const last = rows.at(-1)?.[0];
    if (last && last.y - each.y < SAME_LINE * Math.min(last.height, each.height)) rows.at(-1)!.push(each);
    else rows.push([each]);
  }
  return rows.map((row) => row.sort((a, b) => a.left - b.left));
}

const under = (words: Column, columns: Column[]): Column[] =>
  columns.filter((column) => overlap(words, column) > 0.25 * Math.min(widthOf(words), widthOf(column)));

/** A text beside a table is none of its cells; on the side where its rows begin, it may be a label. */
const isBeside = (words: Words, columns: Column[]): boolean =>
  !isFigure(words) && columns.every(({ left, right }) => (isRtl(words.text) ? words.right < left : words.left > right));

/** What is narrow stands in one column for certain; what is wide may reach over several. */
function columnsOf(rows: Words[][]): Column[] {
  const columns: Column[] = [];
  for (const words of rows.flat().sort((a, b) => widthOf(a) - widthOf(b))) {
    const [column, ...others] = under(words, columns);
    if (!column) columns.push({ left: words.left, right: words.right });
    else if (others.length === 0) Object.assign(column, { left: Math.min(column.left, words.left), right: Math.max(column.right, words.right) });
  }
  // A head and short figures at both ends of a column don't touch; a longer figure lies over them.
  for (const figure of rows.flat().filter(isFigure)) {
    const [first, ...others] = under(figure, columns);
    if (!first || others.length === 0) continue;
    const isOne = rows.every((row) => new Set(row.flatMap((words) => under(words, [first, ...others]).slice(0, 1))).size < 2);
    if (!isOne) continue;
    for (const other of others) columns.splice(columns.indexOf(other), 1);
    Object.assign(first, { left: Math.min(first.left, ...others.map(({ left }) => left)), right: Math.max(first.right, ...others.map(({ right }) => right)) });
  }
  return columns.sort((a, b) => a.left - b.left);
}

/** Figures of neighbouring columns may stand as close to each other as the words of one cell. */
function cutFigures(words: Words, columns: Column[]): Words[] {
  const below = under(words, columns);
  const [first = '', ...others] = words.text.split(/ (?=[-−(△▲▼]?\p{Sc}?\d)/u);
  const areFigures = others.every((part) => FIGURE.test(part) && (FIGURE.test(first) || AMOUNT.test(part)));
  if (below.length < 2 || others.length === 0 || !areFigures) return [words];
  const letter = widthOf(words) / words.text.length;
  const found: Words[] = [];
  let at = 0;
  for (const text of [first, ...others]) {
    const part = { ...words, text, left: words.left + at * letter, right: words.left + (at + text.length) * letter };
    const middle = (part.left + part.right) / 2;
    const away = ({ left, right }: Column) => Math.max(left - middle, middle - right);
    const { left, right } = below.toSorted((a, b) => away(a) - away(b))[0]!;
    if (found.at(-1)?.left === left) found.at(-1)!.text += ` ${text}`;
    else found.push({ ...part, left, right });
    at += text.length + 1;
  }
  return found;
}

/** The cells of a row by its columns; none when two figures would share one. */
function cellsOf(row: Words[], columns: Column[]): Cells | undefined {
  const cells: Cells = columns.map(() => undefined);
  for (const words of row.flatMap((each) => cutFigures(each, columns))) {
    const below = under(words, columns);
    const column = /^\D?\d/.test(words.text) && isCounted(words) ? below.toSorted((a, b) => overlap(words, b) - overlap(words, a))[0] : below[0];
    const at = columns.indexOf(column!);
    const taken = cells[at];
    if (at < 0 || (taken && (isFigure(taken) || isFigure(words)))) return undefined;
    cells[at] = taken ? { ...taken, text: `${taken.text} ${words.text}` } : words;
  }
  return cells;
}

/** The words at the head of a column are often centred, and then lie beside its cells: each goes with the column that has none. */
function withHeads(cells: Cells[]): Cells[] {
  const columns = cells[0]!.map((_, column) => column);
  const filledIn = (column: number) => cells.flatMap((row, index) => (row[column] ? index : []));
  for (const at of cells.slice(0, HEAD_ROWS).keys()) {
    const headless = columns.filter((column) => filledIn(column)[0]! > at && filledIn(column).some((index) => /^\D?\d/.test(cells[index]![column]!.text)));
    const heads = columns.filter(
      (column) =>
        filledIn(column).at(-1) === at &&
        filledIn(column).every((index) => isHead(cells[index]![column]!)) &&
        headless.some((other) => Math.abs(other - column) === 1),
    );
    if (heads.length === 0 || heads.length !== headless.length || heads.some((head, index) => Math.abs(head - headless[index]!) !== 1)) continue;
    return cells.map((row, index) =>
      row.flatMap((cell, column) => (heads.includes(column) ? [] : [index <= at && headless.includes(column) ? row[heads[headless.indexOf(column)]!] : cell])),
    );
  }
  return cells;
}

function tableOf(rows: Words[][]): FoundTable | undefined {
  const columns = columnsOf(rows.filter((row) => row.length > 1));
  const placed = rows.map((row) => cellsOf(row, columns));
  if (rows.length < 2 || columns.length < 2 || !placed.every((row) => row !== undefined)) return undefined;
  const cells = withHeads(placed);
  const turned = isRtl(rows.flatMap((row) => row.map(({ text }) => text)).join(' '));
  const isCounting = (column: number) => {
    const filled = cells.flatMap((row) => row[column] ?? []);
    return filled.length > 1 && filled.filter(isCounted).length * 2 >= filled.length;
  };
  const counting = cells[0]!.flatMap((_, column) => (isCounting(column) ? column : []));
  // Clauses and years at the beginning of a line count its text.
  const first = turned ? cells[0]!.length - 1 : 0;
  const hasFigures = counting.some((column) => column !== first);
  const order = cells.flatMap((row) => row.flatMap((words) => words?.pieces[0] ?? []));
  const isInOrder = order.every((piece, index) => index === 0 || piece >= order[index - 1]!);
  // Of a text and a figure, a line tells by itself which one it lacks.
  const isClear =
    (cells[0]!.length < 3 && counting.length < 2) ||
    rows.filter((row) => row.some(({ text }) => LEADERS.test(text))).length * 2 > rows.length ||
    cells.every((row) => row.every(Boolean));
  // Two lines in another order are as often the labels of a chart.
  if (!hasFigures || ((isInOrder || rows.length < 3) && isClear)) return undefined;
  const lines = cells.map((row) => `| ${(turned ? row.toReversed() : row).map((words) => words?.text ?? '').join(' | ')} |`);
  return { pieces: new Set(rows.flatMap((row) => row.flatMap(({ pieces }) => pieces))), text: lines.join('\n') };
}

/** Tables with figures in which a cell is empty, or whose words stand in another order in the file; the lines of others read well as they are. */
export function tablesOn(pieces: readonly PlacedText[]): FoundTable[] {
  const found: FoundTable[] = [];
  let rows: Words[][] = [];
  /** Rows with a single cell belong to the table only when it goes on below them. */
  let single: Words[][] = [];
  let columns: Column[] = [];
  const close = () => {
    // A figure that stands alone in the last rows still has its column there; a page's number stands farther below.
    const farthest = 1.5 * Math.max(0, ...rows.slice(1).map((row, index) => rows[index]![0]!.y - row[0]!.y));
    const isNext = ([words]: Words[], index: number) => (single[index - 1] ?? rows.at(-1))![0]!.y - words!.y <= farthest;
    const after = single.findIndex((row, index) => !isNext(row, index));
    const near = after < 0 ? single : single.slice(0, after);
    rows.push(...near.slice(0, near.findLastIndex(([words]) => isFigure(words!) && under(words!, columns).length === 1) + 1));
    const table = tableOf(rows);
    if (table) found.push(table);
    rows = [];
    single = [];
  };
  for (const row of rowsOf(wordsOn(pieces))) {
    const last = (single.at(-1) ?? rows.at(-1))?.[0];
    if (last && last.y - row[0]!.y > FARTHEST_ROW * last.height) close();
    if (row.length < 2) {
      if (rows.length > 0 && isBeside(row[0]!, columns)) continue;
      if (rows.length > 0) single.push(row);
      // Two lines across all columns are the text that follows.
      if (single.length > 1 && single.slice(-2).every(([words]) => under(words!, columns).length > 2)) close();
      continue;
    }
    // Words that lie otherwise than the columns above them are the heads of another table.
    const places = row.map((words) => under(words, columns));
    const isPlaced = places.every(([column, ...others], index) => column && others.length === 0 && places[index - 1]?.[0] !== column);
    if (row.length > 2 && !isPlaced && row.every(isHead) && rows.flat().some((words) => isCounted(words) && !YEAR.test(words.text))) close();
    let next = [...rows, ...single, row];
    const fits = () => {
      columns = columnsOf(next.filter((each) => each.length > 1));
      return next.every((each) => cellsOf(each, columns));
    };
    // Most rows lie within the columns of those above.
    const isWithin = (words: Words) => under(words, columns).length === 1 && columns.some(({ left, right }) => words.left >= left && words.right <= right);
    if (rows.length > 0 && row.every(isWithin) && [...single, row].every((each) => cellsOf(each, columns))) {
      rows = next;
      single = [];
      continue;
    }
    if (!fits()) {
      // The last rows without figures may be the heads of another table.
      const heads = rows.slice(Math.max(rows.findLastIndex((each) => !each.every(isHead)) + 1, rows.length - HEAD_ROWS));
      next = [...heads, ...single, row];
      while (!fits()) next = next.slice(1);
      rows = rows.slice(0, Math.max(0, rows.length + single.length + 1 - next.length));
      single = [];
      close();
      columns = columnsOf(next.filter((each) => each.length > 1));
    }
    rows = next;
    single = [];
  }
  close();
  return found;
}
