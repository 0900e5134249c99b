/*
 * Serves the speed page with Vite in production mode, waits until the page has set window.result
 * to something truthy, then calls it as a function inside the page and prints what it returns.
 */
import { join } from 'node:path'; import { chromium } from 'playwright-core'; import { createServer } from 'vite';
const server = await createServer({ configFile: join(import.meta.dirname, '../vite.config.ts'), mode: 'production', logLevel: 'warn', server: { port: 0 } }); await server.listen();
const b = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
try { const p = await b.newPage(); p.on('pageerror', e => console.log(e.message)); await p.goto(`http://127.0.0.1:${server.httpServer.address().port}/tmp-speed.html`); await p.waitForFunction(() => window.result); console.log(await p.evaluate(() => window.result())); } finally { await b.close(); await server.close(); }
