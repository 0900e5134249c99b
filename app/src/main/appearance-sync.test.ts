/*
 * Runs the real sync logic against a small account service held in memory, with one or more
 * computers sharing it. Each computer has its own config object and a key that a test can change
 * at will. Answers queued in instead replace the service's own, which is how failures and late
 * answers are staged. Requests are logged in order, so tests can check what was sent as well as
 * the phase that results. Time moves only when a test sets now.
 */
import type { AppConfig, Appearance } from '@agent-vantle/contract';
import { beforeEach, expect, it, vi } from 'vitest';
import { createAppearanceSync } from './appearance-sync';

interface Account {
  revision: number;
  appearance: Appearance;
}

let accounts: Record<string, Account>;
/** Answers in place of the service's next ones. */
let instead: (() => Response | Promise<Response>)[];
let requests: string[];
let now: number;

async function service(_address: unknown, { method, headers, body }: RequestInit = {}): Promise<Response> {
  // The key after 'Bearer ' doubles as the account id, so signing in as 'bob' reaches another
  // account.
  const accountId = new Headers(headers).get('authorization')!.slice(7);
  // Logged before a staged answer is taken, so failed requests count too.
  requests.push(`${method} ${body ? JSON.parse(String(body)).appearance : ''}`.trim());
  const other = instead.shift();
  if (other) return other();
  accounts[accountId] ??= { revision: 0, appearance: 'system' };
  const account = accounts[accountId];
  // A function, so that the answer to a PUT shows the revision after the change and a 409 the one
  // that stands.
  const snapshot = () => ({ schemaVersion: 1, accountId, revision: account.revision, preferences: { appearance: account.appearance } });
  if (method === 'GET') return Response.json(snapshot());
  const change = JSON.parse(String(body));
  // A change based on an older revision is refused, which is what leads to the conflict phase.
  if (change.expectedRevision !== account.revision) return Response.json({ error: 'sync_conflict', snapshot: snapshot() }, { status: 409 });
  Object.assign(account, { revision: account.revision + 1, appearance: change.appearance });
  return Response.json(snapshot());
}

function computer(appearance: Appearance, key: string | null = 'ada', appearanceSync?: unknown) {
  const config = { appearance, appearanceSync } as AppConfig;
  const self = {
    key,
    config,
    applied: vi.fn(),
    sync: createAppearanceSync({
      site: 'https://a.test',
      readConfig: () => config,
      writeConfig: (patch) => Object.assign(config, patch),
      // Reads the key at each call, so assigning own.key later acts as signing in or out.
      getKey: (): string | null => self.key,
      applyAppearance: () => self.applied(),
      fetchImpl: service,
      now: () => now,
    }),
    choose(next: Appearance) {
      config.appearance = next;
      // This already starts a round. The refresh after it joins that round instead of opening a
      // second one.
      self.sync.localChanged(next);
      return self.sync.refresh();
    },
  };
  return self;
}

beforeEach(() => {
  accounts = {};
  instead = [];
  requests = [];
  now = 0;
});

it('gives a new account the appearance of its first computer, and every other computer that of the account', async () => {
  // The first computer finds revision 0 and sends 'dark', which makes revision 1. The second then
  // finds a preference and takes it over instead of sending 'light'.
  const [first, second] = [computer('dark'), computer('light')];
  expect(await first.sync.refresh()).toMatchObject({ phase: 'synced', revision: 1, remoteAppearance: 'dark' });
  expect(await second.sync.refresh()).toMatchObject({ phase: 'synced', localAppearance: 'dark' });
  expect([second.config.appearance, second.applied.mock.calls.length]).toEqual(['dark', 1]);
  await second.choose('light');
  await first.sync.refresh();
  expect(first.config.appearance).toBe('light');
});

it('keeps the choice of one account from the next one on the same computer, until the person chooses again', async () => {
  const own = computer('dark');
  await own.sync.refresh();
  own.key = null;
  expect(own.sync.status()).toEqual({ phase: 'signed-out', accountId: null, revision: null, localAppearance: 'dark', remoteAppearance: null });
  // Only the mark that forbids seeding survives the sign-out; nothing of ada's record is left for
  // bob.
  expect(own.config.appearanceSync).toEqual({ version: 1, suppressSeed: true });
  own.key = 'bob';
  expect((await own.sync.refresh()).phase).toBe('local-only');
  // The GET created bob's account, and revision 0 shows that no PUT followed.
  expect(accounts.bob?.revision).toBe(0);
  expect((await own.choose('light')).phase).toBe('synced');
  expect(accounts.bob?.appearance).toBe('light');
});

