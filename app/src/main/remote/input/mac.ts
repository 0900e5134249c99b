/** Input on macOS: Quartz events, made without a source and posted where the hardware's own come in. */
import type { SystemPreferences } from 'electron';
import { MAC_FLAGS, MAC_KEYS } from './keys';
import type { ForeignFunctions, InputSender, MouseButton } from './sender';

const FRAMEWORK = '/System/Library/Frameworks/ApplicationServices.framework/ApplicationServices';
const HARDWARE_TAP = 0;
const MOVED = 5;
const LINES = 1;
const NOTCH = 120;
const MOST_LINES = 10;

/** By the application's numbering of buttons. */
const BUTTONS = [
  { down: 1, up: 2, dragged: 6, number: 0 },
  { down: 25, up: 26, dragged: 27, number: 2 },
  { down: 3, up: 4, dragged: 7, number: 1 },
];

export function macInput({ load, struct }: ForeignFunctions, preferences: Pick<SystemPreferences, 'isTrustedAccessibilityClient'>): InputSender {
  const quartz = load(FRAMEWORK);
  const point = struct({ x: 'double', y: 'double' });
  const createMouse = quartz.func('CGEventCreateMouseEvent', 'void *', ['void *', 'uint32_t', point, 'uint32_t']);
  const createKey = quartz.func('CGEventCreateKeyboardEvent', 'void *', ['void *', 'uint16_t', 'bool']);
  const createScroll = quartz.func('CGEventCreateScrollWheelEvent', 'void *', ['void *', 'uint32_t', 'uint32_t', 'int32_t', '...']);
  const setFlags = quartz.func('CGEventSetFlags', 'void', ['void *', 'uint64_t']);
  const post = quartz.func('CGEventPost', 'void', ['uint32_t', 'void *']);
  const release = quartz.func('CFRelease', 'void', ['void *']);

  let position = { x: 0, y: 0 };
  let flags = 0;
  const held = new Set<MouseButton>();

  function send(event: unknown): void {
    if (!event) return;
    post(HARDWARE_TAP, event);
    release(event);
  }

  return {
    trusted: () => preferences.isTrustedAccessibilityClient(false),
    move(x, y) {
      position = { x, y };
      const [dragging] = held;
      const { dragged: type, number } = dragging === undefined ? { dragged: MOVED, number: 0 } : BUTTONS[dragging]!;
      send(createMouse(null, type, position, number));
    },
    button(button, down) {
      if (down) held.add(button);
      else held.delete(button);
      const { number, ...types } = BUTTONS[button]!;
      send(createMouse(null, down ? types.down : types.up, position, number));
    },
    wheel(horizontal, amount) {
      const lines = Math.max(-MOST_LINES, Math.min(MOST_LINES, Math.round(amount / NOTCH))) || Math.sign(amount);
      if (horizontal) send(createScroll(null, LINES, 2, 0, 'int32_t', -lines));
      else send(createScroll(null, LINES, 1, lines));
    },
    key(code, down) {
      const key = MAC_KEYS.get(code);
      if (key === undefined) return;
      const flag = MAC_FLAGS.get(code) ?? 0;
      flags = down ? flags | flag : flags & ~flag;
      const event = createKey(null, key, down);
      if (event) setFlags(event, flags);
      send(event);
    },
  };
}
