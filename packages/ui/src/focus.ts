/** The one place that gives the focus to what opens, and back when what had it goes. */
import { type RefObject, useLayoutEffect } from 'react';

/** Whether the person is at a field, whose keys must not land elsewhere. */
export const isWriting = (): boolean => document.activeElement?.matches('input, textarea, select, [contenteditable]:not([contenteditable="false"])') ?? false;

/** For what opens beside the person's work: it has the next key, unless they are writing. */
export function takeFocus(element: HTMLElement | null | undefined): void {
  if (!isWriting()) element?.focus({ preventScroll: true });
}

/** Something that had the focus. A screen may since have been drawn anew, with the same control in it. */
interface Place {
  element: WeakRef<HTMLElement>;
  tag: string;
  /** Its first class; the others say how it stands. */
  kind?: string;
  id: string;
  name: string;
}

const MOST_PLACES = 30;
const LONGEST_NAME = 200;

const nameOf = (element: HTMLElement) => element.getAttribute('aria-label') ?? element.textContent.slice(0, LONGEST_NAME);

const placeOf = (element: HTMLElement): Place => ({
  element: new WeakRef(element),
  tag: element.localName,
  kind: element.classList[0],
  id: element.id,
  name: nameOf(element),
});

const canHaveFocus = (element: HTMLElement) =>
  element.isConnected && !element.matches(':disabled') && !element.closest('[inert]') && (element.checkVisibility?.({ visibilityProperty: true }) ?? true);

function find({ element, tag, kind, id, name }: Place): HTMLElement | null {
  const same = element.deref();
  if (same?.isConnected) return same;
  if (id) return document.getElementById(id);
  return (name && [...document.querySelectorAll<HTMLElement>(tag)].find((other) => other.classList[0] === kind && nameOf(other) === name)) || null;
}

let places: Place[] = [];
/** Left for nothing by the person, not lost. */
let isLeft = true;

/** Where nothing is left to go back to, reading begins at the start: in the message box, or with the heading that names the screen. */
function toStart(scope: HTMLElement): void {
  const box = scope.querySelector<HTMLElement>('#av-prompt:enabled');
  const start = box ?? (scope === document.body ? (scope.querySelector<HTMLElement>('main h1') ?? scope.querySelector('main')) : scope);
  if (!start) return;
  if (!box && !start.hasAttribute('tabindex')) {
    start.tabIndex = -1;
    start.addEventListener('blur', () => start.removeAttribute('tabindex'), { once: true });
  }
  start.focus({ preventScroll: true });
}

/** Gives a lost focus back to the latest place that still is there. */
export function returnFocus(): void {
  if (document.activeElement !== document.body) return;
  const scope = [...document.querySelectorAll<HTMLElement>('dialog[open]')].at(-1) ?? document.body;
  for (const place of places.toReversed()) {
    const element = find(place);
    if (!element || !scope.contains(element) || !canHaveFocus(element)) continue;
    const earlier = places.slice(0, places.indexOf(place));
    element.focus({ preventScroll: true });
    if (document.activeElement !== element) continue;
    // What came after it is over: the next loss must not lead there.
    places = [...earlier, placeOf(element)];
    return;
  }
  toStart(scope);
}

/** Gives the focus back to where it was before it came into an element. */
export function leave(element: HTMLElement): void {
  if (!element.contains(document.activeElement)) return;
  places = places.filter((place) => !element.contains(place.element.deref() ?? null));
  (document.activeElement as HTMLElement).blur();
  returnFocus();
}

/** For a part beside the person's work: it has the focus while it is open, and gives it back. */
export function useFocusWhileOpen(part: RefObject<HTMLElement | null>, first: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const own = part.current!;
    takeFocus(first.current);
    return () => leave(own);
  }, [part, first]);
}

/** Watches over the page's focus from now on. */
export function keepFocus(): () => void {
  const watching = new AbortController();
  const { signal } = watching;
  let waiting: MutationObserver | undefined;

  /** What is only disabled for a moment has the focus again when it is ready. */
  function look(element: HTMLElement): void {
    waiting?.disconnect();
    if (document.activeElement !== document.body) return;
    if (element.isConnected && element.matches(':disabled')) {
      waiting = new MutationObserver(() => look(element));
      waiting.observe(document.body, { subtree: true, childList: true, attributeFilter: ['disabled'] });
    } else returnFocus();
  }

  document.addEventListener(
    'focusin',
    ({ target }) => {
      waiting?.disconnect();
      isLeft = false;
      if (!(target instanceof HTMLElement)) return;
      places = [...places.filter((other) => other.element.deref() !== target), placeOf(target)].slice(-MOST_PLACES);
    },
    { signal },
  );
  document.addEventListener(
    'focusout',
    ({ target, relatedTarget }) => {
      if (relatedTarget || !(target instanceof HTMLElement)) return;
      // It is told before the element goes, and before what takes its place has had its turn.
      queueMicrotask(() => {
        // The window's own loss of the focus leaves it where it is.
        isLeft = canHaveFocus(target) && document.activeElement === document.body;
        if (!canHaveFocus(target)) look(target);
      });
    },
    { signal },
  );
  // What went while the window was in the background told nobody.
  window.addEventListener('focus', () => !isLeft && returnFocus(), { signal });
  return () => {
    watching.abort();
    waiting?.disconnect();
    places = [];
    isLeft = true;
  };
}
