/** Speaking to the application: a speech file is the microphone, and everything it reaches is real. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findProgram } from '@agent-vantle/system/programs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Application, openApplication } from './harness';

/**
 * The tests compare what was recognised with this text letter by letter, so it is written as the
 * recogniser gives it: lower case and without punctuation.
 */
const SPOKEN = 'what is the weather like in london today';
/**
 * A path in the environment wins; otherwise the first of these names that is found on this
 * computer is taken.
 */
const chromium =
  process.env.AV_CHROMIUM ?? ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'].map((name) => findProgram(name)).find(Boolean);
/** Debian's packages flite, sox, pocketsphinx and pocketsphinx-en-us. */
const canSpeak = Boolean(chromium) && ['flite', 'sox', 'pocketsphinx_continuous'].every((name) => findProgram(name));
if (!canSpeak) console.log('skipped: speaking to the application needs flite, sox and pocketsphinx');

/** The question, then ten seconds of silence, as the microphone hears it over and over. */
function recordQuestion(file: string): void {
  // The name does not end in .wav, which is why sox is told the type of its input below.
  const spoken = `${file}.spoken`;
  execFileSync('flite', ['-voice', 'rms', '-t', SPOKEN, '-o', spoken]);
  // Gives 48 kHz, one channel and 16 bits, with the peak at -6 dB. Half a second of silence goes
  // before the words and ten seconds after them, which leaves the tests time to act before the
  // question comes round again.
  execFileSync('sox', ['-t', 'wav', spoken, '-r', '48000', '-c', '1', '-b', '16', file, 'norm', '-6', 'pad', '0.5', '10']);
}

