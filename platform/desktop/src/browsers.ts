// Which Chromium holds which window. The application's own windows share one whose store lasts. Windows that only draw
// for the program itself live in a second, invisible one, made when the first of them is needed.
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
  main(): Browser;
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
  let main: Browser | undefined;
  let hidden: Browser | undefined;
  let scratch: string | undefined;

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

  return {
    check() {
      locateChromium(env);
      if (drawsNoWindows(env) || process.platform !== 'linux' || env.DISPLAY || env.WAYLAND_DISPLAY) return;
      throw new Error('There is no display to open a window on. Set DISPLAY, or AV_HEADLESS=1 to run without windows.');
    },
    main() {
      if (main) return main;
      const browser = launch(profile(), drawsNoWindows(env), { downloads: downloads(), windowGroup: name() });
      browser.onEnded(({ expected, code, signal, complaint }) => {
        if (main === browser) main = undefined;
        // Without windows Chromium ends on its own; the next window starts it again.
        if (expected || (code === 0 && !browser.hasPages())) return;
        onLost(`Chromium ended unexpectedly (${signal ?? `code ${code}`}). ${complaint}`.trim());
      });
      main = browser;
      return main;
    },
    hidden() {
      if (hidden) return hidden;
      scratch = mkdtempSync(join(tmpdir(), 'agent-vantle-pages-'));
      const browser = launch(scratch, true, { env: { ...env, AV_REMOTE_DEBUGGING_PORT: undefined } });
      browser.onEnded(() => {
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
    running: () => [main, hidden].filter((browser) => browser !== undefined),
    async close() {
      hidden?.kill();
      await main?.close();
      if (scratch) rmSync(scratch, { recursive: true, force: true });
    },
    kill() {
      hidden?.kill();
      main?.kill();
      if (scratch) rmSync(scratch, { recursive: true, force: true });
    },
  };
}
