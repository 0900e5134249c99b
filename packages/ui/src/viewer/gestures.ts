/** Wheel, drag, pinch, swipe and double-click on the viewer's stage. */
import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react';
import type { Frame, Point, View } from './geometry';

/**
 * Pixels of travel, across and down added together. A press that slips 3 across and 3 down is
 * still a click; 4 and 3 make it a movement.
 */
const MOVED = 6;
const SWIPE_DOWN = 90;
const SWIPE_SIDE = 70;
const PINCH_RATE = 0.01;
const WHEEL_RATE = 0.002;

interface Gesture {
  from: Point;
  moved: boolean;
  /** Began on the picture or a control, not on the bare stage. */
  onContent: boolean;
  /**
   * Distance between the fingers at the latest press, 0 for a single one. It is kept when one
   * finger lifts, so the end of a pinch is not taken for a swipe.
   */
  spread: number;
  zoom: number;
  view: View | null;
}

interface Options {
  stage: RefObject<HTMLDivElement | null>;
  frame: Frame;
  view: View | null;
  setView(view: View | null): void;
  /** The picture's size is known. */
  measured: boolean;
  step(by: 1 | -1): void;
  close(): void;
}

export const pageIsRtl = (): boolean => getComputedStyle(document.documentElement).direction === 'rtl';

const distance = ([a, b]: Point[]) => (a && b ? Math.hypot(a.x - b.x, a.y - b.y) : 0);
const middle = ([a, b]: Point[]): Point => ({ x: (a!.x + b!.x) / 2, y: (a!.y + b!.y) / 2 });

/**
 * Converts to the frame's coordinates, which count from the centre: on a stage 800 wide that
 * begins at 100, a pointer at 600 is at x = 100.
 */
function fromCentre(stage: HTMLElement, { x, y }: Point): Point {
  const box = stage.getBoundingClientRect();
  return { x: x - box.left - box.width / 2, y: y - box.top - box.height / 2 };
}

export function useStageGestures(options: Options) {
  const { stage, frame, view, setView, measured, step, close } = options;
  // The wheel listener is attached once and would go on seeing the options of that first drawing,
  // so it reads the current ones from here.
  const latest = useRef(options);
  latest.current = options;
  const pointers = useRef(new Map<number, Point>());
  const gesture = useRef<Gesture | null>(null);
  const [dragging, setDragging] = useState(false);

  useEffect(() => {
    const element = stage.current!;
    const onWheel = (event: WheelEvent) => {
      const now = latest.current;
      if (!now.measured) return;
      event.preventDefault();
      // Browsers report a trackpad pinch as a wheel event with `ctrlKey` set. The exponential
      // makes opposite turns cancel out: at 0.002 a delta of -100 multiplies the zoom by about
      // 1.22, and +100 divides it by the same.
      const rate = event.ctrlKey ? PINCH_RATE : WHEEL_RATE;
      const about = fromCentre(element, { x: event.clientX, y: event.clientY });
      now.setView(now.frame.zoomTo(now.view, now.frame.zoomOf(now.view) * Math.exp(-event.deltaY * rate), about));
    };
    // React registers its wheel handlers as passive, where `preventDefault` has no effect, so this
    // one is attached by hand.
    element.addEventListener('wheel', onWheel, { passive: false });
    return () => element.removeEventListener('wheel', onWheel);
  }, [stage]);

  const onPointerDown = (event: PointerEvent) => {
    if (event.pointerType === 'mouse' && event.button !== 0) return;
    const at = { x: event.clientX, y: event.clientY };
    pointers.current.set(event.pointerId, at);
    try {
      stage.current!.setPointerCapture(event.pointerId);
    } catch {
      // The pointer is already gone; its end arrives all the same.
    }
    // A second finger restarts the measurements from the present view, but `moved` and `onContent`
    // carry over: what the first finger did still rules out a closing click.
    gesture.current = {
      from: at,
      moved: gesture.current?.moved ?? false,
      onContent: gesture.current?.onContent || event.target !== event.currentTarget,
      spread: distance([...pointers.current.values()]),
      zoom: frame.zoomOf(view),
      view,
    };
    setDragging(true);
  };

  const onPointerMove = (event: PointerEvent) => {
    const start = gesture.current;
    if (!start || !pointers.current.has(event.pointerId)) return;
    pointers.current.set(event.pointerId, { x: event.clientX, y: event.clientY });
    const dx = event.clientX - start.from.x;
    const dy = event.clientY - start.from.y;
    if (Math.abs(dx) + Math.abs(dy) > MOVED) start.moved = true;
    const down = [...pointers.current.values()];
    if (down.length === 2 && start.spread > 0) {
      // Counted from the start of the gesture, not from the last move, so errors do not add up.
      // Fingers 100 apart that spread to 150 turn a zoom of 1 into 1.5.
      setView(frame.zoomTo(start.view, (start.zoom * distance(down)) / start.spread, fromCentre(stage.current!, middle(down))));
    } else if (down.length === 1 && frame.isZoomed(view)) {
      const from = start.view ?? { zoom: start.zoom, x: 0, y: 0 };
      setView(frame.settle({ zoom: frame.zoomOf(view), x: from.x + dx, y: from.y + dy }));
    }
  };

  const onPointerEnd = (event: PointerEvent) => {
    const start = gesture.current;
    // Serves both release and cancel. `delete` returns false for a pointer that was not registered
    // here, such as a press on an arrow button.
    if (!pointers.current.delete(event.pointerId) || !start) return;
    const [remaining] = pointers.current.values();
    if (remaining) {
      // The finger that stays goes on from where it is.
      gesture.current = { ...start, from: remaining, zoom: frame.zoomOf(view), view };
      return;
    }
    gesture.current = null;
    setDragging(false);
    const dx = event.clientX - start.from.x;
    const dy = event.clientY - start.from.y;
    // Swipes count for a single finger on a fitted picture; on a zoomed one the same movement
    // pans. A cancelled touch does nothing.
    if (event.pointerType === 'touch' && !frame.isZoomed(view) && start.spread === 0 && event.type === 'pointerup') {
      if (dy > SWIPE_DOWN && dy > Math.abs(dx)) return close();
      // Moving left by 80 gives 1, the next picture, in a left-to-right page and -1 in a
      // right-to-left one.
      if (Math.abs(dx) > SWIPE_SIDE && Math.abs(dx) > Math.abs(dy)) return step(dx < 0 !== pageIsRtl() ? 1 : -1);
    }
    if (event.type === 'pointerup' && !start.moved && !start.onContent) close();
  };

  const onDoubleClick = (event: { clientX: number; clientY: number }) => {
    if (!measured) return;
    const isFullSize = Math.abs(frame.zoomOf(view) - 1) < 0.001;
    // Any other zoom goes to full size first. From there a picture with a fit of 0.4 returns to
    // 0.4, while one that already fits at 1 goes to 2, since fitting it would change nothing.
    const zoom = !isFullSize ? 1 : frame.fit < 1 ? frame.fit : 2;
    setView(frame.zoomTo(view, zoom, fromCentre(stage.current!, { x: event.clientX, y: event.clientY })));
  };

  return { dragging, handlers: { onPointerDown, onPointerMove, onPointerUp: onPointerEnd, onPointerCancel: onPointerEnd, onDoubleClick } };
}
