/**
 * Steers the area that a thread scrolls in. The end of the content is the only place it ever moves to by itself: below a
 * message just sent stands room for the answer, so that the end is where this message is at the top of the view. A question
 * that is higher than the view is read from its beginning: there, that is the end.
 */
import { prefersReducedMotion } from '../motion';

const NEAR = 80;
const FAR = 400;
const SHARE = 0.35; // of the way to the end, in each frame
const TOP_GAP = 24;
const QUESTION_GAP = 8;
const PRESS_MS = 400;
const REST_MS = 150;

export interface ScrollParts {
  container: HTMLElement;
  /** Everything above the room. */
  content: HTMLElement;
  room: HTMLElement;
  /** The person's last message. */
  lastSent(): HTMLElement | null;
  /** The question that waits at the end of the content. */
  question?(): Element | null;
  /** Called with whether the person has scrolled far away from the end, and whether something new came meanwhile. */
  onChange(away: boolean, news: boolean): void;
}

export interface ThreadScroll {
  /** Tells how many items can be seen, and which of them the person wrote. */
  show(items: number, sent: readonly string[]): void;
  toEnd(): void;
  stop(): void;
}

/** A message sent again takes its own place: then only its new, passing id tells. */
function hasSent(before: readonly string[], now: readonly string[]): boolean {
  const newest = now.at(-1);
  return now.length > before.length || (newest !== before.at(-1) && newest?.startsWith('pending-') === true);
}

export function steerScroll({ container, content, room, lastSent, question, onChange }: ScrollParts): ThreadScroll {
  let following = true;
  let pinned = false;
  let news = false;
  /** Something came while the person was elsewhere; it counts as news for as long as part of the content lies below the view. */
  let hasCome = false;
  let away = false;
  let before: { items: number; sent: readonly string[] } | null = null;
  let frame = 0;
  let movedTo = -1;
  let heightThen = 0;
  let viewThen = 0;
  /** While the person's own hand moves the view, nothing else does. */
  let handUntil = 0;
  let pressedAt = Number.NEGATIVE_INFINITY;
  let rest: ReturnType<typeof setTimeout> | undefined;

  function end(): number {
    const last = container.scrollHeight - container.clientHeight;
    const asked = question?.()?.getBoundingClientRect();
    return asked ? Math.min(last, container.scrollTop + asked.top - container.getBoundingClientRect().top - QUESTION_GAP) : last;
  }
  /** Below 0 where the person reads on in a high question. */
  const distance = () => end() - container.scrollTop;

  function tell(nextAway: boolean, nextNews: boolean): void {
    if (nextAway === away && nextNews === news) return;
    away = nextAway;
    news = nextNews;
    onChange(away, news);
  }

  /** Not the room below the content: there is nothing to go to. */
  const below = () => content.getBoundingClientRect().bottom - container.getBoundingClientRect().bottom;

  function look(): void {
    const left = distance();
    following = left < NEAR;
    if (following) hasCome = false;
    tell(Math.min(left, below()) > FAR, hasCome && below() > 1);
  }

  function moveTo(top: number): void {
    movedTo = Math.min(top, container.scrollHeight - container.clientHeight);
    container.scrollTop = movedTo;
    heightThen = container.scrollHeight;
    viewThen = container.clientHeight;
  }

  function sizeRoom(): void {
    const message = pinned ? lastSent() : null;
    const needed = message ? container.clientHeight - (content.getBoundingClientRect().bottom - message.getBoundingClientRect().top) - TOP_GAP : 0;
    // Not rounded: with each line that the answer grows, the view would tremble by a pixel.
    const height = `${Math.max(0, needed).toFixed(3)}px`;
    if (room.style.height === height) return;
    room.style.height = height;
    // While the room was too small, the browser had to shift the view.
    if (following && container.scrollTop < movedTo && performance.now() >= handUntil) moveTo(movedTo);
  }

  function glide(): void {
    frame = 0;
    if (!following || performance.now() < handUntil) return;
    const left = distance();
    if (left <= 1) {
      // To the very end: the next line would take up the rest, and the view would tremble.
      if (left > 0) moveTo(end());
      look();
      return;
    }
    moveTo(container.scrollTop + Math.max(1, Math.ceil(left * SHARE)));
    frame = requestAnimationFrame(glide);
  }

  function follow(): void {
    if (frame) return;
    if (prefersReducedMotion()) {
      if (distance() > 0) moveTo(end());
      look();
    } else glide();
  }

  function onHand(): void {
    handUntil = performance.now() + REST_MS;
    clearTimeout(rest);
    rest = setTimeout(() => following && follow(), REST_MS + 10);
  }

  function onScroll(): void {
    const moved = container.scrollTop - movedTo;
    if (Math.abs(moved) <= 1) return; // the glide's own step
    // A view that became higher is shifted when nothing is left below it; its new size is dealt with next.
    if (following && container.clientHeight !== viewThen && performance.now() >= handUntil) return;
    // While the content changes the browser may shift the view to keep it steady; only a pull upwards is the person's, on the scroll bar.
    const isPulled = moved < 0 && container.scrollHeight >= heightThen;
    const isGrown = following && container.scrollHeight !== heightThen;
    if ((frame || isGrown) && !isPulled && performance.now() >= handUntil) return;
    look();
    onHand();
  }

  const onWheel = (event: WheelEvent) => event.deltaY < 0 && onHand();
  const onKey = (event: KeyboardEvent) => ['ArrowUp', 'PageUp', 'Home'].includes(event.key) && onHand();
  const onInput = () => {
    pressedAt = performance.now();
  };
  /** Only what opens something to read: a sent answer or a next question also makes the thread grow, and is to be followed. */
  const onPress = ({ target }: Event) => target instanceof Element && target.closest('summary, [aria-expanded]') && onInput();

  /** Growth that the person caused, such as a list they opened, must not push away what they want to read. */
  function onResize(): void {
    sizeRoom();
    viewThen = container.clientHeight;
    if (performance.now() - pressedAt < PRESS_MS) look();
    else if (following) follow();
    else look();
  }

  const size = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(onResize); // absent only outside a browser
  size?.observe(container);
  size?.observe(content);
  const passive = { passive: true };
  container.addEventListener('scroll', onScroll, passive);
  container.addEventListener('wheel', onWheel, passive);
  container.addEventListener('touchmove', onHand, passive);
  container.addEventListener('keydown', onKey);
  content.addEventListener('click', onPress, true);
  content.addEventListener('input', onInput, true);

  return {
    show(items, sent) {
      const last = before;
      before = { items, sent };
      sizeRoom();
      if (!last) {
        moveTo(end());
        return;
      }
      if (hasSent(last.sent, sent)) {
        pinned = true;
        following = true;
        handUntil = 0;
        pressedAt = Number.NEGATIVE_INFINITY;
        sizeRoom();
        tell(false, false);
        follow();
      } else if (items === last.items) return;
      else if (following) follow();
      else if (items > last.items) {
        hasCome = true;
        look();
      }
    },
    toEnd() {
      following = true;
      handUntil = 0;
      tell(false, false);
      follow();
    },
    stop() {
      size?.disconnect();
      cancelAnimationFrame(frame);
      clearTimeout(rest);
      container.removeEventListener('scroll', onScroll);
      container.removeEventListener('wheel', onWheel);
      container.removeEventListener('touchmove', onHand);
      container.removeEventListener('keydown', onKey);
      content.removeEventListener('click', onPress, true);
      content.removeEventListener('input', onInput, true);
    },
  };
}
