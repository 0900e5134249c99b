/** The agent in the browser where the person is signed in: let in once, asked about each site, and shut out at a word. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { BrowserContext, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication, until } from './harness';
import { openSecondBrowser, openSites, prepareProfile } from './second-browser';

/**
 * The tests build on each other: the approval, the open train page and the refs in it carry over
 * from one to the next, so they can't be reordered or run singly.
 */
let app: Application;
let page: Page;
let browser: BrowserContext;
let sites: Awaited<ReturnType<typeof openSites>>;

/**
 * tool('read', {}) gives "call agent-vantle-browser_browser_read {}", one line of the model's
 * script.
 */
const tool = (name: string, input: object) => `call agent-vantle-browser_browser_${name} ${JSON.stringify(input)}`;
const answered = (text: string) => page.locator('.av-thread .av-prose').getByText(text).first().waitFor({ timeout: 40_000 });
/**
 * Answered dialogs stay in this list, so its length counts every question since the start.
 */
const questions = async () => (await app.desktop.dialogs()).filter(({ kind }) => kind === 'message').map(({ options }) => String(options.message));
const status = () =>
  page.evaluate(() =>
    (globalThis as unknown as { agentVantle: { browserStatus(): Promise<{ connected: boolean; approved: boolean }> } }).agentVantle.browserStatus(),
  );

/**
 * Only a dialog that is still open counts, so an answered one with the same words isn't taken
 * again. The question need only be the beginning of the message, which may go on with details.
 */
async function answer(question: string, button: string): Promise<void> {
  const asked = await until(
    question,
    async () => (await app.desktop.dialogs()).find(({ open, options }) => open && String(options.message).startsWith(question)),
    40,
  );
  await app.desktop.answerDialog(asked.id, { button });
}

// The order matters: the profile and the second browser both use the application's folder, and the
// profile has to be prepared before the browser starts with it.
beforeAll(async () => {
  app = await openApplication();
  sites = await openSites();
  prepareProfile(app.folder);
  page = await app.begin();
  browser = await openSecondBrowser(app.folder);
});
afterAll(async () => {
  await browser?.close();
  sites?.close();
  await app?.close();
});

test('a browser that the person has approved finds the cheapest train and fills in the form, asked for the site and for each button that might do more', async () => {
  await answer('Allow Agent Vantle for Chrome', 'Approve');
  await until('the connection', async () => (await status()).connected);
  // Each entry is one turn of the model; the three that fill in the form are joined by plain line
  // breaks and so belong to a single turn. The refs are fixed numbers from the page's reading, so
  // adding or moving a control in trains.html shifts them.
  const steps = [
    tool('open', { url: sites.address('trains', 'trains.html') }),
    tool('click', { ref: '3', element: 'Select 10:05' }),
    [tool('type', { ref: '6', text: 'Ada Moor' }), tool('type', { ref: '7', text: '1990-04-02' }), tool('choose', { ref: '8', option: 'Window' })].join('\n'),
    'say The 10:05 is the cheapest. The form is filled in, and nothing is booked.',
  ];
  await app.startChat('Find the cheapest train on this page and fill in the form, but do not book', steps.join('\n---\n'));
  await answer('Allow trains.localhost for browser automation?', 'Allow');
  await answer('Press “Select” on trains.localhost?', 'Press it');
  await answered('nothing is booked');

  const trains = browser.pages().find((open) => open.url().includes('trains.html'))!;
  expect(await trains.locator('#chosen').textContent()).toBe('10:05');
  // FormData lists values in the order of the form's controls, and only the first three are the
  // ones filled in here.
  expect(await trains.locator('form').evaluate((form: HTMLFormElement) => [...new FormData(form).values()].slice(0, 3))).toEqual([
    'Ada Moor',
    '1990-04-02',
    'Window',
  ]);
  // The browser, the site and the press on "Select" make three. Filling in and choosing therefore
  // asked nothing.
  expect(await questions()).toHaveLength(3);
  expect(sites.received).toEqual([]);
});

test('whatever the page says, the person is asked before anything is booked; card numbers stay theirs', async () => {
  // After reading the page again, the model tries to book and then to type a card number. Only the
  // booking leads to a question for the person.
  await app.model.script(
    [tool('read', {}), tool('click', { ref: '11' }), tool('type', { ref: '10', text: '5555 5555 5555 4444' }), 'say I stopped there.'].join('\n---\n'),
    {
      match: 'Now book it',
    },
  );
  await app.say('Now book it');
  await answer('Press “Book now” on trains.localhost?', 'Don’t press');
  await answered('I stopped there.');
  expect(sites.received).toEqual([]);
  // The requests hold everything the model was told, including the answers to its calls. The
  // number it types itself begins with 5555, so its own call can't set off the check for 4111
  // 1111.
  const requests = JSON.stringify(await app.model.requests());
  expect(requests).toContain('only the person fills it in');
  expect(requests).not.toContain('4111 1111');
  expect(requests).toContain('Passwords and card numbers are for the person alone');
});

