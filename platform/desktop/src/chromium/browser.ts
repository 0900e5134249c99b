// One running Chromium: its start, the pages it opens, and its end.
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import type { Readable, Writable } from 'node:stream';
import { isBlank } from '../page/blank';
import { explain } from './complaint';
import { createConnection, type Session } from './connection';
import { refusePermissions } from './permissions';
import { freeProfile } from './profile';
import { chromiumSwitches, type LaunchOptions } from './switches';

export interface Page {
  session: Session;
  /** The browser's own session. */
  browser: Session;
  targetId: string;
  /** Tells the desktop's window from others; empty for one that has none. */
  windowClass: string;
  /** The process behind the page ended. */
  onCrashed(listener: (status: string, code: number) => void): void;
}

export interface PageOptions {
  width: number;
  height: number;
  x?: number;
  y?: number;
  /** An HTML `data:` address, shown until the first real one loads. */
  blank: string;
  /** A separate store of cookies and data that lives as long as the browser. Headless browsers only. */
  contextId?: string;
  /** Is told how to know the window, before it is opened. */
  claim?: (windowClass: string) => Promise<void>;
}

export interface Browser {
  readonly headless: boolean;
  readonly pid: number | undefined;
  readonly root: Session;
  /** Starts with a window at once; it is given to whoever asks for the first one. */
  begin(blank: string): void;
  openPage(options: PageOptions): Promise<Page>;
  hasPages(): boolean;
  /** The last page has gone, and none is on its way. */
  onEmpty(listener: () => void): void;
  /** `expected` is true after close(). */
  onEnded(listener: (end: { expected: boolean; code: number | null; signal: string | null; complaint: string }) => void): void;
  /** Lets the browser write its storage; kills it when it takes too long. */
  close(patience?: number): Promise<void>;
  kill(): void;
}

/** Long, because a busy machine needs it; a Chromium that ends says so at once. */
const OPENING_MS = 120_000;

interface Target {
  sessionId: string;
  waitingForDebugger: boolean;
  targetInfo: { targetId: string; type: string; url: string; openerId?: string };
}

let serial = 0;
/** Other applications have windows on the same screen. The same at every start: Chromium keeps the last place for each name. */
const markOf = (profile: string) => Number.parseInt(createHash('sha256').update(profile).digest('hex').slice(0, 8), 16);

