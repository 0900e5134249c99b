// What only a window on a screen shows. The screen is a virtual one without a window manager.
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, it } from 'vitest';
import x11, { type Client } from 'x11';
import { build } from '../../../scripts/build.mjs';
import { virtualDisplay } from '../../../scripts/display.mjs';
import { type Driver, processesOf, startApp, until } from './driver';

let display: Awaited<ReturnType<typeof virtualDisplay>>;
let app: Driver;
let client: Client;
let root: number;

beforeAll(async () => {
  await build(['desktop']);
  // The display has to come first: the client below is given no address and so reads DISPLAY, and
  // startApp hands this process's environment on to the application.
  display = await virtualDisplay();
  ({ client, root } = await new Promise<{ client: Client; root: number }>((resolve, reject) => {
    x11.createClient({}, (error, opened) => (error ? reject(error) : resolve({ client: opened.client, root: opened.screen[0].root })));
  }));
  // A window may close while it is looked at: that question fails on its own, too.
  client.on('error', () => undefined);
  // An empty value replaces the '1' that startApp sets by default, so that the windows really
  // appear on the virtual screen.
  app = await startApp({ env: { AV_HEADLESS: '' } });
});
afterAll(async () => {
  await app?.dispose();
  display?.close();
  // DISPLAY is taken away only if a display was made here; after an earlier failure the variable
  // is left as it was.
  if (display) delete process.env.DISPLAY;
});

/**
 * With false the server creates the atom if nobody has used the name yet, so a number comes back
 * in either case.
 */
const atom = (name: string) => (promisify(client.InternAtom.bind(client)) as (only: boolean, name: string) => Promise<number>)(false, name);

/**
 * Without a window manager no window is wrapped in a frame, so the application's windows are
 * direct children of the root and one QueryTree finds them.
 */
async function windows(): Promise<{ id: number; title: string }[]> {
  const name = await atom('_NET_WM_NAME');
  const { children } = await (promisify(client.QueryTree.bind(client)) as (window: number) => Promise<{ children: number[] }>)(root);
  // The numbers passed below mean: do not delete, any type, from the start, at most 100 units of
  // four bytes. A window without this property reads as an empty title.
  const read = promisify(client.GetProperty.bind(client)) as (...args: number[]) => Promise<{ data: Buffer }>;
  const names = await Promise.all(children.map((window) => read(0, window, name, 0, 0, 100)));
  // Promise.all keeps the order of children, so the name at one index belongs to the window at the
  // same index.
  return children.map((id, at) => ({ id, title: names[at]!.data.toString() }));
}

/**
 * The whole title must match, and the answer is undefined while no such window exists; callers
 * either poll for it or assert that it is there.
 */
const windowNamed = async (title: string) => (await windows()).find((window) => window.title === title)?.id;

/** What stands on the screen: the colours at these places. */
const colors = (...places: [number, number][]) =>
  app.main(`
    const { size } = screen.getPrimaryDisplay();
    const [{ thumbnail }] = await desktopCapturer.getSources({ types: ['screen'], thumbnailSize: size });
    const pixels = thumbnail.toBitmap();
    return ${JSON.stringify(places)}.map(([x, y]) => [2, 1, 0].map((part) => pixels[(y * size.width + x) * 4 + part]).join())`);
/**
 * Written as colors() joins them, red first. The bitmap has four bytes a pixel with blue first, so
 * parts 2, 1 and 0 are read from the offset (y * width + x) * 4.
 */
const [WHITE, PINK, GOLD, BLUE] = ['255,255,255', '255,192,203', '255,215,0', '0,0,255'];
const page = (color: string) => `data:text/html,<body style="background:${color}"><input autofocus>`;

