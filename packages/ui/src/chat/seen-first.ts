import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { takeFocus } from '../focus';

/** What is pressed in this time was aimed at whatever stood there before. */
export const UNSEEN_MS = 500;

/**
 * For a card that gives leave: nobody answers it before they can have seen it. It takes the focus itself, unless the
 * person is writing, so that a key already on its way down presses none of its buttons.
 */
export function useSeenFirst<T extends HTMLElement>(): { card: RefObject<T | null>; unseen: boolean } {
  const card = useRef<T>(null);
  const [unseen, setUnseen] = useState(true);
  useLayoutEffect(() => takeFocus(card.current), []);
  useEffect(() => {
    const timer = setTimeout(setUnseen, UNSEEN_MS, false);
    return () => clearTimeout(timer);
  }, []);
  return { card, unseen };
}
