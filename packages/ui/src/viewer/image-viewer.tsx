/*
 * Hands its children an open function through context and mounts the dialog while a set of
 * pictures is held. Opening remembers the focused element before the dialog takes it; closing
 * drops the set, then gives the focus back.
 */
import { type ReactNode, useCallback, useRef, useState } from 'react';
import { ViewerContext, type ViewerCopy, type ViewerHost, type ViewerItem } from './context';
import { ImageViewerDialog } from './dialog';

interface OpenSet {
  items: ViewerItem[];
  start: number;
}

/** Gives every view inside it one full-window viewer for pictures. */
export function ImageViewer({ copy, host, children }: { copy: ViewerCopy; host?: ViewerHost; children?: ReactNode }) {
  const [set, setSet] = useState<OpenSet | null>(null);
  const opener = useRef<Element | null>(null);

  const open = useCallback((items: ViewerItem[], start: number) => {
    if (!items.length) return;
    opener.current = document.activeElement;
    // Among three items a start of 99 becomes 2, and -1 becomes 0.
    setSet({ items, start: Math.max(0, Math.min(start, items.length - 1)) });
  }, []);
  const close = useCallback(() => {
    setSet(null);
    // After the dialog is gone: a modal one keeps the focus inside itself.
    requestAnimationFrame(() => {
      // An opener that has left the page meanwhile is passed over.
      if (opener.current instanceof HTMLElement && opener.current.isConnected) opener.current.focus({ preventScroll: true });
    });
  }, []);

  return (
    <ViewerContext value={open}>
      {children}
      {set && <ImageViewerDialog {...set} copy={copy} host={host} onClose={close} />}
    </ViewerContext>
  );
}
