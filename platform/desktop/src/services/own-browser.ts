// For systems where no browser opens, such as a bare one used by root: the Chromium that draws our windows also works as
// an ordinary browser, with a profile of its own. It ends with the application, also when that is killed: its pipes break.
import { type ChildProcess, spawn } from 'node:child_process';
import { join } from 'node:path';
import { app } from '../app';
import { locateChromium } from '../chromium/locate';

const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const browser of running) browser.kill();
});

export function openInOwnBrowser(address: string): Promise<void> {
  const profile = join(app.getPath('userData'), 'browser');
  const switches = [`--user-data-dir=${profile}`, '--no-first-run', '--no-default-browser-check', '--password-store=basic', '--remote-debugging-pipe'];
  if (process.getuid?.() === 0) switches.push('--no-sandbox');
  const browser = spawn(locateChromium(), [...switches, address], { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], detached: true });
  running.add(browser);
  browser.once('exit', () => running.delete(browser));
  return new Promise((resolve, reject) => {
    browser.once('spawn', resolve);
    browser.once('error', reject);
  });
}
