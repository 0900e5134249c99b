/** What formulas work with: single values and tables of them, and how a spreadsheet turns one kind into another. */

const DAY = 86_400_000;
const EPOCH = Date.UTC(1899, 11, 30);
export const DAYS_TO_1904 = 1462;
export const toSerial = (date: Date): number => (date.getTime() - EPOCH) / DAY;
/** To the millisecond: fractions of days are not exact. */
export const fromSerial = (serial: number): Date => new Date(EPOCH + Math.round(serial * DAY));

/** An error that a spreadsheet shows in the cell. */
export class FormulaError extends Error {
  constructor(readonly code: string) {
    super(code);
  }
}
/** A table may hold errors that a function passes over, such as one that counts. */
export type Scalar = number | string | boolean | null | FormulaError;
export type Value = Scalar | Scalar[][];

/** Something that only the spreadsheet program can work out. */
export class Unknown extends Error {}

export const isTable = (value: Value): value is Scalar[][] => Array.isArray(value);

/** Many formulas look through the same long column. */
const flat = new WeakMap<Scalar[][], Scalar[]>();
export function cellsOf(value: Value): Scalar[] {
  if (!isTable(value)) return [value];
  const known = flat.get(value) ?? value.flat();
  flat.set(value, known);
  return known;
}

type Sound = Exclude<Scalar, FormulaError>;
export function sound(value: Scalar): Sound {
  if (value instanceof FormulaError) throw value;
  return value;
}

export function single(value: Value): Sound {
  if (!isTable(value)) return sound(value);
  if (value.length !== 1 || value[0]!.length !== 1) throw new Unknown();
  return sound(value[0]![0]!);
}

/**
 * What is left of a difference that only the storing of decimals made. It shows as zero everywhere, but whether it
 * equals zero depends on the program. A negative zero carries that on, as no other result is one.
 */
const NOISE = -0;
export const isNoise = (value: unknown): boolean => Object.is(value, NOISE);
/** Beyond this, programs take two numbers for equal. */
const PRECISION = 2 ** -48;

/** The sum of numbers whose sizes add up to `size`. */
export const added = (total: number, size: number): number => (total !== 0 && Math.abs(total) <= size * PRECISION ? NOISE : total);

export function toNumber(given: Scalar): number {
  const value = sound(given);
  if (typeof value === 'number') return value;
  if (value === null) return 0;
  if (typeof value === 'boolean') return value ? 1 : 0;
  if (/^ *[+-]?\d{1,15} *$/.test(value)) return Number(value);
  // "3/4", "1,5" and "1.5" may be a date or a number, depending on the person's own settings.
  throw /\d/.test(value) ? new Unknown() : new FormulaError('#VALUE!');
}

export function toText(given: Scalar): string {
  const value = sound(given);
  if (value === null) return '';
  if (typeof value === 'string') return value;
  // Programs differ in how they write truth values, and when they begin to write powers of ten.
  const size = Math.abs(Number(value));
  if (typeof value === 'boolean' || (size !== 0 && (size < 1e-4 || size >= 1e15))) throw new Unknown();
  return String(Number(value.toPrecision(15)));
}

export function toTruth(given: Scalar): boolean {
  const value = sound(given);
  if (typeof value === 'string') {
    if (/^(?:true|false)$/i.test(value)) return /^true$/i.test(value);
    throw new FormulaError('#VALUE!');
  }
  if (isNoise(value)) throw new Unknown();
  return Boolean(value);
}

const rank = (value: Scalar): number => ['number', 'string', 'boolean'].indexOf(typeof value);
const emptyLike = (other: Scalar): Sound => (typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0);

/** Stored decimals are never exact: 4.1*3 is 12.3. Where the programs don't agree on that, there is no answer. */
function order(a: number, b: number): number {
  const [apart, size] = [Math.abs(a - b), Math.max(Math.abs(a), Math.abs(b))];
  if (apart > size * 1e-13) return a - b;
  const isSame = a.toPrecision(15) === b.toPrecision(15);
  if (isNoise(a) !== isNoise(b) || isSame !== apart <= size * PRECISION) throw new Unknown();
  return isSame ? 0 : a - b;
}

