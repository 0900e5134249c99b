/** Checks what a previewed page says about a picked element: the page is a stranger. */

import type { PreviewSelection } from '@agent-vantle/contract';
import { record } from '@agent-vantle/contract/reading';

/**
 * One step names a lower-case tag and its place among its kind, such as `div:nth-of-type(2)`.
 */
const STEP = '[a-z][a-z0-9-]{0,39}:nth-of-type\\(\\d+\\)';
/**
 * One to eight steps from end to end, so `main:nth-of-type(1) > p:nth-of-type(3)` passes while
 * classes, ids and attributes don't.
 */
const SELECTOR = new RegExp(`^${STEP}(?: > ${STEP}){0,7}$`);

export function selectionData(value: unknown): PreviewSelection | null {
  const { tag, selector, text, rect } = record(value);
  const { x, y, width, height } = record(rect);
  const texts = typeof tag === 'string' && typeof selector === 'string' && typeof text === 'string';
  if (!texts || !/^[a-z][a-z0-9-]{0,39}$/.test(tag) || selector.length > 1200 || !SELECTOR.test(selector) || text.length > 600) return null;
  const numbers = [x, y, width, height];
  // NaN fails the comparison too, and so do infinite values.
  if (!numbers.every((entry): entry is number => typeof entry === 'number' && Math.abs(entry) <= 100_000)) return null;
  const [left, top, wide, high] = numbers as [number, number, number, number];
  // A position may be negative, a size may not.
  return wide < 0 || high < 0 ? null : { tag, selector, text, rect: { x: left, y: top, width: wide, height: high } };
}
