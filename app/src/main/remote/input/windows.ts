/** Input on Windows: every event is one INPUT record, sent alone. */

import { EXTENDED, SCAN } from './keys';
import type { ForeignFunctions, InputSender } from './sender';

const RECORD_BYTES = 40;
const MOUSE = 0;
const KEYBOARD = 1;

/** Virtual desktop, absolute coordinates, move. */
const MOVE_FLAGS = 0x0001 | 0x4000 | 0x8000;
const FULL_RANGE = 65535;
const BUTTON_FLAGS = [
  { down: 0x0002, up: 0x0004 },
  { down: 0x0020, up: 0x0040 },
  { down: 0x0008, up: 0x0010 },
];
const WHEEL = 0x0800;
const HORIZONTAL_WHEEL = 0x1000;
const MOST_WHEEL = 1200;

const BY_SCAN_CODE = 0x0008;
const IS_EXTENDED = 0x0001;
const KEY_UP = 0x0002;

/** Left, top, width and height of the virtual desktop. */
const DESKTOP_METRICS = [76, 77, 78, 79];

export function windowsInput({ load }: Pick<ForeignFunctions, 'load'>): InputSender {
  const user32 = load('user32.dll');
  const sendInput = user32.func('uint32_t SendInput(uint32_t count, const void *records, int size)');
  const getSystemMetrics = user32.func('int GetSystemMetrics(int index)');

  function send(kind: number, write: (record: Buffer) => void): void {
    const record = Buffer.alloc(RECORD_BYTES);
    record.writeUInt32LE(kind);
    write(record);
    sendInput(1, record, RECORD_BYTES);
  }

  function mouse(flags: number, { x = 0, y = 0, amount = 0 } = {}): void {
    send(MOUSE, (record) => {
      record.writeInt32LE(x, 8);
      record.writeInt32LE(y, 12);
      record.writeInt32LE(amount, 16);
      record.writeUInt32LE(flags, 20);
    });
  }

  return {
    move(x, y) {
      const [left, top, width, height] = DESKTOP_METRICS.map((index) => Number(getSystemMetrics(index))) as [number, number, number, number];
      if (width < 2 || height < 2) return;
      const share = (value: number, start: number, length: number) => Math.round(((value - start) * FULL_RANGE) / (length - 1));
      mouse(MOVE_FLAGS, { x: share(x, left, width), y: share(y, top, height) });
    },
    button: (button, down) => mouse(BUTTON_FLAGS[button]![down ? 'down' : 'up']),
    wheel: (horizontal, amount) => mouse(horizontal ? HORIZONTAL_WHEEL : WHEEL, { amount: Math.max(-MOST_WHEEL, Math.min(MOST_WHEEL, amount)) }),
    key(code, down) {
      const scan = SCAN.get(code);
      if (scan === undefined) return;
      send(KEYBOARD, (record) => {
        record.writeUInt16LE(scan & 0xff, 10);
        record.writeUInt32LE(BY_SCAN_CODE | (scan >= EXTENDED ? IS_EXTENDED : 0) | (down ? 0 : KEY_UP), 12);
      });
    },
  };
}
