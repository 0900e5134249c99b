/** The whole of it on a desktop of plain objects: who gets in, who is answered what, and what is let go. */
import { EventEmitter } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { AppConfig } from '@agent-vantle/contract';
import type { IpcMain } from 'electron';
import { beforeEach, expect, test, vi } from 'vitest';
import { createRequests } from '../requests';
import { createRemote } from '.';
import { createHosting } from './hosting';

class Page extends EventEmitter {
  mainFrame = { url: '' };
  pushed: unknown[][] = [];
  isDestroyed = () => false;
  setWindowOpenHandler = () => {};
  send = (...args: unknown[]) => void this.pushed.push(args);
}

class Window extends EventEmitter {
  static opened: Window[] = [];
  webContents = new Page();
  gone = false;
  constructor(readonly options: { title: string }) {
    super();
    Window.opened.push(this);
  }
  async loadFile(file: string, { query }: { query: Record<string, string> }) {
    this.webContents.mainFrame.url = `${pathToFileURL(file)}?${new URLSearchParams(query)}`;
  }
  removeMenu = () => {};
  setAlwaysOnTop = () => {};
  setVisibleOnAllWorkspaces = () => {};
  isDestroyed = () => this.gone;
  destroy = () => {
    this.gone = true;
    this.emit('closed');
  };
  close = this.destroy;
}

type Handler = (event: object, ...args: unknown[]) => Promise<unknown>;
type Sent = { to: string; data: { kind: string; sid: string; reason?: string } };

let handlers: Map<string, Handler>;
let config: Partial<AppConfig>;
let sent: Sent[];
let requests: string[];
let held: Set<number>;
let notices: string[];
let acts: unknown[][];
let power: EventEmitter;
let remote: ReturnType<typeof createRemote>;
let deliver: (...messages: object[]) => Promise<void>;
let refuse: () => void;
let waitingApprovals: object[] | null;

const settle = () => new Promise((resolve) => setImmediate(resolve));
const app = new Page();
const ask = (channel: string, page: Page, ...args: unknown[]) => handlers.get(channel)!({ sender: page, senderFrame: page.mainFrame }, ...args);
const bar = () => Window.opened.findLast(({ options, gone }) => !gone && options.title === 'Agent Vantle remote')!.webContents;

beforeEach(async () => {
  handlers = new Map();
  config = { remoteHost: true, appearance: 'system' };
  [sent, requests, held, notices, acts, power] = [[], [], new Set(), [], [], new EventEmitter()];
  Window.opened = [];
  waitingApprovals = null;
  app.mainFrame.url = 'agentvantle-app://app/index.html';

  let waiting: ((response: Response) => void) | null = null;
  const answer = (value: object) => new Response(JSON.stringify(value));
  const service = async (address: string, { method, body, signal }: { method: string; body?: string; signal: AbortSignal }): Promise<Response> => {
    requests.push(`${method} ${new URL(address).pathname.replace('/api/remote', '')}`);
    if (method === 'POST') sent.push(JSON.parse(body!));
    if (method !== 'GET') return answer({});
    return new Promise((resolve, reject) => {
      waiting = resolve;
      signal.addEventListener('abort', () => reject(new Error('aborted')));
    });
  };
  deliver = async (...messages) => {
    waiting!(answer({ messages }));
    for (let turn = 0; turn < 5; turn += 1) await settle();
  };

  refuse = () => waiting!(new Response('', { status: 401 }));

  let blockers = 0;
  const chat = { id: 'c1', title: '', busy: true, updatedAt: 2 };
  const host = {
    sessions: {
      list: async () => [{ ...chat, id: 'old', busy: false, updatedAt: 1 }, chat, { ...chat, parentId: 'c1' }],
      abort: async (id: string) => void acts.push(['abort', id]),
    },
    approvals: {
      list: async () =>
        waitingApprovals ?? Array(7).fill({ requestId: 'r', sessionId: 'c1', title: '', action: 'shell', resources: ['rm \u202etxt.a', 'rm'], metadata: {} }),
      reply: async (...args: unknown[]) => void acts.push(args),
    },
  };
  const parts = {
    requests: createRequests({
      ipcMain: { handle: (channel: string, handler: Handler) => handlers.set(channel, handler) } as unknown as IpcMain,
      getWindow: () => ({ webContents: app, isDestroyed: () => false }) as never,
    }),
    app: { whenReady: async () => {}, getPath: () => tmpdir(), getVersion: () => '1.2.3', isPackaged: true },
    config: {
      HOME: mkdtempSync(join(tmpdir(), 'av-remote-')),
      read: () => config,
      write: (patch: object) => Object.assign(config, patch),
      readKey: () => 'av_key',
    },
    identity: { wrapFetch: () => service },
    askService: async () => ({ status: 200, text: '' }),
    runtime: { host },
    site: 'https://site.test',
    appRoot: '/program',
    log: () => {},
    desktop: {
      BrowserWindow: Window,
      Notification: class {
        static isSupported = () => true;
        constructor(readonly options: { body: string }) {}
        show = () => void notices.push(this.options.body);
      },
      clipboard: { readText: () => 'copied', writeText: () => {} },
      desktopCapturer: {
        getSources: async () => [
          { id: 'screen:1', display_id: '1' },
          { id: 'screen:2', display_id: '2' },
        ],
      },
      powerMonitor: power,
      say: (text: string) => text,
      powerSaveBlocker: { start: () => held.add(++blockers) && blockers, stop: (id: number) => held.delete(id) },
      screen: { getPrimaryDisplay: () => ({ workArea: { x: 0, y: 0, width: 1000, height: 800 } }) },
      session: { fromPartition: () => ({ setPermissionCheckHandler: () => {}, setPermissionRequestHandler: () => {} }) },
      systemPreferences: {},
    },
  };
  remote = createRemote(parts as never);
  await settle();
});

