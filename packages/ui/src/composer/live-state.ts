import { type RefObject, useCallback, useRef, useState } from 'react';

type Change<T> = T | ((now: T) => T);

/** State whose newest value can also be read between two drawings, by uploads, timers and the page's end. */
export function useLiveState<T extends string | readonly unknown[]>(initial: T): [T, (change: Change<T>) => void, Readonly<RefObject<T>>] {
  const [drawn, draw] = useState<T>(initial);
  const live = useRef<T>(initial);
  const set = useCallback((change: Change<T>) => {
    live.current = typeof change === 'function' ? change(live.current) : change;
    draw(live.current);
  }, []);
  return [drawn, set, live];
}
