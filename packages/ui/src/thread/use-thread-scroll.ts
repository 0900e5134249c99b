/** Keeps the nearest scrolling area at the end of the thread while the person is there, and in its place when rows come above. */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { UiRow } from '../rows';
import { steerScroll, type ThreadScroll } from './scrolling';

const isVisible = (row: UiRow) => row.kind === 'user' || row.kind === 'error' || row.kind === 'custom' || (row.kind === 'assistant' && row.text !== '');

const areaOf = (content: HTMLElement) => content.closest<HTMLElement>('.av-thread-scroll');

/** `anchor` is the row that was first at first: what comes above it is neither news nor sent. */
export function useThreadScroll(rows: readonly UiRow[], anchor: string | undefined) {
  const content = useRef<HTMLDivElement>(null);
  const room = useRef<HTMLDivElement>(null);
  const scroll = useRef<ThreadScroll>(null);
  const [place, setPlace] = useState({ away: false, news: false });
  useLayoutEffect(() => {
    const container = areaOf(content.current!);
    if (!container) return;
    const asked = content.current!.getElementsByClassName('av-ask');
    scroll.current = steerScroll({
      container,
      content: content.current!,
      room: room.current!,
      // Only the last stretch holds it, and a long thread has thousands of elements.
      lastSent: () => content.current!.querySelector('.av-thread__stretch:not(.is-earlier)')?.querySelector('[data-last-user]') ?? null,
      question: () => [...asked].findLast((card) => !card.closest('.av-answered__card')) ?? null,
      onChange: (away, news) => setPlace({ away, news }),
    });
    return () => scroll.current?.stop();
  }, []);
  useLayoutEffect(() => {
    let items = 0;
    const sent: string[] = [];
    for (let index = rows.length - 1; index >= 0; index--) {
      const row = rows[index]!;
      if (isVisible(row)) items++;
      if (row.kind === 'user') sent.push(row.id);
      if (row.id === anchor) break;
    }
    scroll.current?.show(items, sent.reverse());
  }, [rows, anchor]);
  const toEnd = useCallback(() => scroll.current?.toEnd(), []);
  return { content, room, place, toEnd };
}

const AHEAD = 1_500;

/** Asks for earlier rows before the person has reached the first one. `first` is the id of the first row. */
export function useEarlierRows(first: string | undefined, onEarlier: (() => void) | undefined) {
  const edge = useRef<HTMLDivElement>(null);
  const wasFirst = useRef<{ id: string | undefined; element: Element | null }>({ id: undefined, element: null });
  // At each drawing: the element of a stretch is another one once it is drawn.
  useLayoutEffect(() => {
    const { id, element } = wasFirst.current;
    const area = first !== id && element?.isConnected && areaOf(edge.current!);
    // At its very top, the browser would not keep the view in its place.
    const now = edge.current!.nextElementSibling;
    if (area && area.scrollTop === 0) area.scrollTop = element.getBoundingClientRect().top - now!.getBoundingClientRect().top;
    wasFirst.current = { id: first, element: now };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: with a new first row the next page is wanted, if that is still near
  useEffect(() => {
    if (!edge.current || !onEarlier || typeof IntersectionObserver === 'undefined') return;
    const look = new IntersectionObserver(([entry]) => entry?.isIntersecting && onEarlier(), { root: areaOf(edge.current), rootMargin: `${AHEAD}px 0px` });
    look.observe(edge.current);
    return () => look.disconnect();
  }, [first, onEarlier]);
  return edge;
}
