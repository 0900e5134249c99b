/*
 * Checks the picture card through what a person would see or hear, by rendering ImageGenRow with
 * made-up rows, and checks etaPhase, parseAspect and the dust helpers directly. Time is faked, so
 * the tests push the clock forward by hand to move the countdown through its phases. Image loading
 * is imitated too, with load events fired on the img elements.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ToolRow } from '../rows';
import { parseColor, seededRandom } from './dust-field';
import { etaPhase, ImageGenRow, parseAspect } from './image-gen-card';

beforeEach(() => {
  // Also replaces Date, so the card's start time and its ticking clock move together when timers
  // are advanced.
  vi.useFakeTimers();
  // Without a drawing context nothing is painted, but the canvas elements are still in the page,
  // and frames() counts those.
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
});
afterEach(() => {
  // Unmounts before the real timers return, so the card's own cleanup still meets the fake ones it
  // was started with.
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * count is what was asked for, pictures is how many files have arrived; keeping them apart lets a
 * test hint 9 and deliver 2.
 */
const row = (count: number, status: ToolRow['status'], pictures = 0): ToolRow => ({
  kind: 'tool',
  id: 'r',
  name: 'media_generate',
  status,
  summary: '',
  files: Array.from({ length: pictures }, (_, index) => ({ id: `${index}`, name: `${index}.png`, url: `https://x.example/${index}.png` })),
  image: { count, aspect: '16:9', etaMs: 20_000 },
  link: { href: 'https://x.example', label: 'See it there' },
});
/**
 * One address serves all the pictures, and an empty src stands for pictures that can't be shown
 * yet.
 */
const draw = (shown: ToolRow, src = 'data:image/png,') => <ImageGenRow row={shown} fileHref={() => src} onOpenFile={() => {}} onRetry={() => {}} />;
const frames = () => document.querySelectorAll('canvas').length;

it.each([
  [0, 20_000, 20],
  [18_000, 20_000, 2],
  [19_000, 20_000, 'almost'],
  [40_000, 20_000, 'longer'],
  [19_999, 5_000, 'almost'],
  [20_000, 5_000, 'longer'],
  [0, 1_000, 'almost'],
])('after %d ms of about %d: %s', (waited, eta, expected) => {
  // For an estimate of 5 s the change to 'longer' lies at exactly 20 s, so 19,999 and 20,000 ms
  // test both sides of it.
  const wait = etaPhase(waited, eta);
  expect(wait.phase === 'countdown' ? wait.seconds : wait.phase).toBe(expected);
});

it('takes only shapes that a picture has', () => {
  expect(['16:9', '21:9', '1:5', '0:1', '100:1', 'wide'].map(parseAspect)).toEqual([
    [16, 9],
    [21, 9],
    [1, 1],
    [1, 1],
    [1, 1],
    [1, 1],
  ]);
});

it('draws the same dust for the same seed, and reads the colours of a theme', () => {
  const numbers = [seededRandom(1), seededRandom(1), seededRandom(2)].map((random) => [random(), random(), random()]);
  expect(numbers[0]).toEqual(numbers[1]);
  expect(numbers[0]).not.toEqual(numbers[2]);
  for (const number of numbers.flat()) expect(number >= 0 && number < 1).toBe(true);
  expect([' #0f8 ', '#2b6b5c', 'rgb(1, 2 3)', 'teal'].map((text) => parseColor(text, [9, 9, 9]))).toEqual([
    [0, 255, 136],
    [43, 107, 92],
    [1, 2, 3],
    [9, 9, 9],
  ]);
});

it('counts down in sight, but speaks only when the phase changes', () => {
  render(draw(row(3, 'running')));
  expect(frames()).toBe(3);
  const status = () => screen.getByRole('status').textContent;
  expect(status()).toBe('Generating 3 images. About 20 seconds');
  act(() => void vi.advanceTimersByTime(5_000));
  expect(screen.getByText('About 15 seconds')).toBeTruthy();
  expect(status()).toBe('Generating 3 images. About 20 seconds');
  // Makes 19 s in total: one second is left, which already counts as 'almost', so now the spoken
  // text changes.
  act(() => void vi.advanceTimersByTime(14_000));
  expect(status()).toBe('Generating 3 images. Almost there…');
});

it('goes on while a picture has no address, and offers the link once all are shown', () => {
  const { rerender } = render(draw(row(9, 'ok', 2), ''));
  // The row is 'ok', so two files win over the hinted nine.
  expect(frames()).toBe(2);
  expect(screen.getByText(/About 20 seconds/, { selector: '.av-number' })).toBeTruthy();
  rerender(draw(row(9, 'ok', 2)));
  // The addresses are there now, but nothing has loaded, so the link must still be held back.
  expect(screen.queryByRole('link')).toBeNull();
  for (const picture of screen.getAllByRole('img')) fireEvent.load(picture);
  expect(screen.getByRole('link', { name: 'See it there' })).toBeTruthy();
  expect(screen.getByRole('status').textContent).toBe('2 images ready');
});

it('tells how many pictures failed, with a way to try again', () => {
  render(draw(row(2, 'error')));
  expect(screen.getByRole('alert').textContent).toContain('2 images could not be generated.');
  expect(screen.getByRole('button', { name: 'Retry' })).toBeTruthy();
});
