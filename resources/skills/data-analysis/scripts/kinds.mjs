// Finds out what the cells of a column are: numbers, dates or texts, and how they are written.
// A cell is a text, a number, { date } or null; only workbooks and JSON files know the second and third.
import { dateOf, numberOf, readsBack } from './build/tables.mjs';

/** Digits with their sign, currency or unit: "1.234,50", "(12)", "€ 5", "12 %", "-R$ 1.500,00", "5-". */
const FIGURE =
  /^(\(?[-+−]?)\s*(?:\p{L}{0,3}\p{Sc}|\p{L}{2,3}\.?\s)?\s*([-−]?)\s*(\d(?:[\d.,'’ \u00a0\u202f]*\d)?|[.,]\d+)\s*(?:\p{Sc}|%|[A-Z]{3}|(?<=\s)\p{L}{1,3}\.?)?(-?)\)?$/u;
/** Without its currency or percent sign a number would mean something else. */
const SIGNED = /[%\p{Sc}\p{L}]/u;
const CODE = /^\+?0\d[\d ]*$|^\d{16,}$/;
/** Grouped by plain blanks, an amount looks like a telephone number. */
const PHONE = /^\+.*\d \d|^\d{1,3}(?: \d{3}){2,}$/;
const SHORT_YEAR = /^\d{1,2}([-./])\d{1,2}\1\d{2}$/;
const SIGNS = ['.', ','];
const ORDERS = ['ymd', 'dmy', 'mdy'];

export const textOf = (cell) => (cell === null ? '' : String(cell.date ?? cell));
const digitsOf = (text) => FIGURE.exec(text.trim())?.[3] ?? '';
/** What digits mean with each sign before the decimals. */
const readings = (digits) => SIGNS.map((decimal) => numberOf(digits, { decimal }));

/** The number in a cell, when its column writes decimals with this sign. */
export function toNumber(cell, decimal) {
  if (typeof cell === 'number') return cell;
  const [, before = '', minus, digits = '', after] = FIGURE.exec(cell.trim()) ?? [];
  const amount = numberOf(digits, { decimal });
  return amount !== undefined && (/[-−(]/.test(before) || minus || after) ? -amount : amount;
}
export const toDate = (cell, order) => cell.date ?? dateOf(cell.trim(), { order });

const isNumber = (cell) => typeof cell === 'number' || (typeof cell === 'string' && readings(digitsOf(cell)).some((value) => value !== undefined));
const isDate = (cell) => cell.date !== undefined || (typeof cell === 'string' && ORDERS.some((order) => toDate(cell, order) !== undefined));

function numberKind(cells, odd, known) {
  const texts = cells.filter((cell) => typeof cell === 'string');
  const digits = texts.map(digitsOf);
  const values = digits.map(readings);
  /** The first text that can't be read with each sign. */
  const against = SIGNS.map((_, sign) => texts[values.findIndex((value) => value[sign] === undefined)]);
  const signs = SIGNS.filter((_, sign) => against[sign] === undefined);
  if (signs.length === 0) return { kind: 'text', odd: [], both: against };
  const isOpen = signs.length > 1 && values.some(([point, comma]) => point !== comma);
  const decimal = isOpen ? known : signs.length === 1 ? signs[0] : undefined;
  return {
    kind: 'number',
    decimal,
    odd,
    unsure: isOpen && !known,
    uneven: !readsBack(digits, decimal ?? '.') && [...digits].sort((a, b) => a.length - b.length),
    phone: texts.find((text) => PHONE.test(text.trim())),
  };
}

/** What a column holds. `odd` are the positions of the few cells that don't fit the rest; `known` is the decimal sign of the file's other columns. */
export function kindOf(cells, known) {
  const filled = cells.map((cell, index) => ({ cell, index })).filter(({ cell }) => textOf(cell).trim() !== '');
  const values = filled.map(({ cell }) => cell);
  if (values.length === 0) return { kind: 'empty', odd: [] };
  // One or a tenth may be off: a note, a dash for nothing, the word "Total".
  const allowed = Math.max(values.length > 3 ? 1 : 0, values.length / 10);
  /** The cells that pass, unless too many don't: long columns are left as soon as that is certain. */
  const most = (test) => {
    const odd = [];
    const fitting = [];
    for (const { cell, index } of filled) {
      if (test(cell)) fitting.push(cell);
      else if (odd.push(index) > allowed) return undefined;
    }
    return { fitting, odd };
  };
  const days = most(isDate);
  if (days) {
    const dates = days.fitting;
    const orders = ORDERS.filter((order) => dates.every((cell) => toDate(cell, order) !== undefined));
    const isOpen = orders.length > 1 && dates.some((cell) => toDate(cell, orders[0]) !== toDate(cell, orders[1]));
    if (orders.length > 0) return { kind: 'date', order: orders[0], unsure: isOpen, odd: days.odd };
  }
  const isShort = (cell) => typeof cell === 'string' && SHORT_YEAR.test(cell.trim());
  if (most(isShort)) return { kind: 'text', odd: [], short: values.find(isShort) };
  const isCode = (cell) => typeof cell === 'string' && CODE.test(cell.trim());
  if (values.some(isCode) && most((cell) => isCode(cell) || isNumber(cell))) return { kind: 'code', odd: [] };
  const numbers = most(isNumber);
  return numbers ? numberKind(numbers.fitting, numbers.odd, known) : { kind: 'text', odd: [] };
}

/** What each column of a file holds. Where a column alone doesn't tell its decimal sign, the others of the file do. */
export function kindsOf({ columns, rows }) {
  const cells = columns.map((_, index) => rows.map((row) => row[index]));
  const kinds = cells.map((column) => kindOf(column));
  const signs = [...new Set(kinds.flatMap(({ decimal }) => decimal ?? []))];
  return signs.length === 1 ? kinds.map((found, index) => (found.unsure && found.kind === 'number' ? kindOf(cells[index], signs[0]) : found)) : kinds;
}

/** Why a column of numbers or dates can't be taken as such, as it would be wrong to add it up. */
export function doubtOf({ kind, both, unsure, uneven, phone, short, odd }, cells) {
  const quoted = (texts) => texts.map((text) => `"${text}"`).join(' and ');
  if (both) return `writes decimals in two ways (${quoted(both)})`;
  if (unsure) return kind === 'date' ? 'leaves open whether day or month comes first' : 'leaves open whether "1,234" is a thousand or a decimal';
  if (phone) return `may hold telephone numbers ("${phone.trim()}")`;
  if (uneven) return `writes decimals unevenly, as item numbers do (${quoted([uneven[0], uneven.at(-1)])})`;
  if (short) return `leaves the century of its years open ("${short.trim()}")`;
  if (odd.length > 0) return `also holds "${textOf(cells[odd[0]]).trim()}"`;
  const signed = kind === 'number' && cells.find((cell) => typeof cell === 'string' && SIGNED.test(cell));
  return signed ? `carries a sign ("${signed.trim()}")` : '';
}

/** A cell of a column without doubt, as a number or date where it holds such. */
export function typed(cell, { kind, decimal, order }) {
  if (textOf(cell).trim() === '') return null;
  if (kind === 'number') return toNumber(cell, decimal);
  // Of postcodes in a workbook only those with a zero in front are texts.
  if (kind === 'code') return textOf(cell);
  return kind === 'date' ? { date: toDate(cell, order) } : cell;
}
