/*
 * Tests origins and providers, the device sign-in and the account against a configuration held in
 * memory. The sign-in runs on fake time with a queue of scripted replies, so both the moments of
 * asking and the updates can be compared exactly. The account tests replace the usage service with
 * a stub that answers or throws. In both, the outcome is judged by the returned value and by what
 * is left in the settings and the key vault.
 */
import type { AppConfig, DeviceLoginUpdate } from '@agent-vantle/contract';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createAccount } from './account';
import { maskKey } from './config';
import { createDeviceLogin } from './device-login';
import { buildProviders, getPlan, getProvider, modelUpstreamMap, testPlatformOrigin } from './providers';
import type { ServiceAnswer } from './service-request';

/**
 * Keeps settings and keys apart, so a test can check that one changed without the other.
 * `settings` overrides the empty defaults, and `keys` maps provider ids to keys.
 */
function memoryConfig(settings: Partial<AppConfig> = {}, keys: Record<string, string> = {}) {
  let stored = { provider: null, model: null, account: null, ...settings } as AppConfig;
  const vault = new Map(Object.entries(keys));
  return {
    // A copy, so code that alters what it has read does not change the stored settings without a
    // `write`.
    read: () => structuredClone(stored),
    write: (patch: Partial<AppConfig>) => (stored = { ...stored, ...patch }),
    saveKey: (id: string, key: string) => void vault.set(id, key),
    readKey: (id: string) => vault.get(id) ?? null,
    hasKey: (id: string) => vault.has(id),
    deleteKey: (id: string) => void vault.delete(id),
    maskKey,
  };
}

const KEY = 'av_1234567890abcd';
const PLUS = { id: 'plus', name: 'Plus' };
const record = { email: 'a@b.c', plan: PLUS, signedInAt: null, managedAccess: false, previousProvider: null, previousModel: null, github: null };

describe('origins', () => {
  // Only the first row is accepted. Each of the others changes one thing: a trailing slash, a
  // one-digit port, a host name, plain http, a folder inside `app.asar`, or no value.
  it.each([
    ['https://127.0.0.1:8443', '/app/build', 'https://127.0.0.1:8443'],
    ['https://127.0.0.1:8443/', '/app/build', null],
    ['https://127.0.0.1:8', '/app/build', null],
    ['https://localhost:8443', '/app/build', null],
    ['http://127.0.0.1:8443', '/app/build', null],
    ['https://127.0.0.1:8443', '/opt/vantle/resources/app.asar/build', null],
    [undefined, '/app/build', null],
  ])('the override %s in %s gives %s', (value, folder, origin) => {
    expect(testPlatformOrigin({ AV_TEST_PLATFORM: value }, folder)).toBe(origin);
  });

  it('moves both the service and the site', () => {
    const { site, providers } = buildProviders('https://127.0.0.1:8443');
    expect([site, providers[0]!.upstream]).toEqual(['https://127.0.0.1:8443', 'https://127.0.0.1:8443']);
    // A name that objects inherit must not pass for a provider, as it would with a bare property
    // lookup.
    expect(getProvider('constructor')).toBeUndefined();
    expect([getPlan('free'), modelUpstreamMap('agentvantle'), modelUpstreamMap('deepseek')]).toEqual([
      null,
      {},
      { 'vantle-chat': 'deepseek-chat', 'vantle-reasoner': 'deepseek-reasoner' },
    ]);
  });
});

