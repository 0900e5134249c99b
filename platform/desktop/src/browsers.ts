// Which Chromium holds which window. The application's own windows share one whose store lasts. A partition that is shown
// has one of its own, since a Chromium window without furniture can't be opened in a store beside the main one; it lasts as
// long as its windows. Windows that only draw for the program itself live in an invisible one, made for the first of them.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, launchBrowser } from './chromium/browser';
import { locateChromium } from './chromium/locate';
import type { LaunchOptions } from './chromium/switches';
import { standInHosts } from './schemes';

export interface Browsers {
  /** Throws when no window could be opened here. */
  check(): void;
  /** Starts Chromium with the window that will be asked for in a moment. */
  begin(blank: string): void;
  main(): Browser;
  /** Started with these settings unless it runs. */
  partition(name: string, settings: { proxy: string; onEnded(): void }): Browser;
  hidden(): Browser;
  running(): Browser[];
  close(): Promise<void>;
  kill(): void;
}

interface Settings {
  env: NodeJS.ProcessEnv;
  name(): string;
  profile(): string;
  downloads(): string;
  /** The windows are gone without having been asked. */
  onLost(message: string): void;
}

export const drawsNoWindows = (env: NodeJS.ProcessEnv) => env.AV_SMOKE === '1' || env.AV_HEADLESS === '1';

/** The invisible browser ends when it had no page for one to two of these. */
const REST_MS = 30_000;

export function createBrowsers({ env, name, profile, downloads, onLost }: Settings): Browsers {
  let shared: Browser | undefined;
  let hidden: Browser | undefined;
  const partitions = new Map<string, Browser>();
  const scratches = new Set<string>();

  function launch(folder: string, headless: boolean, more: Partial<LaunchOptions>): Browser {
    return launchBrowser(locateChromium(env), {
      profile: folder,
      headless,
      standInHosts: standInHosts(),
      root: process.getuid?.() === 0,
      env,
      ...more,
    });
  }

  /** With a store that is thrown away. */
  function launchScratch(headless: boolean, more: Partial<LaunchOptions>, onEnded: () => void): Browser {
    // Chats may read temporary folders that bear the application's name: this one holds sign-ins.
    const folder = mkdtempSync(join(tmpdir(), 'browser-pages-'));
    scratches.add(folder);
    const browser = launch(folder, headless, { ...more, env: { ...env, AV_REMOTE_DEBUGGING_PORT: undefined } });
    browser.onEnded(() => {
      onEnded();
      remove(folder);
    });
    return browser;
  }

  function remove(folder: string): void {
    try {
      rmSync(folder, { recursive: true, force: true });
      scratches.delete(folder);
    } catch {
      // Chromium's last processes still write to it; it goes when this one ends.
    }
  }

  const main = (): Browser => {
    if (shared) return shared;
    const browser = launch(profile(), drawsNoWindows(env), { downloads: downloads(), windowGroup: name() });
    browser.onEnded(({ expected, code, signal, complaint }) => {
      if (shared === browser) shared = undefined;
      // Without windows Chromium ends on its own; the next window starts it again.
      if (expected || (code === 0 && !browser.hasPages())) return;
      onLost(`Chromium ended unexpectedly (${signal ?? `code ${code}`}). ${complaint}`.trim());
    });
    shared = browser;
    return browser;
  };
  const others = () => [hidden, ...partitions.values()].filter((browser) => browser !== undefined);

  function check(): void {
    locateChromium(env);
    if (drawsNoWindows(env) || process.platform !== 'linux' || env.DISPLAY || env.WAYLAND_DISPLAY) return;
    throw new Error('There is no display to open a window on. Set DISPLAY, or AV_HEADLESS=1 to run without windows.');
  }

  return {
    check,
    begin(blank) {
      try {
        check();
      } catch {
        // Said when the application is ready.
        return;
      }
      if (!shared) main().begin(blank);
    },
    main,
    partition(partition, { proxy, onEnded }) {
      const known = partitions.get(partition);
      if (known) return known;
      const forget = () => {
        if (partitions.get(partition) === browser) partitions.delete(partition);
        onEnded();
      };
      const browser = launchScratch(false, { windowGroup: name(), proxy }, forget);
      // Chromium would end on its own, but could still be asked for another window while it does.
      browser.onEmpty(() => {
        forget();
        browser.kill();
      });
      partitions.set(partition, browser);
      return browser;
    },
    hidden() {
      if (hidden) return hidden;
      const browser = launchScratch(true, {}, () => {
        if (hidden === browser) hidden = undefined;
      });
      hidden = browser;
      let idle = false;
      const rest = setInterval(() => {
        if (idle && !browser.hasPages()) browser.kill();
        idle = !browser.hasPages();
      }, REST_MS);
      rest.unref();
      browser.onEnded(() => clearInterval(rest));
      return browser;
    },
    running: () => [shared, ...others()].filter((browser) => browser !== undefined),
    async close() {
      for (const browser of others()) browser.kill();
      await shared?.close();
      for (const folder of scratches) remove(folder);
    },
    kill() {
      for (const browser of [shared, ...others()]) browser?.kill();
      for (const folder of scratches) remove(folder);
    },
  };
}
