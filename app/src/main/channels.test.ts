/*
 * Runs the channel handlers of the main process without Electron: a fake `ipcMain` keeps them in a
 * map, and `ask` calls them as the application's own page would. Before each test the map is
 * emptied and filled with the account, preference and file channels over a runtime whose engine
 * has not started. Tests that need other parts clear the map first, since a channel can't be
 * registered twice, and install their channels over small stubs. The window, its main frame and a
 * temporary home folder are shared by the tests.
 */
import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { APP_ORIGIN } from '@agent-vantle/contract';
import { hasLinks } from '@agent-vantle/system/testing';
import type { BrowserWindow, IpcMain, IpcMainInvokeEvent } from 'electron';
import { beforeEach, describe, expect, test } from 'vitest';
import { installAccountChannels } from './account-channels';
import { installFileChannels } from './file-channels';
import { installPreferenceChannels } from './preference-channels';
import { createRequests } from './requests';
import { installFileChannels as installChatFileChannels } from './vantle/channels/files';
import { createVantleRuntime, type RuntimeOptions } from './vantle/runtime';
import { createSessionIndex } from './vantle/session-index';

type Handler = (event: IpcMainInvokeEvent, ...args: unknown[]) => Promise<unknown>;

const home = mkdtempSync(join(tmpdir(), 'av-channels-'));
const handlers = new Map<string, Handler>();
const HOME_PAGE = `${APP_ORIGIN}/index.html`;
/**
 * The same object serves as the page's main frame and as the sender's frame, so changing its `url`
 * moves both. It is put back before each test.
 */
const mainFrame = { url: HOME_PAGE };
const page = { mainFrame, isDestroyed: () => false, send: () => {} };
const window = { isDestroyed: () => false, webContents: page } as unknown as BrowserWindow;
const ipcMain = {
  handle(channel: string, handler: Handler) {
    // Electron refuses a second handler for a channel as well, so two installers that claim one
    // name fail here too.
    if (handlers.has(channel)) throw new Error(`${channel} has two handlers`);
    handlers.set(channel, handler);
  },
} as unknown as IpcMain;

/**
 * A channel that was not installed makes this throw at once, which fails the test that asked.
 */
const ask = (channel: string, ...args: unknown[]) => handlers.get(channel)!({ sender: page, senderFrame: mainFrame } as never, ...args);

beforeEach(() => {
  handlers.clear();
  mainFrame.url = HOME_PAGE;
  const requests = createRequests({ ipcMain, getWindow: () => window });
  const config = { HOME: home, read: () => ({}), write: () => ({}), readKey: () => null, takeDamage: () => null };
  const common = { requests, config, getWindow: () => window, app: { getVersion: () => '1.2.3' }, log: () => {} };
  const runtime = createVantleRuntime({
    ...common,
    index: createSessionIndex(join(home, 'index.json')),
    reporter: { report: () => true },
  } as unknown as RuntimeOptions);
  const parts = { ...common, runtime, documents: {}, externalOrigins: new Set() } as never;
  installAccountChannels(parts);
  installPreferenceChannels(parts);
  installFileChannels(parts);
});

test('a channel that nothing handles is named', () => {
  // These requests are new and have registered nothing themselves, so they complain even though
  // the map is full from `beforeEach`.
  expect(() => createRequests({ ipcMain, getWindow: () => window }).expectAll()).toThrow(/Nothing handles .*file:reveal/);
});

describe('who may ask', () => {
  // The first row sends a copy with the same content, so looking like the page is not enough. The
  // second has an address of the application but is not the main frame. The third uses the right
  // objects and only the address differs.
  test.each([
    ['another page', { sender: { ...page }, senderFrame: mainFrame }],
    ['a frame inside the page', { sender: page, senderFrame: { url: `${APP_ORIGIN}/x` } }],
    ['the page after it left the application', { sender: page, senderFrame: mainFrame, elsewhere: true }],
    ['a frame that is gone', { sender: page, senderFrame: null }],
  ])('%s gets nothing from any channel', async (_who, { elsewhere, ...event }: Record<string, unknown>) => {
    // `elsewhere` is an instruction to this test and is kept out of the event.
    if (elsewhere) mainFrame.url = 'https://evil.example/';
    for (const [channel, handler] of handlers) {
      const answer = await handler(event as never, 'x');
      // Chat channels share one form of refusal. The others answer in forms of their own, so for
      // them null or an answer without `ok` passes too; the channel's name is there for the
      // failure message.
      if (channel.startsWith('vantle:')) expect(answer).toEqual({ ok: false, error: 'Not available here.' });
      else expect((answer as { ok?: boolean } | null)?.ok ?? false, channel).not.toBe(true);
    }
  });
});

