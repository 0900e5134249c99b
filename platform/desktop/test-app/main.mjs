// A small application that uses each facility once; a test drives it over standard input, one script a line.
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import * as electron from 'electron';

const { app, BrowserWindow, ipcMain, protocol } = electron;
const folder = dirname(fileURLToPath(import.meta.url));
/**
 * One message is one line: JSON escapes line breaks within strings, and the leading @ sets it
 * apart from other output.
 */
const say = (name, value) => process.stdout.write(`@${JSON.stringify({ name, value })}\n`);

// Has to come before the lock is requested, because the lock belongs to the data folder.
if (process.env.AV_HOME) {
  app.setPath('userData', join(process.env.AV_HOME, 'shell'));
  app.setPath('downloads', join(process.env.AV_HOME, 'downloads'));
}
if (!app.requestSingleInstanceLock()) app.exit(0);

// Must happen before the application is ready. `stream` is what lets audio and video play from the
// scheme.
protocol.registerSchemesAsPrivileged([{ scheme: 'test-app', privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true } }]);
app.on('second-instance', (_event, argv, cwd) => say('second-instance', { argv, cwd }));
for (const name of ['before-quit', 'will-quit', 'window-all-closed']) app.on(name, () => say(name));
app.on('quit', (_event, code) => say('quit', code));

/** Files that a test puts on the scheme, by name. */
const files = new Map();
const TYPES = { html: 'text/html; charset=utf-8', js: 'text/javascript; charset=utf-8', wav: 'audio/wav' };
/**
 * Inline scripts are left out, and frames may come only from loopback servers, on any port.
 */
const CSP =
  "default-src 'none'; script-src 'self'; connect-src 'self'; img-src 'self' data:; media-src 'self'; worker-src 'self' blob:; frame-src http://127.0.0.1:*";

app.whenReady().then(async () => {
  const requests = [];
  // Notes each request for the tests, then looks in `files` before the page folder, so a test can
  // put a file over one on disk. Another host or an unreadable name ends as 404.
  protocol.handle('test-app', async (request) => {
    requests.push({ url: request.url, range: request.headers.get('range') });
    const { host, pathname } = new URL(request.url);
    const name = pathname.slice(1) || 'index.html';
    const body = host === 'app' ? (files.get(name) ?? (await readFile(join(folder, 'page', name)).catch(() => null))) : null;
    if (!body) return new Response('Not found', { status: 404 });
    const headers = { 'content-type': TYPES[name.split('.').at(-1)] ?? 'application/octet-stream', 'content-security-policy': CSP, 'accept-ranges': 'bytes' };
    // Without a range, or with a form such as 'bytes=-500', nothing matches and the whole body
    // goes out. For 1000 bytes, 'bytes=100-' becomes 100 to 999.
    const [, start, end = body.length - 1] = /^bytes=(\d+)-(\d+)?$/.exec(request.headers.get('range') ?? '') ?? [];
    if (start === undefined) return new Response(body, { headers });
    // A range may ask beyond the end: 'bytes=900-5000' of 1000 bytes is cut to 900-999/1000. The
    // +1 below is there because subarray excludes its end.
    const last = Math.min(Number(end), body.length - 1);
    const part = body.subarray(Number(start), last + 1);
    return new Response(part, { status: 206, headers: { ...headers, 'content-range': `bytes ${start}-${last}/${body.length}` } });
  });

  ipcMain.handle('echo', (_event, value) => value);
  ipcMain.handle('fail', () => {
    throw new RangeError('out of reach');
  });
  // `window` is declared further down; that works because the handler reads it only when a page
  // asks.
  ipcMain.handle('who', (event) => ({
    window: event.sender === window.webContents,
    top: event.senderFrame === event.sender.mainFrame,
    url: event.senderFrame.url,
  }));

  const preload = join(folder, 'preload.cjs');
  const window = new BrowserWindow({ width: 900, height: 600, show: process.env.AV_SMOKE !== '1', webPreferences: { preload } });
  const { webContents } = window;
  await window.loadURL('test-app://app/index.html?start=1');
  // `default` is a reserved word and couldn't be a parameter name of the function built below.
  const { default: _whole, ...all } = electron;
  const scope = { ...all, electron: all, window, webContents, requests, files, preload, say };
  // Its driver has gone, and nobody else would end it.
  process.stdin.on('end', () => app.exit(1));
  // Lines don't wait for one another, so scripts may overlap and answers may come out of order;
  // the id pairs them up.
  createInterface({ input: process.stdin }).on('line', async (line) => {
    const { id, code } = JSON.parse(line);
    try {
      // The async wrapper lets a script use await and return, with the names in `scope` as its
      // variables. A value that JSON can't write throws inside the try as well and is answered as
      // an error.
      const value = await new Function(...Object.keys(scope), `return (async () => { ${code} })()`)(...Object.values(scope));
      say('answer', { id, value });
    } catch (error) {
      say('answer', { id, error: String(error) });
    }
  });
  say('ready');
});
