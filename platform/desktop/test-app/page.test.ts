/*
 * Checks what a page can do and what it is kept from: loading over the application's scheme,
 * talking over the bridge, navigating, saving, recording and framing a loopback server. One
 * application serves the whole run; app.main() runs a script in its main process and app.page()
 * one in its page, and a test compares what both sides saw. State therefore carries over from test
 * to test: handlers, permission rules, added elements and globals stay until replaced or until the
 * page reloads. A test that registers a channel has to pick a name not yet taken, since a second
 * handler is an error.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { build } from '../../../scripts/build.mjs';
import { type Driver, startApp, until } from './driver';

let app: Driver;

beforeAll(async () => {
  await build(['desktop']);
  app = await startApp();
});
// The application may be missing here if the build or the start failed.
afterAll(() => app?.dispose());

describe('a page of the application scheme', () => {
  it('is a secure page that the application knows by its own address', async () => {
    expect(await app.page('return [isSecureContext, document.documentElement.dataset.appReady]')).toEqual([true, '1']);
    // The address is the same from both sides, the query included: as the window reports it and as
    // the scheme's handler received it.
    expect(await app.main('return [webContents.getURL(), requests[0].url]')).toEqual(Array(2).fill('test-app://app/index.html?start=1'));
    expect(await app.page(`return (await fetch('/missing.js')).status`)).toBe(404);
  });

  it('keeps to the policy that its answer named, and loads module workers under it', async () => {
    const run = `const worker = new Worker('/worker.js', { type: 'module' }); return new Promise((done) => { worker.onmessage = ({ data }) => done(data); })`;
    expect(await app.page(run)).toBe('hello 200');
    expect(await app.page(`return fetch('https://other.invalid/').then(() => 'sent', (error) => error.name)`)).toBe('TypeError');
    // The blocked script throws nothing where it is added, so the next call looks for the variable
    // it would have set.
    await app.page(`const script = document.createElement('script'); script.textContent = 'window.inline = 1'; document.body.append(script)`);
    expect(await app.page('return typeof inline')).toBe('undefined');
  });

  it('plays and seeks a long recording piece by piece', async () => {
    // Builds a WAV file of one silent minute in memory: a 44-byte header, then 44100 samples a
    // second of 2 bytes, mono, 5,292,000 bytes in all. The RIFF size is 36 plus the data, as it
    // leaves out the first 8 bytes.
    await app.main(`
      const rate = 44100, bytes = rate * 2 * 60, wav = Buffer.alloc(44 + bytes);
      wav.write('RIFF'); wav.writeUInt32LE(36 + bytes, 4); wav.write('WAVEfmt ', 8); wav.writeUInt32LE(16, 16); wav.writeUInt16LE(1, 20); wav.writeUInt16LE(1, 22);
      wav.writeUInt32LE(rate, 24); wav.writeUInt32LE(rate * 2, 28); wav.writeUInt16LE(2, 32); wav.writeUInt16LE(16, 34); wav.write('data', 36); wav.writeUInt32LE(bytes, 40);
      files.set('tone.wav', wav)`);
    // The position can be set with effect only once the metadata is known, and 'seeked' tells that
    // the sound at second 50 has been fetched.
    const seek = `const audio = new Audio('/tone.wav'); await new Promise((done, fail) => { audio.onloadedmetadata = done; audio.onerror = fail; });
      audio.currentTime = 50; await new Promise((done) => { audio.onseeked = done; }); return [audio.duration, audio.currentTime]`;
    expect(await app.page(seek)).toEqual([60, 50]);
    const ranges: string[] = await app.main(`return requests.filter(({ url }) => url.endsWith('tone.wav')).map(({ range }) => range)`);
    expect(ranges.length).toBeGreaterThan(0);
    // The requests must name both ends of the range. A media element's open 'bytes=0-' would fail
    // here, as would a request without a range, which arrives as null.
    expect(ranges.every((range) => /^bytes=\d+-\d+$/.test(range))).toBe(true);
  });
});

describe('the bridge', () => {
  it('tells who speaks, and passes a failure on as a rejection', async () => {
    await app.main(`ipcMain.handle('url', (event) => [event.senderFrame.url.replace(':', '!')])`);
    expect(await app.page(`return bridge.invoke('who')`)).toMatchObject({ window: true, top: true });
    expect(await app.page(`return bridge.invoke('url')`)).toEqual(['test-app!//app/index.html?start=1']);
    // The error is thrown in the main process; its name and text survive inside the message of the
    // page's own error.
    expect(await app.page(`return bridge.invoke('fail').catch((error) => error.message)`)).toContain('RangeError: out of reach');
    expect(await app.page(`return bridge.invoke('nowhere').catch((error) => error.message)`)).toContain("No handler registered for 'nowhere'");
    // A function can't be copied between processes, so the call fails in place of sending
    // something else.
    expect(await app.page(`return bridge.invoke('echo', () => 1).then(() => 'sent', (error) => error.message)`)).toContain('could not be cloned');
    // 'echo' was registered when the application started, and a channel takes one handler.
    expect(await app.main(`try { ipcMain.handle('echo', () => 1) } catch (error) { return error.message }`)).toContain('second handler');
  });

  it('carries values and 20 MiB of bytes both ways', async () => {
    // The bytes wrap at 256, so index 37 holds 259 - 256 = 3. The comparison runs in the page,
    // because the result goes to the test as JSON, which has no NaN, dates or maps. Only NaN
    // differs from itself, which is what the 'a' check relies on.
    const check = `
      const bytes = new Uint8Array(20 * 1024 * 1024).map((_, index) => index * 7);
      const { copy, when, map, nothing } = await bridge.invoke('echo', { copy: bytes, when: new Date(5), map: new Map([['a', NaN]]), nothing: undefined });
      return [copy instanceof Uint8Array, copy.length, copy.every((byte, index) => byte === bytes[index]), when.getTime(), map.get('a') !== map.get('a'), nothing === undefined]`;
    expect(await app.page(check)).toEqual([true, 20 * 1024 * 1024, true, 5, true, true]);
  });

  it('delivers pushes in order until the page stops listening', async () => {
    await app.page(`window.got = []; window.stop = bridge.on('count', (value) => got.push(value))`);
    await app.main(`for (let index = 0; index < 200; index++) webContents.send('count', index)`);
    // Stopping twice must do no harm. The list is read right after the pushes were sent, so they
    // have to arrive before a later script runs.
    expect(await app.page(`stop(); stop(); return got.length === 200 && got.every((value, index) => value === index)`)).toBe(true);
    // Sent after the page stopped listening; the count must stay at 200.
    await app.main(`webContents.send('count', 'late')`);
    expect(await app.page('return got.length')).toBe(200);
  });

  it('never takes an answer to the page before for one of its own', async () => {
    // Collects the resolvers in the main process, so that the test decides when each call is
    // answered, even after the page that made it is gone.
    await app.main(`const answers = globalThis.answers = []; ipcMain.handle('slow', () => new Promise((done) => answers.push(done)))`);
    await app.page(`for (let count = 0; count < 50; count++) void bridge.invoke('slow')`);
    await app.main(`const loaded = new Promise((done) => webContents.once('did-finish-load', done)); webContents.reload(); await loaded`);
    // Fifty new calls follow the fifty that the reload left open. Calls arrive in order, so once
    // 'echo' has been answered the main process holds all hundred resolvers.
    await app.page(
      `window.got = []; for (let count = 0; count < 50; count++) bridge.invoke('slow').then((value) => got.push(value)); await bridge.invoke('echo')`,
    );
    // The first fifty belong to the page before. If its answers were matched to calls of the new
    // page, 'old' would turn up among the values.
    await app.main(`answers.forEach((done, index) => done(index < 50 ? 'old' : 'new'))`);
    expect(await app.page(`while (got.length < 50) await new Promise((done) => setTimeout(done, 20)); return [...new Set(got)]`)).toEqual(['new']);
  });

  it('holds pushes for a new window until its bridge exists, and tells the two windows apart', async () => {
    // The push goes out before the window has any page, and must still be there when the page asks
    // for it. The second window uses the same preload, so 'who' has to say false for `window`: the
    // sender isn't the main window's page.
    const [early, who, focus] = await app.main(`
      const second = new BrowserWindow({ width: 500, height: 400, webPreferences: { preload } });
      second.webContents.send('early', 'bird');
      await second.loadURL('test-app://app/index.html?second');
      const answer = await second.webContents.executeJavaScript('Promise.all([bridge.early(), bridge.invoke("who"), [innerWidth, innerHeight]])');
      second.destroy();
      return answer`);
    expect(early).toBe('bird');
    expect(who).toMatchObject({ window: false, top: true });
    expect(focus).toEqual([500, 400]);
  });

  it('gives the path of a picked and of a dropped file, at once, and none for one that was made up', async () => {
    const file = join(app.home, 'a b.txt');
    writeFileSync(file, 'text');
    // The path is asked for inside the event handlers, without waiting. Cancelling 'dragover' is
    // what makes the browser allow a drop on the page at all.
    await app.page(`
      window.paths = [];
      document.querySelector('#file').addEventListener('change', ({ target }) => paths.push(bridge.path(target.files[0])));
      addEventListener('dragover', (event) => event.preventDefault());
      document.body.addEventListener('drop', async (event) => { event.preventDefault(); const [file] = event.dataTransfer.files; paths.push(bridge.path(file), await file.text()); })`);
    // A page's script can't choose a file for an input, so DevTools commands do it, with the
    // element named by the object id of an earlier evaluation. A drop needs the enter and over
    // events before it.
    await app.main(`
      const target = await webContents.target;
      const { result } = await target.send('Runtime.evaluate', { expression: 'document.querySelector("#file")' });
      await target.send('DOM.setFileInputFiles', { files: [${JSON.stringify(file)}], objectId: result.objectId });
      const data = { items: [], files: [${JSON.stringify(file)}], dragOperationsMask: 1 };
      for (const type of ['dragEnter', 'dragOver', 'drop']) await target.send('Input.dispatchDragEvent', { type, x: 50, y: 50, data });`);
    // Three entries are due: the picked path, the dropped path and, a little later, the dropped
    // file's text.
    await app.page(`while (paths.length < 3) await new Promise((done) => setTimeout(done, 20))`);
    expect(await app.page('return paths')).toEqual([file, file, 'text']);
    expect(await app.page(`return bridge.path(new File(['x'], 'x.txt'))`)).toBe('');
  });
});

describe('what a page may do', () => {
  it('leaves for another address, or opens a window, only if the application says so', async () => {
    // Both ways out are refused and noted in one list, which keeps their order.
    await app.main(`
      const asked = globalThis.asked = [];
      webContents.setWindowOpenHandler(({ url }) => { asked.push('open ' + url); return { action: 'deny' } });
      for (const name of ['will-navigate', 'will-redirect']) webContents.on(name, (event, url) => { asked.push(name + ' ' + url); event.preventDefault() })`);
    // The link with a target and window.open both count as opening a window; the plain link counts
    // as leaving. The pause leaves time for the navigation to be asked about.
    await app.page(`
      document.body.insertAdjacentHTML('beforeend', '<a id="out" href="https://one.invalid/">one</a><a id="new" target="_blank" href="https://two.invalid/">two</a>');
      document.querySelector('#new').click();
      const opened = window.open('https://three.invalid/');
      document.querySelector('#out').click();
      await new Promise((done) => setTimeout(done, 200));`);
    expect(await app.main('return asked')).toEqual(['open https://two.invalid/', 'open https://three.invalid/', 'will-navigate https://one.invalid/']);
    expect(await app.main('return [webContents.getURL(), webContents.isDestroyed()]')).toEqual(['test-app://app/index.html?start=1', false]);
    // Its own address is no navigation away.
    await app.main(
      `const loaded = new Promise((done) => webContents.once('did-finish-load', done)); webContents.executeJavaScript('location.reload()').catch(() => 0); await loaded`,
    );
    expect(await app.page('return document.title')).toBe('Test page');
  });

  it('saves what it made into the downloads folder', async () => {
    await app.page(`const link = document.createElement('a'); link.download = 'made.txt'; link.href = URL.createObjectURL(new Blob(['made'])); link.click()`);
    const file = join(app.home, 'downloads', 'made.txt');
    // The file can exist before its content is complete, so the wait covers both.
    expect(await until(() => existsSync(file) && readFileSync(file, 'utf8') === 'made')).toBe(true);
  });

  it('is pictured, also just after it was hidden, and knows when it can be seen', async () => {
    const look = 'return [document.visibilityState, document.hasFocus()]';
    // The last picture is taken 300 ms after hiding and must still have the full size, not be
    // empty.
    const [shown, part, hidden] = await app.main(`
      const size = async (rect) => (await window.capturePage(rect)).getSize();
      const shown = [await size(), await size({ x: 10, y: 10, width: 100, height: 50 })];
      window.hide();
      await new Promise((done) => setTimeout(done, 300));
      return [...shown, await size()]`);
    expect([shown, part, hidden]).toEqual([
      { width: 900, height: 600 },
      { width: 100, height: 50 },
      { width: 900, height: 600 },
    ]);
    expect(await app.page(look)).toEqual(['hidden', false]);
    await app.main('window.show()');
    // Visibility and focus come back some time after show() returns.
    await expect.poll(() => app.page(look)).toEqual(['visible', true]);
  });

  it.each(['maximized', 'fullscreen'])('is as large as before when its %s window was hidden', async (state) => {
    // `reaches` looks up to 100 times, 50 ms apart, and then returns the state it finds, so a
    // wrong state appears in the comparison instead of a hang. The resize listener is set before
    // the change, and the window is hidden only after that event. The last steps return it to
    // normal for the next case.
    const states = await app.main(`
      const reaches = async (wanted) => {
        for (let look = 0; look < 100 && (await window.placement.read()).windowState !== wanted; look++) await new Promise((done) => setTimeout(done, 50));
        return (await window.placement.read()).windowState;
      };
      const known = new Promise((done) => window.once('resize', done));
      if ('${state}' === 'maximized') window.maximize(); else window.setFullScreen(true);
      const states = [await reaches('${state}')];
      await known;
      window.hide();
      states.push(await reaches('minimized'));
      window.show();
      states.push(await reaches('${state}'));
      window.setFullScreen(false);
      await reaches('normal');
      return states`);
    expect(states).toEqual([state, 'minimized', state]);
  });

  it('records sound only when the permission rules allow it, also from a frame of its own', async () => {
    // One expression for three uses: in the page, on a frame's window by putting `contentWindow.`
    // before it, and again under the changed rule.
    const record = 'navigator.mediaDevices.getUserMedia({ audio: true }).then(() => "open", (error) => error.name)';
    await app.main(`
      const seen = globalThis.seen = [];
      session.defaultSession.setPermissionRequestHandler((contents, permission, answer, details) => { seen.push([contents === webContents, permission, details.mediaTypes]); answer(false) })`);
    expect(await app.page(`return ${record}`)).toBe('NotAllowedError');
    // Read before the frame asks, so there is exactly one entry, and it names the page, the
    // permission and the kind of sound or picture wanted.
    expect(await app.main('return seen')).toEqual([[true, 'media', ['audio']]]);
    expect(await app.page(`const frame = document.createElement('iframe'); document.body.append(frame); return frame.contentWindow.${record}`)).toBe(
      'NotAllowedError',
    );
    // Takes the place of the refusing handler, as a session has one at a time.
    await app.main('session.defaultSession.setPermissionRequestHandler((contents, permission, answer) => answer(true))');
    // This machine may have no microphone; then the browser's own answer comes through.
    expect(['open', 'NotFoundError']).toContain(await app.page(`return ${record}`));
    // The handler now says yes to any request, yet the query for geolocation still reports
    // 'denied'. The write has to succeed, or the script would reject.
    expect(await app.page(`await navigator.clipboard.writeText('copied'); return (await navigator.permissions.query({ name: 'geolocation' })).state`)).toBe(
      'denied',
    );
  });
});

describe('a frame from a loopback server', () => {
  it('loads with the headers of the session hook, streams, and never gets the bridge', async () => {
    const seen: [string, unknown][] = [];
    const server = createServer((request, response) => {
      seen.push([request.url!, request.headers['x-preview']]);
      if (request.url === '/events') {
        // Left open after the first event: the page has to receive it while the answer is still
        // running, which an answer held back until its end would never allow.
        response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: first\n\n');
        return;
      }
      response.writeHead(200, { 'content-type': 'text/html' });
      // The link covers the whole frame, so a click anywhere in it hits. The script sends its
      // parent the first event together with the type of `bridge` as the frame sees it.
      response.end(
        `<a target="_blank" href="https://four.invalid/" style="position:fixed;inset:0">out</a><script>new EventSource('/events').onmessage = ({ data }) => parent.postMessage([data, typeof bridge], '*')</script>`,
      );
    });
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
    try {
      // Passes on the existing headers and adds one, for this server's addresses only.
      await app.main(
        `session.defaultSession.webRequest.onBeforeSendHeaders({ urls: ['${address}*'] }, ({ requestHeaders }, done) => done({ requestHeaders: { ...requestHeaders, 'x-preview': 'token' } }))`,
      );
      const message = await app.page(`
        const frame = document.createElement('iframe'); frame.src = '${address}'; document.body.append(frame);
        return new Promise((done) => addEventListener('message', ({ data }) => done(data)))`);
      expect(message).toEqual(['first', 'undefined']);
      // Both the document and the stream that its script opened carry the added header.
      expect(seen).toEqual([
        ['/', 'token'],
        ['/events', 'token'],
      ]);

      // Its links are the application's business too, though no script of this layer runs in it.
      const [x, y] = await app.page(
        `const frame = [...document.querySelectorAll('iframe')].at(-1); frame.scrollIntoView(); const { x, y } = frame.getBoundingClientRect(); return [x + 20, y + 20]`,
      );
      // The new handler replaces the one from an earlier test and keeps the address it was asked
      // about, which also ends the loop.
      const asked = await app.main(`
        let asked;
        webContents.setWindowOpenHandler(({ url }) => { asked = url; return { action: 'deny' } });
        const target = await webContents.target;
        // A frame that has just come into view may not take the first click yet.
        while (!asked) {
          for (const type of ['mousePressed', 'mouseReleased']) await target.send('Input.dispatchMouseEvent', { type, x: ${x}, y: ${y}, button: 'left', clickCount: 1 });
          await new Promise((done) => setTimeout(done, 200));
        }
        return asked`);
      expect(asked).toBe('https://four.invalid/');
    } finally {
      // close() waits for open connections, and the event stream never ends by itself.
      server.closeAllConnections();
      server.close();
    }
  });
});
