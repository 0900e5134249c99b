// Menus, dialogs, clipboard, secrets and the control socket in a real Chromium.
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { build } from '../../../scripts/build.mjs';
import { type Control, connectControl } from '../src/control/client';
import { type Driver, makeHome, startApp } from './driver';

/**
 * Set once by `beforeAll` and shared by all tests below, so what one test leaves behind (a menu, a
 * page listener, a new folder) is there for the next.
 */
let app: Driver;
let control: Control;
let browser: Browser;
let folder: string;

async function freePort(): Promise<number> {
  // Port 0 lets the system pick a free port. The server must be closed before the number is handed
  // on, or the application could not listen there.
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as { port: number };
  await new Promise((resolve) => server.close(resolve));
  return port;
}

// The order matters: the files must exist before a dialog lists them, and the port must be known
// before the application starts, because both the application and the CDP connection use it.
// `HOME` is set to `folder`, which is why `~/Projects` in the picker tests leads to the folders
// made here.
beforeAll(async () => {
  await build(['desktop']);
  const home = makeHome();
  folder = join(home, 'person');
  // The names serve the picker's listing test: 9 and 10 tell number order from letter order, and
  // `.secret` has to stay out of the list.
  for (const name of ['Projects/Garden', 'Projects/.secret', 'Projects/10', 'Projects/9']) mkdirSync(join(folder, name), { recursive: true });
  writeFileSync(join(folder, 'Projects/plan.md'), 'plan');
  writeFileSync(join(folder, 'Projects/photo.png'), '');
  const port = await freePort();
  app = await startApp({ home, env: { HOME: folder, AV_CONTROL: '1', AV_REMOTE_DEBUGGING_PORT: String(port) } });
  control = await connectControl(join(home, 'shell'));
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
});
afterAll(async () => {
  // The optional calls matter when setup failed halfway and these were never assigned.
  control?.close();
  await app?.dispose();
});

const pages = () => browser.contexts().flatMap((context) => context.pages());
const mainPage = () => pages().find((page) => page.url().includes('index.html'))!;

/** Asks for a dialog and gives its page with the answer to come. */
async function ask(call: string): Promise<{ page: Page; answer: Promise<unknown> }> {
  // Remembers the pages already open, so that an earlier dialog still closing is not taken for the
  // new one.
  const before = new Set(pages());
  // Not awaited, since the promise settles only once the dialog is answered, which the caller does
  // after this function returns.
  const answer = app.main(`return dialog.${call}`);
  // Marks a rejection as handled while the caller is still busy with the page; awaiting `answer`
  // later still throws.
  answer.catch(() => undefined);
  // Looks every 25 ms and has no limit of its own, so a dialog that never opens shows up as a test
  // timeout.
  for (;;) {
    const page = pages().find((open) => !before.has(open) && open.url().startsWith('data:'));
    if (page) {
      await page.locator('main').waitFor();
      return { page, answer };
    }
    await new Promise((resolve) => setTimeout(resolve, 25));
  }
}

