import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { prefersReducedMotion } from '../motion';

const STEP_MS = 40;
const SLOWEST = 45; // characters a second
const CATCH_UP_SECONDS = 0.9;
const WORD_SEARCH = 15;

/** How much of a growing text shows: an even pace, however unevenly it arrives. */
export function useRevealedLength(length: number, live: boolean): number {
  const [shown, setShown] = useState(() => (live && !prefersReducedMotion() ? 0 : length));
  const run = useRef({ position: shown, length, speed: 0, timer: 0 });

  useEffect(() => {
    const state = run.current;
    state.length = length;
    if (state.position >= length || prefersReducedMotion()) {
      state.position = length;
      setShown(length);
      return;
    }
    state.speed = Math.max(SLOWEST, (length - state.position) / CATCH_UP_SECONDS);
    // One timer runs through all changes: restarting it at each would stand still while words come faster than its step.
    state.timer ||= window.setInterval(() => {
      state.position = Math.min(state.length, state.position + Math.max(1, (state.speed * STEP_MS) / 1000));
      setShown(Math.floor(state.position));
      if (state.position < state.length) return;
      clearInterval(state.timer);
      state.timer = 0;
    }, STEP_MS);
  }, [length]);

  useEffect(() => {
    const state = run.current;
    return () => {
      clearInterval(state.timer);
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
