/** The cells of a workbook as text. */
import type { Cell } from 'exceljs';
import { format, getFormatInfo, isDateFormat } from 'numfmt';
import { DAYS_TO_1904, fromSerial, toSerial } from './formulas/functions';
import { fromFile } from './formulas/text';

const AFTER_LAST_DAY = 2_958_466;
const ADDED_HOURS = /\[(?:h+|m+|s+)\]/i;

/** The same everywhere, whatever the format: 2026-01-31, 2026-01-31 08:30, 08:30. Hours that are added up go past a day. */
export function dayText(serial: number, code = ''): string {
  const isDay = Math.abs(serial) >= 1 && getFormatInfo(code).type !== 'time';
  // Programs show only ### for a day before 1900 or after 9999.
  if (isDay && (serial < 0 || serial >= AFTER_LAST_DAY)) return plainNumber(serial);
  if (isDay)
    return fromSerial(serial)
      .toISOString()
      .slice(0, 19)
      .replace('T', ' ')
      .replace(/ 00:00:00$|:00$/, '');
  const seconds = Math.round(Math.abs(serial) * 86_400) % (ADDED_HOURS.test(code) ? Number.POSITIVE_INFINITY : 86_400);
  const [hours, minutes, rest] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60].map((part) => String(part).padStart(2, '0'));
  return `${serial < 0 ? '-' : ''}${hours}:${minutes}${rest === '00' ? '' : `:${rest}`}`;
}

/** As programs show it: 0.1 + 0.2 is 0.3. */
export const plainNumber = (value: number): string => String(Number(value.toPrecision(15)));

const WORDS = /[^\d\s.,'’()+\-−–▲△▼]+/g;
/** Digits as amounts have them; postcodes, telephone numbers and fractions look different. */
const AMOUNT = /^\D*?(?:[1-9]\d{0,2}(?:[.,'’ \u00a0\u202f]\d{2,3})+|0|[1-9]\d*)?(?:[.,]\d+)?\D*$/;

/** A number with what only its cell's format says of it: "120.5 €", "19%", "01067". `shown` is how the workbook displays it. */
export function figureText(value: number, shown: string): string {
  const plain = plainNumber(value);
  const seen = shown.trim();
  if (!seen || /\dE[+-]?\d/i.test(seen)) return plain;
  if (/^0\d+$/.test(seen) && Number(seen) === value) return seen;
  const digits = seen.replace(/\D/g, '');
  const words = seen.match(WORDS) ?? [];
  const isShown = (amount: number) =>
    Array.from(digits, (_, places) => 10 ** -places).some((unit) => Math.abs(Number(digits) * unit - Math.abs(amount)) <= unit * 0.501);
  if (words.join() === '%' && isShown(value * 100)) return `${plainNumber(value * 100)}%`;
  // Accounts show nothing as "- €".
  const isAmount = (AMOUNT.test(seen) && isShown(value)) || (value === 0 && /^\W*[-–]\W*$/u.test(seen));
  const isTurned = value > 0 && /[-−(]\D*\d/.test(seen);
  // Millions may be shown as "1.3 M", and 1 as "yes".
  if (words.length > 1 || !isAmount || isTurned) return `${plain} (shown as "${seen}")`;
  const [word = ''] = words;
  return (seen.search(/\d/) > seen.indexOf(word) ? [word, plain] : [plain, word]).join(' ').trim();
}

/** Some workbooks tell a negative amount by its red colour alone, which words don't have. */
export const withSign = (value: number, shown: string): string =>
  value < 0 && /^[\d.,'’\s\p{Sc}%]*[1-9][\d.,'’\s\p{Sc}%]*$/u.test(shown) ? `-${shown.trim()}` : shown;

/** A number as its cell's format displays it. */
export function shownNumber(value: number, code: string, since1904 = false): string {
  const { type } = getFormatInfo(code);
  try {
    if (value < 0 && ADDED_HOURS.test(code)) {
      // The library counts minutes below zero from the hour before.
      const [first, below = `-${first}`] = code.split(';').filter((part) => !part.includes('@'));
      return format(below, -value);
    }
    if (/^(?:general|@)?$/i.test(code) && Number.isSafeInteger(value)) return String(value); // an article's or account's number, not 4.00638E+12
    return isDateFormat(code) ? format(code, type !== 'time' && since1904 ? value + DAYS_TO_1904 : value) : withSign(value, format(code, value));
  } catch {
    return plainNumber(value); // a format that no program can read
  }
}

/** A cell's number as it reads the same everywhere: dates and times as such, amounts with their currency. */
export function numberText(value: number, code: string, since1904 = false): string {
  if (!isDateFormat(code)) return figureText(value, shownNumber(value, code));
  return dayText(since1904 && value >= 1 && getFormatInfo(code).type !== 'time' ? value + DAYS_TO_1904 : value, code);
}

export function cellText(value: unknown): string {
  if (value === null || value === undefined) return '';
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? '' : dayText(toSerial(value));
  if (typeof value !== 'object') return String(value);
  const { formula, sharedFormula, result, richText, text, error } = value as Record<string, unknown>;
  const written = formula === undefined && sharedFormula === undefined ? undefined : fromFile(String(formula ?? sharedFormula));
  if (written !== undefined) return result === undefined || result === null ? `=${written}` : `${cellText(result)} (=${written})`;
  if (Array.isArray(richText)) return richText.map((run: { text?: unknown }) => String(run.text ?? '')).join('');
  if (text !== undefined) return cellText(text);
  return error === undefined ? JSON.stringify(value) : String(error);
}

/** A formula shared by several cells is stored once; this is what it says in its own cell, with its result even when that is zero. */
export function cellValueOf(cell: Cell): unknown {
  // The library repeats the first cell's value in every cell merged with it.
  if (cell.isMerged && cell.master !== cell) return null;
  const { value } = cell;
  const calculated = value !== null && typeof value === 'object' && ('formula' in value || 'sharedFormula' in value);
  return calculated ? { formula: cell.formula, ...(cell.result !== undefined && { result: cell.result }) } : value;
}

/** A cell as the workbook displays it. */
export function shownText(cell: Cell): string {
  const value = cellValueOf(cell);
  const result = value !== null && typeof value === 'object' && 'formula' in value && 'result' in value ? (value.result ?? value) : value;
  if (typeof result !== 'number' && !(result instanceof Date)) return typeof result === 'boolean' ? String(result).toUpperCase() : cellText(result);
  try {
    return format(cell.numFmt || 'General', result);
  } catch {
    return cellText(result); // a format that no program can read
  }
}
