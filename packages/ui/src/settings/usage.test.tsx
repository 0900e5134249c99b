/*
 * Checks how shares are written and drawn, through the rendered DOM: accessible names, inline
 * styles and table cells. The expected texts rely on English formatting and on the English
 * interface strings, since no test sets a language or a provider.
 */
import { cleanup, render, screen, within } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { formatPercent } from './percent';
import { AllowanceSummary, DailyUsage, ModelShare } from './usage';

// Takes each rendered tree out again, as the role queries search the whole document and would find
// leftovers of the test before.
afterEach(cleanup);

// 99.96 rounds up to 100.0 and drops its zero, while 150 is cut to 100 before it is formatted.
it.each([
  [12.34, '12.3%'],
  [7.04, '7%'],
  [99.96, '100%'],
  [0.05, '0.1%'],
  [150, '100%'],
  [undefined, '0%'],
])('writes %s as %s', (value, text) => expect(formatPercent(value)).toBe(text));

// 50 + 30 + 40 is 120, so the first width is 50 / 120 = 41.667%. The spoken label keeps the shares
// as given.
it('draws an allowance that adds up to more than all of it in proportion', () => {
  const segments = [
    { key: 'a', label: 'Web', percent: 50, tone: 1 },
    { key: 'b', label: 'CLI', percent: 30, tone: 3 },
  ] as const;
  render(<AllowanceSummary leftPercent={40} caption="left" segments={segments} />);
  const bar = screen.getByRole('img', { name: 'Monthly allowance: Web 50%, CLI 30%, left 40%' });
  expect([...bar.querySelectorAll('span')].map(({ style }) => style.inlineSize)).toEqual(['41.667%', '25%', '33.333%']);
});

// Five days mark indexes 0, 2 and 4; with one or two days the middle mark falls on the first and
// is dropped.
it.each([
  [2, ['1', '2']],
  [5, ['1', '3', '5']],
  [1, ['1']],
  [0, []],
])('names the days below %i bars', (count, marks) => {
  // The first day has a share of 0 and gets no table row, hence two cells for each of the other
  // days.
  const days = Array.from({ length: count }, (_, at) => ({ label: String(at + 1), percent: at }));
  const { container } = render(<DailyUsage title="Daily" caption="May" columns={['Day', 'Share']} days={days} />);
  expect([...container.querySelectorAll('.av-daily__axis span')].map(({ textContent }) => textContent)).toEqual(marks);
  expect(within(screen.getByRole('table', { name: 'Daily, May' })).queryAllByRole('cell')).toHaveLength(Math.max(0, count - 1) * 2);
});

it('leaves open what is not known of a model', () => {
  const rows = [
    { key: 'a', label: 'Flash', percent: 40, requests: 1234 },
    { key: 'b', label: 'Ultra', percent: null, requests: null, note: 'Not in your plan' },
  ];
  render(<ModelShare columns={['Model', 'Share of usage', 'Requests']} rows={rows} />);
  expect(screen.getAllByRole('row').map((row) => [...row.children].map(({ textContent }) => textContent))).toEqual([
    ['Model', 'Share of usage', 'Requests'],
    ['Flash', '40%', '1,234'],
    ['Ultra', 'Not in your plan', ''],
  ]);
});