it('sends a choice made meanwhile after the one on its way', async () => {
  const own = computer('dark');
  await own.sync.refresh();
  // 'light' goes out based on revision 1. 'system' finds it pending and is queued, then goes out
  // based on revision 2 and ends at 3.
  own.sync.localChanged('light');
  own.config.appearance = 'system';
  own.sync.localChanged('system');
  expect(await own.sync.refresh()).toMatchObject({ phase: 'synced', revision: 3, remoteAppearance: 'system' });
  expect(requests.filter((request) => request.startsWith('PUT'))).toEqual(['PUT dark', 'PUT light', 'PUT system']);
});

it.each([
  ['local', 'dark'],
  ['remote', 'light'],
] as const)('asks when both sides have changed, and follows the %s choice', async (choice, expected) => {
  const own = computer('system');
  await own.sync.refresh();
  // The failed request leaves the choice of 'dark' pending, still based on revision 1. The account
  // then moves to 5, so the resent change is refused.
  instead = [() => Response.error()];
  await own.choose('dark');
  accounts.ada = { revision: 5, appearance: 'light' };
  expect(await own.sync.refresh()).toMatchObject({ phase: 'conflict', revision: 5, localAppearance: 'dark', remoteAppearance: 'light' });
  requests = [];
  // It outlives the run, and nothing is sent meanwhile.
  const later = computer('dark', 'ada', own.config.appearanceSync);
  expect((await later.sync.refresh()).phase).toBe('conflict');
  expect(requests).toEqual(['GET']);
  // Revision 4 isn't the conflict on record, so the answer is turned down and nothing changes.
  expect(await later.sync.resolve(choice, { accountId: 'ada', revision: 4 })).toEqual({ ok: false });
  expect(await later.sync.resolve(choice, { accountId: 'ada', revision: 5 })).toMatchObject({ ok: true, sync: { phase: 'synced' } });
  expect([later.config.appearance, accounts.ada.appearance]).toEqual([expected, expected]);
});

// A short wait is raised to 45 seconds, a long one cut to a day, and an unreadable one taken as
// 60.
it.each([
  ['10', 45],
  ['100000', 86_400],
  ['soon', 60],
])('after "retry-after: %s" waits %s seconds', async (after, seconds) => {
  const own = computer('dark');
  instead = [() => new Response('{}', { status: 429, headers: { 'retry-after': after } })];
  expect((await own.sync.refresh()).phase).toBe('rate-limited');
  // One millisecond before the limit ends no request goes out, so the log still holds just the
  // first.
  now = seconds * 1000 - 1;
  await own.sync.refresh();
  expect(requests).toHaveLength(1);
  now += 1;
  expect((await own.sync.refresh()).phase).toBe('synced');
});

it.each([
  [() => new Response('x'.repeat(20_000)), 'offline'],
  [() => Response.json({ schemaVersion: 2 }), 'offline'],
  [() => new Response('', { status: 401 }), 'auth-required'],
])('takes no harm from a bad answer (%#)', async (answer, phase) => {
  const own = computer('dark');
  instead = [answer];
  expect((await own.sync.refresh()).phase).toBe(phase);
  expect(own.config.appearance).toBe('dark');
});

it('ignores what arrives for an account that has signed out', async () => {
  const own = computer('dark');
  accounts.ada = { revision: 3, appearance: 'light' };
  instead = [
    async () => {
      // The sign-out happens while the answer is on its way, so a valid snapshot arrives for a
      // generation that is over.
      own.key = null;
      own.sync.accountChanged();
      return Response.json({ schemaVersion: 1, accountId: 'ada', revision: 3, preferences: { appearance: 'light' } });
    },
  ];
  await own.sync.refresh();
  expect([own.config.appearance, own.sync.status().phase]).toEqual(['dark', 'signed-out']);
});