describe.runIf(canSpeak)('speaking', () => {
  let folder: string;
  let app: Application;
  let page: Page;

  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const typed = () => app.composer().inputValue();
  /** What became of every microphone that the page has opened. */
  const microphones = () => page.evaluate(() => (globalThis as unknown as { opened: MediaStreamTrack[] }).opened.map(({ readyState }) => readyState));
  // Wraps getUserMedia so that each track it hands out can be looked at later. The wrapper and its
  // list belong to the loaded document, so a page that comes after a restart has to be wrapped
  // again.
  const watchMicrophones = () =>
    page.evaluate(() => {
      const devices = navigator.mediaDevices;
      const open = devices.getUserMedia;
      const opened: MediaStreamTrack[] = [];
      const value = async (wish: MediaStreamConstraints) => {
        // Called on `devices`, because the browser's method throws when it is taken from its
        // object.
        const stream = await open.call(devices, wish);
        opened.push(...stream.getTracks());
        return stream;
      };
      // Sets a property on the object itself, which hides the method that it inherits.
      Object.defineProperty(devices, 'getUserMedia', { value });
      Object.assign(globalThis, { opened });
    });
  /** As the window's own close button: the application goes on behind it. */
  const closeWindow = () => page.close({ runBeforeUnload: true });
  const reopenWindow = () => app.desktop.secondLaunch([]);

  // The order matters: the recording must exist before the browser that plays it starts, and the
  // microphones must be watched before a test opens one.
  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'voice-'));
    const question = join(folder, 'question.wav');
    recordQuestion(question);
    const browser = join(folder, 'chromium');
    // The application is given this script as its browser. It passes on the arguments it gets and
    // adds the two that put the recording in place of a microphone.
    writeFileSync(browser, `#!/bin/sh\nexec '${chromium}' "$@" --use-fake-device-for-media-stream --use-file-for-fake-audio-capture='${question}'\n`, {
      mode: 0o755,
    });
    app = await openApplication({ env: { AV_CHROMIUM: browser } });
    page = await app.begin();
    await watchMicrophones();
  });
  afterAll(async () => {
    // If the preparation failed early there is no application yet, and the folder still has to go.
    await app?.close();
    rmSync(folder, { recursive: true, force: true });
  });

  test('what is said follows what was typed, and is never sent by itself', async () => {
    // This text ends with a space and gets no second one, while "Only this" further down gets the
    // space it lacks.
    await app.composer().fill('Tell me, ');
    await button('Dictate').click();
    await expect.poll(typed, { timeout: 30_000 }).toBe(`Tell me, ${SPOKEN}`);
    await button('Done').click();
    await button('Dictate').waitFor();
    expect(await typed()).toBe(`Tell me, ${SPOKEN}`);

    await app.composer().fill('Only this');
    await button('Dictate').click();
    await expect.poll(typed, { timeout: 30_000 }).toBe(`Only this ${SPOKEN}`);
    await button('Cancel').click();
    // Cancelling takes back the spoken words alone; what was typed before them stays.
    await expect.poll(typed).toBe('Only this');
    // Two dictations opened one track each, and both have let go of it, whether ended by Done or
    // by Cancel.
    expect(await microphones()).toEqual(['ended', 'ended']);
    // Counted at once, without waiting: neither way of ending may have sent a message.
    expect(await page.locator('.av-bubble').count()).toBe(0);
    await expect.poll(() => readdirSync(join(app.home, 'dictation', 'recordings'))).toEqual([]);
  });

  test('a closed window hears nothing, and keeps the words it has', async () => {
    await app.composer().fill('');
    await button('Dictate').click();
    await expect.poll(typed, { timeout: 30_000 }).toBe(SPOKEN);
    await closeWindow();
    // The page still answers after its window is closed. The list also holds the tracks of the
    // test before, so only the last one counts.
    await expect.poll(async () => (await microphones()).at(-1)).toBe('ended');
    await reopenWindow();
    await button('Dictate').waitFor();
    expect(await typed()).toBe(SPOKEN);
    await app.composer().fill('');
  });

  test('a message that is sent while it is spoken takes the last words along', async () => {
    await app.startChat('Listen', 'say I do.');
    const thread = page.locator('.av-thread');
    await thread.getByText('I do.').waitFor();
    // This answer is tied to a word of the question, so it comes only if the speech was recognised
    // and sent.
    await app.model.script('say So it is.', { match: 'london' });
    await app.composer().fill('Hear:');
    await button('Dictate').click();
    await button('Done').waitFor();
    // By now all is said, and only its beginning is written.
    await new Promise((resolve) => setTimeout(resolve, 4500));
    // Enter is pressed without Done, so sending has to finish the dictation itself and wait for
    // the words not yet written.
    await app.composer().press('Enter');
    await thread.getByText(`Hear: ${SPOKEN}`, { exact: true }).waitFor();
    // Words that are recognised late must not land in the emptied composer.
    expect(await typed()).toBe('');
  });

  test('a call answers a spoken question, and its words stand in the chat, also after a restart', async () => {
    await app.startChat('Talk with me', 'say Gladly.');
    // A function and not a fixed locator, because the restart below gives `page` a new value.
    const thread = () => page.locator('.av-thread');
    await thread().getByText('Gladly.').waitFor();
    await app.model.script('say It rains there.', { match: 'london' });
    await button('Talk with Agent Vantle').click();
    const call = page.getByRole('dialog', { name: 'Voice call with Agent Vantle' });
    await call.getByText('Live', { exact: true }).waitFor();
    await button('Transcript').click();
    await call.getByText(`You: ${SPOKEN}`).waitFor({ timeout: 30_000 });
    await call.getByText('Agent Vantle: It rains there.').waitFor();
    // The answer is being spoken when the call is ended, so the end also has to cut off speech
    // that is under way.
    await call.getByText('Speaking', { exact: true }).waitFor();
    // Playwright refuses to click when several elements match, and last() settles on one.
    await button('End the call').last().click();
    await call.getByText('The transcript is saved in your chat.').waitFor();
    await button('Back to the chat').click();
    await thread().getByText('It rains there.').waitFor();
    expect((await microphones()).at(-1)).toBe('ended');

    // What is found after this start can only come from what was stored, as the call and its page
    // are gone.
    await app.quit();
    page = await app.start();
    await page.locator('#av-sidebar').getByText('Talk with me', { exact: true }).click();
    await thread().getByText('It rains there.').waitFor();
    await thread().getByText(SPOKEN).waitFor();
  });

  test('what was said in a call that a quit cut off stands in its chat', async () => {
    await app.startChat('Keep every word', 'say Always.');
    await page.locator('.av-thread').getByText('Always.').waitFor();
    await button('Talk with Agent Vantle').click();
    await button('Transcript').click();
    await page.getByText(`You: ${SPOKEN}`).waitFor({ timeout: 30_000 });
    // The call is still open here, so its words have to be kept without the steps that an ordinary
    // end takes.
    await app.quit();
    page = await app.start();
    await page.locator('#av-sidebar').getByText('Keep every word', { exact: true }).click();
    // Waits before the count below, since count() takes the page as it is at that moment.
    await page.locator('.av-thread').getByText(SPOKEN).first().waitFor();
    expect(await page.locator('.av-thread').getByText(SPOKEN).count()).toBe(1);
  });

  test('a call ends with its window', async () => {
    // The test before restarted the application, so this page is not watched yet. Its list starts
    // empty, which is why exactly one "ended" is expected below.
    await watchMicrophones();
    await button('Talk with Agent Vantle').click();
    await page.getByText('Live', { exact: true }).waitFor();
    await closeWindow();
    await expect.poll(microphones).toEqual(['ended']);
    await reopenWindow();
    await page.getByText('The call ended because the window was closed.').waitFor();
  });
});
