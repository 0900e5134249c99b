/** Times of running work: how they read, and views that follow them. */
import { type RefObject, useEffect, useRef, useState } from 'react';

const SECOND = 1000;
const LABEL_STANDS_MS = 2000;

const count = (value: number, unit: 'hour' | 'minute' | 'second', minimumIntegerDigits = 1): string =>
  value.toLocaleString(document.documentElement.lang || 'en', { style: 'unit', unit, unitDisplay: 'narrow', minimumIntegerDigits });

/** How long something took, in the page's language: "5s", "3m 5s" or "1h 02m". */
export function clock(ms: number): string {
  const total = Math.max(0, Math.floor(ms / SECOND));
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor(total / 60) % 60, total % 60];
  if (hours > 0) return `${count(hours, 'hour')} ${count(minutes, 'minute', 2)}`;
  return minutes > 0 ? `${count(minutes, 'minute')} ${count(seconds, 'second')}` : count(seconds, 'second');
}

/** The time now, renewed every second while `running`. */
export function useNow(running: boolean): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!running) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), SECOND);
    return () => clearInterval(timer);
  }, [running]);
  return now;
}

export function useStepClock(start: number | undefined, end: number | undefined): string {
  const now = useNow(start !== undefined && end === undefined);
  return start === undefined ? '' : clock((end ?? now) - start);
}

/** Lets a label stand for two seconds before the next: a quick run of steps would only flicker. What waits for the person shows at once. */
export function useSteadyLabel(wanted: string, isUrgent: boolean): string {
  const [shown, setShown] = useState(wanted);
  const changedAt = useRef(0);
  useEffect(() => {
    if (wanted === shown) return;
    const show = () => {
      changedAt.current = Date.now();
      setShown(wanted);
    };
    const wait = isUrgent ? 0 : LABEL_STANDS_MS - (Date.now() - changedAt.current);
    if (wait <= 0) return show();
    const timer = setTimeout(show, wait);
    return () => clearTimeout(timer);
  }, [wanted, shown, isUrgent]);
  return isUrgent ? wanted : shown;
}

/** A disclosure that closes when the person presses Escape or turns to something else. */
export function useClosingDetails(): RefObject<HTMLDetailsElement | null> {
  const details = useRef<HTMLDetailsElement>(null);
  useEffect(() => {
    const close = () => details.current?.removeAttribute('open');
    const onPress = (event: MouseEvent) => {
      // What was pressed may have given way to something else by now, but not its way up the page.
      if (details.current?.open && !event.composedPath().includes(details.current)) close();
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !details.current?.open || event.isComposing) return;
      // The same key stops the agent: closing a list must not.
      event.preventDefault();
      event.stopImmediatePropagation();
      if (details.current.contains(document.activeElement)) details.current.querySelector('summary')?.focus();
      close();
    };
    // After the click, not before: what lies below moves up, from under the pointer.
    document.addEventListener('click', onPress);
    document.addEventListener('keydown', onKey, true);
    return () => {
      document.removeEventListener('click', onPress);
      document.removeEventListener('keydown', onKey, true);
    };
  }, []);
  return details;
}
