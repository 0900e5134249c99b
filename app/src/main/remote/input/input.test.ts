import { expect, test } from 'vitest';
import { nativeInput } from '.';
import { EXTENDED, MAC_KEYS, SCAN } from './keys';
import type { ForeignFunctions, InputSender } from './sender';

test('the key tables hold every key once, where the systems have it', () => {
  expect([SCAN.size, MAC_KEYS.size, [...SCAN.values()].filter((code) => code >= EXTENDED).length]).toEqual([106, 102, 18]);
  for (const table of [SCAN, MAC_KEYS]) expect(new Set(table.values()).size).toBe(table.size);
  expect([...SCAN.keys()].filter((code) => !MAC_KEYS.has(code)).sort()).toEqual(['IntlRo', 'IntlYen', 'PrintScreen', 'ScrollLock']);
  const scan = { Escape: 1, KeyA: 30, Enter: 28, NumpadMultiply: 55, IntlBackslash: 86, F11: 87, NumpadEnter: 284, AltRight: 312, ArrowUp: 328, Delete: 339 };
  const mac = { KeyA: 0, IntlBackslash: 10, Digit6: 22, Enter: 36, Escape: 53, MetaLeft: 55, NumLock: 71, NumpadEnter: 76, Insert: 114, F1: 122, ArrowUp: 126 };
  for (const [code, value] of Object.entries(scan)) expect([code, SCAN.get(code)]).toEqual([code, value]);
  for (const [code, value] of Object.entries(mac)) expect([code, MAC_KEYS.get(code)]).toEqual([code, value]);
  expect([SCAN.get('ContextMenu'), MAC_KEYS.get('ContextMenu'), SCAN.get('Pause')]).toEqual([349, 110, undefined]);
});

/** Writes down what the system's functions are called with. */
function recorder(platform: string, answers: Record<string, (...args: never[]) => unknown> = {}) {
  const calls: [string, ...unknown[]][] = [];
  const load = (): ForeignFunctions => ({
    load: () => ({
      func(definition: string) {
        const name = /\w+(?=\(|$)/.exec(definition)![0];
        return (...args: unknown[]) => {
          calls.push([name, ...args.map((value) => (Buffer.isBuffer(value) ? Buffer.from(value) : value))]);
          return answers[name]?.(...(args as never[])) ?? 7;
        };
      },
    }),
    struct: (fields) => fields,
  });
  const sender = nativeInput({ platform, preferences: { isTrustedAccessibilityClient: () => false }, load })!;
  const after = (act: (sender: InputSender) => void) => {
    calls.length = 0;
    act(sender);
    return calls;
  };
  return { sender, after };
}

test('Windows gets one record for each event', () => {
  const desktop: Record<number, number> = { 76: -1920, 77: 0, 78: 3840, 79: 1080 };
  const { after } = recorder('win32', { GetSystemMetrics: (index: number) => desktop[index] });
  const records = (act: (sender: InputSender) => void) =>
    after(act)
      .filter(([name]) => name === 'SendInput')
      .map(([, count, record, size]) => {
        const bytes = record as Buffer;
        expect([count, size, bytes.length]).toEqual([1, 40, 40]);
        return bytes.readUInt32LE(0) === 0
          ? [bytes.readInt32LE(8), bytes.readInt32LE(12), bytes.readInt32LE(16), bytes.readUInt32LE(20)]
          : [bytes.readUInt16LE(8), bytes.readUInt16LE(10), bytes.readUInt32LE(12)];
      });
  expect(records((to) => to.move(-1920, 0))).toEqual([[0, 0, 0, 49153]]);
  expect(records((to) => to.move(1919, 1079))).toEqual([[65535, 65535, 0, 49153]]);
  expect(records((to) => to.button(2, true))).toEqual([[0, 0, 0, 8]]);
  expect(records((to) => to.button(1, false))).toEqual([[0, 0, 0, 0x40]]);
  expect(records((to) => to.wheel(false, 2400))).toEqual([[0, 0, 1200, 0x800]]);
  expect(records((to) => to.wheel(true, -120))).toEqual([[0, 0, -120, 0x1000]]);
  expect(records((to) => to.key('ArrowUp', true))).toEqual([[0, 0x48, 9]]);
  expect(records((to) => to.key('ArrowUp', false))).toEqual([[0, 0x48, 11]]);
  expect(records((to) => to.key('KeyA', false))).toEqual([[0, 0x1e, 10]]);
  expect(records((to) => to.key('Pause', true))).toEqual([]);
  desktop[78] = 1;
  expect(records((to) => to.move(0, 0))).toEqual([]);
});

test('macOS gets drags, lines and modifier flags', () => {
  const { sender, after } = recorder('darwin');
  const made = (name: string, act: (sender: InputSender) => void) =>
    after(act)
      .filter(([called]) => called === name)
      .map(([, ...args]) => args.slice(1));
  expect(sender.trusted!()).toBe(false);
  const drag = made('CGEventCreateMouseEvent', (to) => {
    to.move(1, 2);
    to.button(0, true);
    to.move(3, 4);
    to.button(0, false);
  });
  expect(drag).toEqual([
    [5, { x: 1, y: 2 }, 0],
    [1, { x: 1, y: 2 }, 0],
    [6, { x: 3, y: 4 }, 0],
    [2, { x: 3, y: 4 }, 0],
  ]);
  const lines = (amount: number) => made('CGEventCreateScrollWheelEvent', (to) => to.wheel(false, amount))[0]![2];
  expect([30, -30, 2400, 0].map(lines)).toEqual([1, -1, 10, 0]);
  expect(made('CGEventCreateScrollWheelEvent', (to) => to.wheel(true, 240))).toEqual([[1, 2, 0, 'int32_t', -2]]);
  const flags = made('CGEventSetFlags', (to) => {
    to.key('ShiftLeft', true);
    to.key('KeyA', true);
    to.key('ShiftRight', false);
    to.key('PrintScreen', true);
  });
  expect(flags).toEqual([[0x20000], [0x20000], [0]]);
});

test('other systems have none, and neither has one without the functions', () => {
  const load = () => {
    throw new Error('not found');
  };
  for (const platform of ['linux', 'freebsd', 'win32']) expect(nativeInput({ platform, load })).toBe(null);
});
