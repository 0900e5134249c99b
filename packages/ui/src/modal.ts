import { type RefObject, useLayoutEffect, useRef } from 'react';

/** A closing dialog gives a text field its focus back, but not its caret: what is typed next would be lost. */
function caretKeeper(): () => void {
  const field = document.activeElement;
  if (!(field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement)) return () => {};
  const { selectionStart, selectionEnd } = field;
  return () => {
    if (selectionStart !== null && document.activeElement === field) field.setSelectionRange(selectionStart, selectionEnd);
  };
}

/** Opens a drawn `dialog` element modally for as long as it is drawn, and gives the focus back afterwards. */
export function useModal(focusFirst?: RefObject<HTMLElement | null>): RefObject<HTMLDialogElement | null> {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const element = dialog.current!;
    const restoreCaret = caretKeeper();
    try {
      element.showModal();
    } catch {
      element.setAttribute('open', ''); // Where no modal dialog can open, it still shows.
    }
    focusFirst?.current?.focus({ preventScroll: true });
    return () => {
      if (!element.open) return;
      element.close?.();
      restoreCaret();
    };
  }, [focusFirst]);
  return dialog;
}
