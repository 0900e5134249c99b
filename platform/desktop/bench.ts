// How long a person waits for the window, beside an empty window of the same Chromium, and what the open window costs
// while nobody uses it.
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { startApp, startService } from '../../scripts/launch.mjs';
import { launchBrowser } from './src/chromium/browser';
import { locateChromium } from './src/chromium/locate';

/**
 * Odd, so that the median is a time that was really measured.
 */
const ROUNDS = 7;
const IDLE_MS = 10_000;
const SETTLING_MS = 40_000;
/**
 * Ticks per second in which /proc counts processor time, so the finest step seen is 0.01 s.
 */
const CLOCK_TICKS = 100;
const headless = !process.env.DISPLAY;

/**
 * The yardstick: milliseconds from launching Chromium on an empty profile to the first picture of
 * a blank page. Closing and clearing up come after the clock is read.
 */
async function blankWindow(): Promise<number> {
  const profile = mkdtempSync(join(tmpdir(), 'av-bench-'));
  const started = performance.now();
  const browser = launchBrowser(locateChromium(), { profile, headless, standInHosts: [], root: process.getuid?.() === 0, env: process.env });
  const { session } = await browser.openPage({ width: 1440, height: 940, blank: 'data:text/html,<title>blank</title>' });
  session.post('Runtime.runIfWaitingForDebugger');
  // A screenshot is answered once the page has been drawn, so the time includes the drawing and
  // not just the loading.
  await session.send('Page.captureScreenshot');
  const took = performance.now() - started;
  await browser.close();
  rmSync(profile, { recursive: true, force: true });
  return took;
}

/**
 * Port 0 lets the system choose a free one. The server is closed before the number is returned, so
 * that Chromium can listen there.
 */
async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as { port: number };
  await new Promise((resolve) => server.close(resolve));
  return port;
}

/** Resolves when the page says that it can be used. */
async function usable(port: number): Promise<void> {
  let address: string | undefined;
  while (!address) {
    // Until Chromium listens the request fails, which counts as an empty list and leads to another
    // try 3 ms later.
    const pages = await fetch(`http://127.0.0.1:${port}/json/list`).then(
      (answer) => answer.json() as Promise<{ url: string; webSocketDebuggerUrl: string }[]>,
      () => [],
    );
    // The blank page shown at first has a data: address, so it is passed over until the
    // application's own page is there.
    address = pages.find(({ url }) => url.startsWith('https://app.'))?.webSocketDebuggerUrl;
    if (!address) await sleep(3);
  }
  const socket = new WebSocket(address);
  await new Promise((resolve) => socket.once('open', resolve));
  // Runs in the page: looks every 2 ms for the appReady mark on the root element and then resolves
  // to 1.
  const ready = 'new Promise((done) => { const look = () => (document.documentElement?.dataset.appReady ? done(1) : setTimeout(look, 2)); look(); })';
  for (let id = 1; ; id++) {
    socket.send(JSON.stringify({ id, method: 'Runtime.evaluate', params: { expression: ready, awaitPromise: true } }));
    // One question is open at a time, so the next message is taken as its answer; anything but 1
    // leads to asking again under a new id.
    const answer = await new Promise<string>((resolve) => socket.once('message', (data) => resolve(String(data))));
    // The document that was asked may just have given way to the next.
    if (JSON.parse(answer).result?.result?.value === 1) break;
  }
  socket.close();
}

/**
 * A started application: the root of its process tree, the milliseconds until it was usable, and
 * an end that resolves after the exit and the removal of its home.
 */
interface Running {
  pid: number;
  took: number;
  end(): Promise<void>;
}

/**
 * Each call makes a new home, so the application starts without stored data every time. The port
 * is found before the clock starts.
 */
async function applicationWindow(service: Awaited<ReturnType<typeof startService>>): Promise<Running> {
  const home = mkdtempSync(join(tmpdir(), 'av-bench-'));
  const port = await freePort();
  const started = performance.now();
  const env = { AV_HOME: home, HOME: home, AV_HEADLESS: headless ? '1' : '', AV_REMOTE_DEBUGGING_PORT: String(port) };
  const child: ChildProcess = startApp({ service, stdio: 'ignore', env });
  await usable(port);
  const took = performance.now() - started;
  const end = async () => {
    // Listens before the signal is sent, so that a quick exit isn't missed.
    const ended = new Promise((resolve) => child.once('exit', resolve));
    child.kill('SIGTERM');
    await ended;
    rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  };
  return { pid: child.pid!, took, end };
}