const offer = (from: string, sid: string, more = {}) => ({ from, data: { kind: 'offer', sid, sdp: 'v=0', name: 'Laptop', ...more } });
const ice = (from: string, sid: string, candidate: string) => ({ from, data: { kind: 'ice', sid, candidate: { candidate } } });

test('one viewer at a time gets in, and only what its own computer says counts', async () => {
  await deliver(offer('laptop', 'connection-1'), ice('laptop', 'connection-1', 'early'), ice('stranger', 'connection-1', 'forged'));
  expect(notices).toEqual(['Laptop is viewing this screen. Use Disconnect at the top of the screen to stop it.']);
  expect(held.size).toBe(2);
  await deliver(offer('other', 'connection-2'), offer('.bad', 'connection-3'), offer('other', 'short'));
  expect(sent.map(({ to, data }) => [to, data.reason])).toEqual([['other', 'Someone is already viewing this computer.']]);

  const page = bar();
  expect(await ask('remote:host:offer', page)).toMatchObject({ offer: { sdp: 'v=0' }, pending: [{ candidate: { candidate: 'early' } }] });
  await deliver(ice('laptop', 'connection-1', 'late'), { from: 'stranger', data: { kind: 'bye', sid: 'connection-1' } });
  expect(page.pushed).toMatchObject([['remote:signal', { candidate: { candidate: 'late' } }]]);
  expect(await ask('remote:host:offer', page)).toMatchObject({ pending: [] });

  await deliver({ from: 'laptop', data: { kind: 'bye', sid: 'connection-1' } });
  expect([held.size, sent.length, await ask('remote:host:caps', page)]).toEqual([1, 1, null]);
  await vi.waitFor(() => expect(Window.opened[0]!.gone).toBe(true), 20_000);
});

test.each([
  ['the person closes the bar', () => Window.opened[0]!.destroy(), 1, 1],
  ['its page dies', () => Window.opened[0]!.webContents.emit('render-process-gone'), 1, 1],
  ['viewing is no longer allowed', () => ask('remote:setSettings', app, { host: false }), 0, 0],
  ['somebody else signs in', () => remote.accountChanged(), 0, 0],
  ['the account refuses the key', () => refuse(), 0, 1],
  ['the application quits', () => remote.stop!(), 0, 0],
])('nothing is held once %s', async (_what, act, told, awake) => {
  await deliver(offer('laptop', 'connection-1'));
  const page = bar();
  await act();
  await settle();
  expect(await ask('remote:host:sessions', page)).toEqual([]);
  await vi.waitFor(() => expect(Window.opened[0]!.gone).toBe(true), 20_000);
  expect((await ask('remote:settings', app)) as object).toMatchObject({ viewing: null });
  expect(sent.filter(({ data }) => data.kind === 'bye')).toHaveLength(told);
  expect(held.size).toBe(awake);
});

