/** Two computers of one account, each with a screen of its own. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { HostApi } from '@agent-vantle/contract';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { virtualDisplay } from '../scripts/display.mjs';
import { type Application, openApplication, until } from './harness';

/**
 * Only a type for this file: the functions given to evaluate run in the application's page, where
 * this global exists.
 */
declare const agentVantle: HostApi;

/**
 * Starting the displays changes DISPLAY for this whole process, so the first value is kept and put
 * back at the end.
 */
const ownScreen = process.env.DISPLAY;
const displays: { close(): void }[] = [];
let watched: Application;
let other: Application;

/**
 * virtualDisplay leaves the name of the new display in process.env.DISPLAY, where it is read back.
 * The old value is removed first so that it can't be taken for the new one. As both calls go
 * through the same variable, they must run one after the other.
 */
async function ownDisplay(): Promise<string> {
  delete process.env.DISPLAY;
  const display = await virtualDisplay();
  if (!display) throw new Error('Two computers need two virtual displays.');
  displays.push(display);
  return process.env.DISPLAY!;
}

beforeAll(async () => {
  // This one starts first because the other uses its service; that is what puts the two in one
  // account.
  watched = await openApplication({ env: { DISPLAY: await ownDisplay(), AV_TEST_CONTROL: '1' } });
  other = await openApplication({ env: { DISPLAY: await ownDisplay() }, shared: watched.service });
  await Promise.all([watched.begin(), other.begin()]);
});
afterAll(async () => {
  // The reverse of the start: first the application that borrows the service, then its owner, then
  // the displays they were drawn on.
  await other?.close();
  await watched?.close();
  for (const display of displays) display.close();
  // Assigning undefined to an environment variable stores the word "undefined", so a variable that
  // was not set before is deleted.
  if (ownScreen) process.env.DISPLAY = ownScreen;
  else delete process.env.DISPLAY;
});

/**
 * Works from the chat and from the settings alike: the shortcut is pressed only if the settings
 * are not on screen yet.
 */
async function openRemotePage({ page }: Application): Promise<void> {
  if (!(await page.locator('#settings-main').isVisible())) await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name: 'Remote access', exact: true }).click();
}

/**
 * Asked anew each time, since windows come and go and the other computer is restarted in the last
 * test.
 */
const windows = () =>
  other.page
    .context()
    .pages()
    .filter((page) => page.url().includes('remote-view'));

/** The window that appears once the computer is in the list and chosen there. */
async function choose(computer: Locator, refresh: Locator): Promise<Page> {
  // Earlier windows may still be open, so the new one is recognised by not being in this list.
  const before = windows();
  await until('the computer in the list', async () => {
    if (await computer.isVisible()) return true;
    // The short limit keeps the round going: if the refresh button can't be clicked in half a
    // second, the list is looked at again.
    await refresh.click({ timeout: 500 }).catch(() => {}); // not there yet
    return false;
  });
  await computer.dblclick(); // an impatient person gets one window too
  const shown = await until('the window', () => windows().find((page) => !before.includes(page)));
  // Whether it may close is the application's to answer.
  shown.on('dialog', () => {});
  return shown;
}

async function view(): Promise<Page> {
  await openRemotePage(other);
  return choose(other.page.getByRole('button', { name: /^View: / }), other.page.getByRole('button', { name: 'Refresh' }));
}

/**
 * The same choice by another way, through the menu above the chat. It starts with "Back to chat",
 * so the other computer must be showing its settings.
 */
async function viewFromTopBar(): Promise<Page> {
  const { page } = other;
  await page.getByRole('button', { name: 'Back to chat' }).click();
  await page.getByRole('button', { name: 'Remote access', exact: true }).click();
  return choose(page.getByRole('menuitem', { name: /^Computer / }), page.getByRole('menuitem', { name: 'Refresh' }));
}

/**
 * Gives the name of the computer that is watching, or null when there is none. Tests for the end
 * compare with null exactly, so missing settings, which give undefined, don't pass for it.
 */
const viewer = () => watched.page.evaluate(() => agentVantle.remoteSettings()).then((settings) => settings?.viewing);
const status = (page: Page) => page.locator('#status');

