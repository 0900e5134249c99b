/** The functions that everyday budgets, lists and invoices use. A formula with any other is left to the spreadsheet program. */
import { format } from 'numfmt';
import {
  added,
  cellsOf,
  compare,
  criterion,
  FormulaError,
  fromSerial,
  identical,
  isNoise,
  isTable,
  type Scalar,
  single,
  sound,
  toNumber,
  toSerial,
  toText,
  toTruth,
  Unknown,
  type Value,
  wildcard,
} from './values';

export { DAYS_TO_1904, fromSerial, toSerial } from './values';

/** Some programs count a 29 February 1900, so that they don't agree on the days before. */
const FIRST_DAY = 61;
/**
 * Drops the time of day, so 61.75 is day 61, and reads the day in UTC, as callers must do too.
 */
function dateOf(serial: Scalar): Date {
  const day = Math.floor(toNumber(serial));
  if (day < FIRST_DAY) throw new Unknown();
  return fromSerial(day);
}
/**
 * Counts months from 0. Date.UTC carries what is too much or too little: month 12 is January of
 * the next year, and day 0 the last day of the month before.
 */
const dayOf = (year: number, month: number, day: number): number => toSerial(new Date(Date.UTC(year, month, day)));

/** Whether a cell of a range counts; to some programs a truth value does. */
function isNumber(cell: Scalar): cell is number {
  if (typeof sound(cell) === 'boolean') throw new Unknown();
  return typeof cell === 'number';
}
/** In a range only numbers count; a value that stands in the formula itself is read as one. */
const numbers = (values: Value[]): number[] =>
  values.flatMap((value) => {
    if (isTable(value)) return cellsOf(value).filter(isNumber);
    // Text written straight into the call is left unknown, while text in a range is simply passed
    // over.
    if (typeof value === 'string') throw new Unknown();
    return value === null ? [] : [toNumber(value)];
  });
/**
 * Adds up the absolute sizes along the way: 1000 and -1000 give 0 with a size of 2000, against
 * which `added` can weigh the rest.
 */
const sum = (list: number[]): number => {
  let [total, size] = [0, 0];
  for (const number of list) {
    total += number;
    size += Math.abs(number);
  }
  return added(total, size);
};
/**
 * Starts from the first number, so that -5 and -3 give -3 and not 0; an empty list gives 0.
 * Spreading a long list into Math.max could overflow the stack.
 */
const greatest = (list: number[]): number => list.reduce((most, number) => Math.max(most, number), list[0] ?? 0);
const least = (list: number[]): number => list.reduce((less, number) => Math.min(less, number), list[0] ?? 0);
export const ratio = (top: number, bottom: number): number => {
  // Asked before the test for zero, so that noise isn't reported as a division by zero: whether it
  // is one hangs on rounding.
  if (isNoise(bottom)) throw new Unknown();
  if (bottom === 0) throw new FormulaError('#DIV/0!');
  // A zero result keeps a noisy top, or else becomes plain 0 instead of -0.
  return top / bottom || (isNoise(top) ? top : 0);
};
/**
 * `numbers` builds a new list, so sorting leaves the kept cells as they are. Without the
 * comparison, JavaScript would sort as text and put 10 before 9.
 */
const ordered = (values: Value[]): number[] => numbers(values).sort((a, b) => a - b);
/**
 * Counts from 0. A place outside the list, which includes any place in an empty one, is #NUM!.
 */
const nth = (list: number[], place: number): number => {
  if (!Number.isInteger(place)) throw new Unknown();
  const found = list[place];
  if (found === undefined) throw new FormulaError('#NUM!');
  return found;
};
function median(values: Value[]): number {
  const list = ordered(values);
  // With 5 numbers both places are 2; with 4 they are 1 and 2, and the result lies halfway
  // between.
  return (nth(list, Math.floor((list.length - 1) / 2)) + nth(list, Math.ceil((list.length - 1) / 2))) / 2;
}

