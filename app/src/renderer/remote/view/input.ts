/** Turns what the person does over the picture into events for the other computer, one batch for each frame of the display. */
import type { InputEvent } from '@agent-vantle/contract';

interface Size {
  width: number;
  height: number;
}

/** The place on the other screen, in shares of its size; null over the bars beside the picture. */
export function placeOn(box: Size & { left: number; top: number }, video: Size, pointer: { x: number; y: number }): [number, number] | null {
  if (!video.width || !video.height) return null;
  const scale = Math.min(box.width / video.width, box.height / video.height);
  const along = (at: number, start: number, room: number, length: number) => (at - start - (room - length * scale) / 2) / (length * scale);
  const x = along(pointer.x, box.left, box.width, video.width);
  const y = along(pointer.y, box.top, box.height, video.height);
  if (!(x >= 0 && x <= 1 && y >= 0 && y <= 1)) return null;
  return [Math.round(x * 10_000) / 10_000, Math.round(y * 10_000) / 10_000];
}

const WHEEL_STEP = 1.2;
/** A wheel reports pixels, lines or pages. */
const WHEEL_UNITS = [1, 40, 800];

export function wheelEvents({ deltaX, deltaY, deltaMode }: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode'>): InputEvent[] {
  const amount = (delta: number) => Math.round(delta * (WHEEL_UNITS[deltaMode] ?? 1) * WHEEL_STEP);
  return [...(deltaY ? [{ w: amount(-deltaY) }] : []), ...(deltaX ? [{ h: amount(deltaX) }] : [])];
}

export interface InputSetup {
  send: (events: InputEvent[]) => void;
  onFrame: (flush: () => void) => void;
}

type InputQueue = ReturnType<typeof createInputQueue>;

/** Keeps what is held down, so that it can be let go at any moment. */
export function createInputQueue({ send, onFrame }: InputSetup) {
  let queue: InputEvent[] = [];
  let pointer: [number, number] | null = null;
  let scheduled = false;
  const keys = new Set<string>();
  const buttons = new Set<number>();

  function flush(): void {
    scheduled = false;
    if (pointer) queue.push({ m: pointer });
    pointer = null;
    if (queue.length) send(queue);
    queue = [];
  }
  function schedule(): void {
    if (!scheduled) onFrame(flush);
    scheduled = true;
  }
  function push(...events: InputEvent[]): void {
    queue.push(...events);
    schedule();
  }

  return {
    push,
    /** Of several places within one frame only the last counts. */
    move(to: [number, number]): void {
      pointer = to;
      schedule();
    },
    press(button: number, at: [number, number]): void {
      pointer = null;
      buttons.add(button);
      push({ m: at }, { d: button });
    },
    lift(button: number): void {
      if (buttons.delete(button)) push({ u: button });
    },
    key(code: string, down: boolean, repeated = false): void {
      // One that was pressed before control began is not the other computer's.
      if (down && repeated && !keys.has(code)) return;
      if (down) keys.add(code);
      else keys.delete(code);
      push({ k: code, down });
    },
    /** At once, without waiting for the display. */
    releaseAll(): void {
      for (const code of keys) queue.push({ k: code, down: false });
      for (const button of buttons) queue.push({ u: button });
      keys.clear();
      buttons.clear();
      flush();
    },
  };
}

/** Left, middle, right. */
const buttonOf = ({ button }: PointerEvent) => (button === 1 || button === 2 ? button : 0);

export function followInput(picture: HTMLVideoElement, input: InputQueue, controlling: () => boolean): void {
  const at = ({ clientX: x, clientY: y }: PointerEvent) =>
    placeOn(picture.getBoundingClientRect(), { width: picture.videoWidth, height: picture.videoHeight }, { x, y });
  const on = <Type extends keyof HTMLElementEventMap>(type: Type, handle: (event: HTMLElementEventMap[Type]) => void) =>
    picture.addEventListener(type, (event) => controlling() && handle(event), { passive: false });

  on('pointermove', (event) => {
    const place = at(event);
    if (place) input.move(place);
  });
  on('pointerdown', (event) => {
    event.preventDefault();
    picture.focus();
    picture.setPointerCapture(event.pointerId);
    const place = at(event);
    if (place) input.press(buttonOf(event), place);
  });
  on('pointerup', (event) => input.lift(buttonOf(event)));
  on('contextmenu', (event) => event.preventDefault());
  on('wheel', (event) => {
    event.preventDefault();
    input.push(...wheelEvents(event));
  });
  addEventListener('keydown', (event) => {
    if (!controlling() || document.activeElement !== picture || !event.code) return;
    event.preventDefault();
    input.key(event.code, true, event.repeat);
  });
  addEventListener('keyup', (event) => {
    if (!controlling() || !event.code) return;
    event.preventDefault();
    input.key(event.code, false);
  });
  addEventListener('blur', () => controlling() && input.releaseAll());
}