describe('control socket', () => {
  it('belongs to its owner alone', () => {
    // The mask drops the file type bits; 0o600 leaves reading and writing to the owner and nothing
    // to group or others.
    expect(statSync(join(app.home, 'shell/control.sock')).mode & 0o777).toBe(0o600);
  });

  it('runs scripts in any page', async () => {
    // The view is put on `globalThis` because each `app.main` call is a script of its own, and the
    // last one here must still reach it to close it.
    await app.main(
      `globalThis.view = new WebContentsView({ webPreferences: { partition: 'other' } }); await view.webContents.loadURL('data:text/html,<title>inside')`,
    );
    expect(await control.inPage('<title>inside', 'Promise.resolve(document.title)')).toBe('inside');
    await expect(control.inPage('nowhere', '1')).rejects.toThrow('No page at "nowhere"');
    await app.main('view.webContents.close()');
  });

  it('answers dialogs before and while they are shown', async () => {
    // Given before any dialog exists, so the open dialog below resolves with this folder without
    // anyone touching it.
    await control.answerNextDialog({ paths: [folder] });
    expect(await app.main(`return dialog.showOpenDialog(window, { title: 'Pick', properties: ['openDirectory'] })`)).toEqual({
      canceled: false,
      filePaths: [folder],
    });
    const { answer } = await ask(`showMessageBox({ message: 'Sure?', buttons: ['Yes', 'No'] })`);
    // `toMatchObject` also compares the length of an array, so this holds only while no earlier
    // test has shown a dialog. The first entry was answered in advance and stays listed with
    // `open: false`.
    expect(await control.dialogs()).toMatchObject([
      { kind: 'open', options: { title: 'Pick' }, open: false },
      { kind: 'message', open: true },
    ]);
    // An unknown button is refused with the possible ones named, and the dialog stays open for the
    // valid answer that follows.
    await expect(control.answerNextDialog({ button: 'Maybe' })).rejects.toThrow('"Yes", "No"');
    await control.answerNextDialog({ button: 'Yes' });
    // `response` is the button's index: Yes is 0 and No is 1.
    expect(await answer).toEqual({ response: 0, checkboxChecked: false });
    // Aborting the signal withdraws the question, which then resolves as if No, index 1, had been
    // pressed instead of rejecting.
    const taken = await app.main(`
      const question = new AbortController();
      const answer = dialog.showMessageBox({ message: 'Still?', buttons: ['Yes', 'No'], signal: question.signal });
      question.abort();
      return answer`);
    expect(taken).toMatchObject({ response: 1 });
  });

  it('clicks notifications and sends what the system would', async () => {
    await app.main(`
      const notice = new Notification({ title: 'Done', body: 'Look' }); notice.on('click', () => say('seen')); notice.show();
      app.on('open-url', (event, url) => say('link', url)); powerMonitor.on('resume', () => say('awake'))`);
    const [{ id, title }] = await control.notifications();
    expect(title).toBe('Done');
    await control.clickNotification(id);
    await app.heard('seen');
    await control.openLink('test-app://open/1');
    expect(await app.heard('link')).toBe('test-app://open/1');
    await control.power('resume');
    await app.heard('awake');
    await control.secondLaunch(['node', 'app', '--hello']);
    expect(await app.heard('second-instance')).toMatchObject({ argv: ['node', 'app', '--hello'] });
  });
});

describe('menu', () => {
  // This menu stays in place for the tests of this block. Its `settings` event is awaited in the
  // first test and counted in the second, and the disabled item is there to be refused.
  beforeAll(() =>
    app.main(`Menu.setApplicationMenu(Menu.buildFromTemplate([
      { label: 'App', submenu: [{ label: 'Settings', accelerator: 'CmdOrCtrl+,', click: () => say('settings') }, { label: 'Off', enabled: false }] },
      { label: 'View', submenu: [{ role: 'reload' }, { role: 'zoomIn' }, { role: 'resetZoom' }] },
      { label: 'Edit', submenu: [{ role: 'selectAll' }, { role: 'cut' }, { role: 'paste' }] },
    ]))`),
  );

  it('acts on shortcuts that the page leaves alone', async () => {
    await mainPage().keyboard.press('Control+,');
    await app.heard('settings');
    // Cancels the `=` key in the capture phase, so Control+= must not reach the menu's Zoom In and
    // the factor stays 1. The listener stays on the page; the later zoom test goes through
    // `pressMenu` instead of the keyboard.
    await mainPage().evaluate(() => window.addEventListener('keydown', (event) => event.key === '=' && event.preventDefault(), true));
    await mainPage().keyboard.press('Control+=');
    expect(await app.main('return webContents.getZoomFactor()')).toBe(1);
    await expect(control.pressMenu(['App', 'Off'])).rejects.toThrow('disabled');
  });

  it('opens over the page with F10, and leaves nothing behind', async () => {
    // The open menu counts as one extra child of the root element, so the same number before and
    // after proves that it was removed.
    const nodes = () => mainPage().evaluate(() => document.documentElement.children.length);
    const before = await nodes();
    await mainPage().keyboard.press('F10');
    await expect.poll(nodes).toBe(before + 1);
    // Counted rather than awaited with `heard`, because the shortcut test has already caused a
    // `settings` event.
    const said = app.events.filter(({ name }) => name === 'settings').length;
    await mainPage().keyboard.press('Enter');
    await expect.poll(() => app.events.filter(({ name }) => name === 'settings').length).toBe(said + 1);
    expect(await nodes()).toBe(before);
  });

  it('zooms the page, and edits its fields', async () => {
    // The 100 ms give the page time to lay itself out at the new zoom before its width is read.
    const width = () => app.page('await new Promise((done) => setTimeout(done, 100)); return innerWidth');
    const before = await width();
    await control.pressMenu(['View', 'Zoom In']);
    // One step zooms by 1.2, so a width of 1200 becomes about 1000. The precision of -1 accepts a
    // difference below 5 pixels, which leaves room for rounding.
    expect(await width()).toBeCloseTo(before / 1.2, -1);
    await control.pressMenu(['View', 'Actual Size']);
    expect(await width()).toBe(before);

    await app.page(`const field = document.createElement('input'); field.id = 'text'; field.value = 'words'; document.body.append(field); field.focus()`);
    // Cut empties the field and puts `words` on the clipboard; pasting twice then gives
    // `wordswords`, which shows that all three roles worked.
    for (const item of ['Select All', 'Cut', 'Paste', 'Paste']) await control.pressMenu(['Edit', item]);
    expect(await app.page(`await new Promise((done) => setTimeout(done, 200)); return document.querySelector('#text').value`)).toBe('wordswords');
  });
});