/** Rounds a decimal number as it is written, not as it is stored. */
const shift = (number: number, places: number): number => {
  // Moves the point in the written number: 1.005 by 2 places reads "1.005e2", which is 100.5,
  // while 1.005 * 100 falls just below. A number such as 1e-7 brings its own power, which is added
  // in.
  const [digits, power = '0'] = String(number).split('e');
  return Number(`${digits}e${Number(power) + places}`);
};
/** 4.35*100 is stored a little below 435: programs don't agree on what lies below that. */
function settled(number: number): number {
  const near = Math.round(number);
  // 434.99999999999994 is too near to 435 to say which whole number lies below it, whereas exactly
  // 435 and a clear 434.5 pass.
  if (isNoise(number) || (number !== near && Math.abs(number - near) <= Math.abs(number) * 1e-13)) throw new Unknown();
  return number;
}
/**
 * Works on the size and puts the sign back, so -2.5 becomes -3, where Math.round alone gives -2.
 * Negative places round before the point: 1234 with -2 is shifted to 12.34, rounded to 12 and
 * shifted back to 1200.
 */
const rounding =
  (round: (size: number) => number) =>
  ([number, places]: Value[]): number => {
    const [value, digits] = [toNumber(single(number ?? null)), Math.trunc(toNumber(single(places ?? 0)))];
    return Math.sign(value) * shift(round(shift(Number(Math.abs(value).toPrecision(15)), digits)), -digits) || 0;
  };
/**
 * Going by size, `ceil` means away from zero and `floor` towards it: -2.1 becomes -3 or -2. That
 * is why TRUNC can share it with ROUNDDOWN. `settled` comes after the shift, where whole numbers
 * matter.
 */
const cutting =
  (cut: (size: number) => number) =>
  ([number, places]: Value[]): number => {
    const [value, digits] = [toNumber(single(number ?? null)), Math.trunc(toNumber(single(places ?? 0)))];
    return Math.sign(value) * shift(cut(settled(shift(Math.abs(value), digits))), -digits) || 0;
  };

/** Which places of a range pass all of the tests, given as range and criterion in turn. */
function passing(pairs: Value[]): boolean[] {
  const first = cellsOf(pairs[0] ?? null);
  // Ranges stand at even places, each followed by its criterion, which is prepared once and then
  // applied to all cells.
  const tests = pairs.flatMap((range, index) => (index % 2 === 0 ? [{ cells: cellsOf(range), test: criterion(single(pairs[index + 1] ?? null)) }] : []));
  // Compares the number of cells, not the shape, because cells are matched by their place in the
  // flat list.
  if (tests.some(({ cells }) => cells.length !== first.length)) throw new FormulaError('#VALUE!');
  return first.map((_, place) => tests.every(({ cells, test }) => test(cells[place]!)));
}
/**
 * Picks the numbers at the places that pass. A truth value matters only where its place passes,
 * since isNumber isn't asked about the others.
 */
const chosen = (range: Value, pairs: Value[]): number[] => {
  const cells = cellsOf(range);
  const passes = passing(pairs);
  if (passes.length !== cells.length) throw new Unknown();
  return cells.filter((cell, place): cell is number => passes[place]! && isNumber(cell));
};
/**
 * An empty list divides 0 by 0, so averages of nothing become #DIV/0!.
 */
const average = (list: number[]): number => ratio(sum(list), list.length);

