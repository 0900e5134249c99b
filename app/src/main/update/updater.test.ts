/*
 * Tries the real feed, installer, boot records and updater as one chain, over a temporary folder
 * and a fake server. A test sets `offered` to say what the server has; serve reads it at each
 * request, so the answer can change between two checks. start builds a fresh set of objects over
 * the same folder, which is how a restart of the program is imitated. The quit callback is a mock,
 * so a test has to call onQuit itself to reach the replacement of the program.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createBootRecords } from './boot-record';
import { classifyUpdateError } from './failures';
import { createFeed } from './feed';
import { createInstaller } from './installer';
import { createUpdater } from './updater';

/**
 * The feed is given the public half, and serve signs with the private half unless a test offers
 * another key.
 */
const { privateKey, publicKey } = generateKeyPairSync('ed25519');
const key = publicKey.export({ type: 'spki', format: 'der' }).toString('base64');
const program = 'the new program';

let home: string;
/** What the server has; a text in place of the release is a failure of the network. */
let offered: { version: string; content?: string; system?: string; key?: typeof privateKey } | string | null;
/**
 * Lines the updater logs; the retry test measures progress by its length.
 */
let log: string[];
const quit = vi.fn();
const report = vi.fn();

async function serve(address: string | URL | Request): Promise<Response> {
  // The code sits on the cause and not on the error itself, as with Node's own fetch, so the
  // classifier has to follow the chain of causes to find it.
  if (typeof offered === 'string') throw new TypeError('fetch failed', { cause: Object.assign(new Error('lost'), { code: offered }) });
  if (!offered) return new Response('', { status: 404 });
  const { version, content = program, system = 'linux-x64' } = offered;
  // Two kinds of request arrive here: the signed description, whose address ends in .json, and the
  // program file, which is everything else.
  if (!String(address).endsWith('.json')) return new Response(content);
  // Size and hash are taken from `program` and not from `content`. A test that offers another
  // content therefore sends a file that contradicts its correctly signed description.
  const release = JSON.stringify({ version, system, file: 'app', size: program.length, sha512: createHash('sha512').update(program).digest('base64') });
  // The signature covers the exact text that is sent, which is why the release travels as a string
  // inside the JSON. Ed25519 takes no separate digest, hence the null.
  return Response.json({ release, signature: sign(null, Buffer.from(release), offered.key ?? privateKey).toString('base64') });
}

function start(running = '1.9.0') {
  const records = createBootRecords({ home, downloads: 'https://a.test/downloads' });
  const app = { once: () => app, quit, releaseSingleInstanceLock: () => {} } as never;
  const installer = createInstaller({ app, program: join(home, 'app'), folder: home, packaged: true });
  const feed = createFeed({ address: 'https://a.test/downloads', key, running, fetch: serve, system: 'linux-x64' });
  const updater = createUpdater({
    feed,
    installer,
    records,
    running,
    site: 'a.test',
    report,
    minClient: () => null,
    wanted: () => true,
    quit,
    log: (line) => log.push(line),
  });
  return { ...updater, records, installer };
}
const installed = () => readFileSync(join(home, 'app'), 'utf8');

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'updater-'));
  writeFileSync(join(home, 'app'), 'the old program');
  offered = { version: '2.0.0' };
  log = [];
  // The mocks quit and report live as long as the module, so their calls have to be forgotten
  // before each test.
  vi.clearAllMocks();
});
afterEach(() => {
  // Some tests fake setTimeout; without this the fake would leak into the next test.
  vi.useRealTimers();
  rmSync(home, { recursive: true, force: true });
});

it.each([
  [new Error('EPERM: checksum'), 'integrity'],
  [new Error('XENOSPCX'), 'unknown'],
  [Object.assign(new Error('write'), { code: 'ENOSPC' }), 'disk-full'],
  [new Error('fetch failed', { cause: { cause: { code: 'ECONNRESET' } } }), 'network'],
  [new Error('OSStatus error -60006'), 'admin'],
  ['the file is locked', 'locked'],
  [{}, 'unknown'],
])('knows %s for %s', (error, kind) => {
  // The table fixes the order and reach of the rules: a checksum outweighs the EPERM beside it,
  // ENOSPC inside a longer word does not count, a code two causes deep is found, and a bare text
  // is accepted as an error.
  expect(classifyUpdateError(error)).toBe(kind);
});

