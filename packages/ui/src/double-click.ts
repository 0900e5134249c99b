const CONTROL = 'button, a, label, input, select, summary';

/**
 * Watches over the page's clicks from now on: the second half of a double click is for what the first half pressed, never for
 * what has come to its place since, such as the next row of a list or the page behind a dialog. Nor does a key that is held
 * down go on pressing what has the focus by then.
 */
export function keepClicks(): () => void {
  let pressed: Element | null | undefined;
  const onClick = (event: MouseEvent) => {
    const control = event.target instanceof Element ? event.target.closest(CONTROL) : null;
    if (event.detail < 2) {
      pressed = control;
    } else if (control !== pressed) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.repeat && event.key === 'Enter' && event.target instanceof Element && event.target.closest('button, a, summary')) event.preventDefault();
  };
  window.addEventListener('click', onClick, true);
  window.addEventListener('keydown', onKeyDown, true);
  return () => {
    window.removeEventListener('click', onClick, true);
    window.removeEventListener('keydown', onKeyDown, true);
  };
}
