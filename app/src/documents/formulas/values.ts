/** What formulas work with: single values and tables of them, and how a spreadsheet turns one kind into another. */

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

export function toNumber(given: Scalar): number {
  const value = sound(given);
  if (typeof value === 'number') return value;
  if (value === null) return 0;
  if (typeof value === 'boolean') return value ? 1 : 0;
  const number = value.trim() ? Number(value) : Number.NaN;
  // "3/4" or "1,5" may be a date or a number, depending on the person's own settings.
  if (Number.isNaN(number)) throw /\d/.test(value) ? new Unknown() : new FormulaError('#VALUE!');
  return number;
}

export function toText(given: Scalar): string {
  const value = sound(given);
  if (value === null) return '';
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  return typeof value === 'number' ? String(Number(value.toPrecision(15))) : value;
}

export function toTruth(given: Scalar): boolean {
  const value = sound(given);
  if (typeof value === 'string') {
    if (/^(?:true|false)$/i.test(value)) return /^true$/i.test(value);
    throw new FormulaError('#VALUE!');
  }
  return Boolean(value);
}

const rank = (value: Scalar): number => ['number', 'string', 'boolean'].indexOf(typeof value);
const emptyLike = (other: Scalar): Scalar => (typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0);

/** Below zero when `a` comes first: numbers before texts before truth values, texts without regard to case. */
export function compare(a: Scalar, b: Scalar): number {
  const [x, y] = [sound(a) ?? emptyLike(b), sound(b) ?? emptyLike(a)];
  if (rank(x) !== rank(y)) return rank(x) - rank(y);
  if (typeof x === 'string') {
    const [left, right] = [x.toLowerCase(), String(y).toLowerCase()];
    return left < right ? -1 : left > right ? 1 : 0;
  }
  return Number(x) - Number(y);
}

const wildcard = (pattern: string): RegExp =>
  new RegExp(
    `^${pattern.replace(/~([*?~])|([*?])|[.+^${'$'}{}()|[\]\\]/g, (match, literal?: string, wild?: string) => (wild ? (wild === '*' ? '[\\s\\S]*' : '[\\s\\S]') : `\\${literal ?? match}`))}$`,
    'i',
  );

/** The test that functions such as COUNTIF put to each cell: a value, or text such as ">=5", "<>x" or "a*". */
export function criterion(given: Scalar): (cell: Scalar) => boolean {
  if (typeof given !== 'string') return (cell) => cell !== null && rank(cell) === rank(given ?? 0) && compare(cell, given) === 0;
  const [, sign = '', rest = ''] = /^(<=|>=|<>|=|<|>)?([\s\S]*)$/.exec(given)!;
  const number = rest.trim() === '' ? Number.NaN : Number(rest);
  if (sign === '' || sign === '=' || sign === '<>') {
    const matches = Number.isNaN(number) ? wildcard(rest) : undefined;
    const same = (cell: Scalar) => {
      if (rest === '') return cell === null || cell === '';
      return matches
        ? typeof cell === 'string' && matches.test(cell)
        : (typeof cell === 'number' || (typeof cell === 'string' && cell !== '')) && Number(cell) === number;
    };
    return sign === '<>' ? (cell) => !same(cell) : same;
  }
  const limit = Number.isNaN(number) ? rest : number;
  return (cell) => {
    if (cell === null || rank(cell) !== rank(limit)) return false;
    const order = compare(cell, limit);
    return sign === '<' ? order < 0 : sign === '>' ? order > 0 : sign === '<=' ? order <= 0 : order >= 0;
  };
}
