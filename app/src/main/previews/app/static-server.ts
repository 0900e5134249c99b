/** Serves one project folder to the main window alone, and tells its pages to reload when a file changes. */

import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readFile, realpath, stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { servedTypeOf } from '@agent-vantle/contract/file-kinds';
import { insideFolder, isHidden } from '../../../base/inside';
import { watchFolder } from './folder-watch';
import type { PageScripts } from './page-scripts';

export const HEADER = 'x-av-preview';
/** The main window adds it to its requests; other programs and pages don't know it. */
export const TOKEN = randomBytes(24).toString('hex');

const RELOAD_PATH = '/__av_reload';
const RELOAD_DELAY_MS = 150;
const RELOAD_SCRIPT = `<script>try{new EventSource('${RELOAD_PATH}').onmessage=()=>location.reload()}catch{}</script>`;
/** A phone shows no scroll bar, and none takes a part of its width. */
const PHONE_STYLE = '<style>@media(max-width:430px){html{scrollbar-width:none}}</style>';

/** A page of the project is a stranger: it uses its own server and the open web, never another service of this computer. */
const policy = (readable: string) =>
  [
    "default-src 'self' https: data: blob: 'unsafe-inline' 'unsafe-eval'",
    `connect-src ${readable} https: wss: data: blob:`,
    `frame-src ${readable} https: data: blob:`,
    `object-src ${readable} https: data: blob:`,
    "form-action 'self' https:",
  ].join('; ');

export interface StaticServer {
  port: number;
  close(): void;
}

class Refusal extends Error {
  constructor(readonly status: number) {
    super(String(status));
  }
}

function targetOf(address = ''): { path: string; pick: boolean } {
  try {
    const url = new URL(address, 'http://127.0.0.1');
    return { path: decodeURIComponent(url.pathname), pick: url.searchParams.get('av_pick') === '1' };
  } catch {
    throw new Refusal(400);
  }
}

async function fileAt(root: string, path: string): Promise<string> {
  const wanted = join(root, path);
  const file = await realpath((await stat(wanted)).isDirectory() ? join(wanted, 'index.html') : wanted);
  const folder = await realpath(root);
  if (!insideFolder(file, folder) || isHidden(file, folder) || !(await stat(file)).isFile()) throw new Refusal(404);
  return file;
}

function withScripts(bytes: Buffer, scripts: string): Buffer {
  const page = bytes.toString('utf8');
  const end = /<\/body>/i.exec(page)?.index ?? page.length;
  return Buffer.from(`${page.slice(0, end)}${PHONE_STYLE}${RELOAD_SCRIPT}${scripts}${page.slice(end)}`);
}

/** `isElsewhere`: the folder is not the project's, and the page may use its pictures and styles but not read what lies there. */
export async function serveStatic(root: string, scripts: PageScripts, isElsewhere = false): Promise<StaticServer> {
  const listeners = new Set<ServerResponse>();

  async function answer({ method, url, headers }: IncomingMessage, response: ServerResponse): Promise<void> {
    if (headers.host !== `127.0.0.1:${port}` || headers[HEADER] !== TOKEN) throw new Refusal(403);
    if (method !== 'GET' && method !== 'HEAD') throw new Refusal(405);
    const { path, pick } = targetOf(url);
    if (path === RELOAD_PATH) {
      response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store', connection: 'keep-alive' }).write(': ok\n\n');
      listeners.add(response);
      response.on('close', () => listeners.delete(response));
      return;
    }
    const file = await fileAt(root, path);
    const type = servedTypeOf(file) ?? 'application/octet-stream';
    const bytes = await readFile(file);
    const body = type.startsWith('text/html') ? withScripts(bytes, scripts.fit + (pick ? scripts.picker : '')) : bytes;
    response.writeHead(200, {
      'content-type': type,
      'content-length': body.length,
      'cache-control': 'no-store',
      'x-content-type-options': 'nosniff',
      'content-security-policy': policy(isElsewhere ? `http://127.0.0.1:${port}${RELOAD_PATH}` : "'self'"),
    });
    response.end(method === 'HEAD' ? undefined : body);
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      const status = error instanceof Refusal ? error.status : 404;
      if (response.headersSent) response.destroy();
      else response.writeHead(status, { 'content-type': 'text/plain' }).end(String(status));
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;

  let timer: NodeJS.Timeout | undefined;
  const unwatch = watchFolder(root, () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      for (const listener of listeners) listener.write('data: reload\n\n');
    }, RELOAD_DELAY_MS);
  });

  return {
    port,
    close() {
      clearTimeout(timer);
      unwatch();
      for (const listener of listeners) listener.end();
      server.close();
      server.closeAllConnections();
    },
  };
}
