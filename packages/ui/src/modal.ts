import { type RefObject, useLayoutEffect, useRef } from 'react';

/** Opens a drawn `dialog` element modally for as long as it is drawn, and gives the focus back afterwards. */
export function useModal(focusFirst?: RefObject<HTMLElement | null>): RefObject<HTMLDialogElement | null> {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const element = dialog.current!;
    try {
      element.showModal();
    } catch {
      element.setAttribute('open', ''); // Where no modal dialog can open, it still shows.
    }
    focusFirst?.current?.focus({ preventScroll: true });
    return () => {
      if (element.open) element.close?.();
    };
  }, [focusFirst]);
  return dialog;
}
