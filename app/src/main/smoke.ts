/** The headless run that only checks that the application starts. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserWindow } from 'electron';
import type { Runtime } from './vantle/runtime';

const LIMIT_MS = 30_000;
const PAUSE_MS = 500;

export interface SmokeOptions {
  home: string;
  getWindow: () => BrowserWindow | null;
  runtime: Runtime;
  stop: () => void;
  exit: (code: number) => void;
}

export function createSmoke({ home, getWindow, runtime, stop, exit }: SmokeOptions) {
  let ended = false;

  function end(code: number, reason = 'ok'): void {
    if (ended) return;
    ended = true;
    const line = code === 0 ? 'SMOKE OK\n' : `SMOKE FAIL: ${reason}\n`;
    process.stdout.write(line);
    try {
      writeFileSync(join(home, 'smoke.result'), line);
    } catch {
      // Standard output has the line.
    }
    stop();
    exit(code);
  }

  async function probe(): Promise<void> {
    const deadline = Date.now() + LIMIT_MS;
    while (!ended) {
      const window = getWindow();
      if (!window) return end(1, 'window closed during smoke');
      const ready = await window.webContents.executeJavaScript("document.documentElement.dataset.appReady === '1'").catch(() => false);
      if (ready === true && runtime.host?.health().state === 'ready') return end(0);
      if (Date.now() > deadline) return end(1, 'the renderer did not become ready');
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    }
  }

  return { end, probe };
}
