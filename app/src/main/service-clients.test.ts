import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PRODUCTION_SITE } from '@agent-vantle/contract';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createClientIdentity } from './client-identity';
import { createModelCatalog, normalize } from './model-catalog';
import { createUsage, normalise, normaliseImages } from './usage';

describe('client identity', () => {
  const identity = () => createClientIdentity({ version: '1.9.0', origins: ['https://api.test'], platform: 'linux', arch: 'x64' });

  it("names the client to the service only, and keeps the caller's headers", () => {
    const { headersFor } = identity();
    expect(headersFor('https://api.test/v1', { accept: 'a' })).toEqual({ accept: 'a', 'x-agent-vantle-client': 'desktop/1.9.0 (linux; x64)' });
    expect(headersFor('https://api.test/v1', { 'X-Agent-Vantle-Client': 'desktop' })).toEqual({ 'X-Agent-Vantle-Client': 'desktop' });
    expect(headersFor('https://api.test.other/v1')).toEqual({});
  });

  it.each([
    ['1.10.0', true],
    ['1.9.0', false],
    ['newest', false],
  ])('a lowest version of %s calls for an update: %s', (version, wanted) => {
    const client = identity();
    client.noteResponseHeaders(new Headers({ 'x-agent-vantle-min-version': version }));
    expect(client.minClientNotice() !== null).toBe(wanted);
  });

  it('works through a wrapped fetch', async () => {
    const client = identity();
    const send = vi.fn(async () => new Response('', { headers: { 'x-agent-vantle-min-version': '2.0.0' } }));
    await client.wrapFetch(send)(new Request('https://api.test/', { headers: { accept: 'a' } }));
    expect(send).toHaveBeenCalledWith(expect.anything(), { headers: { accept: 'a', 'x-agent-vantle-client': 'desktop/1.9.0 (linux; x64)' } });
    expect(client.minClientNotice()?.message).toContain('2.0.0');
  });
});

describe('the usage record', () => {
  const plain = { quotaVersion: 2, weeklyOnly: false, boost: null, topUp: null };

  it('shows a plain monthly account without money', () => {
    const monthly = {
      id: 'monthly',
      kind: 'monthly',
      used: 42,
      usdUsed: 3,
      pendingUsd: 1,
      resetsAt: '2026-02-01',
      breakdown: {
        groups: [{ id: 'g', percent: 10, usdUsed: 2 }],
        pending: { percent: 1, usdUsed: 1 },
        topUp: { state: 'idle' },
        budgetUsd: 9,
        leftPercent: 58,
      },
    };
    const record = normalise({ ...plain, windows: [monthly, { id: 'weekly', used: 1 }], pricing: { models: [] }, catalog: { plans: [] } })!;
    expect(record.windows).toHaveLength(1);
    expect(record.windows[0]).toMatchObject({ label: 'Usage', kind: 'billing', used: 42, resetsAt: '2026-02-01' });
    expect(record.windows[0]!.breakdown).toEqual({ groups: [{ id: 'g', label: 'g', percent: 10 }], pending: { percent: 1 }, topUp: null, leftPercent: 58 });
    expect(JSON.stringify(record)).not.toMatch(/usd/i);
    expect([record.pricing, record.catalog, record.modelUsage]).toEqual([null, null, []]);
  });

  it.each([
    [{ id: 'a', used: '85' }, 85],
    [{ id: 'a', used: 130 }, 100],
    [{ id: 'a', used: '' }, null],
    [{ id: 'a', used: '0x10' }, null],
    [{ id: 'a' }, null],
    [{ id: 'a', used: 1, pendingPercent: null }, null],
    [{ id: 7, used: 1 }, null],
    [null, null],
  ])('reads the window %j as %s', (window, used) => {
    expect(normalise({ windows: [window] })!.windows[0]?.used ?? null).toBe(used);
  });

  it('reads prices in cents', () => {
    const plan = { id: 'plus', name: 'Plus', priceCents: 1950, weeklyQuotaMultiple: 2 };
    expect(normalise({ catalog: { plans: [plan] } })!.catalog!.plans[0]).toMatchObject({ id: 'plus', price: 19.5 });
  });

  it('keeps what it can read of a bad answer', () => {
    const notice = { id: 'n', message: 'm', threshold: 80, level: 'loud' };
    const record = normalise({
      windows: 'none',
      notices: [null, ...Array(9).fill(notice)],
      paymentIssue: { url: `${PRODUCTION_SITE}.evil.test/pay` },
      topUp: { priceCents: 0 },
      features: ['video_input', 'No', 7],
      availability: { state: 'blocked', blockedWindows: ['weekly', 'x'], message: 'm' },
    })!;
    expect(record).toMatchObject({ windows: [], paymentIssue: null, topUp: null, features: ['video_input'], availability: { blockedWindows: ['weekly'] } });
    expect([record.notices.length, record.notices[0]!.level, record.notices[0]!.at]).toEqual([8, 'warning', null]);
    expect([normalise([]), normalise(null)]).toEqual([null, null]);
  });

  it.each([
    [
      { used: 3, limit: 10 },
      { used: 3, limit: 10, remaining: 7, resetsAt: null },
    ],
    [
      { used: 12, limit: 10 },
      { used: 12, limit: 10, remaining: 0, resetsAt: null },
    ],
    [{ limit: 10 }, null],
  ])('reads the image quota %j', (value, images) => {
    expect(normaliseImages(value)).toEqual(images);
  });

  it('asks for the quota of a refused key only once', async () => {
    const request = vi.fn(async () => ({ status: 401, headers: {}, text: '' }));
    const usage = createUsage({ config: { read: () => ({}) as never, readKey: () => null }, request });
    for (const key of ['a', 'a', 'b']) expect(await usage.fetchImageQuota('https://api.test', key)).toBeNull();
    expect(request).toHaveBeenCalledTimes(2);
  });
});

