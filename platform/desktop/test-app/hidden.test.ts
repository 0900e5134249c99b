// Windows that draw for the program itself, in partitions with rules of their own.
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { WebSocketServer } from 'ws';
import { build } from '../../../scripts/build.mjs';
import { type Driver, startApp } from './driver';

let app: Driver;
let folder: string;
/**
 * Kept so that afterAll can close what serve() opened, whichever test opened it.
 */
const servers: Server[] = [];

/**
 * Starts a loopback server that says 'answer' to plain requests and web sockets alike. The
 * returned `seen` is the live list, so paths that arrive later show up in it too.
 */
async function serve(): Promise<{ place: string; seen: string[] }> {
  const seen: string[] = [];
  const server = createServer((request, response) => {
    seen.push(request.url!);
    // The page comes from another origin; without this header its fetch would fail and look like a
    // refusal even for the allowed server.
    response.writeHead(200, { 'access-control-allow-origin': '*' }).end('answer');
  });
  // Shares the port of the HTTP server. An upgrade doesn't reach the request callback above, so
  // its path is noted here.
  new WebSocketServer({ server }).on('connection', (socket, { url }) => {
    seen.push(url!);
    socket.send('answer');
  });
  servers.push(server);
  // Port 0 lets the system pick a free port, which can be read only once the server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  return { place: `127.0.0.1:${(server.address() as AddressInfo).port}`, seen };
}

/** Leaves `hidden` in the main process's global scope. */
const open = (options: string, file: string) =>
  app.main(`
    globalThis.hidden?.destroy();
    globalThis.hidden = new BrowserWindow({ show: false, useContentSize: true, paintWhenInitiallyHidden: true, ${options} });
    await hidden.loadFile(${JSON.stringify(join(folder, file))})`);

beforeAll(async () => {
  await build(['desktop']);
  app = await startApp();
  folder = join(app.home, 'site');
  mkdirSync(folder);
});
afterAll(async () => {
  await app?.dispose();
  for (const server of servers) server.close();
});

// Two equal servers differ only in what the partition's rule says of them, so a different outcome
// can come only from the rule.
it('judges every way to the network: requests, frames, web sockets, shared workers', async () => {
  const [allowed, refused] = [await serve(), await serve()];
  writeFileSync(join(folder, 'secret.txt'), 'secret');
  writeFileSync(
    join(folder, 'stranger.html'),
    `<script>
      const settle = (work) => work.then((value) => value, () => 'refused');
      const get = (place) => settle(fetch('http://' + place + '/fetch').then((answer) => answer.text()));
      const socket = (place) => settle(new Promise((done, fail) => Object.assign(new WebSocket('ws://' + place + '/socket'), { onmessage: ({ data }) => done(data), onerror: fail })));
      const worker = (place) => new Promise((done) => {
        const code = 'onconnect = ({ ports: [port] }) => fetch("http://' + place + '/worker").then((answer) => answer.text()).then((text) => port.postMessage(text), () => port.postMessage("refused"))';
        new SharedWorker('data:text/javascript,' + encodeURIComponent(code)).port.onmessage = ({ data }) => done(data);
      });
      const reach = (place) => Promise.all([get(place), socket(place), worker(place)]);
      const frame = () => new Promise((done) => { const frame = document.createElement('iframe'); frame.onload = () => done(frame.contentDocument?.body.textContent ?? 'refused'); frame.src = 'secret.txt'; document.body.append(frame); });
    </script>`,
  );
  await app.main(`session.fromPartition('guarded').webRequest.onBeforeRequest(({ url }, answer) =>
    answer({ cancel: !url.includes('${allowed.place}') && !url.endsWith('stranger.html') }))`);
  await open(`webPreferences: { partition: 'guarded' }`, 'stranger.html');
  const reach = (place: string) => app.main(`return hidden.webContents.executeJavaScript("reach('${place}')")`);
  expect(await reach(allowed.place)).toEqual(['answer', 'answer', 'answer']);
  expect(await reach(refused.place)).toEqual(['refused', 'refused', 'refused']);
  // The three paths arrive in no fixed order, hence the sort. The empty list shows that the
  // refused requests never got to the server, not merely that their answers were withheld.
  expect([allowed.seen.sort(), refused.seen]).toEqual([['/fetch', '/socket', '/worker'], []]);
  expect(await app.main(`return hidden.webContents.executeJavaScript('frame()')`)).toBe('refused');

  // Whoever ends a server by its port ends what is connected to it, too: never this program, and the pages find their way again.
  const port = Number(allowed.place.split(':')[1]).toString(16).toUpperCase().padStart(4, '0');
  // Finds who holds the client end of the connections, from Linux's /proc. The table writes ports
  // as four upper-case hex digits, so 8080 is looked for as ':1F90' in the remote address, the
  // third column; the tenth is the socket's inode, which a descriptor's link names as
  // 'socket:[inode]'. A descriptor may close between listing and reading, hence the catch.
  const [connected, gates] = await app.main(`
    const { readdirSync, readFileSync, readlinkSync } = await import('node:fs');
    const inodes = readFileSync('/proc/net/tcp', 'utf8').split('\\n').map((line) => line.trim().split(/\\s+/)).filter(([, , to]) => to?.endsWith(':${port}')).map((row) => row[9]);
    const holds = (pid) => readdirSync('/proc/' + pid + '/fd').some((fd) => {
      try { return inodes.some((inode) => readlinkSync('/proc/' + pid + '/fd/' + fd) === 'socket:[' + inode + ']') } catch { return false }
    });
    const gates = readFileSync('/proc/self/task/' + process.pid + '/children', 'utf8').split(' ').filter((pid) => pid && holds(pid));
    return [holds(process.pid), gates]`);
  // The main process holds none of these sockets, and exactly one of its children does.
  expect([connected, gates.length]).toEqual([false, 1]);
  process.kill(Number(gates[0]), 'SIGKILL');
  // The connections died with that child, so the page may be refused for a while; polling waits
  // until it gets its answer again.
  await expect.poll(() => app.main(`return hidden.webContents.executeJavaScript("get('${allowed.place}')")`)).toBe('answer');
});

