import { type RefObject, useEffect, useRef } from 'react';

const isWriting = () => document.activeElement?.matches('input, textarea, [contenteditable]') ?? false;

/**
 * The element takes the focus when it is first shown, unless the person is writing:
 * their next Space or Enter would press a button they haven't read.
 */
export function useFocusOnShow<T extends HTMLElement>(): RefObject<T | null> {
  const element = useRef<T>(null);
  useEffect(() => {
    if (!isWriting()) element.current?.focus({ preventScroll: true });
  }, []);
  return element;
}