export function launchBrowser(program: string, options: LaunchOptions): Browser {
  let child: ChildProcess | undefined;
  let root: Session | undefined;
  let closing = false;
  let written = '';
  const pages = new Set<string>();
  let opening: Promise<unknown> = Promise.resolve();
  const switches = chromiumSwitches(options);
  const mark = markOf(options.profile);
  /** The window being opened; there is only one at a time. */
  let expected: { windowClass: string; resolve(page: Page): void; reject(error: Error): void } | undefined;
  let waitingPages = 0;
  const emptyListeners: (() => void)[] = [];
  const endListeners: Parameters<Browser['onEnded']>[0][] = [];

  function start(extra: string[]): Session {
    // In a group of its own: Ctrl+C in a terminal is for the application, which then closes its windows in order.
    // Chromium ends without it too, when the pipes break.
    const started = spawn(program, [...switches, ...extra], { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'], env: options.env, detached: true });
    child = started;
    started.stderr?.on('data', (text: Buffer) => {
      written = (written + text).slice(-4000);
    });
    const { root: session, end } = createConnection(started.stdio[3] as Writable, started.stdio[4] as Readable);
    root = session;
    const finish = (code: number | null, signal: string | null) => {
      const complaint = explain(written, options.env);
      expected?.reject(new Error(`Chromium ended before the window stood. ${complaint}`.trim()));
      for (const listener of endListeners) listener({ expected: closing, code, signal, complaint });
      end();
    };
    started.on('exit', finish);
    started.on('error', (error) => {
      written = error.message;
      if (started.pid === undefined) finish(null, null);
    });
    session.on('Target.attachedToTarget', (target) => adopt(session, target as Target));
    refusePermissions(session);
    session.post('Browser.setDownloadBehavior', options.downloads ? { behavior: 'allow', downloadPath: options.downloads } : { behavior: 'deny' });
    session.post('Target.setDiscoverTargets', { discover: true });
    session.post('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
    return session;
  }

  function adopt(parent: Session, { sessionId, targetInfo }: Target) {
    const session = parent.child(sessionId);
    if (targetInfo.type !== 'page') {
      session.post('Runtime.runIfWaitingForDebugger');
      return;
    }
    const { targetId } = targetInfo;
    // Someone takes a second look at a page that is open already.
    if (pages.has(targetId)) return;
    const onCrashed: Page['onCrashed'] = (listener) => {
      const stop = parent.on('Target.targetCrashed', (crash) => crash.targetId === targetId && listener(crash.status, crash.errorCode));
      session.onClosed(stop);
    };
    pages.add(targetId);
    session.onClosed(() => {
      pages.delete(targetId);
      if (!pages.size && !waitingPages) for (const listener of emptyListeners) listener();
    });
    // A page's address may not be known yet when it arrives.
    const isOrdered = !targetInfo.openerId && (['', 'about:blank'].includes(targetInfo.url) || isBlank(targetInfo.url));
    if (expected && isOrdered) {
      const { resolve, windowClass } = expected;
      expected = undefined;
      resolve({ session, browser: parent, targetId, onCrashed, windowClass });
      return;
    }
    // A page opens no windows of its own, and neither does a command of the browser. Nothing in it ever runs.
    parent.post('Target.closeTarget', { targetId });
  }

  async function awaitPage(windowClass: string, ask: () => Promise<unknown>): Promise<Page> {
    let timer: NodeJS.Timeout | undefined;
    try {
      return await new Promise<Page>((resolve, reject) => {
        expected = { windowClass, resolve, reject };
        timer = setTimeout(() => reject(new Error('Chromium did not open the window in time.')), OPENING_MS);
        ask().catch(reject);
      });
    } finally {
      clearTimeout(timer);
      expected = undefined;
    }
  }

  async function place(targetId: string, size: { width: number; height: number }, corner: { left: number; top: number } | undefined) {
    const { windowId } = await browser.root.send('Browser.getWindowForTarget', { targetId });
    await browser.root.send('Browser.setContentsSize', { windowId, ...size });
    if (corner) await browser.root.send('Browser.setWindowBounds', { windowId, bounds: corner });
  }

  async function open({ width, height, x, y, blank, contextId, claim }: Omit<PageOptions, 'width' | 'height'> & Partial<PageOptions>): Promise<Page> {
    const windowClass = `window=${mark}-${++serial}`;
    const url = blank.replace('data:text/html', `data:text/html;${windowClass}`);
    if (claim) await claim(windowClass);
    const commands = [`--app=${url}`];
    if (width !== undefined) commands.push(`--window-size=${width},${height}`);
    if (x !== undefined && y !== undefined) commands.push(`--window-position=${x},${y}`);

    return awaitPage(windowClass, async () => {
      if (!root && !contextId) {
        const freed = freeProfile(options.profile);
        if (freed) await freed;
        start(commands);
      } else if (options.headless) {
        await browser.root.send('Target.createTarget', { url, width, height, newWindow: true, browserContextId: contextId });
      } else {
        // A window without tabs and address bar can only be asked for on a command line; the running browser takes it over.
        // Should that one be ending just now, this would become a browser itself: its pipes then end it with the application.
        const messenger = spawn(program, [...switches.filter((item) => !item.startsWith('--remote-debugging-port')), ...commands], {
          stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
          env: options.env,
          detached: true,
        });
        messenger.on('error', () => browser.kill());
        endListeners.push(() => messenger.kill('SIGKILL'));
      }
    });
  }

  /** The window that stood before anyone asked for it. */
  let first: Promise<Page> | undefined;
  function takeFirst({ claim, contextId }: PageOptions): Promise<Page> | undefined {
    if (!first || contextId) return undefined;
    const taken = first;
    first = undefined;
    if (!claim) return taken;
    // Everyone could have seen it.
    taken.then(
      ({ session, targetId }) => session.post('Target.closeTarget', { targetId }),
      () => undefined,
    );
    return undefined;
  }

  async function openPlaced(wish: PageOptions): Promise<Page> {
    const { width, height, x, y, claim } = wish;
    const page = await (takeFirst(wish) ?? open(wish));
    // Chromium would rather give a window the place that it had the last time. Its page can load meanwhile.
    const placed = place(page.targetId, { width, height }, x === undefined || y === undefined ? undefined : { left: x, top: y }).catch(() => {
      // The window is already gone.
    });
    // Whoever claims the window goes on arranging it.
    if (claim) await placed;
    return page;
  }

  const browser: Browser = {
    headless: options.headless,
    get pid() {
      return child?.pid;
    },
    get root() {
      return root ?? start(['--no-startup-window']);
    },
    begin(blank) {
      first = open({ blank });
      // Whoever asks for the window hears why there is none.
      opening = first.catch(() => undefined);
    },
    openPage(page) {
      // One at a time, so that an arriving page belongs to whoever asked last.
      waitingPages++;
      const opened = opening.then(() => openPlaced(page)).finally(() => waitingPages--);
      opening = opened.catch(() => undefined);
      return opened;
    },
    hasPages: () => pages.size > 0 || waitingPages > 0,
    onEmpty: (listener) => {
      emptyListeners.push(listener);
    },
    onEnded: (listener) => {
      endListeners.push(listener);
    },
    async close(patience = 3000) {
      closing = true;
      const process = child;
      if (!process?.pid || process.exitCode !== null || process.signalCode !== null) return;
      const ended = new Promise<void>((resolve) => process.once('exit', () => resolve()));
      root?.post('Browser.close');
      const timer = setTimeout(() => browser.kill(), patience);
      await ended;
      clearTimeout(timer);
    },
    kill() {
      closing = true;
      child?.kill('SIGKILL');
    },
  };
  return browser;
}