/** Clicks where a point of the watched screen lies in the window that shows it. */
async function clickOn(shown: Page, x: number, y: number): Promise<void> {
  const picture = shown.locator('#picture');
  // A video has a width of 0 until its first frame has arrived, and no scale could be worked out
  // from that.
  const { width, height } = await until('a picture', () =>
    picture.evaluate((video: HTMLVideoElement) => (video.videoWidth > 0 ? { width: video.videoWidth, height: video.videoHeight } : null)),
  );
  const box = (await picture.boundingBox())!;
  // The picture keeps its proportions and is centred, with bars on two sides. For 1600 by 900 in a
  // box of 800 by 600 the scale is 0.5 and the picture 450 high, leaving 75 above it; the point
  // (960, 34) then lies at (480, 92) in the box.
  const scale = Math.min(box.width / width, box.height / height);
  await shown.mouse.click(box.x + (box.width - width * scale) / 2 + x * scale, box.y + (box.height - height * scale) / 2 + y * scale);
}

/** How bright the picture is in its middle, from 0 to 255. */
const brightness = (page: Page) =>
  page.locator('#picture').evaluate((video: HTMLVideoElement) => {
    const canvas = document.createElement('canvas');
    // The frame is drawn down to a single pixel, and the red value of that pixel stands for its
    // brightness.
    canvas.width = canvas.height = 1;
    const context = canvas.getContext('2d')!;
    context.drawImage(video, 0, 0, 1, 1);
    return context.getImageData(0, 0, 1, 1).data[0]!;
  });

test('a computer is watched by one other at a time, and not without its leave', async () => {
  await openRemotePage(watched);
  await watched.page.getByRole('switch', { name: 'Allow my other computers to view this one' }).click();
  const shown = await view();
  await status(shown).waitFor({ state: 'hidden' });
  // The limits, above 150 for light and below 100 for dark, lie apart, so one middling picture
  // can't meet both.
  await until('a bright picture', async () => (await brightness(shown)) > 150);
  await watched.page.evaluate(() => agentVantle.themeSet({ appearance: 'dark' }));
  await watched.page.evaluate(() => {
    document.documentElement.dataset.theme = 'dark';
  });
  await until('the picture to follow', async () => (await brightness(shown)) < 100);
  expect(await viewer()).toMatch(/^Computer /);
  await shown.getByText('This computer allows viewing only.').waitFor();
  expect(await shown.getByRole('button', { name: 'Control' }).isVisible()).toBe(false);

  // The first window stays open while the second one tries, and afterwards the first must still
  // show its picture, with no status over it.
  const late = await view();
  await late.getByText('Someone is already viewing this computer.').waitFor();
  await late.getByRole('button', { name: 'Disconnect' }).click();
  expect(await status(shown).isVisible()).toBe(false);

  // The same switch once more, now turning the leave off. That ends the viewing, but the window
  // stays until it is closed.
  await watched.page.getByRole('switch', { name: 'Allow my other computers to view this one' }).click();
  await until('the end', async () => (await viewer()) === null);
  await shown.getByRole('button', { name: 'Disconnect' }).click();
  await until('the windows to close', () => windows().length === 0);
});

