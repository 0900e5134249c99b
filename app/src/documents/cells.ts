/** The cells of a workbook as text. */
import type { Cell } from 'exceljs';
import { format } from 'numfmt';
import { fromFile } from './formulas/text';

export function cellText(value: unknown): string {
  if (value === null || value === undefined) return '';
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? '' : value.toISOString().replace(/T00:00:00\.000Z$/, '');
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
