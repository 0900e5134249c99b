/** The whole application as a person runs it, in an empty home of its own, with a hand on window, service and disk. */
import type { ChildProcess } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Control, connectControl } from '@agent-vantle/desktop/control';
import { createControls } from '@agent-vantle/service/client';
import { type Browser, chromium, type Page } from 'playwright-core';
import { virtualDisplay } from '../scripts/display.mjs';
import { startApp, startService } from '../scripts/launch.mjs';

/** Below the ports that the system hands out: between this look and the browser's start any connection could take one of those. */
async function freePort(): Promise<number> {
  for (;;) {
    const port = 20_000 + Math.floor(Math.random() * 12_000);
    const server = createServer();
    const isFree = await new Promise<boolean>((resolve) => {
      server.once('error', () => resolve(false));
      server.listen(port, '127.0.0.1', () => resolve(true));
    });
    if (!isFree) continue;
    await new Promise((resolve) => server.close(resolve));
    return port;
  }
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

/** The person presses "Allow" on the page that was opened for them. */
export async function allowInBrowser(page: Page): Promise<void> {
  const opened = await until('the sign-in page', () =>
    page
      .context()
      .pages()
      .find((open) => open.url().includes('/authorize?')),
  );
  await opened.getByRole('link', { name: 'Allow' }).click();
}

const exited = (child: ChildProcess) =>
  child.exitCode === null && child.signalCode === null ? new Promise<unknown>((resolve) => child.once('exit', resolve)) : Promise.resolve();

interface Running {
  child: ChildProcess;
  port: number;
  desktop: Control;
  browser: Browser;
  page: Page;
}

export type Application = Awaited<ReturnType<typeof openApplication>>;

type Service = Awaited<ReturnType<typeof startService>>;

/** `shared`: the service of another application, as two computers of one account have it. */
export async function openApplication({ env = {}, shared }: { env?: NodeJS.ProcessEnv; shared?: Service } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'agent-vantle-journey-'));
  const home = join(folder, 'home');
  const project = join(folder, 'Reports');
  mkdirSync(project, { recursive: true });
  const display = await virtualDisplay();
  const service = shared ?? (await startService({ data: join(folder, 'service') }));
  let running: Running | null = null;
  let output = '';

  /** The program alone, as its icon or a link starts it. */
  function launch(args: string[] = [], more: NodeJS.ProcessEnv = {}): ChildProcess {
    const own = { AV_HOME: home, AV_CONTROL: '1', HOME: folder, AV_SKILLS_HOME: join(folder, 'skills') };
    const child: ChildProcess = startApp({ service, args, stdio: ['ignore', 'pipe', 'pipe'], env: { ...own, ...env, ...more } });
    for (const stream of [child.stdout, child.stderr]) stream?.on('data', (data) => (output += data));
    return child;
  }

  async function attach(port: number): Promise<Pick<Running, 'browser' | 'page'>> {
    const address = `http://127.0.0.1:${port}`;
    // Whoever takes hold of a window while its first page gives way to the next may wait for an answer for ever.
    const stands = async () => {
      const targets = (await (await fetch(`${address}/json/list`)).json()) as { type: string; url: string }[];
      return targets.some(({ type, url }) => type === 'page' && url.startsWith('https://app.'));
    };
    await until('the window', () => stands().catch(() => false), 60).catch((error) => {
      throw new Error(`${error.message}; the application said: ${output.slice(-2000)}`);
    });
    const browser = await until('a hand on the window', () => chromium.connectOverCDP(address, { timeout: 10_000 }).catch(() => null), 60);
    const page = await until('the page', () =>
      browser
        .contexts()
        .flatMap((context) => context.pages())
        .find((open) => open.url().includes('app')),
    );
    page.setDefaultTimeout(12_000);
    // Whether its window may close is the application's to answer.
    page.on('dialog', () => {});
    return { browser, page };
  }

  async function start(args: string[] = []): Promise<Page> {
    const port = await freePort();
    const child = launch(args, { AV_REMOTE_DEBUGGING_PORT: String(port) });
    running = { child, port, ...(await attach(port)), desktop: await connectControl(join(home, 'desktop')) };
    await running.page.locator('html[data-app-ready="1"]').waitFor({ timeout: 30_000 });
    return running.page;
  }

  /** A hand on a page is of no use once the page's process has died, even when the page comes back. */
  async function reattach(): Promise<Page> {
    await running!.browser.close();
    Object.assign(running!, await attach(running!.port));
    return running!.page;
  }

  /** As Ctrl+C: the application ends with everything it started. */
  async function quit(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    if (!running) return;
    const { child, browser, desktop } = running;
    running = null;
    const gone = exited(child);
    child.kill(signal);
    desktop.close();
    await gone;
    await browser.close().catch(() => {});
  }

  const model = createControls(service.controls, service.ca);

  /** Signs in as a person does; the approval is given on the service's side. */
  async function signIn(account = 'paid'): Promise<void> {
    const { page } = running!;
    await page.getByRole('button', { name: 'Sign in with your browser' }).click();
    await model.approve((await page.locator('output').textContent()) ?? '', account);
    await page.locator('#av-sidebar').waitFor();
  }

  /** From an empty home to a composer in the project folder. */
  async function begin(): Promise<Page> {
    const page = await start();
    await signIn();
    await running!.desktop.answerNextDialog({ paths: [project] });
    await page.locator('main').getByRole('button', { name: 'Connect a folder' }).click();
    await composer().waitFor();
    return page;
  }

  const composer = () => running!.page.getByRole('textbox', { name: 'Message Agent Vantle' });

  async function say(text: string): Promise<void> {
    await composer().fill(text);
    await composer().press('Enter');
  }

  /** Writes the first message of a new chat, which works in the project folder itself; `script` is the model's part in it. */
  async function startChat(text: string, script?: string): Promise<void> {
    if (script) await model.script(script, { match: text });
    const { page } = running!;
    await page.getByRole('button', { name: 'New chat', exact: true }).click();
    await say(text);
    await page.getByRole('radio', { name: /folder itself/ }).check({ force: true });
    await page.getByRole('button', { name: 'Start chat' }).click();
  }

  return {
    folder,
    home,
    project,
    service,
    model,
    launch,
    start,
    reattach,
    signIn,
    begin,
    composer,
    say,
    startChat,
    quit,
    output: () => output,
    get page() {
      return running!.page;
    },
    get desktop() {
      return running!.desktop;
    },
    get pid() {
      return running!.child.pid!;
    },
    async close() {
      await quit();
      if (!shared) {
        service.stop();
        await exited(service.child);
      }
      display?.close();
      if (display) delete process.env.DISPLAY;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