it('holds other pages in its window, each where it was put, with a bridge and a store of its own', async () => {
  await app.main(`
    window.setBounds({ x: 100, y: 100, width: 900, height: 600 });
    const [panel, web] = globalThis.views = [new WebContentsView({ webPreferences: { preload } }), new WebContentsView({ webPreferences: { partition: 'web' } })];
    for (const view of views) window.contentView.addChildView(view);
    panel.setBounds({ x: 500, y: 0, width: 400, height: 600 });
    web.setBounds({ x: 520, y: 100, width: 300, height: 300 });
    await Promise.all([panel.webContents.loadURL('test-app://app/index.html?panel'), web.webContents.loadURL('${page('gold')}')]);
    await panel.webContents.executeJavaScript('document.body.style.background = "pink"; 0')`);
  // Places on the screen, with the window's corner at 100, 100. The first shows only the window's
  // page; the second is 750, 550 in the window and lies in the panel alone; the third is 600, 200,
  // where panel and web overlap, so it tells which of them is in front.
  const look = () => colors([300, 400], [850, 650], [700, 300]);
  await expect.poll(look).toEqual([WHITE, PINK, GOLD]);
  // The inner sizes must equal the bounds given above. Only the panel was made with the preload
  // script, so only there is the bridge an object.
  const read = `return Promise.all(views.map(({ webContents }) => webContents.executeJavaScript('[innerWidth, innerHeight, typeof bridge, document.visibilityState]')))`;
  expect(await app.main(read)).toEqual([
    [400, 600, 'object', 'visible'],
    [300, 300, 'undefined', 'visible'],
  ]);
  // The one that is added again comes to the front; a hidden one leaves what is behind it.
  await app.main('window.contentView.addChildView(views[0])');
  // Only the third place changes, because only there do both views overlap.
  await expect.poll(look).toEqual([WHITE, PINK, PINK]);
  await app.main('views[0].setVisible(false)');
  // With the panel hidden, the second place falls through to the window's page and the third to
  // the gold view.
  await expect.poll(look).toEqual([WHITE, WHITE, GOLD]);
  // A page outlives the window that it stood in.
  await app.main(`
    const other = globalThis.other = new BrowserWindow({ x: 100, y: 100, width: 400, height: 300 });
    await other.loadURL('${page('blue')}');
    other.contentView.addChildView(views[1]);
    other.close()`);
  await expect.poll(() => app.main('return other.isDestroyed()')).toBe(true);
  // The view returns with the bounds it had before the move, so the three places look as they did
  // then.
  await app.main('window.contentView.addChildView(views[1])');
  await expect.poll(look).toEqual([WHITE, WHITE, GOLD]);
  await app.main('for (const { webContents } of views) webContents.close()');
  await expect.poll(look).toEqual([WHITE, WHITE, WHITE]);
});

