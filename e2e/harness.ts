/** The whole application as a person runs it, in an empty home of its own, with a hand on window, service and disk. */
import type { ChildProcess } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { virtualDisplay } from '../scripts/display.mjs';
import { startApp, startService } from '../scripts/launch.mjs';

async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as { port: number };
  await new Promise((resolve) => server.close(resolve));
  return port;
}

export async function until<T>(what: string, look: () => Promise<T> | T, seconds = 20): Promise<NonNullable<T>> {
  const deadline = Date.now() + seconds * 1000;
  for (;;) {
    const found = await look();
    if (found) return found as NonNullable<T>;
    if (Date.now() > deadline) throw new Error(`${what} did not happen within ${seconds} s`);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

interface Running {
  child: ChildProcess;
  browser: Browser;
  page: Page;
}

export type Application = Awaited<ReturnType<typeof openApplication>>;

export async function openApplication() {
  const folder = mkdtempSync(join(tmpdir(), 'agent-vantle-journey-'));
  const home = join(folder, 'home');
  const project = join(folder, 'Reports');
  mkdirSync(project, { recursive: true });
  const display = await virtualDisplay();
  const service = await startService({ data: join(folder, 'service') });
  let running: Running | null = null;
  let output = '';

  async function start(): Promise<Page> {
    const port = await freePort();
    const child: ChildProcess = startApp({
      service,
      stdio: ['ignore', 'pipe', 'pipe'],
      env: { AV_HOME: home, AV_REMOTE_DEBUGGING_PORT: String(port), HOME: folder, AV_SKILLS_HOME: join(folder, 'skills') },
    });
    for (const stream of [child.stdout, child.stderr]) stream?.on('data', (data) => (output += data));
    const browser = await until('the window', () => chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => null));
    const page = await until('the page', () =>
      browser
        .contexts()
        .flatMap((context) => context.pages())
        .find((open) => open.url().includes('app')),
    );
    running = { child, browser, page };
    await page.locator('html[data-app-ready="1"]').waitFor({ timeout: 30_000 });
    return page;
  }

  /** As Ctrl+C: the application ends with everything it started. */
  async function quit(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    if (!running) return;
    const { child, browser } = running;
    running = null;
    const gone = new Promise((resolve) => child.once('exit', resolve));
    child.kill(signal);
    await gone;
    await browser.close().catch(() => {});
  }

  /** The service's test controls. */
  async function control(path: string, body: object = {}): Promise<unknown> {
    const ca = readFileSync(service.ca, 'utf8');
    const { request } = await import('node:https');
    return new Promise((resolve, reject) => {
      const call = request(`${service.controls}${path}`, { method: 'POST', ca, headers: { 'content-type': 'application/json' } }, (answer) => {
        let text = '';
        answer.on('data', (data) => (text += data));
        answer.on('end', () =>
          answer.statusCode! < 300 ? resolve(text ? JSON.parse(text) : null) : reject(new Error(`${path}: ${answer.statusCode} ${text}`)),
        );
      });
      call.on('error', reject);
      call.end(JSON.stringify(body));
    });
  }

  return {
    folder,
    home,
    project,
    service,
    control,
    start,
    quit,
    output: () => output,
    get page() {
      return running!.page;
    },
    get pid() {
      return running!.child.pid!;
    },
    async close() {
      await quit();
      service.stop();
      await new Promise((resolve) => (service.child.exitCode === null ? service.child.once('exit', resolve) : resolve(null)));
      display?.close();
      if (display) delete process.env.DISPLAY;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