describe('device sign-in', () => {
  type Reply = Partial<Omit<ServiceAnswer, 'text'>> & { body?: unknown };
  const begun: Reply = { body: { deviceCode: 'd', userCode: 'AB CD' } };
  const approved: Reply = { body: { status: 'approved', apiKey: ` ${KEY} `, email: 'a@b.c', plan: PLUS } };
  const pending: Reply = { body: { status: 'pending' } };

  // A reply may be an Error, which the request throws, or a promise, which holds the request open
  // until the test settles it.
  let replies: (Reply | Error | Promise<Reply>)[];
  let updates: DeviceLoginUpdate[];
  let asked: number[];
  const opened: string[] = [];

  function login(config = memoryConfig()) {
    return createDeviceLogin({
      config,
      version: '1.0.0',
      site: 'https://site.test',
      openExternal: async (address) => void opened.push(address),
      request: async () => {
        // Fake time starts at 0, so these entries are milliseconds since the sign-in began.
        asked.push(Date.now());
        // The last reply is never removed, so it answers every later request as well.
        const reply = await (replies.length > 1 ? replies.shift()! : replies[0]!);
        if (reply instanceof Error) throw reply;
        return { status: 200, headers: {}, ...reply, text: JSON.stringify(reply.body ?? null) };
      },
    });
  }
  const report = (update: DeviceLoginUpdate) => void updates.push(update);

  beforeEach(() => {
    vi.useFakeTimers({ now: 0 });
    [updates, asked] = [[], []];
    opened.length = 0;
  });
  afterEach(() => vi.useRealTimers());

  it('opens the site, waits for the approval and stores the key', async () => {
    const config = memoryConfig({ provider: 'openrouter', model: 'openai/gpt-4o' });
    // The address in the service's reply is ignored: the expected one is built from `site` and the
    // user code, with the space encoded as %20.
    replies = [{ body: { ...(begun.body as object), verifyUrl: 'https://evil.test/device' } }, pending, approved];
    const signIn = login(config);
    expect(await signIn.start(report)).toEqual({ ok: true, userCode: 'AB CD', verifyUrl: 'https://site.test/device?code=AB%20CD', expiresIn: 600 });
    expect(opened).toEqual(['https://site.test/device?code=AB%20CD']);
    // The first poll at 3 s finds the sign-in pending and the second at 6 s finds it approved.
    await vi.advanceTimersByTimeAsync(6000);
    expect(updates).toEqual([
      { status: 'approved', email: 'a@b.c', plan: PLUS, github: null, maskedKey: 'av_123...abcd', provider: 'agentvantle', switched: true },
    ]);
    // The reply holds the key with a space on either side; it must be stored trimmed.
    expect(config.readKey('agentvantle')).toBe(KEY);
    // The provider and model in use before are kept in the account record, where signing out looks
    // for them.
    expect(config.read()).toMatchObject({
      provider: 'agentvantle',
      model: 'vantle-flash',
      account: { email: 'a@b.c', previousProvider: 'openrouter', previousModel: 'openai/gpt-4o' },
    });
    expect(signIn.current()).toBeNull();
  });

  it('waits longer after failures and when asked to, and gives up at the sixth in a row', async () => {
    const failed = { status: 500 };
    // Five failures, then a pending answer that resets the count, then a request to wait 20 s,
    // then errors without end.
    replies = [begun, failed, failed, failed, failed, failed, pending, { status: 429, headers: { 'retry-after': '20' } }, new Error('gone')];
    await login().start(report);
    // Far beyond the last expected poll at 86 s, so a poll made after giving up would show in the
    // list.
    await vi.advanceTimersByTimeAsync(200_000);
    // A failure is followed by 6 s (3 to 9), a pending answer by 3 s (33 to 36) and the 429 by its
    // own 20 s (36 to 56). The errors at 56, 62, 68, 74, 80 and 86 are the six in a row, so the
    // 429 does not count as one.
    expect(asked.map((at) => at / 1000)).toEqual([0, 3, 9, 15, 21, 27, 33, 36, 56, 62, 68, 74, 80, 86]);
    expect(updates).toEqual([{ status: 'error', error: 'Lost the connection to site.test: gone' }]);
  });

  it.each([
    ['denied', { status: 'denied' }],
    ['odd', { status: 'expired' }],
  ])('ends on "%s"', async (status, update) => {
    replies = [begun, { body: { status } }];
    await login().start(report);
    await vi.advanceTimersByTimeAsync(3000);
    expect(updates).toEqual([update]);
  });

  it('keeps an approval that arrives after a cancel, and stays silent otherwise', async () => {
    let approve = (_reply: Reply) => {};
    // The poll at 3 s stays unanswered, which leaves room to cancel while it is under way.
    replies = [begun, new Promise<Reply>((resolve) => (approve = resolve))];
    const config = memoryConfig();
    const signIn = login(config);
    await signIn.start(report);
    await vi.advanceTimersByTimeAsync(3000);
    // Only the first cancel finds a sign-in to stop; the second reports that there is none.
    expect([signIn.cancel(), signIn.cancel()]).toEqual([true, false]);
    approve(approved);
    // No time passes here; this only lets the waiting promises run after the approval.
    await vi.advanceTimersByTimeAsync(0);
    expect([updates.length, config.readKey('agentvantle')]).toEqual([1, KEY]);
  });

  // A malformed key gives an error. The plan " Free " counts as free despite its case and spaces,
  // so the provider stays unset, unless `managedAccess` makes the account usable all the same.
  it.each([
    [{ apiKey: 'sk-wrong' }, null, null, 'The key site.test returned does not look like an Agent Vantle key.'],
    [{ apiKey: KEY, plan: { id: ' Free ' } }, null, null, undefined],
    [{ apiKey: KEY, plan: { id: 'free' }, managedAccess: true }, 'agentvantle', 'vantle-flash', undefined],
  ])('an approval with %j makes the provider %s', async (answer, provider, model, error) => {
    const config = memoryConfig();
    replies = [begun, { body: { status: 'approved', ...answer } }];
    await login(config).start(report);
    await vi.advanceTimersByTimeAsync(3000);
    expect(updates[0]).toMatchObject(error ? { status: 'error', error } : { status: 'approved', provider });
    expect(config.read()).toMatchObject({ provider, model });
    // The key is stored on the free plan too, although the provider is not switched to it.
    expect(config.hasKey('agentvantle')).toBe(!error);
  });

  it.each([
    [{ status: 429 }, 'Too many sign-in attempts. Wait a minute and try again.'],
    [{ status: 503, body: { error: 'closed.' } }, 'site.test could not start a sign-in (503): closed.'],
    [new Error('no route'), 'Could not reach site.test: no route'],
  ])('says why it could not start: %j', async (reply, error) => {
    replies = [reply];
    // Called without a listener: a failure to start comes back as the result, not as an update.
    expect(await login().start()).toEqual({ ok: false, error });
  });
});

