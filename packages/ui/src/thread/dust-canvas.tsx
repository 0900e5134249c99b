/*
 * Ties a dust field to a canvas and decides when it may animate. One effect builds the field for a
 * seed, draws a still frame and watches size, visibility in the viewport and the page's own
 * visibility; the other turns the loop on once all conditions hold. The field is kept in state
 * rather than a ref, so its creation sets off that second effect.
 */
import { useEffect, useRef, useState } from 'react';
import { prefersReducedMotion } from '../motion';
import { type DustField, dustField } from './dust-field';

interface DustCanvasProps {
  seed: number;
  paused: boolean;
  /** The picture covers the dust. */
  done: boolean;
}

/** Moves only while it can be seen and is allowed to. */
export function DustCanvas({ seed, paused, done }: DustCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [field, setField] = useState<DustField | null>(null);
  const [inView, setInView] = useState(false);
  const [pageVisible, setPageVisible] = useState(() => !document.hidden);

  useEffect(() => {
    const element = canvas.current!;
    // dustField takes a 2D context for granted, so without one the canvas stays empty.
    if (!element.getContext('2d')) return;
    const dust = dustField(element, seed);
    dust.still();
    setField(dust);
    const size = new ResizeObserver(dust.resize);
    size.observe(element);
    const view = new IntersectionObserver((entries) => setInView(entries.at(-1)!.isIntersecting));
    view.observe(element);
    const onVisibility = () => setPageVisible(!document.hidden);
    document.addEventListener('visibilitychange', onVisibility);
    return () => {
      // Without this the old loop would go on requesting frames after unmounting or a new seed.
      dust.run(false);
      size.disconnect();
      view.disconnect();
      document.removeEventListener('visibilitychange', onVisibility);
    };
  }, [seed]);

  useEffect(() => field?.run(!paused && !done && inView && pageVisible && !prefersReducedMotion()), [field, paused, done, inView, pageVisible]);
  return <canvas ref={canvas} className="av-dust" aria-hidden />;
}
