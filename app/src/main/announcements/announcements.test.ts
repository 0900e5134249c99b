import type { AccountStatus } from '@agent-vantle/contract';
import { expect, test } from 'vitest';
import { createRemoteFeed } from './feeds';
import { planNotice } from './plan-notice';
import { active } from './rows';

const SITE = 'https://site.test';
const NOW = Date.parse('2026-03-01T12:00:00Z');
const shown = (rows: unknown, plan = 'free') => active(rows, { now: NOW, plan, origins: new Set([SITE]) });
const row = (id: string, more = {}) => ({ id, title: id, ...more });

test('only what concerns this person now is shown', () => {
  // For a free plan at NOW, 'paid' fails on audience, 'later' and 'over' on their dates, and 'odd'
  // because a number is no readable date. 'now' stays since both bounds are inclusive.
  const rows = [
    row('paid', { audience: 'paid' }),
    row('free', { audience: 'free' }),
    row('later', { startsAt: '2026-03-02' }),
    row('over', { expiresAt: '2026-02-28' }),
    row('now', { startsAt: '2026-03-01T12:00:00Z', expiresAt: '2026-03-01T12:00:00Z' }),
    row('odd', { expiresAt: 5 }),
    row('free', { title: 'again' }),
    { id: 'untitled' },
    null,
  ];
  expect(shown(rows).map(({ id }) => id)).toEqual(['free', 'now']);
  // On a paid plan the first 'free' row is refused before its id is taken, so the later one with
  // that id gets in, behind 'now'.
  expect(shown(rows, 'plus').map(({ id }) => id)).toEqual(['paid', 'now', 'free']);
  // A date without a time is read as midnight UTC.
  expect(shown([row('a', { startsAt: '2024-01-01' })])[0]!.startsAt).toBe('2024-01-01T00:00:00.000Z');
  expect(shown(Array.from({ length: 60 }, (_, at) => row(String(at))))).toHaveLength(50);
});

test.each([
  ['https://site.test/pricing', true],
  ['http://site.test/pricing', false],
  ['https://site.test.evil.example/', false],
  [`https://site.test/${'x'.repeat(2048)}`, false],
])('an announcement leads only where it may', (url, kept) => {
  // A refused address costs the row its button, not its place. The third address merely begins
  // like the permitted origin.
  expect(shown([row('a', { cta: { label: 'Go', url } })])[0]!.cta).toEqual(kept ? { label: 'Go', url } : null);
});

test('a feed that fails leaves what was there, and is asked again after half a minute', async () => {
  let now = 0;
  // The second answer is larger than the 256 KiB that the feed accepts, so it counts as a failure.
  const answers = [
    () => Response.json({ items: [{ id: 'a', body: 'New terms.', effectiveAt: '2026-05-01T12:00:00Z' }] }),
    () => new Response('x'.repeat(300_000)),
    () => Response.json({ items: [] }),
  ];
  let asked = 0;
  const read = createRemoteFeed({ site: SITE, fetchImpl: async () => answers[asked++]!(), now: () => now });
  const first = await read();
  expect(first).toMatchObject([{ body: expect.stringMatching(/^New terms\.\nEffective .*2026/) }]);
  now = 120_000;
  // Two reads at once share one request; otherwise the third answer would be used up here.
  expect(await Promise.all([read(), read()])).toEqual([first, first]);
  // The failure at 120,000 set the next try at 150,000. At 149,000 the old items still come back
  // and the count stays at 2.
  now += 29_000;
  expect([await read(), asked]).toEqual([first, 2]);
  now += 1000;
  expect(await read()).toEqual([]);
});

const account = (used: number, plan: string | null, more = {}) =>
  ({ signedIn: true, windows: [{ id: 'weekly', label: 'Weekly', used }], plan: plan && { id: plan, name: plan }, ...more }) as unknown as AccountStatus;

test('a low allowance suggests the next plan, or a top-up to those who have the largest', () => {
  const body = (status: AccountStatus) => planNotice(status, SITE)?.body;
  expect(planNotice(account(80, null), SITE)).toEqual({
    reason: 'weekly',
    title: 'Running low on your weekly allowance',
    body: '80% used. Flash is $12/month and roughly 2× the usage.',
    cta: { label: 'Upgrade', url: 'https://site.test/pricing' },
  });
  expect(body(account(80, 'flash'))).toBe('80% used. Plus is $29/month and roughly 2.4× the usage.');
  expect(planNotice(account(99.5, 'pro'), SITE)).toMatchObject({
    title: 'Weekly allowance is running low',
    cta: { url: 'https://site.test/dashboard/billing?topup=1' },
  });
  // In turn: below the threshold of 75, out of date, and a plain monthly allowance without boost
  // or top-up.
  const none = [account(74, null), account(80, null, { stale: true }), account(80, 'plus', { quotaVersion: 2, weeklyOnly: false, boost: null, topUp: null })];
  expect(none.map(body)).toEqual([undefined, undefined, undefined]);
});
