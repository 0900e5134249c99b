/*
 * Tests the application from outside, as a process, a window and an account. The first group runs
 * the smoke script and reads its exit code and last line. The second drives one window through
 * sign-in, hiding, notices, links, a crash and quitting, with a small script in place of the
 * system's browser. The third changes between accounts in an application of its own. Within a
 * group the tests build on each other: the sign-in, the connected folder and the chats of earlier
 * tests are used by later ones, so their order matters.
 */
import { spawn } from 'node:child_process';
import { chmodSync, cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { root } from '../scripts/launch.mjs';
import { type Application, openApplication, until } from './harness';

/**
 * The tests below derive malformed links from this well-formed one; its conversation exists in the
 * service, as the last steps of the link test show.
 */
const LINK = 'agentvantle://open?conversation=5b1f0c3e-8a52-4d0e-9f27-3c6d2a9e71b4';

/** Every process that was started with this folder in its surroundings: the application's, the browser's, the engine's and theirs. */
function processesOf(folder: string): string[] {
  // Reads `/proc`, so it works on Linux only. Children inherit the environment, so a process that
  // has detached itself from its parent is still found.
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      // A process can end between the listing and the reading, and some files belong to other
      // users; either counts as not belonging.
      try {
        const belongs = ['cmdline', 'environ'].some((file) => readFileSync(`/proc/${pid}/${file}`, 'utf8').includes(folder));
        // The process name stands in brackets and may itself contain `) `, so only the piece after
        // the last one is used: `12 (a) b) S 1` gives `S 1`, which starts with the state. `Z`
        // marks a process that has ended and merely waits to be collected by its parent.
        const [state] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').slice(-1);
        // Arguments are separated by zero bytes in `/proc`; as spaces they give a readable line
        // that can be compared, such as `sleep 302`.
        return belongs && !state.startsWith('Z') ? [readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').slice(0, 200)] : [];
      } catch {
        return [];
      }
    });
}

describe('the smoke run', () => {
  const folder = mkdtempSync(join(tmpdir(), 'agent-vantle-engine-'));
  afterAll(() => rmSync(folder, { recursive: true, force: true }));

  function smoke(env: NodeJS.ProcessEnv): Promise<{ code: number | null; last: string | undefined }> {
    // The given variables come last and so win over inherited ones. Errors go straight to the
    // test's own output and are not part of the result.
    const run = spawn(process.execPath, [join(root, 'scripts/smoke.mjs')], { env: { ...process.env, ...env }, stdio: ['ignore', 'pipe', 'inherit'] });
    let output = '';
    run.stdout.on('data', (data) => (output += data));
    // Waits for `close` and not `exit`, because output may still be on its way when the process
    // has ended.
    return new Promise((resolve) => run.once('close', (code) => resolve({ code, last: output.trim().split('\n').at(-1) })));
  }

  test('says that the application starts', async () => {
    expect(await smoke({})).toEqual({ code: 0, last: 'SMOKE OK' });
  });

  test('fails with the reason when the engine is not the one of this release', async () => {
    const built = join(root, 'app/build/engine-vantle', `${process.platform}-${process.arch}`);
    // The whole build is copied, so that the manifest can be spoiled without touching the engine
    // that other tests use.
    cpSync(built, folder, { recursive: true });
    const [binary] = readdirSync(folder).filter((name) => name.startsWith('vantle-engine'));
    // Cut off in the middle, so the file exists but cannot be parsed.
    writeFileSync(join(folder, 'manifest.json'), '{ "platform": ');
    const answer = await smoke({ VANTLE_ENGINE_BIN: join(folder, binary) });
    expect(answer).toEqual({ code: 1, last: 'SMOKE FAIL: engine: The new engine has no readable manifest.' });
  });
});

