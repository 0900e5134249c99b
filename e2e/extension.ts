/** The browser with the extension alone: commands go straight to it, as the application would send them. */
import { appendFileSync, cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Answers, Command, Needs } from '../app/browser-extension/src/protocol';
import { virtualDisplay } from '../scripts/display.mjs';
import { launchBrowser } from './second-browser';

export type Outcome<C extends Command> = { value: Answers[C['do']] } | { needs: Needs } | { error: string };

export async function openExtension() {
  const folder = mkdtempSync(join(tmpdir(), 'agent-vantle-extension-'));
  const extension = join(folder, 'extension');
  cpSync(join(import.meta.dirname, '..', 'app', 'build', 'browser-extension'), extension, { recursive: true });
  appendFileSync(
    join(extension, 'worker.js'),
    // Without the application it would give its tabs back at every try to reach it.
    `chrome.alarms.clearAll(); globalThis.command = (command) => carryOut(command).then((value) => ({ value }), (error) => (error.needs ? { needs: error.needs } : { error: error.message }));`,
  );
  const display = await virtualDisplay();
  const browser = await launchBrowser(folder, extension);
  const worker = browser.serviceWorkers()[0] ?? (await browser.waitForEvent('serviceworker'));
  return {
    browser,
    run: <C extends Command>(command: C): Promise<Outcome<C>> =>
      worker.evaluate((asked) => (globalThis as unknown as { command(asked: object): Promise<never> }).command(asked), command as object),
    async close() {
      await browser.close();
      display?.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
