/** In narrow windows the chats stand in a drawer over the page. */
import { leave } from '@agent-vantle/ui';
import { type FocusEvent, type KeyboardEvent, useCallback, useLayoutEffect, useMemo, useState } from 'react';

const sidebar = () => document.getElementById('av-sidebar');

export function useDrawer() {
  const [open, setOpen] = useState(false);
  const show = useCallback(() => setOpen(true), []);
  const close = useCallback(() => setOpen(false), []);
  useLayoutEffect(() => {
    if (!open) return;
    const drawer = sidebar();
    drawer?.querySelector<HTMLElement>('.av-sb-close')?.focus();
    return () => void (drawer && leave(drawer));
  }, [open]);
  return useMemo(
    () => ({
      open,
      show,
      close,
      onKeyDown(event: KeyboardEvent) {
        if (!open || event.key !== 'Escape') return;
        event.stopPropagation();
        close();
      },
      /** What it covers can't be worked with: whoever goes on there has left it. */
      onFocus({ target }: FocusEvent) {
        if (open && target.closest('.av-main, .av-panel')) close();
      },
    }),
    [open, show, close],
  );
}
