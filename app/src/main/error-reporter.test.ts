import { expect, test, vi } from 'vitest';
import { createErrorSender, createReporter, type ErrorReport } from './error-reporter';

function reporter(accepts: (batch: ErrorReport[]) => boolean = () => true) {
  const batches: ErrorReport[][] = [];
  const clock = { now: 0 };
  const timers: (() => void)[] = [];
  const made = createReporter({
    send: async (batch) => {
      batches.push(batch);
      return accepts(batch);
    },
    now: () => clock.now,
    schedule: (run) => timers.push(run),
  });
  return { ...made, batches, clock, timers };
}

test.each([
  [{ kind: 'tool_error', message: 'x' }],
  [{ kind: 'other', message: ' \u0000\n ' }],
  [{ message: 'x' }],
  [{ kind: 'other', message: Object.create(null) }],
])('%j is refused', (record) => expect(reporter().report(record)).toBe(false));

test('secrets and odd fields are left out, repeats are counted and sent once', async () => {
  const { report, flush, batches, timers, clock } = reporter();
  const record = { kind: 'other', message: 'key av_abcdef123\n failed', code: '_x', detail: null, sessionId: 'ses_1' };
  for (let times = 0; times < 5; times += 1) expect(report(record)).toBe(true);
  expect(timers).toHaveLength(1);
  expect(await flush()).toBe(1);
  expect(batches).toEqual([[{ kind: 'other', message: 'key av_**** failed', sessionId: 'ses_1', count: 5 }]]);
  expect(report(record)).toBe(false);
  clock.now += 600_000;
  expect(report(record)).toBe(true);
});

test('a refused batch drops what waits behind it, and the queue is bounded', async () => {
  let sent = 0;
  const { report, flush, pending } = reporter(() => ++sent < 2);
  for (let number = 0; number < 50; number += 1) expect(report({ kind: 'other', message: `failure ${number}` })).toBe(true);
  expect(report({ kind: 'other', message: 'one too many' })).toBe(false);
  expect(await flush()).toBe(20);
  expect(pending()).toEqual([]);
});

test.each([
  ['https://api.test', 'av_key', 202, true],
  ['https://api.test', 'av_key', 200, false],
  ['https://api.test', null, 202, false],
  ['http://api.test', 'av_key', 202, false],
])('a batch to %s with key %s, answered %i: %s', async (origin, key, status, accepted) => {
  const request = vi.fn(async () => new Response('', { status }));
  const send = createErrorSender({ origin: () => origin, key: () => key, headersFor: (_url, headers) => headers, fetch: request });
  expect(await send([{ kind: 'other', message: 'm' }])).toBe(accepted);
  expect(request).toHaveBeenCalledTimes(key && origin.startsWith('https') ? 1 : 0);
});
