/** Readers for what the engine sends: nothing here throws, and long texts are cut. */
import { record, text } from '@agent-vantle/contract/reading';

export type Fields = Record<string, unknown>;

export const PATH = 4096;
export const ID = 200;
export const LONGEST_TEXT = 200_000;

export const str = (value: unknown, limit = LONGEST_TEXT): string => text(value, limit);
/**
 * Numeric strings are not converted: "5" gives null, as do NaN and the infinities.
 */
export const num = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null);
/**
 * For sums and comparisons where a missing number may count as 0; num keeps the two apart.
 */
export const count = (value: unknown) => num(value) ?? 0;
/**
 * Gives a new array in each case, so callers may change it; without a limit all items are kept.
 */
export const list = (value: unknown, limit?: number): unknown[] => (Array.isArray(value) ? value.slice(0, limit) : []);
export const fields: (value: unknown) => Fields = record;
export const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
export const modelId = (value: unknown) => textOrNull(fields(value).id);