it('shows a bar without a frame when it is told to, and gives its page the screen that the application names', async () => {
  const file = join(app.home, 'bar.html');
  writeFileSync(file, '<body style="background:blue">');
  // The session belongs to the bar alone. Its handler permits a capture only to the bar's own page
  // and only for video without sound; it may name bar before the declaration because it runs
  // later.
  const before = await app.main(`
    const session = electron.session.fromPartition('bar');
    session.setPermissionRequestHandler((contents, permission, answer, { mediaTypes }) => answer(contents === bar.webContents && permission === 'display-capture' && mediaTypes.join() === 'video'));
    const bar = globalThis.bar = new BrowserWindow({ x: 100, y: 8, width: 420, height: 52, show: false, frame: false, resizable: false, alwaysOnTop: true, webPreferences: { session } });
    await bar.loadFile(${JSON.stringify(file)});
    return bar.isVisible()`);
  // The page has loaded but show is false, so the place where the bar will stand still has the
  // black of the empty screen.
  expect([before, await colors([110, 12])]).toEqual([false, ['0,0,0']]);
  await app.main('bar.showInactive()');
  // The bar covers 100 to 520 across and 8 to 60 down. These places lie near its lower left and
  // upper right corners, so a title bar or border drawn there would hide the blue.
  await expect.poll(() => colors([110, 55], [500, 12])).toEqual([BLUE, BLUE]);
  // The argument is a piece of code and not a value: 'id' names the variable in the script, while
  // '"screen:0:9"' is a literal. The escaped backticks and ${ belong to the inner script, which
  // the main process fills in. A failure comes back as the error's name.
  const capture = (source: string) =>
    app.main(`
      const [{ id }] = await desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 0, height: 0 } });
      const wish = { audio: false, video: { mandatory: { chromeMediaSource: 'desktop', chromeMediaSourceId: ${source}, maxWidth: 800, maxHeight: 500 } } };
      return bar.webContents.executeJavaScript(\`(async () => {
        const video = document.createElement('video');
        video.srcObject = await navigator.mediaDevices.getUserMedia(\${JSON.stringify(wish)});
        await video.play();
        return [video.videoWidth, video.videoHeight];
      })().catch(({ name }) => name)\`)`);
  expect(await capture('id')).toEqual([800, 500]);
  // An id other than the one that desktopCapturer listed is refused, even to the page that has the
  // permission.
  expect(await capture('"screen:0:9"')).toBe('NotAllowedError');
  const ask = (where: string) =>
    app.main(`return ${where}.webContents.executeJavaScript('navigator.mediaDevices.getDisplayMedia().then(() => "shown", ({ name }) => name)')`);
  // The bar's session has no handler for display media, and the one set below goes to the default
  // session only.
  expect(await ask('bar')).toBe('NotSupportedError');
  // The screen is given to the window's main frame only; a request from another frame gets an
  // empty answer, which grants nothing.
  await app.main(`
    const [video] = await desktopCapturer.getSources({ types: ['screen'] });
    session.defaultSession.setDisplayMediaRequestHandler((request, answer) => answer(request.frame === webContents.mainFrame ? { video } : {}))`);
  expect(await ask('window')).toBe('shown');

  // A stranger in a frame is never asked about, whatever the page around it permits.
  const stranger = createServer((_request, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<script>
      navigator.mediaDevices.getDisplayMedia().then(() => 'shown', ({ name }) => name).then((text) => parent.postMessage(text, '*'))</script>`),
  );
  await new Promise<void>((done) => stranger.listen(0, '127.0.0.1', done));
  // Port 0 let the system choose a free port, so the number is known only once the server listens.
  const { port } = stranger.address() as AddressInfo;
  const frame = `const frame = document.createElement('iframe'); frame.allow = 'display-capture'; frame.src = 'http://127.0.0.1:${port}/'; document.body.append(frame)`;
  // The listener is added in the same turn in which the frame is appended, so the frame's message
  // cannot arrive before it.
  expect(await app.page(`${frame}; return new Promise((done) => addEventListener('message', ({ data }) => done(data)))`)).toBe('NotAllowedError');
  stranger.close();
  // The shared application goes on to the next test, which counts the open pages and expects
  // exactly one.
  await app.main('bar.destroy()');
});

/** As from a keyboard and a mouse, so that the browser's own commands hear them too. */
async function createHand(window: number) {
  type Extension = { FakeInput(type: number, code: number, time: number, window: number, x: number, y: number): void };
  type Hands = Client & {
    require(name: string, done: (error: Error | null, extension: Extension) => void): void;
    SetInputFocus(window: number, revert: number): void;
  };
  const hands = client as Hands;
  const test = await new Promise<Extension>((done, fail) => hands.require('xtest', (error, found) => (error ? fail(error) : done(found))));
  // These are the X protocol's own event numbers, which FakeInput takes as its type.
  const [PRESS, RELEASE, BUTTON_PRESS, BUTTON_RELEASE, MOVE] = [2, 3, 4, 5, 6];
  // No window manager hands out the keyboard here, so the hand does it. Keys go to whichever
  // window has the focus and not to one named in the call, so a hand made later for another window
  // takes the keys with it.
  hands.SetInputFocus(window, 1);
  return {
    type(...codes: number[]) {
      for (const code of codes) test.FakeInput(PRESS, code, 0, 0, 0, 0);
      // Keys are held down together and let go in reverse: type(37, 25) presses 37 and 25, then
      // releases 25 and 37. Reversing in place does no harm, since the rest array is this call's
      // own and the presses are done.
      for (const code of codes.reverse()) test.FakeInput(RELEASE, code, 0, 0, 0, 0);
    },
    click(x: number, y: number, button = 1) {
      // The pointer moves first, because a button press has no place of its own. The place counts
      // from the screen's corner: 500, 400 is 400, 300 in a window that stands at 100, 100.
      test.FakeInput(MOVE, 0, 0, root, x, y);
      for (const type of [BUTTON_PRESS, BUTTON_RELEASE]) test.FakeInput(type, button, 0, 0, 0, 0);
    },
  };
}

it.each([
  ['a plain page', ''],
  ['a page that keeps its keys to itself', 'addEventListener("keydown", (event) => event.stopImmediatePropagation(), true);'],
])('stays, alone, whatever command of a browser is given in a frame: %s', async (_name, script) => {
  // Counts the frame's requests: one for the first load and a second one when F5 reloads it.
  let loaded = 0;
  const server = createServer((_request, response) => {
    loaded++;
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end(`<script>${script} addEventListener('focus', () => parent.postMessage('focus', '*'))</script>`);
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  try {
    // The handler both counts and prevents a close, so a command that gets through shows up as a
    // number and does not end the application for later tests. It stays on globalThis so that
    // another script can remove it.
    await app.main(`
      window.setBounds({ x: 100, y: 100, width: 900, height: 600 });
      globalThis.closings = 0;
      globalThis.onClose = (event) => { closings++; event.preventDefault() };
      window.on('close', onClose)`);
    const { port } = server.address() as AddressInfo;
    // The frame fills the whole page, so clicks and keys meant for the page land in it. Its first
    // focus message sets reached, which the poll below waits for.
    await app.page(`
      window.reached = false;
      addEventListener('message', () => { reached = true }, { once: true });
      const frame = window.stranger = document.createElement('iframe');
      Object.assign(frame, { src: 'http://127.0.0.1:${port}/', style: 'position: fixed; inset: 0; width: 100%; height: 100%' });
      document.body.append(frame);
      await new Promise((done) => { frame.onload = done })`);
    const hand = await createHand((await windowNamed('Test page'))!);
    // A frame that has just come into view may not take the first click yet.
    await expect
      .poll(() => {
        hand.click(500, 400);
        return app.page('return reached');
      })
      .toBe(true);

    const [ESCAPE, CONTROL, SHIFT, ALT, LEFT, F5] = [9, 37, 50, 64, 113, 71];
    const letters = { W: 25, T: 28, N: 57, H: 43, J: 44 };
    // In Chromium these would close the tab, open a tab or a window, and show history or
    // downloads; the keys after them stand for its task manager, the inspector, going back and
    // reloading.
    for (const letter of Object.values(letters)) hand.type(CONTROL, letter);
    hand.type(SHIFT, ESCAPE);
    hand.type(CONTROL, SHIFT, 54);
    hand.type(ALT, LEFT);
    hand.click(500, 400, 8);
    // F5 comes last on purpose: once the reload is seen, the keys before it have been handled too.
    hand.type(F5);
    // Its own reload is the last thing that a plain page does; the other one has nothing to show for it.
    if (script) await new Promise((done) => setTimeout(done, 1000));
    else await expect.poll(() => loaded).toBe(2);
    // Counts pages over the whole browser and not just in this window, so a new tab or window
    // would raise the number. The frame is not of type 'page'.
    const pages = `const { targetInfos } = await app.browsers.main().root.send('Target.getTargets'); return targetInfos.filter(({ type }) => type === 'page').length`;
    await expect.poll(() => app.main(pages)).toBe(1);
    // The task manager is sought among the windows on the screen, by its title.
    expect((await windows()).filter(({ title }) => title.startsWith('Task Manager'))).toEqual([]);
    expect(await app.main('return [closings, window.isVisible(), webContents.getURL()]')).toEqual([0, true, 'test-app://app/index.html?start=1']);
  } finally {
    // Runs after a failure too: a handler left in place would go on preventing closes in the tests
    // that share this application.
    await app.main(`window.off('close', onClose)`);
    await app.page('stranger.remove()');
    // Connections that the browser keeps open would otherwise hold up the closing of the server.
    server.closeAllConnections();
    server.close();
  }
});

it('hears no command of a browser in its menu, nor in a dialog', async () => {
  const [ESCAPE, CONTROL, SHIFT, F10, W, C] = [9, 37, 50, 76, 25, 54];
  await app.main(`
    globalThis.closings = 0;
    globalThis.onClose = (event) => { closings++; event.preventDefault() };
    window.on('close', onClose);
    Menu.setApplicationMenu(Menu.buildFromTemplate([{ label: 'File', submenu: [{ label: 'New' }] }]))`);
  const hand = await createHand((await windowNamed('Test page'))!);
  // An open menu is recognised by an element with data-theme directly under the root element,
  // beside head and body.
  const menus = () => app.page(`return document.documentElement.matches(':has(> [data-theme])')`);
  // Clicking repeats until the page has the focus, as F10 would otherwise reach nothing.
  await expect
    .poll(() => {
      hand.click(500, 400);
      return app.page('return document.hasFocus()');
    })
    .toBe(true);
  hand.type(F10);
  await expect.poll(menus).toBe(true);
  hand.type(CONTROL, W);
  hand.type(SHIFT, ESCAPE);
  // Shift and Escape end the menu here; that they opened no task manager is checked with the
  // titles further down.
  await expect.poll(menus).toBe(false);

  await app.main(
    `Menu.setApplicationMenu(null); globalThis.asked = dialog.showMessageBox({ title: 'Question', message: 'Go on?', buttons: ['Yes', 'No'], cancelId: 1 }); 0`,
  );
  await expect.poll(() => windowNamed('Question')).toBeDefined();
  // The dialog is a window of its own, so it needs a new hand that moves the keyboard focus there.
  const inDialog = await createHand((await windowNamed('Question'))!);
  inDialog.type(CONTROL, SHIFT, C);
  inDialog.type(ESCAPE);
  // Escape picks cancelId, so the answer is 1, the place of 'No'.
  expect(await app.main('return (await asked).response')).toBe(1);
  const titles = (await windows()).map(({ title }) => title);
  expect(titles.filter((title) => /^(DevTools|Task Manager)/.test(title))).toEqual([]);
  expect(await app.main(`window.off('close', onClose); return closings`)).toBe(0);
});

it('keeps its title, and asks the application before it closes', async () => {
  await app.main(`
    window.on('page-title-updated', (event) => event.preventDefault());
    window.setTitle('My title');
    window.on('close', (event) => { if (window.mayGo) return; event.preventDefault(); window.hide(); say('kept') })`);
  // A title that got through would arrive a little later, so the script waits before the window's
  // name is read.
  await app.page(`document.title = 'Another'; await new Promise((done) => setTimeout(done, 300))`);
  const window = await windowNamed('My title');
  expect(window).toBeDefined();

  // The message that a window manager sends when the user closes a window: WM_DELETE_WINDOW within
  // WM_PROTOCOLS, as 32-bit values with 0 for the time.
  client.SendClientMessage(window!, window!, await atom('WM_PROTOCOLS'), 32, [await atom('WM_DELETE_WINDOW'), 0], 0);
  await app.heard('kept');
  expect(await app.main('return window.isVisible()')).toBe(false);
  // The window is hidden but its page lives on and still reaches the main process.
  expect(await app.page(`return bridge.invoke('who')`)).toMatchObject({ window: true });
  // With mayGo set the close handler lets the window go. The process may end before it answers,
  // which makes main() reject; that is expected, and the exit code below is the real check. The
  // shared application is over after this, so tests that use it belong above.
  await app.main('window.show(); window.mayGo = true; app.quit()').catch(() => undefined);
  expect(await app.ended).toEqual({ code: 0, signal: null });
});

it('leaves no process behind when it is killed', async () => {
  const second = await startApp({ env: { AV_HEADLESS: '' } });
  // SIGKILL cannot be caught, so the started process has no chance to end the others itself; they
  // have to notice and go within the five seconds of until().
  second.process.kill('SIGKILL');
  expect(await until(() => processesOf(second.home).length === 0)).toBe(true);
  await second.dispose();
});
