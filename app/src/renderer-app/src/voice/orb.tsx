/** The circles that move with whoever speaks. */
import { type Ref, type RefObject, useEffect, useState } from 'react';
import type { Phase } from './call';
import type { Level } from './levels';

export type Speaker = 'none' | 'user' | 'assistant';

interface Watch {
  isLive: boolean;
  muted: boolean;
  orb: RefObject<HTMLDivElement | null>;
}

/** Who is heard now. The loudness itself goes straight into the orb's style, so that nothing is drawn anew for it. */
export function useSpeaker(levels: { microphone: Level; voice: Level }, { isLive, muted, orb }: Watch): Speaker {
  // The state holds only who is speaking. How loud they are goes round React and into the --level
  // style property on each frame.
  const [speaker, setSpeaker] = useState<Speaker>('none');
  useEffect(() => {
    if (!isLive) {
      setSpeaker('none');
      return;
    }
    const still = matchMedia('(prefers-reduced-motion: reduce)').matches;
    let frame = 0;
    const look = () => {
      const voice = levels.voice();
      // Muting reads as 0 here, so a muted user neither counts as the speaker nor moves the orb.
      const microphone = muted ? 0 : levels.microphone();
      // The assistant wins when both are loud: voice 0.2 with microphone 0.5 gives 'assistant',
      // voice 0.05 with microphone 0.5 gives 'user'. React skips the render when the value stays
      // the same, so this can run on each frame.
      setSpeaker(voice > 0.08 ? 'assistant' : microphone > 0.1 ? 'user' : 'none');
      if (!still) orb.current?.style.setProperty('--level', Math.max(voice, microphone).toFixed(2));
      frame = requestAnimationFrame(look);
    };
    look();
    return () => {
      cancelAnimationFrame(frame);
      orb.current?.style.removeProperty('--level');
    };
  }, [isLive, muted, levels, orb]);
  return speaker;
}

export function Orb({ ref, phase, speaker, thinking }: { ref: Ref<HTMLDivElement>; phase: Phase; speaker: Speaker; thinking: boolean }) {
  // False becomes undefined, which leaves the attribute out; React would otherwise write
  // data-thinking="false", and a bare [data-thinking] selector would match it.
  return (
    <div ref={ref} className="av-orb" data-phase={phase} data-speaker={speaker} data-thinking={thinking || undefined} aria-hidden>
      <i />
      <i />
      <i />
    </div>
  );
}