test('a computer that allows it is used from the other one, until its person ends that', async () => {
  // The previous test turned viewing off, so it is allowed again here together with control.
  await watched.page.evaluate(() => agentVantle.remoteSetSettings({ host: true, control: true }));
  await watched.page.getByRole('button', { name: 'Back to chat' }).click();
  const shown = await viewFromTopBar();
  // The settings of the viewing computer hold the text field into which the copied words are
  // pasted further down.
  await openRemotePage(other);

  await shown.getByRole('button', { name: 'Control' }).click();
  const place = (await watched.composer().boundingBox())!;
  // Turns positions within the page into positions on the screen. A window at (100, 50) that is
  // 1200 by 800 outside and 1200 by 760 inside has its page's corner at (100, 90). All of the
  // difference is counted at the left and the top.
  const corner = await watched.page.evaluate(() => ({ x: window.screenX + outerWidth - innerWidth, y: window.screenY + outerHeight - innerHeight }));
  await clickOn(shown, corner.x + place.x + 40, corner.y + place.y + place.height / 2);
  await shown.keyboard.type('remote words');
  await until('the words', async () => (await watched.composer().inputValue()) === 'remote words');
  await shown.keyboard.press('Control+KeyA');
  await shown.keyboard.press('Control+KeyC');
  const name = other.page.getByRole('textbox', { name: 'Name of this computer' });
  // The clipboard arrives with a delay, so pasting is tried again and again. Selecting everything
  // first makes each try replace the last one instead of adding to it.
  await until('what was copied there to be here', async () => {
    await name.press('Control+KeyA');
    await name.press('Control+KeyV');
    return (await name.inputValue()) === 'remote words';
  });

  const bytes = Buffer.alloc(200_000, 'remote');
  const received = (file: string) => join(watched.folder, 'Downloads', 'Agent Vantle remote', file);
  // The same file is sent twice. The second must get a name of its own beside the first, while the
  // sender's message keeps the original name.
  for (const file of ['report.pdf', 'report (2).pdf']) {
    await shown.locator('#files').setInputFiles({ name: 'report.pdf', mimeType: 'application/pdf', buffer: bytes });
    // A file that is still being written exists already but differs in content, so the wait goes
    // on until all 200,000 bytes match.
    await until(file, () => existsSync(received(file)) && readFileSync(received(file)).equals(bytes));
    await shown.getByText('Sent report.pdf.').waitFor();
  }

  await watched.model.script('call shell {"command": "touch made-remotely"}\n---\nsay Made it.', { match: 'remote words' });
  // Control is given up first, so the approval below is pressed in the viewing window itself and
  // not through the watched screen.
  await shown.getByRole('button', { name: 'Stop control' }).click();
  await watched.startChat('remote words');
  await shown.getByRole('heading', { name: 'Needs you' }).waitFor();
  await shown.locator('pre').getByText('touch made-remotely').waitFor();
  // What is pressed before it can have been read doesn't count.
  await shown.getByRole('button', { name: /^Allow: / }).click({ delay: 700 });
  await watched.page.getByText('Made it.').waitFor();

  await shown.getByRole('button', { name: 'Control' }).click();
  // Only control is named in the change. Viewing has to go on, and the window must offer neither
  // "Control" nor "Stop control", which the pattern covers together.
  await watched.page.evaluate(() => agentVantle.remoteSetSettings({ control: false }));
  await shown.getByText('This computer allows viewing only.').waitFor();
  expect(await shown.getByRole('button', { name: /control/i }).isVisible()).toBe(false);
  await watched.page.evaluate(() => agentVantle.remoteSetSettings({ control: true }));

  // The bar stands in the middle of the screen's upper edge, its button at the right.
  await shown.getByRole('button', { name: 'Control' }).click();
  // This is the point (960, 34) of the watched screen. The click travels through the connection it
  // ends, so control has to be on at this moment.
  await clickOn(shown, 1600 / 2 + 160, 8 + 26);
  await shown.getByText('The other computer ended the connection.').waitFor();
  await until('the bar to go', async () => (await viewer()) === null);
});

test('once the viewer signs out, or the account refuses the key, nobody watches any more', async () => {
  // Makes sure that somebody is watching before it ends that; otherwise the check for nobody would
  // pass at once. Afterwards both sides must have noticed: the watched one has no viewer, and the
  // other has no window left.
  async function watchUntil(end: () => Promise<unknown>): Promise<void> {
    await openRemotePage(other);
    const shown = await view();
    await status(shown).waitFor({ state: 'hidden' });
    await until('a viewer', viewer);
    await end();
    await until('both ends to close', async () => (await viewer()) === null && windows().length === 0, 10);
  }
  await watchUntil(() => other.page.evaluate(() => agentVantle.accountSignOut({ removeData: false })));
  // Signing out leaves the other computer without an account, so it is restarted and signed in
  // again before it can watch a second time.
  await other.quit();
  await other.start();
  await other.signIn();
  // The key is refused at the watched computer's model service, which the other one shares.
  await watchUntil(() => watched.model.revoke('paid'));
});