describe('a newer version', () => {
  it('is loaded at once and takes its place at the quit', async () => {
    const updater = start();
    expect(await updater.restartToUpdate(async () => {})).toEqual({ ok: false, error: 'The update is not ready yet.' });
    expect(await updater.check()).toMatchObject({ phase: 'ready', version: '2.0.0', percent: 100 });
    // A check only loads the new program; the installed one is untouched until onQuit.
    expect(installed()).toBe('the old program');
    // No restart was asked for, so the replacement here rests on installer.atQuit alone.
    updater.onQuit();
    expect(installed()).toBe(program);
    expect(updater.records.read()).toMatchObject({ previousVersion: '1.9.0', pendingUpdate: '2.0.0' });
    // The download has moved into place and the old program is kept beside it, which is what undo
    // puts back.
    expect(readdirSync(home).sort()).toEqual(['.app.previous', 'app', 'logs']);
    updater.installer.undo();
    expect(installed()).toBe('the old program');
  });

  it.each([
    ['another content', { content: 'the bad program' }, 'integrity'],
    ['a longer content', { content: `${program}!` }, 'integrity'],
    ["a stranger's signature", { key: generateKeyPairSync('ed25519').privateKey }, 'integrity'],
    ["another system's release", { system: 'win32-x64' }, 'integrity'],
  ])('is refused with %s', async (_, change, errorKind) => {
    // A failed check may plan a retry; with a faked setTimeout it cannot fire while the test is
    // still looking at the folder.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    offered = { version: '2.0.0', ...change };
    const updater = start();
    expect(await updater.check()).toMatchObject({ phase: 'error', errorKind });
    updater.onQuit();
    expect(installed()).toBe('the old program');
    // Neither the refused download nor a copy of the old program lies there: onQuit returns early
    // because nothing became ready.
    expect(readdirSync(home).sort()).toEqual(['app', 'logs']);
  });

  // The same version, an older one, and a prerelease of the running version, which ranks below it.
  it.each(['1.9.0', '1.8.9', '1.9.0-beta.1'])('is none of %s', async (version) => {
    offered = { version };
    expect(await start().check()).toMatchObject({ phase: 'current', version: null });
  });

  it('stays ready while the server is away, and gives way to a still newer one', async () => {
    const updater = start();
    await updater.check();
    offered = 'ENOTFOUND';
    // The failure goes through fail, which finds 2.0.0 still ready and restores that state instead
    // of showing an error.
    expect(await updater.check()).toMatchObject({ phase: 'ready', version: '2.0.0', error: null });
    offered = { version: '2.1.0' };
    expect(await updater.check()).toMatchObject({ phase: 'ready', version: '2.1.0' });
  });

  it('can be asked for again when the file has gone before the restart, and nothing was stopped for it', async () => {
    const updater = start();
    await updater.check();
    rmSync(updater.installer.download);
    const stopped = vi.fn(async () => {});
    expect(await updater.restartToUpdate(stopped)).toEqual({ ok: false, error: 'Restart failed. Please try again.' });
    // prepare threw on the lost file before beforeInstall was called, and the phase went back to
    // ready so that the person can try again.
    expect([stopped.mock.calls.length, quit.mock.calls.length, updater.snapshot().phase]).toEqual([0, 0, 'ready']);
  });
});

it('tries a lost connection again three times, reports it once, and then waits for the person', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  offered = 'ENOTFOUND';
  const updater = start();
  await updater.check();
  // Each delay is tested on both sides: at 29,999 ms nothing new is logged, one millisecond later
  // the retry has run and failed.
  for (const seconds of [30, 120, 600]) {
    const before = log.length;
    await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
    expect(log).toHaveLength(before);
    await vi.advanceTimersByTimeAsync(1);
    expect(log.length).toBeGreaterThan(before);
  }
  expect(log.filter((line) => line.includes('retrying'))).toEqual([
    'update: retrying automatically in 30s (attempt 1)',
    'update: retrying automatically in 120s (attempt 2)',
    'update: retrying automatically in 600s (attempt 3)',
  ]);
  expect(vi.getTimerCount()).toBe(0);
  // Four looks failed, the first and three retries, but the updater reports each kind of failure
  // once.
  expect(report).toHaveBeenCalledOnce();
});

it('does not bring a version back by itself that was taken back', async () => {
  // Only the records of this first start are used; the second start reads them again from the same
  // folder.
  const { records } = start();
  records.installing('1.9.0', '2.0.0');
  records.started('2.0.0');
  records.undone();
  const updater = start();
  updater.noteStarted();
  expect(await updater.check()).toMatchObject({ phase: 'current', installFailed: '2.0.0' });
  // The taken-back version is held back from automatic checks only; an interactive one loads it.
  expect(await updater.check({ interactive: true })).toMatchObject({ phase: 'ready', version: '2.0.0' });
});

it('leaves the program where it is when the new one has gone', () => {
  const program = join(home, 'app');
  writeFileSync(program, 'old');
  const installer = createInstaller({ app: {} as never, program, folder: home, packaged: true });
  rmSync(installer.download, { force: true });
  // replace may throw, but it must leave the old program readable at its path.
  expect(() => installer.replace()).toThrow('ENOENT');
  expect(readFileSync(program, 'utf8')).toBe('old');
});