it('draws at any width, prints, and takes DevTools commands of the application', async () => {
  writeFileSync(
    join(folder, 'page.html'),
    `<style>@page { size: 100mm 50mm } @media (prefers-color-scheme: dark) { body { background: #102030 } }</style><p>one</p>`,
  );
  await open(`width: 360, height: 900, webPreferences: { partition: 'drawn' }`, 'page.html');
  // Four facts in one look, taken before and after the commands. `window.early` is undefined at
  // first and reaches the test as null, since answers travel as JSON.
  const look = `return hidden.webContents.executeJavaScript('[innerWidth, innerHeight, window.early, getComputedStyle(document.body).backgroundColor]')`;
  expect(await app.main(look)).toEqual([360, 900, null, 'rgba(0, 0, 0, 0)']);
  // The order matters: a script for new documents doesn't touch the one already open, so the page
  // is reloaded, with the listener set before the reload so that the event can't be missed. The
  // new size reaches the page later than the call returns, hence the loop. Latin-1 keeps one
  // character for each byte of the PDF on its way through JSON.
  const [size, printed] = await app.main(`
    const { webContents } = hidden;
    webContents.debugger.attach('1.3');
    await webContents.debugger.sendCommand('Page.enable');
    await webContents.debugger.sendCommand('Page.addScriptToEvaluateOnNewDocument', { source: 'window.early = 1' });
    await webContents.debugger.sendCommand('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: 'dark' }] });
    const loaded = new Promise((done) => webContents.once('did-finish-load', done));
    webContents.reload();
    await loaded;
    hidden.setContentSize(1920, 4000);
    while (await webContents.executeJavaScript('innerWidth') !== 1920) await new Promise((done) => setTimeout(done, 20));
    const pdf = await webContents.printToPDF({ pageSize: 'A4', preferCSSPageSize: true, printBackground: true, margins: { top: 0, bottom: 0, left: 0, right: 0 } });
    return [(await hidden.capturePage()).getSize(), pdf.toString('latin1')]`);
  expect(size).toEqual({ width: 1920, height: 4000 });
  // #102030 is rgb(16, 32, 48), a colour the page has only while the dark scheme is emulated.
  expect(await app.main(look)).toEqual([1920, 4000, 1, 'rgb(16, 32, 48)']);
  // In points: 100 by 50 mm.
  const [, width, height] = /MediaBox ?\[0 0 ([\d.]+) ([\d.]+)\]/.exec(printed)!;
  expect([Math.round(Number(width)), Math.round(Number(height))]).toEqual([283, 142]);
});

it('has schemes, permissions and a store of its own, and emulates a device', async () => {
  // The partition answers the same scheme as the application, but with its own handler, so the
  // title tells which of the two served the page. The handler refuses the microphone, and `say`
  // makes the request visible to the test. A view of 390 by 300 at scale 2 fills the 780 by 600
  // window.
  const answer = await app.main(`
    globalThis.hidden?.destroy();
    const own = session.fromPartition('own');
    own.protocol.handle('test-app', () => new Response('<title>own</title>', { headers: { 'content-type': 'text/html' } }));
    own.setPermissionRequestHandler((contents, permission, done) => { say('asked', permission); done(false) });
    globalThis.hidden = new BrowserWindow({ show: false, width: 780, height: 600, webPreferences: { session: own } });
    await hidden.loadURL('test-app://app/index.html');
    hidden.webContents.enableDeviceEmulation({ screenPosition: 'desktop', viewSize: { width: 390, height: 300 }, scale: 2, deviceScaleFactor: 0 });
    return hidden.webContents.executeJavaScript(\`localStorage.mark = 1; navigator.mediaDevices.getUserMedia({ audio: true }).catch(({ name }) => [name, document.title, innerWidth])\`)`);
  expect(answer).toEqual(['NotAllowedError', 'own', 390]);
  expect(await app.heard('asked')).toBe('media');
  // The application's page has the same origin as the hidden one, yet sees neither its title nor
  // its stored mark.
  expect(await app.page('return [document.title, localStorage.mark ?? null]')).toEqual(['Test page', null]);
});
