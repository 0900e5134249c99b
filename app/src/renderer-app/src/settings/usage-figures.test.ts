import { SIGNED_OUT } from '@agent-vantle/contract';
import { expect, it } from 'vitest';
import { ACCOUNTS } from '../dev/fixtures/accounts';
import { imageFigures, inDays, shareRows, usageFigures } from './usage-figures';

const { paid, trial, unpaid } = ACCOUNTS;
const window = { id: 'monthly', label: '', kind: 'billing', used: 30, limit: 100, resetsAt: null };
const keys = (account: Parameters<typeof usageFigures>[0]) => usageFigures(account).segments.map(({ key, percent }) => [key, percent]);

it('splits the allowance by what the service tells', () => {
  const split = (other: number) => ({ ...paid, split: { surfaces: { web: 1, desktop: 2, cli: 3, other }, daily: [] } });
  expect(keys(split(0.05)).map(([key]) => key)).toEqual(['web', 'desktop', 'cli', 'pending']);
  expect(keys(split(0.06)).map(([key]) => key)).toEqual(['web', 'desktop', 'cli', 'other', 'pending']);
  expect(keys({ ...SIGNED_OUT, windows: [window] })).toEqual([['used', 30]]);
  expect(keys({ ...SIGNED_OUT, windows: [{ ...window, availablePercent: 100 }] })).toEqual([]);
});

it.each([
  ['paid', paid, { trial: false, canTopUp: true, awaitsPayment: false }],
  ['unpaid', unpaid, { awaitsPayment: true }],
  ['ultra', { ...paid, plan: { id: 'ultra', name: 'Ultra' } }, { canTopUp: false }],
  [
    'trial',
    { ...trial, allowance: { ...trial.allowance, monthly: { ...trial.allowance.monthly, awaitingPayment: true } } },
    { trial: true, awaitsPayment: false, left: 65 },
  ],
  ['unknown', SIGNED_OUT, { left: null, groups: null }],
])('knows what %s means', (_name, account, figures) => expect(usageFigures(account)).toMatchObject(figures));

it('gives each model its part of what was used', () => {
  const groups = [
    { id: 'flash', label: 'Flash', percent: 20 },
    { id: 'pro', label: 'Pro & Ultra', percent: 30, requests: 4 },
    { id: 'images', label: 'Images', percent: 0 },
  ];
  const ultra = { id: 'vantle-ultra', label: 'Ultra', note: '', tier: 4, supportsImages: false, availability: { available: false } };
  expect(shareRows(groups, 50, ultra).map(({ label, percent }) => [label, percent])).toEqual([
    ['Flash', 40],
    ['Pro', 60],
  ]);
  expect(shareRows([{ ...groups[2]!, requests: 3 }], 50)).toHaveLength(1);
});

it('reads image counts that leave something out', () => {
  expect(imageFigures({ used: 60, limit: 50 })).toMatchObject({ used: 50, remaining: 0, percent: 100 });
  expect(imageFigures({ used: 4 })).toEqual({ limit: null, used: 4, remaining: null });
});

it.each([
  [1.2, 'in 2 days'],
  [0.5, 'in 1 day'],
  [0, 'today'],
  [-3, 'today'],
])('words a reset %s days ahead', (days, text) => expect(inDays(days * 86_400_000, 0)).toBe(text));
