/** When the call rings and chimes. */
import { useEffect, useRef } from 'react';
import type { Phase } from './call';
import { chime, ring } from './sounds';

const FIRST_RING_MS = 2_500;
const LAST_RING_MS = 15_000;

/** `heard`: somebody has spoken since the call went live. */
export function useCallSounds(phase: Phase, heard: boolean): void {
  const answered = useRef(false);
  if (phase === 'starting') answered.current = false;
  else if (heard) answered.current = true;
  const isAnswered = answered.current;

  useEffect(() => {
    if (phase === 'starting') return ring();
    if (phase !== 'live' || isAnswered) return;
    let stop = () => {};
    const first = setTimeout(() => {
      stop = ring();
    }, FIRST_RING_MS);
    const last = setTimeout(() => stop(), LAST_RING_MS);
    return () => {
      clearTimeout(first);
      clearTimeout(last);
      stop();
    };
  }, [phase, isAnswered]);

  useEffect(() => {
    if (phase === 'live') chime('start');
    else if (phase === 'done') chime('end');
  }, [phase]);
}
