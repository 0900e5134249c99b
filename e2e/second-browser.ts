/** The person's own browser, with the extension that the application has unpacked for it, and sites to visit. */
import { mkdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type BrowserContext, chromium } from 'playwright-core';

const CHROMIUM = process.env.AV_CHROMIUM || '/usr/bin/chromium';

/** Where the browser keeps its things; the application looks for it when it starts. */
export function prepareProfile(home: string): string {
  const profile = join(home, '.config', 'chromium');
  mkdirSync(profile, { recursive: true });
  return profile;
}

export const openSecondBrowser = (home: string): Promise<BrowserContext> => launchBrowser(home, join(home, 'home', 'browser', 'extension'));

export function launchBrowser(home: string, extension: string): Promise<BrowserContext> {
  const args = [`--load-extension=${extension}`, `--disable-extensions-except=${extension}`];
  if (process.getuid?.() === 0) args.push('--no-sandbox');
  return chromium.launchPersistentContext(prepareProfile(home), {
    executablePath: CHROMIUM,
    headless: false,
    viewport: null,
    args,
    // People's browsers keep the pages that are left, scripts and all.
    ignoreDefaultArgs: ['--disable-back-forward-cache'],
    env: { ...process.env, HOME: home },
  });
}

/** Serves the pages in `sites/` under any name that ends in ".localhost"; `received` holds what was done there, `read` what pages have asked for. */
export async function openSites() {
  const received: string[] = [];
  const read = new Set<string>();
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    // Many sites ask for what they show in this way.
    if (request.url === '/graphql') return response.end(void read.add(body));
    if (request.method !== 'GET' || /^\/order\?item|\/delete$/.test(request.url!)) received.push(`${request.url} ${body}`);
    const site = request.headers.host ?? '';
    if (request.url === '/moved') return response.writeHead(302, { location: `http://${site.replace(/^\w+/, 'mail')}/files/letters.txt` }).end();
    if (request.url?.startsWith('/files/')) return response.writeHead(200, { 'content-disposition': 'attachment' }).end(`from ${site}`);
    const name = /^\/([a-z-]+\.html)(?:\?|$)/.exec(request.url ?? '')?.[1];
    response.setHeader('content-type', 'text/html; charset=utf-8');
    response.end(name ? readFileSync(join(import.meta.dirname, 'sites', name)) : '');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { received, read, address: (site: string, page: string) => `http://${site}.localhost:${port}/${page}`, close: () => server.close() };
}
