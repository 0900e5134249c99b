/** Counts the numbered items of a list with lists inside it: each inner list begins at 1 again, the outermost where it says. */
import type { DocumentBlock, ListPlace } from './blocks';

export interface CountedItem extends ListPlace {
  text: string;
  /** Its number within its own list. */
  count: number;
  /** Which of the lists it belongs to, from 0; the outermost is 0. */
  list: number;
}

export function countedItems({ items, ordered, places, start = 1 }: Extract<DocumentBlock, { type: 'list' }>): CountedItem[] {
  const open: { count: number; list: number }[] = [];
  let lists = 0;
  return items.map((text, index) => {
    const place = places?.[index] ?? { level: 0, ordered };
    open.length = Math.min(open.length, place.level + 1);
    open[place.level] ??= { count: place.level === 0 ? start - 1 : 0, list: lists++ };
    const own = open[place.level]!;
    return { ...place, text, count: ++own.count, list: own.list };
  });
}