/** From the typed command to a window that can be used. */
async function typedStart(home: string): Promise<number> {
  const port = await freePort();
  const started = performance.now();
  const env = { ...process.env, AV_HOME: home, HOME: home, AV_REMOTE_DEBUGGING_PORT: String(port) };
  // Detached, npm leads a process group of its own, and the negative pid below signals that whole
  // group without reaching this program.
  const child = spawn('npm', ['start'], { cwd: join(import.meta.dirname, '../..'), env, stdio: 'ignore', shell: process.platform === 'win32', detached: true });
  await usable(port);
  const took = performance.now() - started;
  const ended = new Promise((resolve) => child.once('exit', resolve));
  // As Ctrl+C, which reaches npm and what it runs.
  process.kill(-child.pid!, 'SIGINT');
  await ended;
  return took;
}

/** Seconds of processor time that each process of the application has used, by its command line. */
function processorTimes({ pid }: Running): Map<string, number> {
  const processes = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((name) => {
      try {
        // The program's name stands in brackets and may hold spaces, so everything through the
        // last bracket is cut. State and parent come next, which puts user and system time at 9
        // and 10 of the rest.
        const [, parent, ...rest] = readFileSync(`/proc/${name}/stat`, 'utf8')
          .replace(/^.*\) /s, '')
          .split(' ');
        const command = readFileSync(`/proc/${name}/cmdline`, 'utf8').replaceAll('\0', ' ');
        return [{ pid: Number(name), parent: Number(parent), command, seconds: (Number(rest[9]) + Number(rest[10])) / CLOCK_TICKS }];
      } catch {
        // It ended while it was looked at.
        return [];
      }
    });
  const family = new Set([pid]);
  // Repeats until a pass adds nobody, because a child may be listed before its parent. With 30
  // under 20 under 10, listed in that order, the first pass finds 20 and the second 30.
  for (let size = 0; size < family.size; ) {
    size = family.size;
    for (const process of processes) if (family.has(process.parent)) family.add(process.pid);
  }
  return new Map(processes.filter((process) => family.has(process.pid)).map(({ pid: id, command, seconds }) => [`${id} ${command}`, seconds]));
}

async function idleShare(running: Running): Promise<number> {
  // Lets the work of starting die down, so that it isn't counted as idle use.
  await sleep(SETTLING_MS);
  const before = processorTimes(running);
  await sleep(IDLE_MS);
  // A process that began during the wait counts from zero; one that ended during it drops out.
  const used = [...processorTimes(running)].map(([process, seconds]) => ({ process, seconds: seconds - (before.get(process) ?? 0) }));
  // Names whoever spoils it.
  for (const { process, seconds } of used) if (seconds > 0.02) console.log(`    ${seconds.toFixed(2)} s: ${process.slice(0, 100)}`);
  // 0.2 s of processor time within 10 s makes 2 % of one core.
  return (used.reduce((sum, { seconds }) => sum + seconds, 0) / (IDLE_MS / 1000)) * 100;
}

/**
 * Sorts by number, since the default order compares text, and changes the given array. Of seven
 * times it takes the one at index 3.
 */
const median = (times: number[]) => Math.round(times.sort((a, b) => a - b)[Math.floor(times.length / 2)]);

export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'av-bench-'));
  const service = await startService({ data: folder });
  const times: { blank: number[]; application: number[]; typed: number[] } = { blank: [], application: [], typed: [] };
  const home = mkdtempSync(join(tmpdir(), 'av-bench-'));
  // One unmeasured start of each kind, so that first-time costs stay out of the rounds. This one
  // also fills the home that the later typed starts use again.
  await typedStart(home);
  await blankWindow();
  const warm = await applicationWindow(service);
  const idle = await idleShare(warm);
  await warm.end();
  // By turns, so that whatever else the machine does slows both.
  for (let round = 0; round < ROUNDS; round++) {
    times.blank.push(await blankWindow());
    const running = await applicationWindow(service);
    times.application.push(running.took);
    await running.end();
    times.typed.push(await typedStart(home));
  }
  service.stop();
  for (const each of [folder, home]) rmSync(each, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  const blank = median(times.blank);
  // Limits follow the machine's own speed: a blank window of 400 ms allows 800 ms for the
  // application and 1600 ms from npm start.
  return [
    { name: 'blank Chromium window', value: blank, unit: 'ms' },
    { name: 'application window that can be used', value: median(times.application), unit: 'ms', limit: blank * 2 },
    { name: 'the same from a typed npm start', value: median(times.typed), unit: 'ms', limit: blank * 4 },
    { name: 'open window that nobody uses', value: idle, unit: '% of a core', limit: 2 },
  ];
}
