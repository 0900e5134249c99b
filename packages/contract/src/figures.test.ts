/*
 * Each table pairs a written text, or a list of texts, with what is known of its source and the
 * result that must come out; `undefined` means that the text has to stay a text.
 */
import { expect, test } from 'vitest';
import { dateOf, type Habits, numberOf, readsBack } from './figures';

// `1,234` is 1234 with a decimal point and 1.234 with a decimal comma, so without a habit neither
// is taken.
test.each<[string, Habits, number | undefined]>([
  ['1234', {}, 1234],
  ['12,50', {}, 12.5],
  ['12.500,00', {}, 12_500],
  ['1,234', {}, undefined],
  ['1.234', { decimal: ',' }, 1234],
  ['1.234', { decimal: '.' }, 1.234],
  ['12,50', { decimal: '.' }, undefined],
  ['0,125', {}, 0.125],
  ['1.234.567', {}, 1_234_567],
  ["1'200", {}, 1200],
  ['12,34,567.89', {}, 1_234_567.89],
  ['12 34', {}, undefined],
  ['01067', {}, undefined],
  ['1234567890123456', {}, undefined],
  ['12.03.2024', {}, undefined],
  ['', {}, undefined],
])('%j with %j is the number %j', (text, habits, value) => expect(numberOf(text, habits)).toBe(value));

// `05/03/2026` fits two days; `31/01/2026` fits one, as there is no month 31.
test.each<[string, Habits, string | undefined]>([
  ['05.03.2026', {}, '2026-03-05'],
  ['05/03/2026', {}, undefined],
  ['05/03/2026', { order: 'mdy' }, '2026-05-03'],
  ['31/01/2026', {}, '2026-01-31'],
  ['05/05/2026', {}, '2026-05-05'],
  ['1/15/2026 2:30 PM', {}, '2026-01-15 14:30'],
  ['1/15/2026 12:05 a.m.', {}, '2026-01-15 00:05'],
  ['2026-1-5T08:30:00', {}, '2026-01-05 08:30'],
  // Another time zone would be another hour.
  ['2026-01-05T08:30:00Z', {}, undefined],
  ['2026-02-30', {}, undefined],
  ['05.03.26', {}, undefined],
  ['05.03.2026 25:00', {}, undefined],
])('%j with %j is the date %j', (text, habits, value) => expect(dateOf(text, habits)).toBe(value));

// `1.20` would come back as `1.2`; two decimals throughout can be written again.
test.each<[string[], boolean]>([
  [['1.2', '1.20'], false],
  [['1.9', '1.10'], false],
  [['9.90', '12.00'], true],
  [['1.5', '2', '3.25'], true],
  [['1.0', '0.25'], true],
])('%j reads back the same: %j', (texts, same) => expect(readsBack(texts, '.')).toBe(same));
