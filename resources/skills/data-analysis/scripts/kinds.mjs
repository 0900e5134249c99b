// Finds out what the cells of a column are: numbers, dates or texts, and how they are written.

/** Digits with a point or comma for decimals, or grouped: "1,234.50", "1.234,50", "1 234,5", "1'234.50", "12,34,567", "(12)", "€ 5", "12 %". */
const NUMBER =
  /^\(?[-+−]?\s*(?:\p{L}{0,3}\p{Sc}|\p{L}{2,3}\.?\s)?\s*[-−]?(?:\d{1,3}(?:[.,' \u00a0\u202f’]\d{3})+|\d{1,2}(?:,\d\d)+,\d{3}|\d+)?(?:[.,]\d+)?\s*(?:\p{Sc}|%|[A-Z]{3}|(?<=\s)\p{L}{1,3}\.?)?-?\)?$/u;
const DIGITS = /\d(?:[\d.,' \u00a0\u202f’]*\d)?|[.,]\d+/;

/** Without its currency or percent sign a number would mean something else. */
const SIGNED = /[%\p{Sc}\p{L}]/u;

const CODE = /^\+?0\d|^\d{16,}$/;

/** The decimal sign that a number leaves no doubt about. */
function signOf(value) {
  const [digits] = DIGITS.exec(value);
  const signs = digits.replace(/[^.,]/g, '');
  const last = signs.at(-1);
  if (!last) return null;
  if (new Set(signs).size === 2) return last;
  if (signs.length > 1) return last === ',' ? '.' : ',';
  const [before, after] = digits.split(last);
  // "0.125" and "1234.567" have no thousands to group.
  return after.length !== 3 || /^0?$|\d{4}/.test(before) || /\D/.test(before) ? last : null;
}

/** The decimal signs that a column writes: none when every cell leaves it open, two when it contradicts itself. */
export const decimalSigns = (values) => [...new Set(values.map(signOf).filter(Boolean))];

/** The same text with a point for decimals and no groups: "1.200,50 €" becomes "1200.50 €". */
export const withPoint = (value, decimal) =>
  value.replace(DIGITS, (digits) => (decimal === ',' ? digits.replaceAll('.', '').replace(',', '.') : digits.replaceAll(',', '')).replace(/[^\d.]/g, ''));

export function toNumber(value, decimal) {
  const amount = Number(DIGITS.exec(withPoint(value, decimal))[0]);
  return /^\(.*\)$|[-−]\s*[\D]*\d|\d-$/.test(value.trim()) ? -amount : amount;
}

const DATE = /^(\d{1,4})([-./])(\d{1,2})\2(\d{1,4})(?:[T ,]+(\d{1,2}:\d{2}(?::\d{2})?).*)?$/;

/** The orders of day, month and year that fit every value. */
export function dateOrders(values) {
  const orders = new Set(['ymd', 'dmy', 'mdy']);
  for (const value of values) {
    const found = DATE.exec(value);
    if (!found) return [];
    const [first, second, third] = [found[1], found[3], found[4]];
    if (first.length === 4) {
      for (const order of ['dmy', 'mdy']) orders.delete(order);
      if (second > 12) return [];
    } else {
      orders.delete('ymd');
      if (first > 12) orders.delete('mdy');
      if (second > 12) orders.delete('dmy');
      // With points between them the day comes first everywhere.
      if (found[2] === '.') orders.delete('mdy');
      if (third.length === 1 || third.length === 3) return [];
    }
  }
  return [...orders];
}

export function toDate(value, order) {
  const [, first, , second, third, time] = DATE.exec(value);
  const [year, month, day] = order === 'ymd' ? [first, second, third] : order === 'dmy' ? [third, second, first] : [third, first, second];
  const full = year.length === 2 ? `${year > 50 ? 19 : 20}${year}` : year;
  return `${full}-${month.padStart(2, '0')}-${day.padStart(2, '0')}${time ? ` ${time.padStart(5, '0')}` : ''}`;
}

/** What a column holds. `odd` are the positions of the few cells that don't fit the rest; `decimal` is the sign that its file is known to write. */
export function kindOf(cells, decimal) {
  const filled = cells.map((cell, index) => ({ cell: cell.trim(), index })).filter(({ cell }) => cell !== '');
  const values = filled.map(({ cell }) => cell);
  if (values.length === 0) return { kind: 'empty', odd: [] };
  const isDate = (value) => DATE.test(value);
  const isNumber = (value) => /\d/.test(value) && NUMBER.test(value) && !isDate(value);
  // One or a tenth may be off: a note, a dash for nothing, the word "Total".
  const most = (test) => values.filter((value) => !test(value)).length <= Math.max(values.length > 3 ? 1 : 0, values.length / 10);
  const odd = (test) => filled.filter(({ cell }) => !test(cell)).map(({ index }) => index);
  if (most(isDate)) {
    const orders = dateOrders(values.filter(isDate));
    if (orders.length > 0) return { kind: 'date', order: orders[0], unsure: orders.length > 1, odd: odd(isDate) };
  }
  if (most(isNumber)) {
    const numbers = values.filter(isNumber);
    if (numbers.some((value) => CODE.test(value) && !/[.,]/.test(value))) return { kind: 'code', odd: [] };
    const signs = decimalSigns(numbers);
    if (signs.length > 1) return { kind: 'text', odd: [], both: signs.map((sign) => numbers.find((value) => signOf(value) === sign)) };
    const unsure = signs.length === 0 && !decimal && numbers.some((value) => /[.,]/.test(value));
    return { kind: 'number', decimal: signs[0] ?? decimal, unsure, odd: odd(isNumber) };
  }
  return { kind: 'text', odd: [] };
}

/** What each column of a file holds. Where a column alone doesn't tell its decimal sign, the others of the file do. */
export function kindsOf({ columns, rows }) {
  const cells = columns.map((_, index) => rows.map((row) => row[index]));
  const kinds = cells.map((column) => kindOf(column));
  const signs = [...new Set(kinds.flatMap(({ decimal }) => decimal ?? []))];
  return signs.length === 1 ? kinds.map((found, index) => (found.unsure && found.kind === 'number' ? kindOf(cells[index], signs[0]) : found)) : kinds;
}

/** Why a column of numbers or dates can't be taken as such, as it would be wrong to add it up. */
export function doubtOf({ kind, both, unsure, odd }, cells) {
  if (both) return `writes decimals in two ways (${both.map((value) => `"${value}"`).join(' and ')})`;
  if (unsure) return kind === 'date' ? 'leaves open whether day or month comes first' : 'leaves open whether "1,234" is a thousand or a decimal';
  const signed = kind === 'number' && cells.find((cell) => SIGNED.test(cell));
  if (signed) return `carries a sign ("${signed.trim()}")`;
  return odd.length > 0 ? `also holds "${cells[odd[0]].trim()}"` : '';
}

/** Numbers and dates as such, in columns that hold nothing else; codes with leading zeros stay texts. A number with its currency gets a point for decimals. */
export function typed(cell, { kind, decimal, order, unsure, odd }) {
  const text = cell.trim();
  if (text === '') return null;
  if (kind === 'number' && !unsure && /\d/.test(text)) {
    return odd.length > 0 || SIGNED.test(text) ? withPoint(cell, decimal) : toNumber(text, decimal);
  }
  return kind === 'date' && !unsure && odd.length === 0 ? { date: toDate(text, order) } : cell;
}
