/** Files dragged anywhere over the window. */
import { useEffect, useEffectEvent, useState } from 'react';

const holdsFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files') ?? false;

/** Whether files are over the window now. `onDrop` gets what is let go there. */
export function useFileDrag(onDrop: (transfer: DataTransfer) => void): boolean {
  const [dragging, setDragging] = useState(false);
  const take = useEffectEvent(onDrop);
  useEffect(() => {
    // The next element is entered before the last one is left, so leaving the newest leaves the window.
    // Counting them would go wrong where an answer redraws: an element that is gone reports no leaving.
    let newest: EventTarget | null = null;
    const enter = (event: DragEvent) => {
      if (!holdsFiles(event)) return;
      newest = event.target;
      setDragging(true);
    };
    const leave = (event: DragEvent) => {
      if (event.target === newest) setDragging(false);
    };
    const over = (event: DragEvent) => {
      if (holdsFiles(event)) event.preventDefault();
    };
    const drop = (event: DragEvent) => {
      // Otherwise the window would open the file in place of this page.
      event.preventDefault();
      setDragging(false);
      if (event.dataTransfer?.files.length) take(event.dataTransfer);
    };
    const listeners = { dragenter: enter, dragleave: leave, dragover: over, drop };
    for (const [type, listener] of Object.entries(listeners)) window.addEventListener(type, listener as EventListener);
    return () => {
      for (const [type, listener] of Object.entries(listeners)) window.removeEventListener(type, listener as EventListener);
    };
  }, []);
  return dragging;
}