/** Both as the same kind of value, an empty one like the other. */
function paired(a: Scalar, b: Scalar): [Sound, Sound] {
  const [x, y] = [sound(a) ?? emptyLike(b), sound(b) ?? emptyLike(a)];
  // To some programs a truth value is a number.
  if (typeof x !== typeof y && (typeof x === 'boolean' || typeof y === 'boolean')) throw new Unknown();
  return [x, y];
}

export function equal(a: Scalar, b: Scalar): boolean {
  const [x, y] = paired(a, b);
  if (typeof x === 'number' && typeof y === 'number') return order(x, y) === 0;
  return typeof x === 'string' && typeof y === 'string' ? x.toLowerCase() === y.toLowerCase() : x === y;
}

/** For a search: some programs find 12.3 where 4.1*3 stands, and others don't. */
export function identical(a: Scalar, b: Scalar): boolean {
  const isSame = equal(a, b);
  if (isSame && typeof a === 'number' && a !== b) throw new Unknown();
  return isSame;
}

/** Below zero when `a` comes first: numbers before texts, texts without regard to case. */
export function compare(a: Scalar, b: Scalar): number {
  const [x, y] = paired(a, b);
  if (typeof x === 'string' && typeof y === 'string') {
    const [left, right] = [x.toLowerCase(), y.toLowerCase()];
    // Other letters and signs have a place of their own in each language.
    if (left !== right && !/^[a-z\d ]*$/.test(left + right)) throw new Unknown();
    return left < right ? -1 : left > right ? 1 : 0;
  }
  return typeof x === typeof y ? order(Number(x), Number(y)) : rank(x) - rank(y);
}

/** The test for texts such as "a*". */
export function wildcard(pattern: string): RegExp {
  // Before any other letter some programs read past this sign.
  if (/~/.test(pattern.replace(/~[*?~]/g, ''))) throw new Unknown();
  return new RegExp(
    `^${pattern.replace(/~([*?~])|([*?])|[.+^${'$'}{}()|[\]\\]/g, (match, literal?: string, wild?: string) => (wild ? (wild === '*' ? '[\\s\\S]*' : '[\\s\\S]') : `\\${literal ?? match}`))}$`,
    'i',
  );
}

/** A number or a day in a criterion; a day in any other form depends on the person's own settings. */
function numberIn(text: string): number | undefined {
  if (/^-?\d{1,15}(?:\.\d+)?$/.test(text)) return Number(text);
  const day = /^\d{4}-\d\d-\d\d$/.test(text) ? new Date(`${text}T00:00Z`).getTime() : Number.NaN;
  return Number.isNaN(day) ? undefined : toSerial(new Date(day));
}

/** Whether a cell holds this number; programs don't agree on texts that look like it. */
function holds(cell: Scalar, number: number): boolean {
  if (typeof cell === 'boolean' || (typeof cell === 'string' && cell.trim() && (numberIn(cell.trim()) ?? Number(cell)) === number)) throw new Unknown();
  return typeof cell === 'number' && identical(cell, number);
}

/** The test that functions such as COUNTIF put to each cell: a value, or text such as ">=5", "<>x" or "a*". */
export function criterion(given: Scalar): (cell: Scalar) => boolean {
  if (typeof given === 'boolean') return (cell) => (typeof cell === 'number' || typeof cell === 'boolean') && equal(cell, given);
  if (typeof given !== 'string') return (cell) => holds(cell, toNumber(given));
  const [, sign = '', rest = ''] = /^(<=|>=|<>|=|<|>)?([\s\S]*)$/.exec(given)!;
  const number = numberIn(rest);
  const isDoubtful = number === undefined && /\d|^(?:true|false)$/i.test(rest);
  if (sign === '' || sign === '=' || sign === '<>') {
    const matches = wildcard(rest);
    const same = (cell: Scalar) => {
      if (rest === '') return cell === null || cell === '';
      if (isDoubtful && cell !== null && typeof cell !== 'string') throw new Unknown();
      if (typeof cell === 'string' && matches.test(cell)) return true;
      return number !== undefined && holds(cell, number);
    };
    return sign === '<>' ? (cell) => !same(cell) : same;
  }
  if (isDoubtful) throw new Unknown();
  const limit = number ?? rest;
  return (cell) => {
    if (cell === null || typeof cell !== typeof limit) return false;
    const place = compare(cell, limit);
    return sign === '<' ? place < 0 : sign === '>' ? place > 0 : sign === '<=' ? place <= 0 : place >= 0;
  };
}
