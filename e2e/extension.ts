/** The browser with the extension alone: commands go straight to it, as the application would send them. */
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Answers, Command, Needs } from '../app/browser-extension/src/protocol';
import { virtualDisplay } from '../scripts/display.mjs';
import { launchBrowser } from './second-browser';

/**
 * What a command came to: its value, typed by the command's do field, something it needs first, or
 * the message of its error.
 */
export type Outcome<C extends Command> = { value: Answers[C['do']] } | { needs: Needs } | { error: string };

/**
 * Stands before the worker's own code, so the worker finds a connection that accepts everything
 * and never answers. The braces keep event out of the worker's names.
 */
const NO_APPLICATION = `{
  const event = { addListener() {} };
  chrome.runtime.connectNative = () => ({ onMessage: event, onDisconnect: event, postMessage() {}, disconnect() {} });
}`;
/**
 * Stands after the worker's code, where carryOut is in reach. Failures become plain values,
 * because an error thrown across evaluate would lose its needs.
 */
const COMMAND =
  'globalThis.command = (command) => carryOut(command).then((value) => ({ value }), (error) => (error.needs ? { needs: error.needs } : { error: error.message }));';

export async function openExtension() {
  const folder = mkdtempSync(join(tmpdir(), 'agent-vantle-extension-'));
  const extension = join(folder, 'extension');
  // The worker is rewritten below, so this works on a copy and leaves the build as it is. The
  // extension must have been built before.
  cpSync(join(import.meta.dirname, '..', 'app', 'build', 'browser-extension'), extension, { recursive: true });
  const worker = join(extension, 'worker.js');
  writeFileSync(worker, `${NO_APPLICATION}\n${readFileSync(worker, 'utf8')}\n${COMMAND}`);
  const display = await virtualDisplay();
  const browser = await launchBrowser(folder, extension);
  // The worker may be running already, and then its event has passed and waiting for it would be
  // in vain.
  const background = browser.serviceWorkers()[0] ?? (await browser.waitForEvent('serviceworker'));
  return {
    browser,
    run: <C extends Command>(command: C): Promise<Outcome<C>> =>
      background.evaluate((asked) => (globalThis as unknown as { command(asked: object): Promise<never> }).command(asked), command as object),
    async close() {
      await browser.close();
      display?.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