test('a malformed message is dropped, and what follows it still arrives', async () => {
  const noText = { toString: 1, valueOf: 1 };
  const malformed = [
    null,
    'text',
    { from: noText, data: { kind: 'offer', sid: 'connection-0' } },
    { from: 'laptop', data: null },
    ...[
      {},
      { kind: 'offer', sid: noText, sdp: 'v=0' },
      { kind: 'offer', sid: 12345678, sdp: 'v=0' },
      { kind: 'offer', sid: 'connection-0' },
      { kind: noText, sid: 'connection-0' },
      { kind: 'toString', sid: 'connection-0' },
    ].map((data) => ({ from: 'laptop', data })),
  ];
  for (const message of malformed) await deliver(message as object);
  expect(Window.opened).toEqual([]);
  await deliver(malformed[4] as object, offer('laptop', 'connection-1'));
  const page = bar();
  await ask('remote:host:offer', page);
  const own = [{ kind: 'ice' }, { kind: 'ice', candidate: 'x' }, { kind: 'answer', sdp: noText }, { kind: 'bye', reason: noText }];
  await deliver(...own.map((data) => ({ from: 'laptop', data: { ...data, sid: 'connection-1' } })), ice('laptop', 'connection-1', 'late'));
  expect(page.pushed).toMatchObject([['remote:signal', { candidate: { candidate: 'late' } }]]);
});

test('whoever may not view is told so, also while this computer views another', async () => {
  await ask('remote:setSettings', app, { host: false });
  expect(requests).toContain('DELETE /signal');
  const sid = (await ask('remote:connect', app, 'desk', 'Desk')) as string;
  const viewer = Window.opened[0]!;
  await settle();
  await deliver(
    offer('laptop', 'connection-1'),
    { from: 'desk', data: { kind: 'answer', sid, sdp: '' } },
    { from: 'laptop', data: { kind: 'answer', sid, sdp: '' } },
  );
  expect(sent[0]).toMatchObject({ to: 'laptop', data: { reason: 'This computer does not allow viewing.' } });
  expect(viewer.webContents.pushed).toHaveLength(1);
  expect(await ask('remote:send', viewer.webContents, { kind: 'ice', sid: 'forged', candidate: {} })).toBe(true);
  expect(sent[1]).toMatchObject({ to: 'desk', data: { kind: 'ice', sid } });

  expect([await ask('remote:host:caps', viewer.webContents), await ask('remote:view:clipboard', viewer.webContents)]).toEqual([null, 'copied']);
  expect([await ask('remote:settings', viewer.webContents), await ask('remote:ice', app)]).toEqual([null, []]);
  viewer.webContents.mainFrame.url = 'file:///home/someone/dropped.html';
  expect([await ask('remote:view:clipboard', viewer.webContents), await ask('remote:send', viewer.webContents, {})]).toEqual([null, false]);
  viewer.destroy();
  expect(sent.at(-1)).toMatchObject({ to: 'desk', data: { kind: 'bye', sid } });
});

test('a viewer that may only look still works the chats; one in a browser does not', async () => {
  await deliver(offer('laptop', 'connection-1'));
  const page = bar();
  expect(await ask('remote:host:caps', page)).toEqual({ control: false, locked: false, reason: 'This computer allows viewing only.' });
  expect(await ask('remote:host:screens', page)).toEqual([
    { id: 'screen:1', name: 'Screen 1' },
    { id: 'screen:2', name: 'Screen 2' },
  ]);
  const [first, second, ...rest] = (await ask('remote:host:sessions', page)) as { id: string; title: string; approvals: { title: string; detail: string }[] }[];
  expect([first!.id, first!.title, first!.approvals.length, first!.approvals[0], second!.approvals, rest]).toEqual([
    'c1',
    'New chat',
    5,
    { requestId: 'r', sessionId: 'c1', title: 'shell', detail: 'rm \\u202etxt.a' },
    [],
    [],
  ]);
  const reply = { type: 'approval', sessionId: 'c1', requestId: 'r' };
  const act = (what: object) => ask('remote:host:act', page, what);
  expect([await act({ type: 'stop', sessionId: 'c1' }), await act({ ...reply, decision: 'once' }), await act({ ...reply, decision: 'always' })]).toEqual([
    true,
    true,
    false,
  ]);
  expect(acts).toEqual([
    ['abort', 'c1'],
    ['c1', 'r', 'once'],
  ]);
  expect([
    await ask('remote:host:input', page, 'screen:1', []),
    await ask('remote:host:clipboard', page),
    await ask('remote:host:file', page, { op: 'open', name: 'x', size: 1 }),
  ]).toEqual([false, null, null]);
  power.emit('lock-screen');
  expect(page.pushed.at(-1)).toEqual(['remote:locked', true]);

  await deliver({ from: 'laptop', data: { kind: 'bye', sid: 'connection-1' } }, offer('browser', 'connection-2', { web: true, name: '' }));
  expect(notices.at(-1)).toMatch(/^another computer \(web browser\) is viewing this screen/);
  expect(await ask('remote:host:caps', bar())).toMatchObject({
    locked: true,
    reason: expect.stringMatching(/^This computer allows a web browser to view only/),
  });
  expect(await ask('remote:host:act', bar(), { type: 'stop', sessionId: 'c1' })).toBe(false);
});

