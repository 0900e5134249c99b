/*
 * Sends values through encode and decode and compares what comes back, then does the same for long
 * texts with cut and createJoiner. The cases cover what plain JSON would lose, what has to be
 * refused, and keys that could reach a prototype. Each case builds its own values, so their order
 * does not matter.
 */
import { expect, it } from 'vitest';
import { createJoiner, cut } from './pieces';
import { decode, encode } from './values';

it('keeps what a structured clone keeps', () => {
  const value = {
    plain: ['text', 1.5, true, null, { nested: [] }],
    nothing: undefined,
    numbers: [Number.NaN, Number.POSITIVE_INFINITY, -0, 12n],
    when: new Date(1e12),
    broken: new Date(Number.NaN),
    map: new Map<unknown, unknown>([[{ key: 1 }, new Set(['a'])]]),
    pattern: /a\/b/gi,
    bytes: new Uint8Array([1, 2, 255]),
    part: new Uint16Array([1, 2, 3, 4]).subarray(1, 3),
    buffer: new Uint8Array([9]).buffer,
    lookalike: { $av: 'Date', value: 5 },
    error: new RangeError('far'),
  };
  const copy = decode(encode(value)) as typeof value;
  expect(copy).toEqual(value);
  expect('nothing' in copy).toBe(true);
  expect(copy.error).toBeInstanceOf(RangeError);
  // A slice of a larger buffer must not bring its neighbours along.
  expect(copy.part.buffer.byteLength).toBe(4);
});

it('refuses what has no copy, and takes a shared object twice', () => {
  const circle: Record<string, unknown> = {};
  circle.self = circle;
  // The promise sits two levels down, so refusal has to work at depth and not only for the
  // outermost value.
  for (const value of [() => 1, Symbol('s'), { deep: [Promise.resolve()] }, circle]) expect(() => encode(value)).toThrow('could not be cloned');
  // Sharing is no circle: the object is written out once for each place that holds it.
  const shared = { a: 1 };
  expect(decode(encode([shared, shared]))).toEqual([shared, shared]);
});

it("never lets a page's keys become a prototype", () => {
  const copy = decode('{"__proto__":{"admin":true}}') as { admin?: boolean };
  expect(copy.admin).toBeUndefined();
  expect(({} as { admin?: boolean }).admin).toBeUndefined();
});

it('cuts long texts without breaking a character, and joins them in order', () => {
  const text = 'a😀b😀😀c';
  for (const length of [1, 2, 3, 4, 100]) {
    const pieces = [...cut(text, length)];
    expect(pieces.every((piece) => Buffer.from(piece).toString() === piece)).toBe(true);
    const joined: string[] = [];
    const joiner = createJoiner((whole) => joined.push(whole));
    // The second text follows on the same joiner, which has to tell by itself where the first one
    // ends and start afresh.
    for (const piece of [...pieces, ...cut('next')]) joiner.add(piece);
    expect(joined).toEqual([text, 'next']);
  }
});
