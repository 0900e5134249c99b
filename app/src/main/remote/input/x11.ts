/** For trying control on a development machine's display; the product has no control on Linux. */

import { EXTENDED, SCAN } from './keys';
import type { ForeignFunctions, InputSender } from './sender';

const NOTCH = 120;
const WHEEL_BUTTONS = { up: 4, down: 5, left: 6, right: 7 };

/** The display numbers keys as the Linux kernel does, 8 higher; most of them as the keyboard's own codes. */
const FIRST_KEY = 8;
const OTHER_NUMBERS = new Map(
  Object.entries({
    IntlRo: 89,
    IntlYen: 124,
    NumpadEnter: 96,
    ControlRight: 97,
    NumpadDivide: 98,
    PrintScreen: 99,
    AltRight: 100,
    Home: 102,
    ArrowUp: 103,
    PageUp: 104,
    ArrowLeft: 105,
    ArrowRight: 106,
    End: 107,
    ArrowDown: 108,
    PageDown: 109,
    Insert: 110,
    Delete: 111,
    MetaLeft: 125,
    MetaRight: 126,
    ContextMenu: 127,
  }),
);

export function x11Input({ load }: Pick<ForeignFunctions, 'load'>): InputSender | null {
  const x11 = load('libX11.so.6');
  const test = load('libXtst.so.6');
  const display = x11.func('void *XOpenDisplay(const char *name)')(null);
  if (!display) return null;
  const flush = x11.func('int XFlush(void *display)');
  const fakeMotion = test.func('int XTestFakeMotionEvent(void *display, int screen, int x, int y, unsigned long delay)');
  const fakeButton = test.func('int XTestFakeButtonEvent(void *display, unsigned int button, int down, unsigned long delay)');
  const fakeKey = test.func('int XTestFakeKeyEvent(void *display, unsigned int key, int down, unsigned long delay)');

  return {
    move(x, y) {
      fakeMotion(display, -1, x, y, 0);
      flush(display);
    },
    button(button, down) {
      fakeButton(display, button + 1, down ? 1 : 0, 0);
      flush(display);
    },
    wheel(horizontal, amount) {
      const { up, down, left, right } = WHEEL_BUTTONS;
      const button = horizontal ? (amount > 0 ? right : left) : amount > 0 ? up : down;
      for (let turned = 0; turned < Math.abs(amount); turned += NOTCH) for (const state of [1, 0]) fakeButton(display, button, state, 0);
      flush(display);
    },
    key(code, down) {
      const scan = SCAN.get(code);
      if (scan === undefined) return;
      const number = OTHER_NUMBERS.get(code) ?? scan % EXTENDED;
      fakeKey(display, number + FIRST_KEY, down ? 1 : 0, 0);
      flush(display);
    },
  };
}
