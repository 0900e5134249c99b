import { useCallback, useEffect, useRef, useState } from 'react';
import { copyText } from './copy-text';

const SHOWN_MS = 1600;

/** Copies a text and says for a moment that it did. A refused copy changes nothing. */
export function useCopied(): [copied: boolean, copy: (text: string) => Promise<void>] {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = useCallback(async (text: string) => {
    clearTimeout(timer.current);
    try {
      await copyText(text);
    } catch {
      setCopied(false); // The button stays as it is: the person sees that nothing was copied.
      return;
    }
    setCopied(true);
    timer.current = setTimeout(() => setCopied(false), SHOWN_MS);
  }, []);
  return [copied, copy];
}
