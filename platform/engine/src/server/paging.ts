/*
 * Cuts a list of rows into pages and names where the next one begins. With rows m3, m2, m1 and a
 * limit of 2, the first page ends at m2 and gives the cursor `desc.m2`; the second finds m2 at
 * index 1, starts at 2 and returns m1 without a cursor.
 */
import { Refusal } from '../refusal';

export interface Page<T> {
  data: T[];
  cursor: { next?: string };
}

const limitOf = (query: URLSearchParams, fallback: number) => {
  // An empty `limit` reads as 0 and is refused; one above 1000 is lowered without complaint.
  const limit = Number(query.get('limit') ?? fallback);
  if (!Number.isInteger(limit) || limit < 1) throw new Refusal(400, '"limit" must be a whole number above 0.');
  return Math.min(limit, 1000);
};

/** The order is the first page's; a cursor names the last row given, so that new rows shift nothing. */
export function pageOf<T extends { id: string }>(rows: readonly T[], query: URLSearchParams): Page<T> {
  const cursor = query.get('cursor');
  const limit = limitOf(query, 200);
  let order = query.get('order') ?? 'desc';
  let after: string | undefined;
  if (cursor) [order, after] = cursor.split('.') as [string, string];
  if (order !== 'asc' && order !== 'desc') throw new Refusal(400, cursor ? 'The cursor is not valid.' : '"order" must be asc or desc.');
  const ordered = order === 'desc' ? rows.toReversed() : rows;
  // A row that isn't found gives -1 + 1 = 0, which the next line tells apart from a real start,
  // since that is at least 1.
  const start = after ? ordered.findIndex((row) => row.id === after) + 1 : 0;
  if (after && !start) throw new Refusal(400, 'The cursor is no longer valid: that message was removed.');
  const data = ordered.slice(start, start + limit);
  return { data, cursor: start + limit < ordered.length ? { next: `${order}.${data.at(-1)!.id}` } : {} };
}

export const rowLimit = limitOf;
