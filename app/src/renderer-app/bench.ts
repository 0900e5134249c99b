/** What a person waits for in the window, measured in the built page on recorded chats. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type CDPSession, chromium, type Page } from 'playwright-core';
import { build, preview } from 'vite';
import type { Measurements } from './src/dev/measure';

/**
 * Lives in the page, not in this process, so it can be used only inside evaluate.
 */
declare const measure: Measurements;

const ROUNDS = 5;
const DELTAS = 300;
const page = fileURLToPath(new URL('./dev.html', import.meta.url));
const configFile = fileURLToPath(new URL('./vite.config.ts', import.meta.url));

/**
 * Sorts the caller's array in place. Five values give index 2, the middle one; an even count gives
 * the upper of the two.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

/**
 * The browser reports the script time summed up so far, in seconds. Only the difference between
 * two readings says what a piece of work cost.
 */
async function scriptMs(devtools: CDPSession): Promise<number> {
  const { metrics } = await devtools.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1_000;
}

/** From a key to the frame after it, for nine keys in ten, while a long table arrives in one piece. */
async function typingMs(window: Page, chat: string): Promise<number> {
  const rows = Array.from({ length: 1_500 }, (_, row) => `| Harbour ${row} | ${(row * 7) % 93} m | **high** at \`06:12\` |`);
  await window.getByRole('textbox', { name: 'Message Agent Vantle' }).click();
  await window.evaluate(
    ([title, table]) => {
      const waits: number[] = [];
      // The frame callback runs before painting, so the timeout behind it measures to just after.
      // The event's timeStamp and performance.now share one clock. Listening in the capture phase
      // hears the key before the text box does.
      addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => waits.push(performance.now() - timeStamp))), true);
      // Kept on the page's global object because the later evaluate can't see this function's
      // variables.
      Object.assign(globalThis, { waits });
      measure.say(title, table);
    },
    [chat, `\n\n| Place | Height | Water |\n|---|---|---|\n${rows.join('\n')}`] as const,
  );
  for (let key = 0; key < 40; key++) {
    await window.keyboard.press('a');
    await window.waitForTimeout(50);
  }
  const waits = await window.evaluate(() => (globalThis as unknown as { waits: number[] }).waits);
  // Of 40 waits this takes index 36, the 37th shortest, so a few slow keys don't decide the
  // result.
  return waits.sort((a, b) => a - b)[Math.floor(waits.length * 0.9)]!;
}

/**
 * limit travels along with the value; nothing here compares the two.
 */
interface Result {
  name: string;
  value: number;
  unit: string;
  limit?: number;
}

/** `whole`: read back to the first message before anything streams. */
const CHATS = [
  { chat: '3000 messages', whole: true },
  { chat: '1000 steps', whole: true },
  { chat: '500 messages', whole: false },
];

/**
 * Builds the development page into a temporary folder, serves it on a free local port and measures
 * each chat in Chromium. Everything it started is taken down again even when a measurement fails.
 */
export async function bench(): Promise<Result[]> {
  const outDir = await mkdtemp(join(tmpdir(), 'vantle-window-'));
  await build({ configFile, logLevel: 'error', build: { outDir, rollupOptions: { input: page } } });
  const server = await preview({ configFile, logLevel: 'error', build: { outDir }, preview: { port: 0, host: '127.0.0.1' } });
  // Chromium refuses to start as root with its sandbox on.
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: process.getuid?.() === 0 ? ['--no-sandbox'] : [] });
  try {
    const window = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    const devtools = await window.context().newCDPSession(window);
    // Without this the browser returns no metrics, and scriptMs would find no ScriptDuration.
    await devtools.send('Performance.enable');
    const results: Result[] = [];
    for (const { chat, whole } of CHATS) {
      const opened: number[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        // Loaded afresh each round, so no opening profits from the one before.
        await window.goto(`${server.resolvedUrls!.local[0]}dev.html`);
        await window.waitForSelector('html[data-app-ready="1"]', { state: 'attached' });
        // A chat that gives no time counts as endless and sorts last; three such rounds of five
        // make the median endless too.
        opened.push((await window.evaluate((title) => measure.open(title), chat)) ?? Number.POSITIVE_INFINITY);
      }
      results.push({ name: `opening a chat of ${chat}, to its first rows`, value: median(opened), unit: 'ms', limit: 150 });
      if (whole) await window.evaluate((title) => measure.whole(title), chat);
      const { firstMs, deltaMs } = await window.evaluate(([title, deltas]) => measure.model(title, deltas), [chat, DELTAS] as const);
      results.push(
        { name: `its rows, built at first`, value: firstMs, unit: 'ms', limit: 50 },
        { name: `its rows, after a delta`, value: deltaMs, unit: 'ms', limit: 1 },
      );
      // Twenty deltas to warm up, left out of the reading that follows.
      await window.evaluate((title) => measure.stream(title, 20), chat);
      const before = await scriptMs(devtools);
      await window.evaluate(([title, deltas]) => measure.stream(title, deltas), [chat, DELTAS] as const);
      // The average over all deltas: 600 ms more script over 300 deltas would be 2 ms each.
      results.push({ name: `one streamed delta in it, script`, value: ((await scriptMs(devtools)) - before) / DELTAS, unit: 'ms', limit: 4 });
    }
    // Typed into the last chat, which the loop has left open.
    return [...results, { name: 'typing while a table of 1,500 rows arrives', value: await typingMs(window, CHATS.at(-1)!.chat), unit: 'ms', limit: 50 }];
  } finally {
    // The browser goes first, since closing the server waits for open connections; the folder goes
    // once nothing serves it.
    await browser.close();
    await new Promise((resolve) => server.httpServer.close(resolve));
    await rm(outDir, { recursive: true, force: true });
  }
}
