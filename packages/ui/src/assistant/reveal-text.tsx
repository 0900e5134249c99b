import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { prefersReducedMotion } from '../motion';

const STEP_MS = 40;
const SLOWEST = 45; // characters a second
const CATCH_UP_SECONDS = 0.9;
const WORD_SEARCH = 15;
/** Drawing a long table takes a while: then the steps come this many times as far apart, so that typing has its turn. */
const DRAWS_APART = 4;
const LONGEST_STEP_MS = 160;

/** How much of a growing text shows: an even pace, however unevenly it arrives. */
export function useRevealedLength(length: number, live: boolean): number {
  const [shown, setShown] = useState(() => (live && !prefersReducedMotion() ? 0 : length));
  const run = useRef({ position: shown, length, speed: 0, timer: 0, steppedAt: 0, drawMs: 0 });

  useEffect(() => {
    const state = run.current;
    state.length = length;
    if (state.position >= length || prefersReducedMotion()) {
      state.position = length;
      setShown(length);
      return;
    }
    state.speed = Math.max(SLOWEST, (length - state.position) / CATCH_UP_SECONDS);
    const step = () => {
      const now = performance.now();
      state.position = Math.min(state.length, state.position + Math.max(1, (state.speed * Math.min(2 * STEP_MS, now - state.steppedAt)) / 1000));
      wait(now);
      setShown(Math.floor(state.position));
    };
    const wait = (now: number) => {
      state.steppedAt = now;
      state.timer = state.position < state.length ? window.setTimeout(step, Math.min(LONGEST_STEP_MS, Math.max(STEP_MS, state.drawMs * DRAWS_APART))) : 0;
    };
    // One timer runs through all changes: restarting it at each would stand still while words come faster than its step.
    if (!state.timer) wait(performance.now());
  }, [length]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: measured once for each step
  useLayoutEffect(() => {
    const state = run.current;
    if (!state.timer) return;
    void document.body.offsetHeight; // lays out what was drawn
    state.drawMs = performance.now() - state.steppedAt;
  }, [shown]);

  useEffect(() => {
    const state = run.current;
    return () => {
      clearTimeout(state.timer);
      state.timer = 0;
    };
  }, []);

  return Math.min(shown, length);
}

/** The first `length` characters, never ending in half a word. */
export function revealedPart(text: string, length: number): string {
  if (length >= text.length) return text;
  const part = text.slice(0, length);
  const space = part.lastIndexOf(' ');
  return space >= 0 && space >= length - WORD_SEARCH ? part.slice(0, space) : part;
}

interface RevealTextProps {
  text: string;
  live: boolean;
  /** Draws the part that shows. */
  draw(text: string): ReactNode;
  /** Called when the drawn text changed and is laid out. */
  onGrow?(): void;
}

export function RevealText({ text, live, draw, onGrow }: RevealTextProps) {
  const length = useRevealedLength(text.length, live);
  const part = revealedPart(text, length);
  const grow = useRef(onGrow);
  useLayoutEffect(() => {
    grow.current = onGrow;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the drawn text is what grows
  useLayoutEffect(() => grow.current?.(), [part]);
  return <div className={length < text.length ? 'av-reveal is-revealing' : 'av-reveal'}>{draw(part)}</div>;
}
