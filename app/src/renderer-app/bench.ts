/** What a person waits for in the window, measured in the built page on recorded chats. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type CDPSession, chromium, type Page } from 'playwright-core';
import { build, preview } from 'vite';
import type { Measurements } from './src/dev/measure';

declare const measure: Measurements;

const ROUNDS = 5;
const DELTAS = 300;
const page = fileURLToPath(new URL('./dev.html', import.meta.url));
const configFile = fileURLToPath(new URL('./vite.config.ts', import.meta.url));

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

async function scriptMs(devtools: CDPSession): Promise<number> {
  const { metrics } = await devtools.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1_000;
}

/** From a key to the frame after it, for nine keys in ten, while a long table arrives in one piece. */
async function typingMs(window: Page): Promise<number> {
  const rows = Array.from({ length: 1_500 }, (_, row) => `| Harbour ${row} | ${(row * 7) % 93} m | **high** at \`06:12\` |`);
  await window.getByRole('textbox', { name: 'Message Agent Vantle' }).click();
  await window.evaluate(
    (table) => {
      const waits: number[] = [];
      addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => waits.push(performance.now() - timeStamp))), true);
      Object.assign(globalThis, { waits });
      measure.say(table);
    },
    `\n\n| Place | Height | Water |\n|---|---|---|\n${rows.join('\n')}`,
  );
  for (let key = 0; key < 40; key++) {
    await window.keyboard.press('a');
    await window.waitForTimeout(50);
  }
  const waits = await window.evaluate(() => (globalThis as unknown as { waits: number[] }).waits);
  return waits.sort((a, b) => a - b)[Math.floor(waits.length * 0.9)]!;
}

export async function bench(): Promise<{ name: string; value: number; unit: string; limit?: number }[]> {
  const outDir = await mkdtemp(join(tmpdir(), 'vantle-window-'));
  await build({ configFile, logLevel: 'error', build: { outDir, rollupOptions: { input: page } } });
  const server = await preview({ configFile, logLevel: 'error', build: { outDir }, preview: { port: 0, host: '127.0.0.1' } });
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: process.getuid?.() === 0 ? ['--no-sandbox'] : [] });
  try {
    const window = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    const devtools = await window.context().newCDPSession(window);
    await devtools.send('Performance.enable');
    const opened: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      await window.goto(`${server.resolvedUrls!.local[0]}dev.html`);
      await window.waitForSelector('html[data-app-ready="1"]', { state: 'attached' });
      const ms = await window.evaluate(() => measure.open());
      if (ms !== null) opened.push(ms);
    }
    const { firstMs, deltaMs } = await window.evaluate((deltas) => measure.model(deltas), DELTAS);
    const results = [
      { name: 'rows of a chat of 500 messages, built at first', value: firstMs, unit: 'ms', limit: 50 },
      { name: 'rows of a chat of 500 messages, after a delta', value: deltaMs, unit: 'ms', limit: 1 },
    ];
    if (opened.length === 0) {
      console.warn('  The page draws no thread: only its row model is measured.');
      return results;
    }
    await window.evaluate(() => measure.stream(20));
    const before = await scriptMs(devtools);
    await window.evaluate((deltas) => measure.stream(deltas), DELTAS);
    const perDelta = ((await scriptMs(devtools)) - before) / DELTAS;
    const typing = await typingMs(window);
    return [
      ...results,
      { name: 'opening a chat of 500 messages, to its first rows', value: median(opened), unit: 'ms', limit: 150 },
      { name: 'one streamed delta in a chat of 500 messages, script', value: perDelta, unit: 'ms', limit: 4 },
      { name: 'typing while a table of 1,500 rows arrives', value: typing, unit: 'ms', limit: 50 },
    ];
  } finally {
    await browser.close();
    await new Promise((resolve) => server.httpServer.close(resolve));
    await rm(outDir, { recursive: true, force: true });
  }
}
