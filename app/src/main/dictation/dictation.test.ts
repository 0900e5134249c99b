/*
 * Puts dictation through its paces from the WAV check up to the request channels, using real
 * files, real child processes and a loopback HTTP server where it can. A fresh temporary folder in
 * `home` is made before each test and removed after it; model files, recordings and the shell
 * script that plays the recogniser lie there. The microphone tests replace the clock and the
 * Electron session, and the channel tests replace window, page and app by event emitters. The
 * microphone is one object for its whole group, and the channel test's steps depend on their
 * order.
 */
import { createHash } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { APP_ORIGIN } from '@agent-vantle/contract';
import { isPosix } from '@agent-vantle/system/testing';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createRequests } from '../requests';
import { createDictation, type DictationParts } from '.';
import { createMicrophone } from './microphone';
import { ensureModel, type ModelProgress, type SpeechModels } from './models';
import { createRecogniser, textOf } from './recogniser';
import { validateAudio } from './recording';
import { createDictationService, modelsFolder, programFolder } from './service';
import { storable } from './settings';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'dictation-'));
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

/** A recording of the given samples; frames of 320 make 20 ms. */
function wav(samples: readonly number[]): Buffer {
  const bytes = Buffer.alloc(44 + samples.length * 2);
  bytes.write('RIFF\0\0\0\0WAVEfmt ', 'latin1');
  bytes.writeUInt32LE(bytes.length - 8, 4);
  bytes.writeUInt32LE(16, 16);
  bytes.writeUInt16LE(1, 20);
  bytes.writeUInt16LE(1, 22);
  bytes.writeUInt32LE(16_000, 24);
  bytes.writeUInt32LE(32_000, 28);
  bytes.writeUInt16LE(2, 32);
  bytes.writeUInt16LE(16, 34);
  bytes.write('data', 36, 'latin1');
  bytes.writeUInt32LE(samples.length * 2, 40);
  samples.forEach((sample, at) => {
    bytes.writeInt16LE(sample, 44 + at * 2);
  });
  return bytes;
}
const frames = (count: number, level: number) => Array<number>(count * 320).fill(level);
const speech = wav(frames(20, 3000));

describe('a recording', () => {
  // Loud moments are counted over the whole recording and need not adjoin: 15 pass although 180 ms
  // of silence follows each. The 319 samples are one short of a frame, so they do not become the
  // fifteenth. Two minutes, 1,920,000 samples, is still an accepted length and is merely found to
  // be without speech.
  it.each([
    ['without samples', [], false],
    ['with 14 loud moments', frames(14, 3000), false],
    ['with 15, far apart', Array.from({ length: 15 }, () => [...frames(1, 3000), ...frames(9, 0)]).flat(), true],
    ['whose last loud moment is cut short', [...frames(14, 3000), ...Array<number>(319).fill(3000)], false],
    ['of two minutes', frames(6000, 0), false],
  ])('%s', (_what, samples, expected) => {
    expect(validateAudio(wav(samples)).speech).toBe(expected);
  });

  it('is taken in one form only', () => {
    const spoilt = (at: number) => {
      const bytes = Buffer.from(speech);
      bytes[at]! ^= 1;
      return bytes;
    };
    // One offset for each header field, from the identifier at 0 to the data length at 40.
    // Flipping the lowest bit changes a byte whatever it held, so each copy has exactly one wrong
    // field.
    const wrong = [0, 4, 8, 12, 16, 20, 22, 24, 28, 32, 34, 36, 40].map(spoilt);
    for (const bytes of [...wrong, wav(Array<number>(120 * 16_000 + 1).fill(0)), speech.subarray(0, -1), Buffer.alloc(10)]) {
      expect(() => validateAudio(bytes)).toThrow('Invalid recording format.');
    }
    expect(() => validateAudio('RIFF')).toThrow('Invalid recording. ');
  });
});