test('before the engine is up a chat request says so, and the state can be asked', async () => {
  expect(await ask('vantle:sessions:list')).toEqual({ ok: false, error: 'The engine is starting. Try again in a moment.', code: 'not_started' });
  expect(await ask('vantle:state')).toMatchObject({ ok: true, value: { health: { state: 'starting' }, appVersion: '1.2.3' } });
  // A relative path is answered with a plain false, not an error, and needs no engine.
  expect(await ask('vantle:folder:exists', 'relative')).toEqual({ ok: true, value: false });
  expect(await ask('vantle:connectors:retry', 'a b')).toMatchObject({ ok: false });
});

test('a failure becomes one sentence of at most 500 characters', async () => {
  const { handleRuntime } = createRequests({ ipcMain, getWindow: () => window });
  handlers.clear();
  // Pairs of thrown message and expected sentence: 600 characters are cut to 500, and an empty
  // message is replaced by the general sentence.
  const failures: [string, unknown][] = [
    ['x'.repeat(600), 'x'.repeat(500)],
    ['', 'Something went wrong.'],
  ];
  for (const [message, error] of failures) {
    // Each round registers the same channel again, which would throw if the last handler were
    // still there.
    handlers.clear();
    handleRuntime('vantle:state', () => {
      throw new Error(message);
    });
    expect(await ask('vantle:state')).toEqual({ ok: false, error });
  }
});

test('a fault of the program is noted with its place, and told in a sentence', async () => {
  const noted: string[] = [];
  const { handle, handleRuntime } = createRequests({ ipcMain, getWindow: () => window, warn: (text) => noted.push(text) });
  // Calling undefined raises a real TypeError. Its wording is for the log; the window gets the
  // general sentence instead.
  const faulty = () => (undefined as unknown as () => never)();
  handlers.clear();
  handleRuntime('vantle:state', faulty);
  // The last argument turns an error into this channel's own form of answer. The sentence expected
  // below shows that it receives the general message, not that of the TypeError.
  handle('attachment:prepare', faulty, (error) => ({ error: (error as Error).message }));
  expect(await ask('vantle:state')).toEqual({ ok: false, error: 'Something went wrong.' });
  expect(await ask('attachment:prepare')).toEqual({ error: 'Something went wrong.' });
  expect(noted).toEqual([
    expect.stringMatching(/^vantle:state failed: TypeError[\s\S]*channels\.test/),
    expect.stringMatching(/^attachment:prepare failed: TypeError/),
  ]);
});

test('a disk that takes no settings signs nobody out', async () => {
  handlers.clear();
  // Stands in for a settings file that can't be written. The status must still arrive unchanged,
  // with `signedIn` true.
  const full = () => {
    throw new Error('no space left');
  };
  const status = { signedIn: true, fetchedAt: 'now', features: ['video_input'] };
  installAccountChannels({
    requests: createRequests({ ipcMain, getWindow: () => window }),
    config: { HOME: home, read: () => ({}), write: full },
    account: { signedOut: () => ({ signedIn: false }), status: async () => status },
    log: () => {},
  } as never);
  expect(await ask('account:status')).toEqual(status);
});

test('window and engine hear of the model that is left after signing out', async () => {
  handlers.clear();
  // Engine patches and window events go into one list, so the order is tested as well: the engine
  // is configured first, then the window is told.
  const heard: unknown[] = [];
  installAccountChannels({
    requests: { ...createRequests({ ipcMain, getWindow: () => window }), push: (_channel: string, event: unknown) => heard.push(event) },
    config: { HOME: home, read: () => ({ model: null }) },
    accountChanged: () => {},
    deviceLogin: { cancel: () => false },
    account: { signOut: () => ({ ok: true }) },
    runtime: { configure: (patch: unknown) => heard.push(patch) },
  } as never);
  await ask('account:signOut', {});
  expect(heard).toEqual([
    { model: 'vantle-flash' },
    expect.objectContaining({ type: 'settings.updated', data: expect.objectContaining({ model: 'vantle-flash' }) }),
  ]);
});

