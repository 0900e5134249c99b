/** A list of equally high rows, of which only those near the view are drawn: a year's chats are thousands. */
import { type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';

/** Where a row stands among all, for the eye and for screen readers. */
export interface RowPlace {
  'aria-setsize': number;
  'aria-posinset': number;
  'data-row': string;
  style?: { marginBlockStart: number };
}

export interface ListFrame {
  id?: string;
  /** An item that follows the rows. */
  last?: ReactNode;
}

interface RowListProps<Row> extends ListFrame {
  rows: readonly Row[];
  children(row: Row, place: RowPlace): ReactNode;
}

interface Shown {
  from: number;
  to: number;
  /** Of one row; 0 where nothing is laid out. */
  height: number;
  /** The row that has the focus. */
  focused?: string;
}

const AHEAD = 600;
/** Rows come and go in groups, not at each pixel. */
const STEP = 8;

function near(list: HTMLElement, count: number, known: number): Shown {
  const height = list.querySelector('.av-chatrow__open')?.getBoundingClientRect().height || known;
  const area = list.closest('nav')?.getBoundingClientRect();
  if (!height || !area) return { from: 0, to: count, height };
  const { top } = list.getBoundingClientRect();
  const rowAt = (place: number, round: (steps: number) => number) => Math.max(0, Math.min(count, round((place - top) / height / STEP) * STEP));
  const row = list.contains(document.activeElement) ? document.activeElement!.closest<HTMLElement>('[data-row]') : null;
  return { from: rowAt(area.top - AHEAD, Math.floor), to: rowAt(area.bottom + AHEAD, Math.ceil), height, focused: row?.dataset.row };
}

/** What has the focus stays wherever the view goes, with its neighbours for the Tab key. */
function drawnRows<Row extends { id: string }>(rows: readonly Row[], { from, to, focused }: Shown): number[] {
  const drawn = rows.slice(from, to).map((_, index) => from + index);
  const kept = focused === undefined ? -1 : rows.findIndex(({ id }) => id === focused);
  if (kept < 0) return drawn;
  const around = [kept - 1, kept, kept + 1].filter((index) => rows[index] && !drawn.includes(index));
  return [...drawn, ...around].sort((a, b) => a - b);
}

export function RowList<Row extends { id: string }>({ rows, id, last, children }: RowListProps<Row>) {
  const list = useRef<HTMLUListElement>(null);
  const [shown, setShown] = useState<Shown>({ from: 0, to: STEP, height: 0 });
  const count = rows.length;
  const look = useCallback(() => {
    const next = near(list.current!, count, shown.height);
    if (Object.entries(next).some(([key, value]) => shown[key as keyof Shown] !== value)) setShown(next);
  }, [count, shown]);

  // At each drawing: what stands above may have grown or shrunk.
  useLayoutEffect(look);
  useEffect(() => {
    const area = list.current!.closest('nav');
    // Within the same frame, or the view would show the gap first.
    const onScroll = () => flushSync(look);
    area?.addEventListener('scroll', onScroll, { passive: true });
    window.addEventListener('resize', look);
    return () => {
      area?.removeEventListener('scroll', onScroll);
      window.removeEventListener('resize', look);
    };
  }, [look]);

  const drawn = drawnRows(rows, shown);
  const below = count - 1 - (drawn.at(-1) ?? -1);
  return (
    <ul id={id} ref={list}>
      {drawn.map((index, position) => {
        const gap = index - (drawn[position - 1] ?? -1) - 1;
        return children(rows[index]!, {
          'aria-setsize': count + (last ? 1 : 0),
          'aria-posinset': index + 1,
          'data-row': rows[index]!.id,
          ...(gap > 0 && { style: { marginBlockStart: gap * shown.height } }),
        });
      })}
      {below > 0 && <li aria-hidden style={{ blockSize: below * shown.height }} />}
      {last && (
        <li aria-setsize={count + 1} aria-posinset={count + 1}>
          {last}
        </li>
      )}
    </ul>
  );
}
