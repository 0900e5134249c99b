/** A text becomes a number or a date only where it can be read one way; otherwise it stays the text that stands there. */

export type DecimalSign = '.' | ',';
export type DayOrder = 'ymd' | 'dmy' | 'mdy';

/** What is known of how a source writes: from its language, or from its other figures. */
export interface Habits {
  decimal?: DecimalSign;
  order?: DayOrder;
}

/** Thousands in groups, as in 1,234,567 or the Indian 12,34,567. */
function isGrouped(digits: string): boolean {
  const [first = '', ...groups] = digits.split(/\D/);
  const middle = groups.slice(0, -1);
  const isEven = middle.every(({ length }) => length === middle[0]?.length && (length === 2 || length === 3));
  return groups.at(-1)?.length === 3 && /^[1-9]\d{0,2}$/.test(first) && isEven && new Set(digits.match(/\D/g)).size === 1;
}

/** The value of digits when this sign stands before their decimals; "12,50" has none with a point, and "01067" is a code. */
function valueWith(digits: string, decimal: DecimalSign): number | undefined {
  const at = digits.lastIndexOf(decimal);
  const [whole, decimals] = at < 0 ? [digits, ''] : [digits.slice(0, at), digits.slice(at + 1)];
  if (whole.includes(decimal) || /\D/.test(decimals)) return undefined;
  if (/^(?:0|[1-9]\d*)?$/.test(whole)) return Number(`${whole}.${decimals}`);
  return isGrouped(whole) ? Number(`${whole.replace(/\D/g, '')}.${decimals}`) : undefined;
}

/** Digits with nothing but the signs between them: "1.234,50", "1'200", "12,34,567". "24.000" is a thousand times as much in German as in English. */
export function numberOf(digits: string, { decimal }: Habits = {}): number | undefined {
  // A computer's number holds no more than 15 digits for certain.
  if (!/\d$/.test(digits) || (digits.length > 15 && digits.replace(/\D/g, '').length > 15)) return undefined;
  if (decimal) return valueWith(digits, decimal);
  const [point, comma] = [valueWith(digits, '.'), valueWith(digits, ',')];
  return point === undefined || comma === undefined || point === comma ? (point ?? comma) : undefined;
}

const DATE = /^(\d{1,4})([-./])(\d{1,2})\2(\d{1,4})(?:(?:T|,? +)(\d{1,2}):(\d{2})(?::(\d{2})(?:\.0+)?)?(?: ?([ap])\.?m\.?)?)?$/i;

/** A day, with its time where it has one: "2026-01-31", "2026-01-31 14:30". A year of two digits leaves the century open. */
export function dateOf(text: string, { order }: Habits = {}): string | undefined {
  const [, first = '', sign, second = '', third = '', hour, minute, seconds, half] = DATE.exec(text) ?? [];
  if (!first) return undefined;
  // With points between them the day comes first everywhere.
  const orders: DayOrder[] = first.length === 4 ? ['ymd'] : sign === '.' ? ['dmy'] : ['dmy', 'mdy'];
  let date: string | undefined;
  for (const each of orders) {
    if (order && order !== each) continue;
    const [year, month, day] = each === 'ymd' ? [first, second, third] : each === 'dmy' ? [third, second, first] : [third, first, second];
    const found = new Date(Date.UTC(Number(year), Number(month) - 1, Number(day)));
    // A thirtieth of February would become the second of March.
    if (year.length !== 4 || found.getUTCMonth() !== Number(month) - 1 || found.getUTCDate() !== Number(day)) continue;
    const written = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
    if (date && date !== written) return undefined;
    date = written;
  }
  if (!date || hour === undefined) return date;
  if (Number(hour) > (half ? 12 : 23) || (half && hour === '0') || Number(minute) > 59 || Number(seconds ?? 0) > 59) return undefined;
  const hours = half ? (Number(hour) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour);
  return `${date} ${String(hours).padStart(2, '0')}:${minute}${seconds && seconds !== '00' ? `:${seconds}` : ''}`;
}

/** Whether numbers can be written again from their values. Item numbers can't: "1.2" stands beside "1.20". Many programs write "1.0" beside "0.25". */
export function readsBack(digits: readonly string[], decimal: DecimalSign): boolean {
  const decimals = digits.map((each) => each.split(decimal)[1] ?? '');
  return new Set(decimals.map(({ length }) => length)).size <= 1 || decimals.every((each) => !each.endsWith('0') || each === '0');
}
