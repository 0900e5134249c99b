/*
 * Drives the handlers of `createRemote` directly, with made-up calls instead of a server. `ask`
 * turns a short route into a URL, looks up the handler and hands back the JSON of its answer;
 * `poll` and `host` build on it for computers that fetch messages or offer themselves for viewing.
 * The order of calls matters within a test, because a poll both collects the waiting messages and
 * marks its computer as present.
 */
import { EventEmitter } from 'node:events';
import { beforeEach, expect, test } from 'vitest';
import { type Accounts, findAccount } from './accounts';
import type { Answer, Call } from './http';
import { createRemote } from './remote';

const accounts = { ofKey: (key: string) => findAccount(key.replace('av_', '')) ?? null } as Accounts;
let remote: ReturnType<typeof createRemote>;
// A new instance per test keeps messages and known computers from carrying over.
beforeEach(() => {
  remote = createRemote(accounts);
});

/** `hangUp` ends the request before it is answered. */
function ask(route: string, body: object = {}, { account = 'paid', hangUp = new EventEmitter() } = {}) {
  const [method, address] = route.split(' ') as [string, string];
  // "signal" resolves to /api/remote/signal, while "/remote", with its leading slash, stays at the
  // root.
  const url = new URL(address, 'https://site.test/api/remote/');
  const handler = { ...remote.routes, ...remote.controls }[`${method} ${url.pathname}`]!;
  const call = { url, request: { headers: { authorization: `Bearer av_${account}` } }, response: hangUp, json: async () => body };
  return Promise.resolve(handler(call as unknown as Call)).then((answer) => (answer as Answer | undefined)?.json as Record<string, unknown> | undefined);
}
const poll = (id: string, more = '') => ask(`GET signal?agentId=${id}&wait=0${more}`);
const host = (id: string) => poll(id, `&host=1&name=${id}&platform=linux&macs=01:23:45:67:89:ab`);

test('messages wait in order for the right computer of the right account, and are not lost on one that hung up', async () => {
  const say = (data: object, account?: string) => ask('POST signal', { from: 'one', to: 'two', data }, { account });
  const hangUp = Object.assign(new EventEmitter(), { destroyed: false });
  // Not awaited yet, because the request has to be still open when it hangs up.
  const waiting = ask('GET signal?agentId=two&wait=30', {}, { hangUp });
  // Set before the event, so that a listener that looks at `destroyed` finds the connection
  // already gone.
  hangUp.destroyed = true;
  hangUp.emit('close');
  expect(await waiting).toBe(undefined);
  await say({ kind: 'offer', web: true });
  await say({ kind: 'ice' });
  // Same computer id but another account, so this message is missing from the list below.
  await say({ kind: 'bye' }, 'pro');
  expect(await poll('two')).toEqual({
    messages: [
      { from: 'one', data: { kind: 'offer' } },
      { from: 'one', data: { kind: 'ice' } },
    ],
  });
  await expect(ask('POST signal', { from: 'server', to: 'two', data: { kind: 'wake' } })).rejects.toThrow('agent_invalid');
  await ask('POST /remote', { account: 'paid', browser: { from: 'web-1', to: 'two', data: { kind: 'offer' } } });
  expect(await poll('two')).toEqual({ messages: [{ from: 'web-1', data: { kind: 'offer', web: true } }] });
});

test('those that can be viewed are listed, and woken by whoever is up', async () => {
  await expect(ask('POST wake', { agentId: 'desk' })).rejects.toMatchObject({ status: 409 });
  await host('desk');
  expect(await ask('GET devices?agentId=desk')).toEqual({ devices: [] });
  expect(await ask('GET devices?agentId=laptop')).toMatchObject({ devices: [{ agentId: 'desk', name: 'desk', online: true, canWake: true }] });
  expect(await ask('GET devices?agentId=laptop', {}, { account: 'pro' })).toEqual({ devices: [] });
  // This poll and the presence call after it make up the two neighbours; the desk itself, though
  // it polled earlier, isn't counted.
  await poll('laptop');
  await ask('POST /api/chat/desktop/presence', { agentId: 'server-room' });
  expect(await ask('POST wake', { agentId: 'desk' })).toEqual({ neighbours: 2 });
  const macs = ['01:23:45:67:89:ab'];
  expect(await poll('laptop')).toEqual({ messages: [{ from: 'server', data: { kind: 'wake', macs } }] });
  expect(await ask('POST /api/chat/desktop/presence', { agentId: 'server-room' })).toMatchObject({ wake: [{ macs }] });
  await ask('POST /remote', { account: 'paid', disable: 'desk' });
  expect([await poll('desk'), await ask('GET devices?agentId=laptop')]).toEqual([{ disable: true }, { devices: [] }]);
});
