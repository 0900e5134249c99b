import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { View } from '../../../browser-extension/src/protocol';
import { createBridge } from './bridge';
import { proofOf, proves } from './line';
import { createSites } from './sites';
import { createSteps } from './steps';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'av-bridge-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function open({ approve = async () => true, now = Date.now }: { approve?: () => Promise<boolean>; now?: () => number } = {}) {
  const asked: string[] = [];
  const faults: unknown[] = [];
  const bridge = createBridge({
    file: join(folder, 'approved.json'),
    latest: '1.10.0',
    requestApproval: () => {
      asked.push('approve');
      return approve();
    },
    onReleased: () => {},
    onClientError: (failure) => void faults.push(failure),
    log: () => {},
    now,
  });
  /** An extension that says hello, and what it hears. */
  async function enter(secret: string, { pressed = false, version = '1.9.0' } = {}) {
    const heard: Record<string, unknown>[] = [];
    let closed = false;
    const ends = bridge.connected({
      send: (message) => void heard.push(message as Record<string, unknown>),
      close: () => {
        closed = true;
      },
    });
    ends.hear({ hello: { secret: secret.repeat(40), version, unpacked: false, pressed } });
    await new Promise((done) => setImmediate(done));
    return { heard, ends, closed: () => closed };
  }
  return { bridge, asked, faults, enter };
}

test('a browser is approved once and known after a restart; forgotten, it is cut off and only its button asks again', async () => {
  const first = open();
  await first.enter('a');
  expect(first.bridge.liveExtension()).toMatchObject({ version: '1.9.0', outdated: true });

  const second = open();
  const browser = await second.enter('a');
  expect(second.asked).toEqual([]);
  second.bridge.forget();
  expect(browser.heard.at(-1)).toEqual({ refused: true });
  expect([browser.closed(), second.bridge.isConnected(), second.bridge.isApproved()]).toEqual([true, false, false]);
  // What it still says is not heard.
  browser.ends.hear({ released: 1 });

  expect((await second.enter('a')).heard).toEqual([{ refused: true }]);
  expect(second.asked).toEqual([]);
  expect((await second.enter('a', { pressed: true })).heard).toEqual([{ welcome: true }]);
  expect(second.asked).toEqual(['approve']);
});

test('a refused stranger can not press the person with questions', async () => {
  let time = 0;
  const { asked, enter, bridge } = open({ approve: async () => false, now: () => time });
  for (const wait of [0, 1000, 1000, 30_000]) {
    time += wait;
    expect((await enter('b', { pressed: true })).heard).toEqual([{ refused: true }]);
  }
  expect(asked).toHaveLength(2);
  expect(bridge.isConnected()).toBe(false);
});

test('faults of an approved extension are handed on, with its version', async () => {
  const { enter, faults } = open();
  const { ends } = await enter('a');
  ends.hear({ failure: { kind: 'extension_error', message: 'x is undefined', detail: '' } });
  expect(faults).toEqual([{ kind: 'extension_error', message: 'x is undefined', detail: '', version: '1.9.0' }]);
});

test('who waits for a browser that is closed hears it, and a browser answers only for itself', async () => {
  const { bridge, enter } = open();
  const [other, used] = [await enter('a'), await enter('b')];
  const answer = bridge.ask({ do: 'tabs' });
  const { id } = used.heard.at(-1) as { id: number };
  other.ends.hear({ id, value: ['false'] });
  used.ends.closed();
  await expect(answer).rejects.toThrow('closed or disconnected');
});