describe('a speech model', () => {
  const content = Buffer.from('speech '.repeat(40_000));
  let server: Server;
  let answer: RequestListener;
  let asked = 0;
  let models: SpeechModels;

  beforeEach(async () => {
    asked = 0;
    answer = (_request, response) => response.end(content);
    server = createServer((request, response) => {
      asked += 1;
      answer(request, response);
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/model`;
    models = { small: { file: 'm.bin', bytes: content.length, sha256: createHash('sha256').update(content).digest('hex'), url } };
  });
  afterEach(() => {
    // Some answers below are never ended, and `close` alone would wait for their connections.
    server.closeAllConnections();
    server.close();
  });

  it('is downloaded once, and again when it is no longer the published file', async () => {
    const told: ModelProgress[] = [];
    const path = await ensureModel(home, 'small', { models, progress: (progress) => told.push(progress) });
    expect(readFileSync(path)).toEqual(content);
    expect([told[0]?.state, told.at(-1)?.state]).toEqual(['checking', 'ready']);
    // The download itself does not mark the file as sound; this call hashes it, remembers its
    // signature and so needs no second request.
    await ensureModel(home, 'small', { models });
    expect(asked).toBe(1);
    // Zeros of the same length pass the size check. The new modification time makes the signature
    // differ from the remembered one, so the file is hashed again, fails and is fetched a second
    // time.
    writeFileSync(path, Buffer.alloc(content.length));
    utimesSync(path, 1, 1);
    await ensureModel(home, 'small', { models });
    expect([asked, readFileSync(path).equals(content)]).toEqual([2, true]);
  });

  // The wrong byte keeps the length right, so only the hash can catch it. The endless answer sends
  // twice the expected size and never closes; it must fail as soon as the count passes `bytes`,
  // not at the end of the stream.
  it.each<[string, RequestListener, string]>([
    ['is not there', (_request, response) => response.writeHead(404).end('no'), 'Model download failed.'],
    ['has a wrong byte', (_request, response) => response.end(Buffer.concat([content.subarray(1), Buffer.from('x')])), 'Model integrity check failed.'],
    ['is too short', (_request, response) => response.end(content.subarray(1)), 'Model integrity check failed.'],
    ['never ends', (_request, response) => void response.write(Buffer.concat([content, content])), 'Model download size did not match.'],
  ])('that %s leaves nothing behind, and the earlier file as it was', async (_what, given, message) => {
    answer = given;
    // Three bytes fail the size check, which starts a download. That writes to `m.bin.partial`,
    // and `m.bin` is replaced only after size and hash have matched.
    writeFileSync(join(home, 'm.bin'), 'old');
    await expect(ensureModel(home, 'small', { models })).rejects.toThrow(message);
    expect([readdirSync(home), readFileSync(join(home, 'm.bin'), 'utf8')]).toEqual([['m.bin'], 'old']);
  });

  it('whose download is cancelled leaves nothing behind', async () => {
    answer = (_request, response) => void response.write(content.subarray(0, 1000));
    const handle = new AbortController();
    // The first piece is reported at once because `toldAt` starts at 0, so the abort falls in the
    // middle of the download, while at most 1000 bytes have come and the answer stays open.
    const cancelled = ensureModel(home, 'small', { models, signal: handle.signal, progress: ({ state }) => state === 'downloading' && handle.abort() });
    await expect(cancelled).rejects.toMatchObject({ name: 'AbortError' });
    expect(readdirSync(home)).toEqual([]);
  });

  it('outside the table is refused before anything is made', async () => {
    await expect(ensureModel(join(home, 'new'), 'constructor')).rejects.toThrow('Choose one of the available dictation models.');
    expect(existsSync(join(home, 'new'))).toBe(false);
  });
});

it('takes the text of the parts that hold speech', () => {
  // The limit is inclusive: 0.6 drops a part and 0.59 keeps it. Parts are joined as they are, '
  // One' + ' two ' + '', and only the ends are trimmed.
  const parts = [{ text: ' One' }, { text: ' noise', no_speech_prob: 0.6 }, { text: ' two ', no_speech_prob: 0.59 }, {}];
  expect([textOf({ transcription: parts }), textOf({}), textOf({ transcription: null })]).toEqual(['One two', '', '']);
});

describe.runIf(isPosix)('recognising', () => {
  const recordings = () => readdirSync(join(home, 'dictation', 'recordings'));
  const modelInstaller = async () => '/model';

  /** A recogniser whose work is the given shell script; `$out` is where it writes. */
  function service(script: string) {
    const folder = programFolder(home);
    mkdirSync(folder, { recursive: true });
    // Skips to `-of`, takes the argument after it and adds `.json`, the file that the recogniser
    // reads back when the program has ended.
    const out = 'while [ "$1" != -of ]; do shift; done; out="$2.json"';
    writeFileSync(join(folder, 'whisper-cli'), `#!/bin/sh\n${out}\n${script}\n`);
    chmodSync(join(folder, 'whisper-cli'), 0o755);
    return createDictationService({ home, resources: home, adopt: (child) => child, modelInstaller });
  }
  const transcribe = (dictation: ReturnType<typeof service>, audio: Uint8Array = speech, language = 'auto') =>
    dictation.transcribe(audio, 'small', language, () => {});

  it('gives the text and removes the recording', async () => {
    const dictation = service(`printf '{"transcription":[{"text":" Hello"}]}' > "$out"`);
    expect(await transcribe(dictation)).toEqual({ text: 'Hello', latencyMs: expect.any(Number) });
    expect(recordings()).toEqual([]);
  });

  it('one at a time; a cancelled one ends, cleans up and makes room', async () => {
    // `exec` puts sleep in the shell's place, so the kill reaches it. As a child of the shell it
    // would live on and hold stderr open, and `close` would come only after the minute.
    const dictation = service('exec sleep 60');
    const first = transcribe(dictation);
    // The rejection is examined only further down; without a handler by then it would count as
    // unhandled and fail the run.
    first.catch(() => undefined);
    await vi.waitFor(() => expect(recordings()).toHaveLength(1), 20_000);
    await expect(transcribe(dictation)).rejects.toThrow('Dictation is busy.');
    expect(await transcribe(dictation, wav([]))).toEqual({ text: '', silence: true });
    await dictation.cancel();
    await expect(first).rejects.toMatchObject({ name: 'AbortError' });
    expect(recordings()).toEqual([]);
    expect(await dictation.prepare('small', () => {})).toEqual({ ok: true });
  });

  it('says what went wrong', async () => {
    await expect(transcribe(service('exit 3'))).rejects.toThrow('Local transcription failed.');
    expect(recordings()).toEqual([]);
    await expect(transcribe(service('exec sleep 60'), speech, 'pt-BR')).rejects.toThrow('Choose Automatic');
    // The script written just above is still in place, so this recogniser starts the 60-second
    // sleep and kills it after 50 ms.
    const impatient = createRecogniser({ binary: join(programFolder(home), 'whisper-cli'), temp: home, adopt: (child) => child, limitMs: 50 });
    await expect(impatient.transcribe({ wav: speech, model: '' })).rejects.toThrow('Transcription took too long.');
    const missing = createDictationService({ home, resources: join(home, 'none'), adopt: (child) => child, modelInstaller });
    await expect(missing.prepare('small', () => {})).rejects.toThrow('Dictation is not available in this installation');
    await expect(transcribe(missing)).rejects.toThrow('The local speech engine is missing.');
  });
});

describe('settings', () => {
  const good = { model: 'small', language: 'pt', deviceId: '', shortcut: 'Shift+KeyA' };

  it('are stored when every one of them fits', () => {
    expect(storable({ ...good, shortcut: 'Shift+F12', hinted: 'yes' as never })).toEqual({ ...good, shortcut: 'Shift+F12', hinted: false });
    const wrong = [
      ...['Shift+F13', 'Ctrl+Shift+Space', 'Shift+KeyP', 'Shift+Key1', 'Shift+KeyAB'].map((shortcut) => ({ shortcut })),
      ...[{ model: 'large' }, { model: 'constructor' }, { language: 'pt-BR' }, { deviceId: 'x'.repeat(513) }],
    ];
    // One message covers all of them, so the changed field is given as the label to show which
    // case failed.
    for (const change of wrong) expect(() => storable({ ...good, ...change }), JSON.stringify(change)).toThrow('Choose Ctrl/Cmd + Shift');
  });
});

describe('the microphone', () => {
  type Rule = (...args: unknown[]) => unknown;
  const rules: { request?: Rule; check?: Rule } = {};
  const page = {
    session: {
      setPermissionRequestHandler: (rule: Rule) => Object.assign(rules, { request: rule }),
      setPermissionCheckHandler: (rule: Rule) => Object.assign(rules, { check: rule }),
    },
  };
  // With the clock at 0 and nothing allowed yet, `now() < until` is 0 < 0, so the microphone
  // starts closed.
  let now = 0;
  const microphone = createMicrophone({ now: () => now });
  microphone.guard({ webContents: page } as never);

  // The defaults make up a request that is granted while the microphone is open, so a test changes
  // just the detail it is about. The answer is given synchronously, which is why `granted` can be
  // returned.
  function asks({ from = page as object, permission = 'media', url = `${APP_ORIGIN}/index.html`, ...details }: Record<string, unknown> = {}) {
    let granted: unknown;
    rules.request!(from, permission, (answer: boolean) => (granted = answer), { requestingUrl: url, isMainFrame: true, mediaTypes: ['audio'], ...details });
    return granted;
  }

  it('opens for 15 seconds after the page has asked', () => {
    expect(asks()).toBe(false);
    microphone.allow();
    now += 14_900;
    expect([asks(), rules.check!(page, 'media', APP_ORIGIN, { mediaType: 'audio' })]).toEqual([true, true]);
    // Allowed at 0, it is open until 15,000: 14,900 is still inside, and exactly 15,000 is
    // outside.
    now += 100;
    expect(asks()).toBe(false);
    microphone.allow();
    microphone.refuse();
    expect(asks()).toBe(false);
  });

  it.each([
    ['another page', { from: {} }],
    ['a frame in the page', { isMainFrame: false }],
    ['a page of another origin', { url: 'https://evil.example/' }],
    ['a wish for the camera too', { mediaTypes: ['audio', 'video'] }],
    ['another permission', { permission: 'geolocation' }],
  ])('stays closed for %s', (_who, request) => {
    microphone.allow();
    // Shows that it is open now, so the refusal after it can come only from the changed detail. A
    // request without a media list is granted too.
    expect(asks({ mediaTypes: undefined })).toBe(true);
    expect(asks(request)).toBe(false);
  });

  it('lets the page see no camera, in either of the ways that a browser asks', () => {
    microphone.allow();
    expect(asks({ mediaTypes: ['video'] })).toBe(false);
    expect(rules.check!(page, 'media', APP_ORIGIN, { mediaType: 'video' })).toBe(false);
  });
});

describe('the channels', () => {
  const window = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    webContents: Object.assign(new EventEmitter(), {
      mainFrame: { url: `${APP_ORIGIN}/index.html` },
      isDestroyed: () => false,
      send: vi.fn(),
      session: { setPermissionRequestHandler() {}, setPermissionCheckHandler() {} },
    }),
  });
  const handlers = new Map<string, (...args: unknown[]) => Promise<unknown>>();
  const app = Object.assign(new EventEmitter(), { quit: vi.fn() });
  const page = window.webContents;
  const ask = (channel: string, ...args: unknown[]) => handlers.get(channel)!({ sender: page, senderFrame: page.mainFrame }, ...args);

  it('answer failures in words, tell the page when nobody sees it, and let a quit wait once', async () => {
    const ipcMain = { handle: (channel: string, handler: never) => handlers.set(channel, handler) };
    const stored: Record<string, unknown> = { dictation: { model: 'large', language: 'en' } };
    const parts = {
      app,
      config: { HOME: home, read: () => stored },
      getWindow: () => window,
      requests: createRequests({ ipcMain, getWindow: () => window } as never),
      resourcesDir: home,
      orphans: { adopt: (child: unknown) => child },
      systemPreferences: {},
    };
    createDictation(parts as unknown as DictationParts).bind(window as never);
    expect(await ask('dictation:settings')).toMatchObject({ model: 'large', language: 'en', shortcut: 'Shift+Space', platform: process.platform });
    const quit = { preventDefault: vi.fn() };
    // No service exists yet, so there is nothing to wait for and the quit goes through.
    app.emit('before-quit', quit);
    expect(quit.preventDefault).not.toHaveBeenCalled();
    // The audio is refused, but the service has been made by now, so the next quit will be held.
    expect(await ask('dictation:transcribe', 'x')).toEqual({ error: 'Invalid recording. Please record again.', cancelled: false });
    const stranger = await handlers.get('dictation:settings')!({ sender: {}, senderFrame: null });
    expect(stranger).toEqual({ error: 'Dictation is available only in the app composer.' });

    // The quit above has already sent one `dictation:cancelled`.
    page.send.mockClear();
    page.emit('did-start-navigation', { isMainFrame: true, isSameDocument: true });
    expect(page.send).not.toHaveBeenCalled();
    window.emit('hide');
    expect(page.send).toHaveBeenCalledExactlyOnceWith('dictation:cancelled', undefined);

    // This quit is held until the service has ended. `app.quit` is a mock, so the `before-quit`
    // that a real one would raise again is sent by hand below, and it must pass.
    app.emit('before-quit', quit);
    await vi.waitFor(() => expect(app.quit).toHaveBeenCalledOnce(), 20_000);
    app.emit('before-quit', quit);
    expect(quit.preventDefault).toHaveBeenCalledOnce();
    expect(existsSync(modelsFolder(home))).toBe(false);
  });
});
