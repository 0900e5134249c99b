/** In narrow windows the chats stand in a drawer over the page. */
import { type KeyboardEvent, useCallback, useMemo, useState } from 'react';

export function useDrawer() {
  const [open, setOpen] = useState(false);
  const show = useCallback(() => {
    setOpen(true);
    // It can take the focus only once it shows.
    requestAnimationFrame(() => document.querySelector<HTMLElement>('.av-sb-close')?.focus());
  }, []);
  const close = useCallback(() => setOpen(false), []);
  return useMemo(
    () => ({
      open,
      show,
      close,
      onKeyDown(event: KeyboardEvent) {
        if (!open || event.key !== 'Escape') return;
        event.stopPropagation();
        close();
        document.querySelector<HTMLElement>('.av-topbar__menu')?.focus();
      },
    }),
    [open, show, close],
  );
}
