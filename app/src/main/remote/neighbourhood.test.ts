/** How the service and the computers nearby know of this one. */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ServiceRequest } from '../service-request';
import { computerId } from './computer-id';
import { createMailbox } from './mailbox';
import { startPresence } from './presence';
import type { Answer } from './service';
import { magicPacket, wake, wakeAddresses, wakeTargets } from './wake';

test('a computer keeps its id, and gets a new one for one that is none', () => {
  const home = join(mkdtempSync(join(tmpdir(), 'av-id-')), 'home');
  const made = computerId(home);
  expect(made).toMatch(/^desktop-[0-9a-f]{24}$/);
  expect(computerId(home)).toBe(made);
  for (const [stored, kept] of [
    ['  my.computer:1 \n', true],
    ['two words', false],
    ['x'.repeat(129), false],
    ['-x', false],
  ] as const) {
    writeFileSync(join(home, 'agent-id'), stored);
    expect([stored, computerId(home) === stored.trim()]).toEqual([stored, kept]);
  }
  expect(existsSync(home) && readFileSync(join(home, 'agent-id'), 'utf8')).toMatch(/^desktop-\w{24}\n$/);
  rmSync(join(home, '..'), { recursive: true });
});

function presence({ key = 'av_k', version = '1.2.3' } = {}) {
  const answers: (object | Error)[] = [];
  const sent: ServiceRequest[] = [];
  const woken: unknown[] = [];
  const logged: string[] = [];
  answers.push({ status: 200, text: '' });
  const handle = startPresence({
    site: 'https://site.test',
    ask: async (_address, request = {}) => {
      sent.push(request);
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer as never;
    },
    getKey: () => key,
    agentId: 'desktop-1',
    version,
    onWake: (macs) => void woken.push(macs),
    log: (text) => void logged.push(text),
  });
  handle.stop();
  return { ...handle, answers, sent, woken, logged };
}

test('each sign of life may bring computers to wake; only the first failure is told', async () => {
  const { beat, answers, sent, woken, logged, failures } = presence({ version: '1.2.3-beta' });
  expect(await beat()).toMatchObject({ reason: 'in flight' });
  await Promise.resolve();
  expect(JSON.parse(sent[0]!.body!)).toEqual({ agentId: 'desktop-1', kind: 'desktop', version: null });
  const wakes = ['a', 'b', 'c', 'd', 'e'].map((mac) => ({ macs: [mac] }));
  await new Promise((resolve) => setImmediate(resolve));
  answers.push({ status: 200, text: JSON.stringify({ wake: wakes }) }, { status: 500, text: JSON.stringify({ wake: wakes }) }, new Error('gone'));
  expect(await beat()).toEqual({ ok: true, status: 200, reason: null });
  expect(woken).toEqual([['a'], ['b'], ['c'], ['d']]);
  expect([await beat(), await beat()]).toMatchObject([{ reason: 'status 500' }, { reason: 'gone' }]);
  expect([woken.length, failures(), logged.length]).toEqual([4, 2, 1]);
  answers.push({ status: 200, text: 'no JSON' });
  expect([(await beat()).ok, failures()]).toEqual([true, 0]);
  expect(await presence({ key: '' }).beat()).toMatchObject({ reason: 'signed out' });
});

const entry = (address: string, netmask: string, mac: string, internal = false): NetworkInterfaceInfo =>
  ({ address, netmask, mac, internal, family: 'IPv4' }) as NetworkInterfaceInfo;

test('wake packets reach everyone on each network', async () => {
  const interfaces = {
    lo: [entry('127.0.0.1', '255.0.0.0', '00:00:00:00:00:00', true)],
    one: [entry('192.168.1.20', '255.255.255.0', 'AA:bb:cc:dd:ee:01'), entry('192.168.1.21', '255.255.255.0', 'aa:bb:cc:dd:ee:01')],
    two: [entry('10.0.0.5', '255.0.0.0', '00:00:00:00:00:00')],
  };
  expect(wakeTargets(interfaces)).toEqual(['255.255.255.255', '192.168.1.255', '10.255.255.255']);
  expect(wakeAddresses(interfaces)).toEqual(['aa:bb:cc:dd:ee:01']);
  expect(magicPacket('01:23:45:67:89:ab').toString('hex')).toBe('ff'.repeat(6) + '0123456789ab'.repeat(16));

  const listener = createSocket('udp4');
  listener.bind(0, '127.0.0.1');
  await once(listener, 'listening');
  const heard = once(listener, 'message');
  const logged: string[] = [];
  const send = (macs: unknown) => wake(macs, (text) => void logged.push(text), { port: (listener.address() as AddressInfo).port, targets: ['127.0.0.1'] });
  send(['01-23-45-67-89-ab', 7]);
  send('01:23:45:67:89:ab');
  send(['01:23:45:67:89:AB', 'no']);
  expect((await heard)[0]).toEqual(magicPacket('01:23:45:67:89:ab'));
  expect(logged).toEqual(['Remote: wake sent for 1 address(es)']);
  listener.close();
});

test('the mailbox is asked again at once, or after a rest that a change cuts short', async () => {
  const view = { host: true, control: false, webControl: false, awake: true, since: 5, name: 'My desk' };
  const asked: Record<string, string>[] = [];
  const rests: number[] = [];
  const routed: unknown[] = [];
  let answer: (answer: Answer) => void = () => {};
  const mailbox = createMailbox({
    service: {
      poll: (hosting, cancelled) => {
        asked.push(hosting);
        return new Promise((resolve) => {
          answer = resolve;
          cancelled.addEventListener('abort', () => resolve({ status: 0, data: {} }));
        });
      },
    },
    settings: () => view,
    platform: 'linux',
    macs: () => ['a', 'b'],
    signedIn: () => true,
    connected: () => false,
    route: (message) => void routed.push(message),
    log: () => {},
    refused: () => {},
    turnedOff: () => {
      view.host = false;
    },
    wait: (ms, signal) => {
      rests.push(ms);
      return new Promise((resolve) => signal.addEventListener('abort', () => resolve()));
    },
  });
  const next = async (status: number, data: Record<string, unknown> = {}) => {
    answer({ status, data });
    await new Promise((resolve) => setImmediate(resolve));
  };
  mailbox.start();
  expect(asked[0]).toEqual({ host: '1', name: 'My desk', platform: 'linux', since: '5', macs: 'a,b' });
  await next(200, { messages: ['one', 'two'] });
  await next(200, { messages: [] });
  expect([routed, rests, asked.length]).toEqual([['one', 'two'], [], 3]);
  for (const status of [500, 401]) {
    await next(status);
    view.name = `after ${status}`;
    mailbox.refresh();
    await new Promise((resolve) => setImmediate(resolve));
    expect(asked.at(-1)!.name).toBe(`after ${status}`);
  }
  expect(rests).toEqual([15_000, 300_000]);
  await next(200, { disable: true });
  expect([view.host, asked.length]).toEqual([false, 5]);
});