describe('the window', () => {
  let app: Application;
  let page: Page;
  const outside = mkdtempSync(join(tmpdir(), 'agent-vantle-outside-'));
  // One address per line, in the order of the calls. The file appears with the first call, hence
  // the empty list before it.
  const opened = () => (existsSync(join(outside, 'opened')) ? readFileSync(join(outside, 'opened'), 'utf8').trim().split('\n') : []);
  // Asks anew at each call, so it can be polled for a change. Without a window of this title the
  // callers fail on reading its properties.
  const mainWindow = async () => (await app.desktop.windows()).find(({ title }) => title === 'Agent Vantle')!;
  // Closes as a person would, with the page's unload handlers run. Playwright does not wait for
  // the outcome in this mode, so callers poll for the hidden window.
  const close = () => page.close({ runBeforeUnload: true });

  beforeAll(async () => {
    // Stands in for the system's browser.
    writeFileSync(join(outside, 'xdg-open'), `#!/bin/sh\necho "$1" >> ${join(outside, 'opened')}\n`);
    // The script must be executable, and its folder come first in `PATH`, to be found ahead of a
    // real `xdg-open`.
    chmodSync(join(outside, 'xdg-open'), 0o755);
    app = await openApplication({ env: { PATH: `${outside}:${process.env.PATH}` } });
    // Nobody is signed in yet; the first test does that, and the others rely on it.
    page = await app.start();
  });
  afterAll(async () => {
    await app.close();
    rmSync(outside, { recursive: true, force: true });
  });

  test('a new person signs in on the page that opens, without a system browser or a warning', async () => {
    await page.getByRole('button', { name: 'Sign in with your browser' }).click();
    const approval = await until('the approval page', () =>
      page
        .context()
        .pages()
        .find((open) => open.url().startsWith(`${app.service.origin}/device?code=`)),
    );
    await approval.getByRole('button', { name: 'Approve' }).click();
    await approval.getByText('You are signed in').waitFor();
    await page.locator('#av-sidebar').waitFor();
    await until('the way back to the window', async () => (await mainWindow()).focused);
    // No earlier step opens a link, so an empty list means that the sign-in page did not go
    // through the system's browser.
    expect(opened()).toEqual([]);
    await approval.close();
  });

  test('closing hides the window; a second launch brings it back with its unsent words', async () => {
    // The answer has to be laid ready before the click that opens the dialog.
    await app.desktop.answerNextDialog({ paths: [app.project] });
    await page.locator('main').getByRole('button', { name: 'Connect a folder' }).click();
    await app.composer().fill('Half a thought about');
    await close();
    await until('the hidden window', async () => !(await mainWindow()).visible);

    // The second process must end with 0 by itself, leaving the first one to show its window.
    const second = app.launch();
    expect(await new Promise((resolve) => second.once('exit', resolve))).toBe(0);
    await until('the window', async () => (await mainWindow()).visible);
    expect(await app.composer().inputValue()).toBe('Half a thought about');
    await app.composer().fill('');
  });

  test('a click on a notice opens its chat, also from a hidden window', async () => {
    // The turn ends when the window is gone, however long that takes: who looks at it gets no notice.
    const command = { command: 'until [ -e ebb ]; do sleep 0.1; done', description: 'Wait for the ebb' };
    // The command loops until a file called `ebb` exists in the project, which lets the test
    // choose the moment at which the turn ends.
    await app.startChat('count the tides', `call shell ${JSON.stringify(command)}\n---\nsay The tides are counted.`);
    await page.getByRole('button', { name: 'Allow once' }).click();
    // Leaves the chat, so that the click on the notice has to find the way back to it.
    await page.getByRole('button', { name: 'New chat', exact: true }).click();
    await close();
    await until('the hidden window', async () => !(await mainWindow()).visible);
    writeFileSync(join(app.project, 'ebb'), '');
    const notice = await until('the notice', async () => (await app.desktop.notifications()).find(({ title }) => title === 'Agent Vantle finished'));
    await app.desktop.clickNotification(notice.id);
    await until('the window', async () => (await mainWindow()).visible);
    await page.getByText('The tides are counted.').first().waitFor();
  });

  test('the keyboard finds the folded search, and its way back from a question', async () => {
    // The selector is handed over as an argument because the function runs in the page, where the
    // test's variables do not exist.
    const focused = (selector: string) => until(selector, () => page.evaluate((wanted) => document.activeElement?.matches(wanted), selector), 5);
    await app.composer().press('Control+/');
    await page.keyboard.press('Control+k');
    await focused('#av-search');
    await page.locator('.av-chatrow__menu').first().press('Enter');
    // `End` goes to the last entry of the menu and `Enter` picks it, which must bring up the
    // question about deleting.
    for (const key of ['End', 'Enter']) await page.keyboard.press(key);
    await page.getByRole('dialog', { name: 'Delete this chat?' }).waitFor();
    await page.keyboard.press('Escape');
    await focused('.av-chatrow__menu');
  });

  test('links open outside or not at all, and the page can be led nowhere else', async () => {
    const address = page.url();
    await app.startChat('show me links', 'say See [the tides](https://example.com/tides?x=1&y=2) and [this computer](http://127.0.0.1:9/x).');
    await page.getByRole('link', { name: 'this computer' }).click();
    await page.getByRole('link', { name: 'the tides' }).click();
    for (const away of ['http://localhost:9/', 'file:///etc/passwd', 'https://example.com/away']) {
      // The timer lets `evaluate` return before the page tries to leave; otherwise the navigation
      // could cut off the call itself.
      await page.evaluate((target) => void setTimeout(() => location.assign(target)), away);
    }
    await until('the browser', () => opened().length > 1);
    // Five addresses were tried, two by link and three by script. Only the two with `https` at a
    // public name may arrive; the local ones and the file are dropped.
    expect(opened()).toEqual(['https://example.com/tides?x=1&y=2', 'https://example.com/away']);
    expect(page.url()).toBe(address);
    await page.getByText('See the tides').waitFor();
  });

  test('a page whose process dies comes back with its unsent words', async () => {
    await page.getByRole('button', { name: 'New chat', exact: true }).click();
    await app.composer().fill('Not lost');
    // The draft must have reached the storage before the crash, since nothing else survives the
    // page's process.
    await page.waitForFunction(() => JSON.stringify(localStorage).includes('Not lost'));
    const crashed = page.waitForEvent('crash');
    const devtools = await page.context().newCDPSession(page);
    // Not awaited, because the process that should answer is the one that dies; the error that may
    // follow is of no interest. The listener above is set up first so that the crash cannot be
    // missed.
    devtools.send('Page.crash').catch(() => {});
    await crashed;
    // Playwright cannot go on with a crashed page, so a new one takes its place.
    page = await app.reattach();
    await expect.poll(() => app.composer().inputValue()).toBe('Not lost');
    await app.composer().fill('');
  });

  test('a link to a web conversation seeds a new chat, in the running window and at a start', async () => {
    // These have an extra parameter, another action and an id of the wrong form. None may cause a
    // notice, so the two notices expected below belong to the unknown conversation alone.
    for (const wrong of [`${LINK}&run=1`, LINK.replace('open', 'delete'), 'agentvantle://open?conversation=1']) await app.desktop.openLink(wrong);
    const unknown = '00000000-0000-4000-8000-000000000000';
    await app.desktop.openLink(`agentvantle://open?conversation=${unknown}`);
    // The missing first letter lets the filter match both `Conversation` and `conversation`.
    const notices = async () => (await app.desktop.notifications()).map(({ body }) => body).filter((body) => body.includes('onversation'));
    await until('the refusal', async () => (await notices()).length === 2);
    expect(await notices()).toEqual([
      `Opening conversation ${unknown} from the web…`,
      `Conversation ${unknown} could not be opened. That conversation is not available on this account.`,
    ]);
    expect(await app.composer().inputValue()).toBe('');

    const second = app.launch([LINK]);
    expect(await new Promise((resolve) => second.once('exit', resolve))).toBe(0);
    await expect.poll(() => app.composer().inputValue()).toContain('You: Plan two days by the sea');
    // Emptied before the restart, so that the words found afterwards must come from the link given
    // at the start and not from a kept draft.
    await app.composer().fill('');
    await app.quit();
    page = await app.start([LINK]);
    await expect.poll(() => app.composer().inputValue()).toContain('You: Plan two days by the sea');
  });

  test('quitting in the middle of work ends every process of the run', async () => {
    // `setsid` puts the first `sleep` into a session of its own, out of reach of a signal to the
    // command's process group. It has to end with the rest all the same.
    await app.startChat('keep busy', `call shell {"command": "setsid sleep 301 & sleep 302"}`);
    await page.getByRole('button', { name: 'Allow once' }).click();
    await until('the command', () => processesOf(app.folder).some((command) => command.startsWith('sleep 302')));
    await app.quit();
    // The service belongs to the test.
    await expect.poll(() => processesOf(app.folder).filter((command) => !command.includes('service.mjs'))).toEqual([]);
  });
});

