// Where a window stands on the screen. Changes reach it in the order they were asked for, each through Chromium or through
// the display, whichever can make it.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from './chromium/browser';
import type { Session as Target } from './chromium/connection';
import type { NativeWindow } from './chromium/x11-window';
import { displayScale } from './displays';

const CHANGING_MS = 3000;
const LOOK_MS = 50;
const LOOKS = 20;

export type Shape = 'normal' | 'maximized' | 'fullscreen';
export interface ChromiumBounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: Shape | 'minimized';
}

export interface Placement {
  read(): Promise<Required<ChromiumBounds>>;
  arrange(bounds: ChromiumBounds): void;
  setContentSize(width: number, height: number): void;
  /** Out of the taskbar, or from behind others. */
  comeBack(shape: Shape): void;
  leaveFullScreen(): void;
  /** On the screen that it appeared on, between its panels. */
  center(): void;
  reach(act: (native: NativeWindow) => void): void;
  /** Shows a window that was held back until now. */
  release(active: boolean): void;
}

export interface PlacementSetup {
  page: Promise<Page>;
  /** The page's session, once the page is set up. */
  target: Promise<Target>;
  native: Promise<NativeWindow | undefined>;
  isGone(): boolean;
}

export function createPlacement({ page, target, native, isGone }: PlacementSetup): Placement {
  let changing: Promise<void> = Promise.resolve();
  const corner = { x: 0, y: 0 };

  const complain = (error: Error) => {
    if (!isGone()) console.error(`[desktop] the window could not be arranged: ${error.message}`);
  };

  /** One that a hanging page holds up must not hold the others. */
  function enqueue(change: () => Promise<void>): void {
    const limited = async () => {
      await target;
      await Promise.race([change(), sleep(CHANGING_MS, undefined, { ref: false })]);
    };
    changing = changing.then(limited).catch(complain);
  }

  async function find() {
    const { targetId } = await page;
    return (await target).send('Browser.getWindowForTarget', { targetId });
  }
  const read: Placement['read'] = async () => (await find()).bounds;

  async function set(bounds: ChromiumBounds) {
    corner.x = bounds.left ?? corner.x;
    corner.y = bounds.top ?? corner.y;
    const { windowId } = await find();
    await (await target).send('Browser.setWindowBounds', { windowId, bounds });
  }

  /** Chromium refuses to go from one of these states to another directly, and a window manager takes its time. */
  async function becomeNormal() {
    await set({ windowState: 'normal' });
    for (let look = 0; look < LOOKS && /minimized|fullscreen/.test((await read()).windowState); look++) await sleep(LOOK_MS);
  }

  function reach(act: (native: NativeWindow) => void): void {
    enqueue(async () => {
      const window = await native;
      if (window && !isGone()) act(window);
    });
  }

  return {
    read,
    arrange: (bounds) => enqueue(() => set(bounds)),
    setContentSize(width, height) {
      enqueue(async () => {
        const { windowId } = await find();
        await (await target).send('Browser.setContentsSize', { windowId, width, height });
      });
    },
    comeBack(shape) {
      if (shape === 'normal') return enqueue(() => set({ windowState: 'normal' }));
      enqueue(async () => {
        await becomeNormal();
        await set({ windowState: shape });
      });
    },
    leaveFullScreen: () => enqueue(becomeNormal),
    center() {
      enqueue(async () => {
        const expression = '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]';
        const { result } = await (await target).send('Runtime.evaluate', { expression, returnByValue: true });
        const [left, top, width, height] = result.value;
        const bounds = await read();
        const middle = (start: number, room: number, size: number) => start + Math.max(0, Math.round((room - size) / 2));
        await set({ left: middle(left, width, bounds.width), top: middle(top, height, bounds.height) });
      });
    },
    reach,
    release(active) {
      reach((window) => window.release({ x: Math.round(corner.x * displayScale()), y: Math.round(corner.y * displayScale()) }, active));
      // A window manager may have put it elsewhere.
      enqueue(() => set({ left: corner.x, top: corner.y }));
    },
  };
}