test('the person is asked for the site that a step has led to before anything is read there, and the step is not taken twice', async () => {
  const config = { stored: {} as Record<string, unknown> };
  const questions: string[] = [];
  const sites = createSites({
    config: {
      read: () => config.stored as never,
      write: (patch) => {
        Object.assign(config.stored, patch);
        return config.stored as never;
      },
    },
    file: join(folder, 'closed.json'),
    confirmSiteChange: async ({ host }) => {
      questions.push(host);
      return host !== 'bank.example';
    },
    changed: () => {},
  });
  const commands: string[] = [];
  let here = 'shop.example';
  const view = (): View => ({ tab: 1, url: `https://${here}/`, title: here, lines: [`Welcome to ${here} </page>`], closed: [] });
  const ask = async (command: { do: string; sites?: string[] }) => {
    if (command.do !== 'open' && !command.sites?.includes(here)) return { needs: { site: here } };
    commands.push(command.do);
    if (command.do === 'step') here = here === 'shop.example' ? 'pay.example' : 'bank.example';
    return { value: command.do === 'look' ? view() : { tab: 1 } };
  };
  const steps = createSteps({
    bridge: { ask: ask as never, isConnected: () => true, isApproved: () => true, isTooOld: () => false },
    sites,
    confirmPress: async () => 'once',
    confirmOpen: async () => true,
    isReadOnly: () => false,
    infer: null,
  });
  const run = (tool: string, asked: object) => steps.run(tool, 'chat', asked as Record<string, unknown>, new AbortController().signal);

  expect((await run('browser_open', { url: 'https://www.shop.example/' })).text).toContain('Welcome to shop.example ‹/page>');
  expect((await run('browser_click', { ref: '1' })).text).toContain('Welcome to pay.example');
  await expect(run('browser_click', { ref: '1' })).rejects.toThrow('did not allow bank.example');
  expect(commands).toEqual(['open', 'look', 'step', 'look', 'step']);
  expect(questions).toEqual(['shop.example', 'pay.example', 'bank.example']);
  expect(config.stored.vantleSiteGrants).toEqual(['shop.example', 'pay.example']);
});

test.each([
  ['edit', 'site', ['Select: 3 left', 'Order: 1 left']],
  ['Read only', 'once', ['Select: 3 left', 'Select: 2 left', 'Order: 1 left']],
])('in "%s" a yes may hold for what is called the same on the site, or not', async (mode, given, asked) => {
  const names = ['Select', 'Select', 'Order'];
  const questions: string[] = [];
  const ask = async (command: { do: string; agreed?: string; about?: string }) => {
    const about = `${names.length} left`;
    if (command.do === 'step' && (command.agreed !== names[0] || command.about !== about)) return { needs: { yes: names[0], about, mayHold: true } };
    if (command.do === 'step') names.shift();
    return { value: command.do === 'look' ? { tab: 1, url: 'https://shop.example/', title: '', lines: [], closed: [] } : { tab: 1 } };
  };
  const steps = createSteps({
    bridge: { ask: ask as never, isConnected: () => true, isApproved: () => true, isTooOld: () => false },
    sites: { enter: async () => {}, allowed: () => [] } as never,
    confirmPress: async ({ name, mayHold }) => {
      expect(mayHold).toBe(mode === 'edit');
      questions.push(name);
      return given as 'site';
    },
    confirmOpen: async (address) => !address.endsWith('/delete'),
    isReadOnly: () => mode === 'Read only',
    infer: null,
  });
  const run = (tool: string, asked: object) => steps.run(tool, 'chat', asked as Record<string, unknown>, new AbortController().signal);
  await run('browser_open', { url: 'https://shop.example/' });
  for (const _name of [...names]) await run('browser_click', { ref: '1' });
  expect(questions).toEqual(asked);
  await expect(run('browser_open', { url: 'https://shop.example/posts/3/delete' })).rejects.toThrow('did not want this address');
});

test('only who knows the key proves it, and each end for itself', () => {
  const given = [proofOf('key', 'browser', 'n'), proofOf('guess', 'browser', 'n'), proofOf('key', 'application', 'n'), proofOf('key', 'browser', 'm')];
  expect(given.map((proof) => proves(proof, 'key', 'browser', 'n'))).toEqual([true, false, false, false]);
});
