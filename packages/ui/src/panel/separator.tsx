import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';

export const isRtl = (): boolean => document.documentElement.dir === 'rtl';

interface SeparatorProps {
  label: string;
  /** Along the edge that it moves: a vertical one sets a width. */
  orientation: 'vertical' | 'horizontal';
  value: number;
  min: number;
  max: number;
  onDragStart?: (event: PointerEvent) => void;
  onDrag: (event: PointerEvent) => void;
  /** An arrow key: 1 makes the panel larger, -1 smaller. */
  onStep: (direction: 1 | -1) => void;
}

function stepOf(key: string, orientation: SeparatorProps['orientation']): 1 | -1 | 0 {
  if (orientation === 'horizontal') return key === 'ArrowUp' ? 1 : key === 'ArrowDown' ? -1 : 0;
  // The edge goes where the arrow points. In a page that reads from right to left the panel stands at the left.
  const larger = isRtl() ? 'ArrowRight' : 'ArrowLeft';
  return key === larger ? 1 : key === 'ArrowLeft' || key === 'ArrowRight' ? -1 : 0;
}

/** The edge of a panel, which pointer and arrow keys move. */
export function Separator({ label, orientation, value, min, max, onDragStart, onDrag, onStep }: SeparatorProps) {
  const dragging = useRef(false);
  const [active, setActive] = useState(false);
  const end = () => {
    dragging.current = false;
    setActive(false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = stepOf(event.key, orientation);
    if (!step) return;
    event.preventDefault();
    onStep(step);
  };
  return (
    <div
      role="separator"
      tabIndex={0}
      className={`av-separator is-${orientation}`}
      data-active={active || undefined}
      aria-label={label}
      aria-orientation={orientation}
      aria-valuenow={Math.round(value)}
      aria-valuemin={min}
      aria-valuemax={max}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.preventDefault();
        // Also over a page that is shown in a frame, which would take the pointer for itself.
        event.currentTarget.setPointerCapture?.(event.pointerId);
        dragging.current = true;
        setActive(true);
        onDragStart?.(event);
      }}
      onPointerMove={(event) => dragging.current && onDrag(event)}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
    />
  );
}