test('what one account has allowed does not hold for the next', async () => {
  const allowed = async () => {
    const { host, control, webControl } = (await ask('remote:settings', app)) as Record<string, boolean>;
    return [host, control, webControl];
  };
  const signIn = (email: string) => {
    config.account = { email } as never;
    remote.accountChanged();
  };
  signIn('ada@example.com');
  await ask('remote:setSettings', app, { host: true, control: true, webControl: true });
  signIn('ada@example.com');
  expect(await allowed()).toEqual([true, true, true]);
  signIn('eve@example.com');
  expect(await allowed()).toEqual([false, false, false]);
});

test('who answers from elsewhere reads all that would run, or can not allow it', async () => {
  const place = { requestId: 'r1', sessionId: 'c1', title: 'Use a folder outside the project', action: 'external_directory', resources: ['/other/*'] };
  const approvals = [
    { ...place, metadata: { places: ['/other/a'], command: `cp${' '.repeat(40)}b /other/a` } },
    { ...place, requestId: 'r2', metadata: {}, step: { tool: 'shell', input: { command: 'x'.repeat(12_000) } } },
    {
      ...place,
      requestId: 'r3',
      action: 'edit',
      resources: ['a.txt'],
      metadata: { files: [{ path: 'a.txt', patch: '-old\n+new' }], file: { path: 'a.txt', how: 'change' } },
    },
  ];
  waitingApprovals = approvals;
  await deliver(offer('laptop', 'connection-1'));
  const [first] = (await ask('remote:host:sessions', bar())) as { approvals: { detail: string }[] }[];
  const details = first!.approvals.map(({ detail }) => detail);
  expect([details[0], details[1]!.slice(-30), details[2]]).toEqual([
    '/other/a\ncp [40 blanks] b /other/a',
    'Allow this on the computer itself.'.slice(-30),
    'Changes a.txt\na.txt\n-old\n+new',
  ]);
  const reply = (requestId: string, decision: string) => ask('remote:host:act', bar(), { type: 'approval', sessionId: 'c1', requestId, decision });
  expect([await reply('r1', 'once'), await reply('r2', 'once'), await reply('r2', 'reject')]).toEqual([true, false, true]);
  expect(acts).toEqual([
    ['c1', 'r1', 'once'],
    ['c1', 'r2', 'reject'],
  ]);
});

test('keys that a viewer holds are let go when the screen is locked', async () => {
  const down = new Set<string>();
  const control = { available: () => true, release: () => down.clear(), stop: () => down.clear() };
  const idle = () => {};
  const hosting = createHosting({
    desktop: { powerMonitor: power, session: { fromPartition: () => ({ setPermissionCheckHandler: idle, setPermissionRequestHandler: idle }) } },
    control,
  } as never);
  hosting.start();
  down.add('ShiftLeft');
  power.emit('lock-screen');
  expect([down.size, hosting.isLocked()]).toEqual([0, true]);
});

test('settings keep what is of the right kind, and names stay short and plain', async () => {
  config = { appearance: 'system' };
  const read = async () => (await ask('remote:settings', app)) as { name: string; agentId: string };
  const { name, agentId } = await read();
  expect([await read(), name.endsWith(agentId.slice(-4))]).toMatchObject([{ host: false, control: false, webControl: false, awake: true, since: 0 }, true]);
  await ask('remote:setSettings', app, { host: 'yes', control: 1, name: `  My\ndesk ${'x'.repeat(50)}` });
  expect([await read(), (await read()).name.length]).toMatchObject([{ host: false, control: false, name: expect.stringMatching(/^Mydesk x+$/) }, 40]);
  await ask('remote:setSettings', app, { name: '  ' });
  expect((await read()).name).toBe(name);
  expect(await ask('remote:wake', app, 'a b')).toEqual({ ok: false, message: 'Choose a computer.' });
});
