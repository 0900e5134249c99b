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

async function median(measure: () => Promise<number>): Promise<number> {
  await measure();
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) times.push(await measure());
  return Math.round(times.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]);
}

export async function bench() {
  await build(['desktop']);
  const blank = await median(blankWindow);
  const application = await median(applicationWindow);
  return [
    { name: 'blank Chromium window', value: blank, unit: 'ms' },
    { name: 'application window with its page', value: application, unit: 'ms', limit: blank * 2 },
  ];
}