describe("signing out with one's data", () => {
  // `sessions` replaces parts of the engine's session interface, and null means that there is no
  // engine host. The result holds the answer and the chats that are left.
  async function signOut(sessions: object | null, ids: string[] = []) {
    const chats = new Set(ids);
    // Shows two chats at most, so five chats can't be deleted from a single list: the handler has
    // to ask again until nothing is left.
    const list = async () => [...chats].slice(0, 2).map((id) => ({ id }));
    const remove = async (id: string) => {
      // This chat stays at the head of the list however often it is tried. The handler must get
      // past it to `a` and `b`, and must end although the list never becomes empty.
      if (id === 'stuck') throw new Error('busy');
      chats.delete(id);
    };
    handlers.clear();
    const requests = createRequests({ ipcMain, getWindow: () => window });
    installAccountChannels({
      requests,
      config: { HOME: home, read: () => ({}) },
      accountChanged: () => {},
      deviceLogin: { cancel: () => false },
      account: { signedOut: () => ({}), signOut: () => ({ ok: true }) },
      runtime: { host: sessions && { sessions: { list, ...sessions } }, deleteChat: remove, configure: () => {} },
      log: () => {},
    } as never);
    return { answer: await ask('account:signOut', { removeData: true }), left: [...chats] };
  }

  test('deletes every chat, also those that a list has no room for', async () => {
    expect(await signOut({}, ['a', 'b', 'c', 'd', 'e'])).toEqual({ answer: { ok: true }, left: [] });
  });

  test('says what could not be deleted', async () => {
    expect(await signOut({}, ['stuck', 'a', 'b'])).toEqual({ answer: { ok: true, chatsKept: 1 }, left: ['stuck'] });
    const error = 'The chats of this account could not be deleted from this computer.';
    // Without an engine host, or with a list that fails, the chats can't even be counted. The
    // person is signed out all the same, so `ok` stays true beside the error.
    expect((await signOut(null)).answer).toEqual({ ok: true, error });
    expect((await signOut({ list: () => Promise.reject(new Error('gone')) })).answer).toEqual({ ok: true, error });
  });
});

test('neither door to the files opens a program, not even one behind a harmless name', async () => {
  handlers.clear();
  const folder = mkdtempSync(join(tmpdir(), 'av-open-'));
  writeFileSync(join(folder, 'run.desktop'), '[Desktop Entry]');
  writeFileSync(join(folder, 'notes.txt'), 'Hello');
  // The link's own name ends in .txt while its target is a program entry, so judging by the name
  // alone would open it. The case is left out where links can't be made.
  if (hasLinks) symlinkSync('run.desktop', join(folder, 'harmless.txt'));
  const opened: string[] = [];
  const parts = {
    requests: createRequests({ ipcMain, getWindow: () => window }),
    config: { HOME: home },
    shell: { openPath: async (path: string) => void opened.push(basename(path)) },
    documents: {},
    files: { projectFile: join },
    index: {},
  };
  installFileChannels(parts as never);
  installChatFileChannels(parts as never);
  // Each name is tried at both doors: one takes a full path, the other a folder and a name.
  for (const name of ['run.desktop', ...(hasLinks ? ['harmless.txt'] : []), 'notes.txt']) {
    await ask('preview:openExternal', join(folder, name));
    await ask('vantle:files:open', folder, name);
  }
  // A link opened under its own name would show up here as the program behind it. Only the text
  // file may appear, once for each door.
  expect(opened.map((name) => (name === 'harmless.txt' ? 'run.desktop' : name))).toEqual(['notes.txt', 'notes.txt']);
});

test('the window gets no drawing that could not be drawn out of its sight', async () => {
  handlers.clear();
  const folder = mkdtempSync(join(tmpdir(), 'av-drawings-'));
  // Both files have the same content, so only the answer of the `thumbnail` stub can tell them
  // apart.
  for (const name of ['good.svg', 'endless.svg']) writeFileSync(join(folder, name), '<svg/>');
  installChatFileChannels({
    requests: createRequests({ ipcMain, getWindow: () => window }),
    files: { projectFile: join },
    // Null stands for a drawing that failed, and the preview must then be `binary` rather than an
    // image.
    thumbnail: async (path: string) => (basename(path) === 'good.svg' ? 'data:image/webp;base64,' : null),
  } as never);
  const kinds = ['good.svg', 'endless.svg'].map(async (name) => ((await ask('vantle:files:preview', folder, name)) as { value: { kind: string } }).value.kind);
  expect(await Promise.all(kinds)).toEqual(['image', 'binary']);
});
