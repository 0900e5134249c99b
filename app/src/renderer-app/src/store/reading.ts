/** How views read the store: through a selector, drawn again only when what it gives has changed. */
import { useMemo, useRef, useSyncExternalStore } from 'react';
import type { Page } from './page';
import { type ChatState, chatOf, type State } from './slices';

export function shallowEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null || Array.isArray(a) !== Array.isArray(b)) return false;
  const keys = Object.keys(a);
  if (keys.length !== Object.keys(b).length) return false;
  return keys.every((key) => Object.hasOwn(b, key) && Object.is((a as Record<string, unknown>)[key], (b as Record<string, unknown>)[key]));
}

/** Keeps giving the last result while new ones hold the same; without it a selector that builds a list would redraw forever. */
export function stableReader<T>(read: () => T): () => T {
  let last: { value: T } | undefined;
  return () => {
    const value = read();
    if (!last || !shallowEqual(last.value, value)) last = { value };
    return last.value;
  };
}

export function createUseStore(page: Pick<Page, 'getState' | 'subscribe'>) {
  function useStore<T>(selector: (state: State) => T): T {
    const newest = useRef(selector);
    newest.current = selector;
    const read = useMemo(() => stableReader(() => newest.current(page.getState())), []);
    return useSyncExternalStore(page.subscribe, read);
  }
  /** Reads one chat's record; that of a new chat for null. */
  const useChat = <T>(chatId: string | null, selector: (chat: ChatState) => T): T => useStore((state) => selector(chatOf(state, chatId)));
  return { useStore, useChat };
}