/** In a list that goes up, the last cell that isn't past the key. */
function near(key: Scalar, cells: Scalar[]): number {
  if (key === null) throw new Unknown();
  let [found, last]: [number, Scalar] = [-1, null];
  for (const [place, cell] of cells.entries()) {
    // Empty cells and those of another type than the key, such as a heading above numbers, neither
    // match nor disturb the order.
    if (cell === null || typeof cell !== typeof key) continue;
    // A list that isn't in order gives different results depending on how a program searches, so
    // the loop checks it to the end instead of stopping at the key.
    if (last !== null && compare(last, cell) > 0) throw new Unknown();
    last = cell;
    // Equal cells move the place on: 25 in 10, 20, 20, 30 finds the second 20, and the answer is
    // 3.
    if (compare(cell, key) <= 0) found = place;
  }
  if (found < 0) throw new FormulaError('#N/A');
  return found + 1;
}
/** The first cell with this value, from 1. An empty key is a zero to some programs, and nothing at all to others. */
function exact(key: Scalar, cells: Scalar[], isSame: (cell: Scalar) => boolean): number {
  if (key === null || key === '') {
    if (cells.some((cell) => cell === 0 || cell === '')) throw new Unknown();
    throw new FormulaError('#N/A');
  }
  // The search stops at the first hit, so a doubtful cell further down doesn't matter.
  const place = cells.findIndex((cell) => {
    if (typeof cell === typeof key) return isSame(cell);
    // To some programs the text "10" is the number 10.
    if (cell !== null && !(cell instanceof FormulaError) && String(cell) === String(key)) throw new Unknown();
    return false;
  });
  if (place < 0) throw new FormulaError('#N/A');
  return place + 1;
}
/**
 * Kind 1, also the default, looks in an ordered list; 0 looks for the same value; negative kinds,
 * for falling lists, are left unknown.
 */
function match([wanted = null, range = null, kind = 1]: Value[]): number {
  const [key, cells] = [single(wanted), cellsOf(range)];
  if (toNumber(single(kind)) > 0) return near(key, cells);
  if (toNumber(single(kind)) < 0) throw new Unknown();
  // Text may hold wildcards and then goes by pattern; other keys have to be identical.
  const pattern = typeof key === 'string' ? wildcard(key) : undefined;
  return exact(key, cells, (cell) => (pattern ? pattern.test(String(cell)) : identical(cell, key)));
}
/**
 * Row and column count from 1, and a single value passes for a table of one cell. Outside the
 * table it is #REF!.
 */
function at(table: Value, row: number, column: number): Scalar {
  const cell = (isTable(table) ? table : [[table]])[row - 1]?.[column - 1];
  if (cell === undefined) throw new FormulaError('#REF!');
  return cell;
}
function index([table = null, first = 1, second]: Value[]): Scalar {
  const [row, column] = [toNumber(single(first)), second === undefined ? undefined : toNumber(single(second))];
  // A 0 would ask for a whole row or column, which this function can't return.
  if (row < 1 || (column ?? 1) < 1) throw new Unknown();
  // In a table of one row, a lone number counts along the columns: INDEX(A1:E1,3) is C1.
  const flat = isTable(table) && table.length === 1 && column === undefined;
  return flat ? at(table, 1, row) : at(table, row, column ?? 1);
}
function vlookup([key = null, table = null, column = 1, isNear = true]: Value[]): Scalar {
  if (!isTable(table)) throw new Unknown();
  // Looks for the key in the first column, taken out as a table of its own, and uses the row found
  // to read the wanted column. Without the last argument the search is a near one and needs an
  // ordered column.
  return at(table, match([key, table.map((row) => [row[0]!]), toTruth(single(isNear)) ? 1 : 0]), toNumber(single(column)));
}
/**
 * Swaps rows and columns in a new table, so that HLOOKUP can run as VLOOKUP.
 */
const turned = (table: Value): Value => (isTable(table) ? (table[0] ?? []).map((_, column) => table.map((row) => row[column]!)) : table);

