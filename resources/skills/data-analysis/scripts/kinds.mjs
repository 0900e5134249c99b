// Finds out what the cells of a column are: numbers, dates or texts, and how they are written.

/** Digits with a point or comma for decimals, or grouped by thousands: "1,234.50", "1.234,50", "1 234,5", "(12)", "€ 5", "12 %". */
const NUMBER = /^\(?[-+−]?\s*(?:[$€£¥₹]|[A-Z]{3}\s)?\s*[-−]?(?:\d{1,3}(?:[.,' \u00a0\u202f’]\d{3})+|\d+)?(?:[.,]\d+)?\s*(?:[$€£¥₹%]|[A-Z]{3})?-?\)?$/;

const CODE = /^\+?0\d|^\d{16,}$/;

/** How a column writes decimals: the first cell that leaves no doubt decides. */
export function decimalSign(values) {
  for (const value of values) {
    const signs = value.replace(/[^.,]/g, '');
    const last = signs.at(-1);
    if (!last) continue;
    const after = value.slice(value.lastIndexOf(last) + 1).replace(/\D/g, '').length;
    if (new Set(signs).size === 2) return last;
    if (signs.length > 1) return last === ',' ? '.' : ',';
    if (after !== 3) return last;
  }
  return null;
}

export function toNumber(value, decimal) {
  const digits = value.replace(/[^\d.,]/g, '');
  const normal = decimal === ',' ? digits.replaceAll('.', '').replace(',', '.') : digits.replaceAll(',', '');
  const amount = Number(normal);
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

/** What a column holds. `odd` are the positions of the few cells that don't fit the rest. */
export function kindOf(cells) {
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
    const decimal = decimalSign(numbers);
    const unsure = decimal === null && numbers.some((value) => /[.,]/.test(value));
    return { kind: 'number', decimal: decimal ?? '.', unsure, odd: odd(isNumber) };
  }
  return { kind: 'text', odd: [] };
}