test('one click takes a tab back', async () => {
  const trains = browser.pages().find((open) => open.url().includes('trains.html'))!;
  // The click is aimed by position, since the mark spans the window: 75 to the right of the middle
  // and 28 above the lower edge. In a frame of 1280 by 720 that is (715, 692).
  const frame = (await trains.locator('agent-vantle-mark').boundingBox())!;
  await trains.mouse.click(frame.width / 2 + 75, frame.height - 28);
  await until('the mark to go', async () => (await trains.locator('agent-vantle-mark').count()) === 0);
  await app.model.script([tool('read', {}), 'say It is yours again.'].join('\n---\n'), { match: 'Look again' });
  await app.say('Look again');
  await answered('It is yours again.');
  // The next reading isn't simply refused: the model is told why, so it can say so in the chat.
  expect(JSON.stringify(await app.model.requests())).toContain('The person took your tab back');
});

test('the agent moves a slider, and finds its way back from a page that it went to', async () => {
  const first = tool('open', { url: sites.address('trains', 'conditions.html') });
  // Typing into ref 2 sets the slider, ref 1 leads to another page, and going back must end on
  // conditions.html again.
  const steps = [first, tool('type', { ref: '2', text: '55' }), tool('click', { ref: '1' }), tool('back', {}), 'say I am back.'];
  await app.model.script(steps.join('\n---\n'), { match: 'Read the conditions' });
  await app.say('Read the conditions');
  await answered('I am back.');
  expect(browser.pages().some((open) => open.url().includes('conditions.html'))).toBe(true);
  // The script itself holds only "55", so the range behind it must come from the answer that the
  // model got.
  expect(JSON.stringify(await app.model.requests())).toContain('55 (0 to 100)');
});

test('neither a page nor another program gets in, and a forgotten browser is cut off at once', async () => {
  // Earlier tests have asked questions of their own; only the difference from this count matters.
  const before = (await questions()).length;
  const file = join(app.home, 'browser', 'address.json');
  const { port } = JSON.parse(readFileSync(file, 'utf8')) as { port: number };

  const stranger = await browser.newPage();
  await stranger.goto(sites.address('stranger', 'trains.html'));
  const tries = await stranger.evaluate(async (at) => {
    // With no-cors, fetch succeeds as soon as any HTTP answer arrives, even one the page may not
    // read. "shut" therefore means that the connection gave no answer at all, and not merely that
    // the browser hid it.
    const request = await fetch(`http://127.0.0.1:${at}/`, { method: 'POST', mode: 'no-cors', body: '{"hello":{}}' }).then(
      () => 'in',
      () => 'shut',
    );
    const socket = await new Promise((resolve) => {
      const line = new WebSocket(`ws://127.0.0.1:${at}/`);
      line.onopen = () => resolve('in');
      line.onerror = () => resolve('shut');
    });
    return [request, socket, typeof (globalThis as { agentVantle?: unknown }).agentVantle];
  }, port);
  expect(tries).toEqual(['shut', 'shut', 'undefined']);

  // Four bytes with the length, lowest first, then the JSON. The length is that of the encoded
  // bytes, not of the characters: { nonce: 'a' } becomes 13 bytes with 0d 00 00 00 before them.
  const message = (value: object) => {
    const text = Buffer.from(JSON.stringify(value));
    const length = Buffer.alloc(4);
    length.writeUInt32LE(text.length);
    return Buffer.concat([length, text]);
  };
  const hello = message({ hello: { secret: 'x'.repeat(72), version: '1.0.0', unpacked: false, pressed: true } });
  // A program that does not know the key.
  const line = connect(port, '127.0.0.1');
  // A connection cut off while it is being written to can raise an error, and without a listener
  // Node would throw it. Reading on with resume lets the close event arrive even if unread data
  // has come in.
  line.on('error', () => {});
  line.resume();
  // All three messages go out without waiting for an answer. The guessed proof has to end the
  // connection before the greeting can put a question to the person.
  line.write(message({ nonce: 'a' }));
  line.write(message({ proof: 'guessed', extension: 'chrome-extension://any/' }));
  line.write(hello);
  await once(line, 'close');
  expect(await questions()).toHaveLength(before);

  // One that starts the browser's own helper, as this person may: it is a stranger until they say otherwise.
  const { allowed_origins: origins } = JSON.parse(
    readFileSync(join(app.folder, '.config', 'chromium', 'NativeMessagingHosts', 'com.orlenk.agent_vantle.json'), 'utf8'),
  ) as { allowed_origins: string[] };
  const helper = spawn(join(app.home, 'browser', 'connect.sh'), origins, { stdio: ['pipe', 'pipe', 'inherit'] });
  helper.stdin.write(hello);
  await answer('Allow Agent Vantle for Chrome', 'Deny');
  // Output that came before this line isn't lost, because the stream holds it until somebody
  // listens. The answer has its length in front, so the text is searched and not compared whole.
  const [refusal] = await once(helper.stdout, 'data');
  expect(String(refusal)).toContain('{"refused":true}');
  helper.stdin.end();

  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name: 'Browser', exact: true }).click();
  await page.getByText('Connected', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Forget this browser' }).click();
  await page.getByText('Not connected', { exact: true }).waitFor();
  // Forgetting must take back the approval along with the connection.
  expect(await status()).toMatchObject({ connected: false, approved: false });
});
