// How long a person waits for the window, beside an empty window of the same Chromium.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from '../../scripts/build.mjs';
import { launchBrowser } from './src/chromium/browser';
import { locateChromium } from './src/chromium/locate';
import { startApp } from './test-app/driver';

const ROUNDS = 5;
const headless = !process.env.DISPLAY;

async function blankWindow(): Promise<number> {
  const profile = mkdtempSync(join(tmpdir(), 'av-bench-'));
  const started = performance.now();
  const browser = launchBrowser(locateChromium(), { profile, headless, standInHosts: [], root: process.getuid?.() === 0, env: process.env });
  const { session } = await browser.openPage({ width: 900, height: 600, blank: 'data:text/html,<title>blank</title>' });
  session.post('Runtime.runIfWaitingForDebugger');
  await session.send('Page.captureScreenshot');
  const took = performance.now() - started;
  await browser.close();
  rmSync(profile, { recursive: true, force: true });
  return took;
}

async function applicationWindow(): Promise<number> {
  const started = performance.now();
  const app = await startApp({ env: { AV_HEADLESS: headless ? '1' : '' } });
  await app.main('await window.capturePage()');
  const took = performance.now() - started;
  await app.dispose();
  return took;
}

const median = (times: number[]) => Math.round(times.sort((a, b) => a - b)[Math.floor(times.length / 2)]);

export async function bench() {
  await build(['desktop']);
  const times: { blank: number[]; application: number[] } = { blank: [], application: [] };
  await blankWindow();
  await applicationWindow();
  // By turns, so that whatever else the machine does slows both.
  for (let round = 0; round < ROUNDS; round++) {
    times.blank.push(await blankWindow());
    times.application.push(await applicationWindow());
  }
  const blank = median(times.blank);
  const application = median(times.application);
  return [
    { name: 'blank Chromium window', value: blank, unit: 'ms' },
    { name: 'application window with its page', value: application, unit: 'ms', limit: blank * 2 },
  ];
}