describe('the account', () => {
  let app: Application;
  let page: Page;
  // Matches the button by either of its labels, and is a function so that it uses the current
  // page.
  const footer = () => page.locator('#av-sidebar').getByRole('button', { name: /monthly allowance left|Account/ });

  beforeAll(async () => {
    app = await openApplication();
    page = await app.begin();
  });
  afterAll(() => app.close());

  // Needs somebody to be signed in, since the way out leads through the account button.
  async function changeTo(account: string): Promise<void> {
    await footer().click();
    await page.getByRole('menuitem', { name: 'Sign out' }).click();
    await app.signIn(account);
  }

  async function ask(text: string): Promise<void> {
    await page.getByRole('textbox', { name: 'Message Agent Vantle' }).fill(text);
    await page.keyboard.press('Enter');
    await page.getByRole('radio', { name: /folder itself/ }).check({ force: true });
    await page.getByRole('button', { name: 'Start chat' }).click();
  }

  // The flag `s` lets `.*` run across line breaks, as the name, plan and allowance may stand on
  // separate lines. The paid account comes last because the next test goes on with it.
  test.each([
    ['trial', /tess.*Free.*65% of monthly allowance left/s, true],
    ['free', /finn.*Free.*0% of monthly allowance left/s, false],
    ['blocked', /bea.*Flash.*0% of monthly allowance left/s, false],
    ['paid', /sam.*Plus.*88% of monthly allowance left/s, true],
  ])('of kind "%s" shows what is left of it, and works as far as that goes', async (account, shown, works) => {
    await changeTo(account);
    await expect.poll(() => footer().innerText()).toMatch(shown);
    // Another account's chats are not for these eyes.
    expect(
      await page
        .locator('#av-sidebar')
        .getByText(/^Greet/)
        .count(),
    ).toBe(0);
    // Leaves a chat behind whose name the next round looks for under another account, where it
    // must not be found.
    await ask(`Greet ${account}`);
    await page
      .getByText(works ? /built-in demonstration/ : 'Your allowance is used up')
      .first()
      .waitFor();
  });

  test('whose key is withdrawn asks to sign in again, and then has its chats back', async () => {
    // Written first: the window may notice by itself and show the sign-in.
    await app.composer().fill('Are you there?');
    // Withdrawn while the application still holds the key, so that sending the message is what
    // runs into the refusal.
    await app.model.revoke('paid');
    await page.keyboard.press('Enter');
    await page.getByText('You were signed out on this computer').waitFor();
    await app.signIn('paid');
    // The chat dates from the last round of the test above, so signing in again must not start
    // from an empty list.
    await page.locator('#av-sidebar').getByText('Greet paid').waitFor();
  });
});