describe('picker', () => {
  // A function, because `folder` is still unset when the block is declared. The JSON quoting turns
  // the path into a string literal for the script text it is placed in.
  const projects = () => JSON.stringify(join(folder, 'Projects'));

  it('walks to a folder with the keyboard alone', async () => {
    const { page, answer } = await ask(`showOpenDialog(window, { title: 'Choose a project folder', properties: ['openDirectory', 'createDirectory'] })`);
    await page.getByRole('option', { name: 'Projects' }).waitFor();
    await page.keyboard.type('pro');
    await page.keyboard.press('Enter');
    await page.getByRole('option', { name: 'Garden' }).waitFor();
    // Folders come before files, 9 comes before 10, and `.secret` is missing. Files are listed
    // although only a folder can be chosen.
    expect(await page.getByRole('option').allTextContents()).toEqual(
      ['9', '10', 'Garden', 'photo.png', 'plan.md'].map((name) => expect.stringContaining(name)),
    );
    await page.keyboard.type('gar');
    // Control+Enter chooses the marked folder, where Enter alone would walk into it. The window
    // may close during the key press, so that error is dropped and `answer` decides.
    await page.keyboard.press('Control+Enter').catch(() => undefined);
    expect(await answer).toEqual({ canceled: false, filePaths: [join(folder, 'Projects/Garden')] });
  });

  it('makes a folder, takes a typed path, and says what is wrong', async () => {
    const { page, answer } = await ask(`showOpenDialog(window, { defaultPath: ${projects()}, properties: ['openDirectory'] })`);
    await page.getByRole('button', { name: 'New folder' }).click();
    await page.keyboard.type('Garden');
    await page.keyboard.press('Enter');
    // The taken name is refused with an alert and the field stays in use, so the next name can be
    // typed without another click.
    await expect.poll(() => page.getByRole('alert').textContent()).toContain('already');
    await page.keyboard.type('Roof');
    await page.keyboard.press('Enter');
    await page.getByRole('option', { name: 'Roof', selected: true }).waitFor();

    await page.keyboard.press('Control+l');
    await page.keyboard.type('~/nowhere');
    await page.keyboard.press('Enter');
    await expect.poll(() => page.getByRole('alert').textContent()).toContain('nowhere');
    // Only `Garden` begins with `Ga`, so Tab can complete the path and add the closing slash.
    await page.getByLabel('Path of a folder').fill('~/Projects/Ga');
    await page.keyboard.press('Tab');
    await expect.poll(() => page.getByLabel('Path of a folder').inputValue()).toBe('~/Projects/Garden/');
    await page.keyboard.press('Enter');
    // Nothing inside Garden is selected, so Open returns the folder being shown.
    await page.getByRole('button', { name: 'Open', exact: true }).click();
    expect(await answer).toEqual({ canceled: false, filePaths: [join(folder, 'Projects/Garden')] });
  });

  it('offers only the wanted kinds of file', async () => {
    const { page, answer } = await ask(`showOpenDialog(window, { defaultPath: ${projects()}, filters: [{ name: 'Text', extensions: ['md'] }] })`);
    // Its window may be gone before the click is answered.
    const chosen = page.getByRole('option', { name: 'plan.md' }).dblclick();
    chosen.catch(() => undefined);
    expect(await answer).toEqual({ canceled: false, filePaths: [join(folder, 'Projects/plan.md')] });
  });

  it('asks before it replaces a file', async () => {
    const { page, answer } = await ask(`showSaveDialog(window, { defaultPath: ${JSON.stringify(join(folder, 'Projects/plan.md'))} })`);
    await page.getByRole('option', { name: 'plan.md' }).waitFor();
    // The name is already filled in from `defaultPath`, so Enter at once runs into the existing
    // file. Keep it returns to the dialog, where another name can be given.
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: 'Keep it' }).click();
    await page.getByLabel('Name', { exact: true }).fill('plan 2.md');
    await page.keyboard.press('Enter').catch(() => undefined);
    expect(await answer).toEqual({ canceled: false, filePath: join(folder, 'Projects/plan 2.md') });
  });

  it('is cancelled by Escape, and by closing its window', async () => {
    const first = await ask(`showOpenDialog(window, {})`);
    await first.page.getByRole('button', { name: 'Cancel' }).waitFor();
    await first.page.keyboard.press('Escape').catch(() => undefined);
    expect(await first.answer).toEqual({ canceled: true, filePaths: [] });
    const second = await ask(`showMessageBox(window, { message: 'Leave?', buttons: ['Leave', 'Cancel'] })`);
    await second.page.close();
    // Closing the window counts as Cancel, which is index 1 here.
    expect(await second.answer).toMatchObject({ response: 1 });
  });
});