describe('the account', () => {
  const answer = {
    quotaVersion: 2,
    plan: { id: 'pro', name: 'Pro', renewsAt: 'soon' },
    windows: [{ id: 'w', used: 5, kind: 'weekly' }],
    features: ['video_input'],
  };
  // An Error makes the usage request throw; other values are returned as the service's answer.
  // `answer` has no image figures, so those come from `fetchImageQuota`.
  const usage = (reply: unknown) => ({
    requestJson: async () => {
      if (reply instanceof Error) throw reply;
      return reply;
    },
    fetchImageQuota: async () => ({ used: 1, limit: 2, remaining: 1, resetsAt: null }),
  });

  it('takes the plan from the service and remembers it', async () => {
    const config = memoryConfig({ account: record }, { agentvantle: KEY });
    const status = await createAccount({ config, usage: usage(answer) }).status();
    expect(status).toMatchObject({ signedIn: true, stale: false, paid: true, plan: { id: 'pro', name: 'Pro' }, renewsAt: 'soon', images: { remaining: 1 } });
    // `renewsAt` shows in the status but is not saved: the record keeps only the plan's id and
    // name.
    expect(config.read().account).toEqual({ ...record, plan: { id: 'pro', name: 'Pro' } });
  });

  it('does not bring an account back that was signed out while the service answered', async () => {
    const config = memoryConfig({ account: record }, { agentvantle: KEY });
    // Signs out in the middle of the request. `signOut` returns an object, which is truthy, so the
    // answer still arrives, and `account` is assigned by the time this runs.
    const slow = { ...usage(answer), requestJson: async () => account.signOut() && answer };
    const account = createAccount({ config, usage: slow });
    await account.status();
    expect(config.read().account).toBeNull();
  });

  // The status code must match as a whole number: 4010 contains 401 but is an ordinary failure
  // that leaves the person signed in.
  it.each([
    ['usage endpoint returned 401', { signedIn: false, signedOut: 'revoked', stale: true }],
    ['usage endpoint returned 4010', { signedIn: true, stale: true, plan: PLUS, paid: true }],
  ])('reads the failure "%s"', async (message, expected) => {
    const config = memoryConfig({ account: record }, { agentvantle: KEY });
    expect(await createAccount({ config, usage: usage(new Error(message)) }).status()).toMatchObject(expected);
    // Even a refused key stays in the vault; only signing out removes it.
    expect(config.hasKey('agentvantle')).toBe(true);
  });

  // With a key for the earlier provider its model comes back, or its default when that model is no
  // longer listed. Without a key neither is restored and a new provider is needed.
  it.each([
    [{ openrouter: 'k' }, 'openai/gpt-4o', 'openrouter', 'openai/gpt-4o'],
    [{ openrouter: 'k' }, 'gone-model', 'openrouter', 'deepseek/deepseek-chat'],
    [{}, 'openai/gpt-4o', null, null],
  ])('signs out to the provider before, with keys %j', (keys, previousModel, provider, model) => {
    const account = { ...record, previousProvider: 'openrouter', previousModel };
    const config = memoryConfig({ provider: 'agentvantle', model: 'vantle-pro', account }, { agentvantle: KEY, ...keys });
    const result = createAccount({ config, usage: usage(answer) }).signOut();
    expect(result).toEqual({ ok: true, provider, reverted: provider !== null, needsProvider: provider === null });
    expect(config.read()).toMatchObject({ provider, model, account: null });
    expect(config.hasKey('agentvantle')).toBe(false);
  });
});
