/** Menus and other panels that open beside the button that asked for them. */
import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

export type PopoverSide = 'down' | 'up' | 'auto';

export const MENU_ITEM_SELECTOR = '[role="menuitem"]:not([aria-disabled="true"]), [role="menuitemradio"], [role="option"], [role="menuitemcheckbox"]';
const CHOSEN_SELECTOR = '[aria-checked="true"], [aria-selected="true"]';

const GAP = 6;
const MARGIN = 8;
const LEAST_HEIGHT = 96;

/** Puts the panel on the side with room for it, inside the window. */
export function placePopover(trigger: HTMLElement, panel: HTMLElement, side: PopoverSide): void {
  panel.style.position = 'fixed';
  panel.style.right = 'auto';
  panel.style.bottom = 'auto';
  const { scrollTop } = panel;
  panel.style.maxHeight = '';
  const anchor = trigger.getBoundingClientRect();
  const { width, height } = panel.getBoundingClientRect();
  const below = window.innerHeight - anchor.bottom - GAP - MARGIN;
  const above = anchor.top - GAP - MARGIN;
  const up = {
    auto: above > below,
    up: height <= above || (height > below && above > below),
    down: height > below && (height <= above || above > below),
  }[side];
  const room = Math.max(LEAST_HEIGHT, up ? above : below);
  const scrolls = height > (up ? above : below);
  panel.classList.toggle('is-scrollable', scrolls);
  if (scrolls) panel.style.maxHeight = `${room}px`;
  panel.scrollTop = scrollTop;
  panel.dataset.side = up ? 'up' : 'down';
  const top = up ? anchor.top - GAP - Math.min(height, room) : anchor.bottom + GAP;
  const start = getComputedStyle(trigger).direction === 'rtl' ? anchor.right - width : anchor.left;
  panel.style.top = `${Math.max(MARGIN, top)}px`;
  panel.style.left = `${Math.max(MARGIN, Math.min(start, window.innerWidth - width - MARGIN))}px`;
}

function moveFocus(panel: HTMLElement, key: string): boolean {
  const items = [...panel.querySelectorAll<HTMLElement>(MENU_ITEM_SELECTOR)];
  if (!items.length) return false;
  const at = items.indexOf(document.activeElement as HTMLElement);
  const last = items.length - 1;
  const next = { Home: 0, End: last, ArrowDown: at === last ? 0 : at + 1, ArrowUp: at <= 0 ? last : at - 1 }[key] ?? 0;
  items[next]?.focus();
  return true;
}

/** Keeps a panel at its trigger for as long as it is open. */
export function usePlaced(open: boolean, trigger: RefObject<HTMLElement | null>, panel: RefObject<HTMLElement | null>, side: PopoverSide): void {
  useLayoutEffect(() => {
    if (!open) return;
    const place = () => trigger.current && panel.current && placePopover(trigger.current, panel.current, side);
    place();
    window.addEventListener('resize', place);
    // The menu's own scrolling moves nothing.
    const onScroll = ({ target }: Event) => panel.current?.contains(target as Node) || place();
    window.addEventListener('scroll', onScroll, true);
    // The panel may grow while open, by a note for instance.
    const size = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(place);
    if (panel.current) size?.observe(panel.current);
    return () => {
      size?.disconnect();
      window.removeEventListener('resize', place);
      window.removeEventListener('scroll', onScroll, true);
    };
  }, [open, trigger, panel, side]);
}

export interface Popover<T extends HTMLElement, P extends HTMLElement> {
  open: boolean;
  setOpen(open: boolean): void;
  toggle(): void;
  /** Gives the focus back to the trigger first, so that whatever the choice opens returns it there. */
  close(): void;
  trigger: RefObject<T | null>;
  panel: RefObject<P | null>;
}

/** The caller draws the panel only while open and gives its items a menu role. */
export function usePopover<T extends HTMLElement = HTMLButtonElement, P extends HTMLElement = HTMLDivElement>(side: PopoverSide = 'down'): Popover<T, P> {
  const [open, setOpen] = useState(false);
  const trigger = useRef<T>(null);
  const panel = useRef<P>(null);

  const close = useCallback(() => {
    trigger.current?.focus({ preventScroll: true });
    setOpen(false);
  }, []);
  const toggle = useCallback(() => setOpen((now) => !now), []);

  usePlaced(open, trigger, panel, side);

  useEffect(() => {
    if (!open) return;
    const first = panel.current?.querySelector<HTMLElement>(CHOSEN_SELECTOR) ?? panel.current?.querySelector<HTMLElement>(MENU_ITEM_SELECTOR);
    // One without items is read aloud.
    (first ?? panel.current)?.focus();
    const onPress = (event: MouseEvent) => {
      const target = event.target as Node;
      if (!panel.current?.contains(target) && !trigger.current?.contains(target)) setOpen(false);
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key === 'Escape') {
        event.preventDefault();
        event.stopImmediatePropagation();
        close();
      } else if (event.key === 'Tab') {
        close(); // The key itself then goes on from the trigger.
      } else if (['ArrowDown', 'ArrowUp', 'Home', 'End'].includes(event.key) && panel.current && moveFocus(panel.current, event.key)) {
        event.preventDefault();
      }
    };
    document.addEventListener('mousedown', onPress);
    document.addEventListener('keydown', onKey, true);
    return () => {
      document.removeEventListener('mousedown', onPress);
      document.removeEventListener('keydown', onKey, true);
    };
  }, [open, close]);

  return { open, setOpen, toggle, close, trigger, panel };
}