it('keeps text on the clipboard, which pages can not read', async () => {
  await app.main(`await clipboard.writeText('copied – ü')`);
  expect(await app.main('return clipboard.readText()')).toBe('copied – ü');
  // The rejection is turned into its name inside the page, so that it arrives as a plain string to
  // compare.
  expect(await app.page(`return navigator.clipboard.readText().catch((error) => error.name)`)).toBe('NotAllowedError');
});

it('encrypts with a key that outlives the application', async () => {
  const bytes = await app.main(`return safeStorage.encryptString('key').toString('base64')`);
  // Latin-1 maps each byte to one character, so a readable `key` anywhere in the encrypted bytes
  // would be found.
  expect(Buffer.from(bytes, 'base64').toString('latin1')).not.toContain('key');
  expect(await app.main(`return safeStorage.decryptString(Buffer.from('${bytes}', 'base64'))`)).toBe('key');
});

it('opens addresses and files through the desktop, with words that can not be options', async () => {
  const tools = mkdtempSync(join(app.home, 'tools-'));
  const log = join(tools, 'log');
  writeFileSync(join(tools, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$#" "$1" >> '${log}'\ncase "$1" in *bad*) exit 4;; esac\n`, { mode: 0o755 });
  const note = join(folder, 'a $(id) b.txt');
  writeFileSync(note, '');
  await app.main(`process.env.PATH = ${JSON.stringify(tools)} + ':' + process.env.PATH; await shell.openExternal('https://example.com/a b?c=$(id)')`);
  expect(await app.main(`return shell.openPath(${JSON.stringify(note)})`)).toBe('');
  // Two lines per call: one argument each time, the space in the address encoded as `%20`, and
  // `$(id)` still literal, so no shell has expanded it.
  expect(readFileSync(log, 'utf8').trim().split('\n')).toEqual(['1', 'https://example.com/a%20b?c=$(id)', '1', note]);
  // `openPath` reports failure as text and success as an empty string, while `openExternal`
  // rejects.
  expect(await app.main(`return shell.openPath('/not/there')`)).toContain('ENOENT');
  await expect(app.main(`await shell.openExternal('mailto:bad@example.com')`)).rejects.toThrow('code 4');
  await expect(app.main(`await shell.openExternal('--help')`)).rejects.toThrow();
});

it('registers itself for links of its scheme', async () => {
  // The expected result depends on whether this machine has `xdg-mime`; the desktop entry is read
  // in either case.
  const known = spawnSync('xdg-mime', ['--version']).status === 0;
  expect(await app.main(`return app.setAsDefaultProtocolClient('av-test')`)).toBe(known);
  const entry = readFileSync(join(folder, '.local/share/applications/av-test-handler.desktop'), 'utf8');
  // The entry must start the program with the script and the application folder, each in quotes;
  // `%u` is where the desktop puts the link.
  expect(entry).toMatch(/^Exec="[^"]+" "[^"]+run\.mjs" "[^"]+test-app" %u$/m);
});