describe('the model catalog', () => {
  let home: string;
  beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), 'models-'));
  });
  afterEach(() => rmSync(home, { recursive: true }));

  it.each([
    [
      { tier: '2', name: ' ' },
      { label: 'm', tier: 2 },
    ],
    [
      { tier: 'x', rank: 5 },
      { label: 'm', tier: 5 },
    ],
    [{ availability: { available: true } }, { label: 'm' }],
    [{ availability: { available: false, reason: ' On  Pro ' } }, { label: 'm', availability: { available: false, reason: 'On Pro' } }],
    [{ context_length: 0, context_window: 8192 }, { label: 'm' }],
    [
      { context_length: null, context_window: '8192' },
      { label: 'm', contextWindow: 8192 },
    ],
    [
      { description: ' ', note: 'a\n b', architecture: { input_modalities: ['text'] }, supported_parameters: ['tools'] },
      { label: 'm', note: 'a b', supportsImages: false, supportsTools: true },
    ],
  ])('reads %j', (row, entry) => {
    expect(normalize({ data: [{ id: 'm', ...row }, { id: 'm', name: 'second' }, { id: 'a\nb' }, null] })).toEqual([{ id: 'm', ...entry }]);
  });

  function catalog(answers: (string | Error)[]) {
    const state = { key: 'av_one', now: 0 };
    const request = vi.fn(async () => {
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return { status: 200, headers: {}, text: answer };
    });
    return { state, request, ...createModelCatalog({ config: { HOME: home, readKey: () => state.key }, request, now: () => state.now }) };
  }
  const list = (id: string) => JSON.stringify({ data: [{ id }] });

  it('asks once for calls at the same time, then keeps the list for six hours and for that key', async () => {
    const models = catalog([list('one'), list('two'), new Error('offline')]);
    const [first, forced] = await Promise.all([models.refresh('agentvantle'), models.refresh('agentvantle', { force: true })]);
    expect(first).toBe(forced);
    expect((await models.refresh('agentvantle')).source).toBe('cache');
    models.state.now = 6 * 3_600_000;
    expect((await models.refresh('agentvantle')).models).toEqual([{ id: 'two', label: 'two' }]);
    expect(await models.refresh('agentvantle', { force: true })).toMatchObject({ ok: false, models: [{ id: 'two' }], error: 'offline' });
    models.state.key = 'av_other';
    expect(models.modelsFor('agentvantle')).toEqual([]);
  });

  it('reports an empty list and lives with a damaged file', async () => {
    const models = catalog(['{"data":[]}', list('one')]);
    expect(await models.refresh('agentvantle')).toMatchObject({ ok: false, source: 'fallback', error: 'This key has no available models.' });
    await models.refresh('agentvantle');
    writeFileSync(join(home, 'models', 'agentvantle.json'), '{"models"');
    expect(models.modelsFor('agentvantle')).toEqual([]);
    expect((await models.refresh('../x')).error).toBe('Unknown provider.');
  });
});
