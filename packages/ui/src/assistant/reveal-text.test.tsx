/*
 * Checks how streamed text appears over time, with fake timers so that each wait is exact and
 * takes no real time. The draw function returns its text unchanged, so the container's text is
 * just the part revealed so far.
 */
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RevealText } from './reveal-text';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const view = (text: string, live: boolean) => <RevealText text={text} live={live} draw={(shown) => shown} />;
const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

test('a burst shows within a second, a finished answer at once', async () => {
  const { container, rerender } = render(view('ab '.repeat(1000), true));
  expect(container.textContent).toBe('');
  await wait(400);
  expect(container.textContent!.length).toBeGreaterThan(1000);
  expect(container.querySelector('.is-revealing')).toBeTruthy();
  await wait(600);
  expect(container.textContent).toHaveLength(3000);
  rerender(view('short', true));
  // No time has passed since the rerender: a text that does not continue the old one shows at
  // once.
  expect(container.textContent).toBe('short');
  cleanup();
  expect(render(view('all of it', false)).container.textContent).toBe('all of it');
});

test('words that arrive faster than the reveal steps still show', async () => {
  const { container, rerender } = render(view('', true));
  for (let length = 1; length <= 60; length += 1) {
    // Each new text comes after 10 ms, so a reveal that began its wait anew with each one might
    // never get to show anything.
    rerender(view('abcd '.repeat(length), true));
    await wait(10);
  }
  expect(container.textContent!.length).toBeGreaterThan(50);
});
