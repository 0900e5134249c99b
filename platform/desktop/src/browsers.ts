// Which Chromium holds which window. The application's own windows share one whose store lasts. Windows that only draw
// for the program itself live in a second, invisible one, made when the first of them is needed.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, launchBrowser } from './chromium/browser';
import { locateChromium } from './chromium/locate';
import { standInHosts } from './schemes';

export interface Browsers {
  main(): Browser;
  hidden(): Browser;
  running(): Browser[];
  close(): Promise<void>;
  kill(): void;
}

interface Settings {
  env: NodeJS.ProcessEnv;
  profile(): string;
  /** The windows are gone without having been asked. */
  onLost(message: string): void;
}

export const drawsNoWindows = (env: NodeJS.ProcessEnv) => env.AV_SMOKE === '1' || env.AV_HEADLESS === '1';

export function createBrowsers({ env, profile, onLost }: Settings): Browsers {
  let main: Browser | undefined;
  let hidden: Browser | undefined;
  let scratch: string | undefined;

  function launch(folder: string, headless: boolean, settings: NodeJS.ProcessEnv): Browser {
    if (!headless && process.platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
      throw new Error('There is no display to open a window on. Set DISPLAY, or AV_HEADLESS=1 to run without windows.');
    }
    return launchBrowser(locateChromium(env), {
      profile: folder,
      headless,
      standInHosts: standInHosts(),
      root: process.getuid?.() === 0,
      env: settings,
    });
  }

  return {
    main() {
      if (main) return main;
      main = launch(profile(), drawsNoWindows(env), env);
      main.onEnded(({ expected, code, signal, complaint }) => {
        if (!expected) onLost(`Chromium ended unexpectedly (${signal ?? `code ${code}`}). ${complaint.trim().split('\n').at(-1) ?? ''}`.trim());
      });
      return main;
    },
    hidden() {
      if (hidden) return hidden;
      scratch = mkdtempSync(join(tmpdir(), 'agent-vantle-pages-'));
      const browser = launch(scratch, true, { ...env, AV_REMOTE_DEBUGGING_PORT: undefined });
      browser.onEnded(() => {
        if (hidden === browser) hidden = undefined;
      });
      hidden = browser;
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