/** The payment that pays back `present` and leaves `future` after `periods`. */
function pmt(values: Value[]): number {
  const [rate, periods, present, future, early] = [0, 1, 2, 3, 4].map((place) => toNumber(single(values[place] ?? 0))) as [
    number,
    number,
    number,
    number,
    number,
  ];
  // Without interest the growth is 1 and the formula below would divide by 0. 120 over 12 periods
  // is -10 each.
  if (rate === 0) return -ratio(present + future, periods);
  const growth = (1 + rate) ** periods;
  // The sign is opposite to `present`: 100 borrowed for one period at 10% costs -110. Paying
  // early, at the start of each period, makes a payment smaller by one period's interest.
  return (-rate * (present * growth + future)) / ((growth - 1) * (early ? 1 + rate : 1));
}

/**
 * The first payment isn't discounted. IRR relies on that; NPV puts a 0 in front, so that its first
 * payment counts as one period away.
 */
const worth = (rate: number, payments: number[]): number => payments.reduce((total, payment, period) => total + payment / (1 + rate) ** period, 0);
/** The rate at which payments are worth nothing today; only where they change from spending to earning once, so that there is one. */
function irr(payments: number[]): number {
  // Zeros are left out, as a period without payment is no change of direction.
  const signs = payments.filter(Boolean).map(Math.sign);
  if (signs.filter((sign, place) => place > 0 && sign !== signs[place - 1]).length !== 1) throw new Unknown();
  // Tells which way the worth moves between the ends, so that the halving works for loans as well
  // as for investments.
  const rising = worth(-0.99, payments) < worth(10, payments);
  let [low, high] = [-0.99, 10];
  // Equal signs at -99% and 1000% mean that the rate lies outside, where halving would just run
  // into one of the ends.
  if (worth(low, payments) * worth(high, payments) > 0) throw new Unknown();
  for (let round = 0; round < 200; round++) {
    const middle = (low + high) / 2;
    // For -100 and 110 the worth falls as the rate grows; while it isn't negative the low end
    // moves up, and both ends meet at 0.1.
    if (worth(middle, payments) < 0 === rising) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}
/**
 * `missing` is 1 for a sample and 0 for the whole: 2 and 4 have squares that add up to 2, which
 * gives 2 or 1. A sample of one number ends in #DIV/0!.
 */
function spread(values: Value[], missing: 0 | 1): number {
  const list = numbers(values);
  const middle = average(list);
  return ratio(sum(list.map((number) => (number - middle) ** 2)), Math.max(0, list.length - missing));
}
function percentile([range = null, part = null]: Value[]): number {
  const list = ordered([range]);
  // Half of the way through 10, 20, 30, 40 is place 1.5, so the result lies halfway from 20 to 30,
  // at 25.
  const place = toNumber(single(part)) * (list.length - 1);
  const below = nth(list, Math.floor(place));
  return below + (nth(list, Math.ceil(place)) - below) * (place % 1);
}
function rankOf([number = null, range = null, rising = 0]: Value[]): number {
  const [own, list] = [toNumber(single(number)), numbers([range])];
  if (!list.includes(own)) throw new FormulaError('#N/A');
  // Equal numbers share a rank and the next one skips: in 50, 40, 40, 30 both 40s are second and
  // 30 is fourth.
  return list.filter((other) => (toNumber(single(rising)) ? other < own : other > own)).length + 1;
}
/** Working days from one day to another, both counted. */
function workdays([from = null, to = null, free = null]: Value[]): number {
  const [start, end] = [toNumber(single(from)), toNumber(single(to))].map(Math.floor) as [number, number];
  // A single value is wrapped as a table, so that an empty argument or a text counts as no holiday
  // instead of being converted.
  const holidays = new Set(numbers([isTable(free) ? free : [[free]]]));
  // The loop below goes day by day, so the distance is limited.
  if (Math.abs(end - start) > 100_000) throw new Unknown();
  let days = 0;
  // Day 61 is a Thursday and leaves 5 when divided by 7, so 0 is Saturday and 1 is Sunday.
  for (let day = Math.min(start, end); day <= Math.max(start, end); day++) if (day % 7 > 1 && !holidays.has(day)) days++;
  return start > end ? -days : days;
}
function find([wanted, within, start]: Value[], fold: (text: string) => string): number {
  // What `fold` does to an A tells SEARCH from FIND: the former gives * ? ~ a special meaning,
  // which isn't worked out here, while FIND takes them as plain letters.
  if (!text(wanted) || (/[*?~]/.test(text(wanted)) && fold('A') === 'a')) throw new Unknown();
  // The start changes where the search begins but not how the result counts: "a" in "banana" from
  // 3 is found at 4.
  const place = fold(text(within)).indexOf(fold(text(wanted)), length(start, 1, 1) - 1);
  if (place < 0) throw new FormulaError('#VALUE!');
  return place + 1;
}
function substitute([within, old, next, which]: Value[]): string {
  if (which !== undefined) throw new Unknown();
  // An empty search text would make replaceAll insert between all letters. The replacement is a
  // function because a string with $& in it would be read as a pattern.
  return text(old) ? text(within).replaceAll(text(old), () => text(next)) : text(within);
}
/** To a multiple, away from or towards zero. */
const stepped =
  (round: (steps: number) => number) =>
  ([number = null, step = 1]: Value[]): number => {
    const [value, size] = [toNumber(single(number)), toNumber(single(step))];
    if (value < 0 || size <= 0) throw new Unknown();
    // 0.3 / 0.1 is stored just below 3, and FLOOR would fall to 0.2. Cutting to 14 digits makes it
    // 3, and the second cut turns 0.30000000000000004 back into 0.3.
    return Number((round(Number((value / size).toPrecision(14))) * size).toPrecision(15));
  };

function monthsLater([start = null, months = null]: Value[], lastDay: boolean): number {
  const date = dateOf(single(start));
  const month = date.getUTCMonth() + Math.trunc(toNumber(single(months)));
  // Day 0 of the month after is the last day of the month wanted. Month numbers past December or
  // before January are carried into the year.
  const last = new Date(Date.UTC(date.getUTCFullYear(), month + 1, 0));
  // A day that the month doesn't have becomes its last one: 31 January and one month is 28
  // February, or 29 in a leap year.
  return dayOf(last.getUTCFullYear(), last.getUTCMonth(), lastDay ? last.getUTCDate() : Math.min(date.getUTCDate(), last.getUTCDate()));
}

/** Works on one value, or on each of a table's where formulas go cell by cell. */
const one = (each: (value: Scalar) => Scalar) => Object.assign((values: Value[]): Value => each(single(values[0] ?? null)), { each });
const text = (value: Value | undefined): string => toText(single(value ?? null));
/** Counted letters: programs don't agree on those beyond the usual ones, such as pictures. */
function letters(value: Value | undefined): string {
  const found = text(value);
  if (/[\ud800-\udfff]/.test(found)) throw new Unknown();
  return found;
}
const length = (value: Value | undefined, otherwise: number, least = 0): number => {
  const found = count(value, otherwise);
  // Tested before the fraction is cut, so 0.5 is refused where at least 1 is needed.
  if (found < least) throw new FormulaError('#VALUE!');
  return Math.trunc(found);
};
/**
 * The default stands in for an argument that is left off; one that is there but empty is null and
 * goes through toNumber.
 */
const count = (value: Value | undefined, otherwise: number): number => (value === undefined ? otherwise : toNumber(single(value)));
function truths(values: Value[]): boolean[] {
  // Text and empty cells of a range don't count, but a value written in the call does. If nothing
  // is left, there is no truth to tell.
  const found = values.flatMap((value) => (isTable(value) ? value.flat().filter((cell) => cell !== null && typeof cell !== 'string') : [value]));
  if (found.length === 0) throw new FormulaError('#VALUE!');
  return found.map(toTruth);
}
export function raised(base: number, exponent: number): number {
  // JavaScript gives NaN for a root of a negative number, and 1 for 0^0, which some spreadsheet
  // programs call an error.
  if ((base < 0 && !Number.isInteger(exponent)) || (base === 0 && exponent <= 0)) throw new Unknown();
  return base ** exponent;
}

/**
 * Each takes its evaluated arguments in order: undefined where one is left off, null where it is
 * empty, a table for a range. FormulaError becomes the cell's result, whereas Unknown leaves the
 * cell to the spreadsheet program.
 */
export const FUNCTIONS: Record<string, (values: Value[]) => Value> = {
  SUM: (values) => sum(numbers(values)),
  AVERAGE: (values) => average(numbers(values)),
  MAX: (values) => greatest(numbers(values)),
  MIN: (values) => least(numbers(values)),
  MEDIAN: median,
  PRODUCT(values) {
    const list = numbers(values);
    // The product of nothing is 0 here, not the 1 that the loop starts from.
    return list.length > 0 ? list.reduce((total, number) => total * number, 1) : 0;
  },
  COUNT: (values) =>
    values.flatMap((value) =>
      isTable(value)
        ? cellsOf(value).filter((cell) => !(cell instanceof FormulaError) && isNumber(cell))
        : Number.isNaN(Number(value || 'none'))
          ? []
          : [value],
    ).length,
  // A formula that gives "" counts here and in COUNTBLANK as well, as it is neither null nor
  // visible.
  COUNTA: (values) => values.flatMap(cellsOf).filter((cell) => cell !== null).length,
  COUNTBLANK: (values) => values.flatMap(cellsOf).filter((cell) => cell === null || cell === '').length,
  // The place counts from 1: the second largest of 5, 9, 7 is 7.
  LARGE: ([range = null, place]) => nth(ordered([range]).reverse(), count(place, 1) - 1),
  SMALL: ([range = null, place]) => nth(ordered([range]), count(place, 1) - 1),
  COUNTIF: ([range = null, test = null]) => passing([range, test]).filter(Boolean).length,
  COUNTIFS: (pairs) => passing(pairs).filter(Boolean).length,
  // Without a third argument the tested range itself is added up. SUMIFS takes its numbers first
  // instead, ahead of the pairs.
  SUMIF: ([range = null, test = null, values = range]) => sum(chosen(values, [range, test])),
  SUMIFS: ([values = null, ...pairs]) => sum(chosen(values, pairs)),
  AVERAGEIF: ([range = null, test = null, values = range]) => average(chosen(values, [range, test])),
  AVERAGEIFS: ([values = null, ...pairs]) => average(chosen(values, pairs)),
  MAXIFS: ([values = null, ...pairs]) => greatest(chosen(values, pairs)),
  MINIFS: ([values = null, ...pairs]) => least(chosen(values, pairs)),
  SUMPRODUCT(values) {
    // Text and empty cells count as 0. A comparison gives truth values, which isNumber refuses, so
    // it has to be turned into numbers first, as by multiplying.
    const lists = values.map((value) => cellsOf(value).map((cell) => (isNumber(cell) ? cell : 0)));
    if (lists.some((list) => list.length !== lists[0]!.length)) throw new FormulaError('#VALUE!');
    return sum(lists[0]!.map((_, place) => lists.reduce((total, list) => total * list[place]!, 1)));
  },
  STDEV: (values) => Math.sqrt(spread(values, 1)),
  STDEVP: (values) => Math.sqrt(spread(values, 0)),
  VAR: (values) => spread(values, 1),
  VARP: (values) => spread(values, 0),
  RANK: rankOf,
  PERCENTILE: percentile,
  // Quartile 3 is the percentile at 0.75.
  QUARTILE: ([range = null, part = null]) => percentile([range, toNumber(single(part)) / 4]),
  MATCH: match,
  INDEX: index,
  VLOOKUP: vlookup,
  HLOOKUP: ([key = null, table = null, row = 1, isNear = true]) => vlookup([key, turned(table), row, isNear]),
  // The results are laid out as one row, so the place found serves as the column.
  LOOKUP: ([key = null, range = null, results = range]) => at([cellsOf(results)], 1, near(single(key), cellsOf(range))),
  XLOOKUP([key = null, range = null, results = null, otherwise, ...rest]) {
    if (rest.length > 0 || cellsOf(range).length !== cellsOf(results).length) throw new Unknown();
    // Read outside the `try`, so that an #N/A in the key itself isn't replaced by `otherwise`.
    const wanted = single(key);
    try {
      return cellsOf(results)[exact(wanted, cellsOf(range), (cell) => identical(cell, wanted)) - 1]!;
    } catch (error) {
      if (error instanceof FormulaError && error.code === '#N/A' && otherwise !== undefined) return otherwise;
      throw error;
    }
  },
  AND: (values) => truths(values).every(Boolean),
  OR: (values) => truths(values).some(Boolean),
  NOT: one((value) => !toTruth(value)),
  TRUE: () => true,
  FALSE: () => false,
  ISBLANK: one((value) => value === null),
  ISNUMBER: one((value) => typeof value === 'number'),
  ISTEXT: one((value) => typeof value === 'string'),
  ROUND: rounding(Math.round),
  ROUNDUP: cutting(Math.ceil),
  ROUNDDOWN: cutting(Math.floor),
  INT: one((value) => Math.floor(settled(toNumber(value)))),
  ABS: one((value) => (isNoise(value) ? value : Math.abs(toNumber(value)))),
  SQRT: one((value) => {
    if (toNumber(value) < 0) throw new FormulaError('#NUM!');
    return Math.sqrt(toNumber(value));
  }),
  POWER: ([base, exponent]) => raised(count(base, 0), count(exponent, 0)),
  MOD([number, divisor]) {
    const [top, bottom] = [count(number, 0), count(divisor, 0)];
    // The result takes the sign of the divisor: -7 and 3 give -7 - 3 * -3 = 2, while % in
    // JavaScript gives -1. A divisor of 0 ends in #DIV/0! through `ratio`.
    return top - bottom * Math.floor(settled(ratio(top, bottom)));
  },
  SIGN: one((value) => Math.sign(toNumber(value))),
  TRUNC: cutting(Math.floor),
  CEILING: stepped(Math.ceil),
  FLOOR: stepped(Math.floor),
  EXP: one((value) => Math.exp(toNumber(value))),
  LN: one((value) => Math.log(toNumber(value))),
  PI: () => Math.PI,
  PMT: pmt,
  NPV: ([rate = null, ...values]) => worth(toNumber(single(rate)), [0, ...numbers(values)]),
  IRR: ([values = null]) => irr(numbers([values])),
  DATE([year, month, day]) {
    // Years before 1900 are turned away first, since Date.UTC reads 0 to 99 as 1900 to 1999. Month
    // 14 of 2024 is February 2025.
    const found = count(year, 0) < 1900 ? 0 : dayOf(count(year, 0), count(month, 1) - 1, count(day, 1));
    if (found < FIRST_DAY) throw new Unknown();
    return found;
  },
  YEAR: one((value) => dateOf(value).getUTCFullYear()),
  MONTH: one((value) => dateOf(value).getUTCMonth() + 1),
  DAY: one((value) => dateOf(value).getUTCDate()),
  EDATE: (values) => monthsLater(values, false),
  EOMONTH: (values) => monthsLater(values, true),
  WEEKDAY([date = null, kind = 1]) {
    const [day, first] = [dateOf(single(date)).getUTCDay(), toNumber(single(kind))];
    if (first !== 1 && first !== 2) throw new Unknown();
    // Sunday is 0 in JavaScript: kind 1 makes it 1, and kind 2 makes it 7 with Monday as 1.
    return first === 1 ? day + 1 : day || 7;
  },
  DAYS: ([end, start]) => Math.floor(count(end, 0)) - Math.floor(count(start, 0)),
  NETWORKDAYS: workdays,
  // Serials are read in UTC, so the clock is moved by the local offset; two hours ahead of UTC,
  // the offset is -120 minutes and two hours are added.
  NOW: () => toSerial(new Date(Date.now() - new Date().getTimezoneOffset() * 60_000)),
  TODAY() {
    const now = new Date();
    return dayOf(now.getFullYear(), now.getMonth(), now.getDate());
  },
  TEXT([value, pattern]) {
    const given = single(value ?? null);
    // Names of months and days are in the language of the program that opens the file.
    if (typeof given === 'boolean' || /^$|m{3}|d{3}/i.test(text(pattern))) throw new Unknown();
    // Where the last digit hangs on how a decimal is stored, programs differ.
    const written = Number(given ?? 0).toPrecision(15);
    // Formats the number a trace lower and higher. If the two differ and the value has more than
    // 15 digits, its rounding hangs on the stored rest and the result is unknown.
    const [less, more] = [1 - 1e-14, 1 + 1e-14].map((by) => format(text(pattern), Number(written) * by));
    if (typeof given === 'number' && Number(written) !== given && less !== more) throw new Unknown();
    return format(text(pattern), given);
  },
  LEFT: ([value, size]) => letters(value).slice(0, length(size, 1)),
  // Without the lower limit of 0, asking for 5 letters of "abc" would slice from -2 and return
  // "bc".
  RIGHT: ([value, size]) => letters(value).slice(Math.max(0, letters(value).length - length(size, 1))),
  // From 2 with size 3 in "abcdef", this slices 1 to 4, which is "bcd".
  MID: ([value, start, size]) => letters(value).slice(length(start, 1, 1) - 1, length(start, 1, 1) - 1 + length(size, 0)),
  LEN: ([value]) => letters(value).length,
  UPPER([value]) {
    // JavaScript makes SS of it, which changes the length of the text, and not all programs do the
    // same.
    if (text(value).includes('ß')) throw new Unknown();
    return text(value).toUpperCase();
  },
  LOWER: ([value]) => text(value).toLowerCase(),
  FIND: (values) => find(values, (words) => words),
  SEARCH: (values) => find(values, (words) => words.toLowerCase()),
  SUBSTITUTE: substitute,
  REPT: ([value, times]) => text(value).repeat(Math.min(32_767, length(times, 0))),
  EXACT: ([a, b]) => text(a) === text(b),
  VALUE: ([value]) => toNumber(single(value ?? null)),
  TRIM: ([value]) => text(value).trim().replace(/ +/g, ' '),
  CONCATENATE: (values) => values.map(text).join(''),
  CONCAT: (values) => values.flatMap(cellsOf).map(toText).join(''),
  // With "-" between them, "a", "" and "c" become "a-c", or "a--c" if empty parts are kept.
  TEXTJOIN: ([between, skipEmpty = true, ...values]) =>
    values
      .flatMap(cellsOf)
      .map(toText)
      .filter((part) => part !== '' || !toTruth(single(skipEmpty)))
      .join(text(between)),
};

/** The same under their younger names. */
for (const [name, old] of [
  ['STDEV.S', 'STDEV'],
  ['STDEV.P', 'STDEVP'],
  ['VAR.S', 'VAR'],
  ['VAR.P', 'VARP'],
  ['RANK.EQ', 'RANK'],
  ['PERCENTILE.INC', 'PERCENTILE'],
  ['QUARTILE.INC', 'QUARTILE'],
] as const)
  FUNCTIONS[name] = FUNCTIONS[old]!;

/** Their results depend on the day from which a workbook counts. */
export const DATE_FUNCTIONS = new Set('DATE YEAR MONTH DAY EDATE EOMONTH TODAY NOW WEEKDAY NETWORKDAYS TEXT'.split(' '));
