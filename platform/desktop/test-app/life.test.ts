/*
 * Checks how the program starts, quits and survives the death of its parts, by launching the test
 * application as real processes and watching exit codes, reported events and leftover processes.
 * Each test gets its drivers from start(), which lists them so that they are disposed of after the
 * test. Data folders are what ties launches together: the same home means the same store and the
 * same lock, another home a separate application. Tests that reuse a home wait for the first
 * process to end before they start the next, except where the clash is the point.
 */
import { rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeAll, describe, expect, it } from 'vitest';
import { build } from '../../../scripts/build.mjs';
import { type Driver, makeHome, processesOf, type StartOptions, startApp, until } from './driver';

const started: Driver[] = [];
async function start(options?: StartOptions) {
  const app = await startApp(options);
  started.push(app);
  return app;
}
/**
 * The events in the order of their arrival, without the 'ready' that a start reports.
 */
const names = ({ events }: Driver) => events.map(({ name }) => name).filter((name) => name !== 'ready');
/**
 * Checks repeatedly, as helper processes may outlive the main one for a moment.
 */
const allGone = (home: string) => until(() => processesOf(home).length === 0);

beforeAll(() => build(['desktop']));
afterEach(async () => {
  // splice(0) empties the list while handing it over, so the next test begins with none.
  for (const app of started.splice(0)) await app.dispose();
});

describe('quitting', () => {
  it('asks the application, then each window, and may be refused by both', async () => {
    const app = await start();
    // The first quit is stopped by the application. The second gets as far as the window, which
    // refuses while `mayGo` is unset. The third, after 100 ms, passes both. The process ends
    // before it can answer the script, so that rejection is expected.
    await app
      .main(`
      app.once('before-quit', (event) => event.preventDefault());
      window.on('close', (event) => { say('close'); if (!window.mayGo) event.preventDefault(); });
      window.on('closed', () => say('closed'));
      app.quit(); app.quit();
      await new Promise((done) => setTimeout(done, 100));
      window.mayGo = true;
      app.quit()`)
      .catch(() => undefined);
    expect(await app.ended).toEqual({ code: 0, signal: null });
    expect(names(app)).toEqual(['before-quit', 'before-quit', 'close', 'before-quit', 'close', 'closed', 'will-quit', 'quit']);
    expect(await allGone(app.home)).toBe(true);
  });

  it('exits at once with a code, without asking', async () => {
    const app = await start();
    // Not awaited, because the process ends under the script; `ended` tells the outcome.
    void app.main('app.exit(7)');
    expect(await app.ended).toEqual({ code: 7, signal: null });
    expect(names(app)).toEqual(['quit']);
    expect(await allGone(app.home)).toBe(true);
  });

  it('ends in order at Ctrl+C, which arrives twice, though the page hangs and the terminal is gone', async () => {
    const app = await start();
    // The timer lets this call return before the endless loop takes hold of the page.
    await app.page('setTimeout(() => { for (;;); })');
    // With the reading ends closed, whatever the program still writes meets a broken pipe, as with
    // a closed terminal.
    for (const stream of [app.process.stdout, app.process.stderr]) stream?.destroy();
    for (const signal of ['SIGINT', 'SIGTERM'] as const) app.process.kill(signal);
    expect(await app.ended).toEqual({ code: 0, signal: null });
    expect(await allGone(app.home)).toBe(true);
  });

  it('keeps what the page stored for the next start', async () => {
    const first = await start();
    await first.page(`localStorage.draft = 'kept'`);
    first.process.kill('SIGTERM');
    // The second start needs the first to be over, as both use one data folder and its lock.
    await first.ended;
    const second = await start({ home: first.home });
    expect(await second.page('return localStorage.draft')).toBe('kept');
  });
});

describe('a second launch', () => {
  it('hands its arguments to the first and ends; another data folder is another application', async () => {
    const first = await start();
    // The second process doesn't get the lock and exits with 0 before it is ready, so startApp
    // rejects and its message is the thing to check.
    const failed = await startApp({ home: first.home, args: ['deep://link/1'] }).catch((error: Error) => error.message);
    expect(failed).toContain('ended with code 0');
    const { argv } = (await first.heard('second-instance')) as { argv: string[] };
    expect(argv.at(-1)).toBe('deep://link/1');
    // Here the successful start is itself the check.
    await start({ home: makeHome() });
  });

  it('takes over from an instance that was killed, also when the computer got another name since', async () => {
    const first = await start();
    first.process.kill('SIGKILL');
    await first.ended;
    expect(await allGone(first.home)).toBe(true);
    // Chromium's lock is a symbolic link whose target reads as host name and process id. One that
    // names another host can't be checked against the local processes. The old link has to go
    // first, since symlinkSync fails on an existing path.
    const mark = join(first.home, 'shell', 'SingletonLock');
    rmSync(mark, { force: true });
    symlinkSync('elsewhere-1', mark);
    const second = await start({ home: first.home });
    expect(await second.main('return app.hasSingleInstanceLock()')).toBe(true);
  });
});

describe('when a process dies', () => {
  it('reports a killed Chromium, lets the application clean up, and fails', async () => {
    const app = await start();
    process.kill(await app.main('return app.browsers.main().pid'), 'SIGKILL');
    expect(await app.ended).toEqual({ code: 1, signal: null });
    expect(app.output()).toContain('Chromium ended unexpectedly (SIGKILL)');
    expect(names(app)).toContain('before-quit');
    expect(await allGone(app.home)).toBe(true);
  });

  it('outlives the death of a page, which can be loaded again', async () => {
    const app = await start();
    // Left pending on purpose, so that the crash must reject it instead of leaving it to hang. The
    // catch is attached at once, before the rejection can come.
    const waiting = app.page('return new Promise(() => 0)').catch((error: Error) => error.message);
    await app.main(`
      app.on('render-process-gone', (event, contents, details) => say('gone', { own: contents === webContents, ...details }));
      webContents.loadURL('chrome://crash').catch(() => 0)`);
    expect(await app.heard('gone')).toMatchObject({ own: true, reason: 'crashed' });
    expect(await waiting).toContain('has ended');
    await expect(app.page('return 1')).rejects.toThrow('has ended');
    // The same window takes a new page, and 'who' shows that the bridge works in it again.
    await app.main(`await webContents.loadURL('test-app://app/index.html')`);
    expect(await app.page(`return bridge.invoke('who')`)).toMatchObject({ window: true });
  });

  it('goes on after an error that nobody caught', async () => {
    const app = await start();
    await app.main(`setTimeout(() => { throw new Error('loose end') }); Promise.reject(new Error('loose promise'))`);
    // The two errors may be printed in either order, so the pattern takes both.
    expect(await until(() => /loose end[\s\S]*loose promise|loose promise[\s\S]*loose end/.test(app.output()))).toBe(true);
    expect(await app.main('return app.getVersion()')).toBe('1.2.3');
  });
});

it.each([
  ['', 'There is no display'],
  [':9999', "The display :9999 can't be reached"],
])('tells plainly that no window can open on the display "%s"', async (DISPLAY, reason) => {
  const failed = await startApp({ env: { AV_HEADLESS: '', DISPLAY, WAYLAND_DISPLAY: '' } }).catch((error: Error) => error.message);
  expect(failed).toContain(reason);
});
