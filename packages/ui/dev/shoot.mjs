/** Pictures of the sample page in both themes and three widths, and an accessibility check of each: `node dev/shoot.mjs <folder> [query]`. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join, resolve } from 'node:path';
import { chromium } from 'playwright-core';
import { createServer } from 'vite';

const folder = resolve(process.argv[2] ?? 'build/samples');
const require = createRequire(import.meta.url);
const SLICE = 1100;
const extra = process.argv[3] ?? '';
const axe = readFileSync(require.resolve('axe-core/axe.min.js'), 'utf8');

const server = await createServer({ configFile: join(import.meta.dirname, '../vite.config.ts'), logLevel: 'warn', server: { port: 0, watch: null } });
await server.listen();
const address = `http://127.0.0.1:${server.httpServer.address().port}/`;
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium', args: process.getuid?.() === 0 ? ['--no-sandbox'] : [] });
let problems = 0;
try {
  for (const theme of ['light', 'dark']) {
    for (const width of [1440, 880, 420]) {
      const page = await browser.newPage({ viewport: { width, height: 900 } });
      page.on('pageerror', (error) => console.error(theme, width, error.message));
      page.on('console', (message) => message.type() === 'error' && console.error(theme, width, message.text()));
      await page.goto(`${address}?theme=${theme}${extra && `&${extra}`}`, { waitUntil: 'networkidle' });
      await page.evaluate(() => document.fonts.ready);
      const name = `${theme}-${width}${extra && `-${extra.replace(/\W/g, '')}`}`;
      const covers = /confirm|toast|drop/.test(extra);
      const height = covers ? 900 : await page.evaluate(() => document.documentElement.scrollHeight);
      // In slices: a picture of the whole page is too tall to judge.
      for (let y = 0; y < height; y += SLICE) {
        const clip = { x: 0, y, width, height: Math.min(SLICE, height - y) };
        await page.screenshot({ path: join(folder, `${name}-${y / SLICE + 1}.png`), fullPage: !covers, clip });
      }
      await page.evaluate(axe);
      const { violations } = await page.evaluate(() =>
        globalThis.axe.run(document, {
          runOnly: ['wcag2a', 'wcag2aa', 'wcag21aa'],
          // Chromium lets the keyboard reach a scrolling area by itself, and a run's pictures stand on the line that opens its list.
          rules: { 'scrollable-region-focusable': { enabled: false }, 'nested-interactive': { enabled: false } },
        }),
      );
      for (const { id, nodes } of violations) {
        problems += nodes.length;
        for (const node of nodes) console.log(`${theme} ${width} ${id}: ${node.html.slice(0, 140)} ${node.any[0]?.message ?? ''}`);
      }
      await page.close();
    }
  }
} finally {
  await browser.close();
  await server.close();
}
console.log(`${problems} accessibility problems`);
process.exitCode = problems ? 1 : 0;
