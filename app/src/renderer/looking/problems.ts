/** What the page scripts say about a page. */
export interface Item {
  selector: string;
  detail: string;
}

export interface Problem {
  kind: string;
  message: string;
  count?: number;
  items?: Item[];
}

const MAX_ITEMS = 8;

/** Nothing for an empty list. */
export function problem(kind: string, message: string, items: Item[]): Problem[] {
  return items.length > 0 ? [{ kind, message, count: items.length, items: items.slice(0, MAX_ITEMS) }] : [];
}
