/** Whoever works by keyboard, or hears the window instead of seeing it, comes everywhere too. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication } from './harness';

/**
 * The checker is kept as source text, because it has to run inside the page and not in the test's
 * own process.
 */
const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');
/**
 * Only a type for the compiler: the value exists in the page once `faults` has put it there.
 */
declare const axe: typeof import('axe-core');

let app: Application;
let page: Page;

/**
 * The sign-in screens are gone by the time the tests run, so what is found there is gathered
 * during the setup and judged in the first test.
 */
const signInFaults: string[] = [];

beforeAll(async () => {
  app = await openApplication();
  page = await app.start();
  await page.emulateMedia({ reducedMotion: 'reduce' });
  signInFaults.push(...(await faults()));
  await page.getByRole('button', { name: 'Sign in with your browser' }).press('Enter');
  const code = page.getByRole('group', { name: /^Confirm this code/ });
  // Waits until the group itself has the focus, not just until it is shown.
  await code.and(page.locator(':focus')).waitFor();
  signInFaults.push(...(await faults()));
  await code.getByRole('button', { name: 'Cancel' }).press('Enter');
  await app.signIn();
  // The answer has to be ready before the button is pressed, since the press is what opens the
  // dialog.
  await app.desktop.answerNextDialog({ paths: [app.project] });
  await page.locator('main').getByRole('button', { name: 'Connect a folder' }).press('Enter');
  await app.composer().waitFor();
});
afterAll(() => app.close());

/** What is seriously wrong with the screen, in either theme. */
async function faults(): Promise<string[]> {
  // A newly loaded page has lost the checker, so its presence is tested each time instead of being
  // remembered.
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(checker);
  return page.evaluate(async () => {
    const found: string[] = [];
    for (const theme of ['light', 'dark']) {
      // The attribute is not put back afterwards, so the page is left in the dark theme unless the
      // app sets it again.
      document.documentElement.dataset.theme = theme;
      const { violations } = await axe.run(document, { resultTypes: ['violations'] });
      // One entry reads like `dark, color-contrast: .menu, .title`: the theme, the rule, and the
      // places where it is broken. Lesser impacts are passed over.
      for (const { id, impact, nodes } of violations)
        if (impact === 'serious' || impact === 'critical') found.push(`${theme}, ${id}: ${nodes.map(({ target }) => target.join(' ')).join(', ')}`);
    }
    return found;
  });
}

/**
 * The first of label, id and text that isn't empty counts, so an element with both a label and a
 * text is known by its label.
 */
const focused = () =>
  page.evaluate(() => document.activeElement?.getAttribute('aria-label') || document.activeElement?.id || document.activeElement?.textContent);

test('nothing serious is wrong with any screen or menu', async () => {
  // Results are gathered by screen and compared once at the end, so that one failure shows the
  // faults of all the screens and not just the first.
  const found: Record<string, string[]> = { 'sign-in': signInFaults, start: await faults() };
  // The list of openers is taken once, before any menu opens. Each menu is closed again before the
  // next opener is pressed.
  for (const opener of await page.locator('[aria-haspopup="menu"]:visible').all()) {
    await opener.press('Enter');
    found[`menu ${await opener.getAttribute('aria-label')}`] = await faults();
    await page.keyboard.press('Escape');
  }
  await page.keyboard.press('Control+,');
  // The focus may move a moment after the key, so it is polled here and not read once.
  await expect.poll(focused).toBe('Account');
  for (const name of await page.locator('.av-settings__nav button').allTextContents()) {
    await page.locator('.av-settings__nav').getByRole('button', { name, exact: true }).press('Enter');
    found[`settings ${name}`] = await faults();
  }
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Pick a design style' }).press('Enter');
  found.styles = await faults();
  await page.keyboard.press('Escape');
  // Closing has to give the focus back to the button that opened the list; otherwise someone at
  // the keyboard loses their place.
  await expect.poll(focused).toBe('Pick a design style');
  await page.getByRole('button', { name: 'Reverse engineer an app' }).press('Enter');
  found.dialog = await faults();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Talk with Agent Vantle' }).press('Enter');
  // The call is expected to fail here, and the screen that reports the failure is the one being
  // checked.
  await page.getByText('The call could not start').waitFor();
  found.call = await faults();
  await page.keyboard.press('Escape');
  await expect.poll(focused).toBe('Talk with Agent Vantle');
  expect(Object.entries(found).filter(([, faults]) => faults.length > 0)).toEqual([]);
});

test('a whole task is done by keyboard in the smallest window at twice its size, and is heard', async () => {
  const found: Record<string, string[]> = {};
  const call = (tool: string, input: object) => `call ${tool} ${JSON.stringify(input)}`;
  const asking = (question: string, ...labels: string[]) => ({ question, header: question, options: labels.map((label) => ({ label, description: label })) });
  const questions = [asking('Which coast?', 'North', 'South'), asking('Which month?', 'May', 'June')];
  // The model's part has three steps, divided by lines of `---`: it writes a file, asks two
  // questions, then says a closing sentence. The first step leads to the approval, the second to
  // the question form.
  const script = [call('write', { filePath: 'notes.md', content: '# Tides' }), call('question', { questions }), 'say The notes are ready.'];
  await app.model.script(script.join('\n---\n'), { match: 'Write notes' });
  // Being attached is enough, because a live region may be read out without being visible.
  const heard = (text: string) => page.locator('[aria-live="polite"]').getByText(text).waitFor({ state: 'attached', timeout: 30_000 });
  const tabTo = async (name: string) => {
    // Goes backwards, at most 20 steps, and presses nothing if the focus is already there. The
    // name is compared as a beginning and also becomes part of a pattern, so it must not hold
    // characters with a meaning there.
    for (let key = 0; key < 20 && !(await focused())?.startsWith(name); key++) await page.keyboard.press('Shift+Tab');
    expect(await focused()).toMatch(new RegExp(`^${name}`));
  };

  // A window of 900 by 600 shown at twice its size leaves 450 by 300 CSS pixels for the page.
  await page.setViewportSize({ width: 450, height: 300 });
  await app.composer().focus();
  await page.keyboard.type('Write notes about the tides');
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe('Start chat');
  await page.waitForTimeout(700); // the dialog takes no key that was meant for the message box
  await page.keyboard.press('Enter');
  await heard('Needs your approval: Create notes.md');
  // The button can be on the screen before it takes a press, so its being enabled is awaited too.
  await page.getByRole('button', { name: 'Allow once' }).and(page.locator(':enabled')).waitFor();
  const stop = await page.getByRole('button', { name: 'Stop' }).boundingBox();
  // The lower edge of Stop, and below it the right edge of the compact button, must lie within the
  // small window.
  expect(stop!.y + stop!.height).toBeLessThanOrEqual(300);
  const compact = await page.getByRole('button', { name: 'Compact conversation' }).boundingBox();
  expect(compact!.x + compact!.width).toBeLessThanOrEqual(450);
  await tabTo('Copy message');
  // Asks what lies at the middle of the focused element. Something covering it gives another
  // element, and a point outside the window gives null; both count as not seen.
  const isSeen = () =>
    page.evaluate(() => {
      const { x, y, width, height } = document.activeElement!.getBoundingClientRect();
      return document.activeElement!.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  await expect.poll(isSeen).toBe(true);
  // `tabTo` walks backwards from wherever the focus is, so it is first put back into the message
  // box.
  await app.composer().focus();
  found.approval = await faults();
  await tabTo('Allow once');
  await page.keyboard.press('Enter');

  await heard('Needs your input: Which coast?');
  await expect.poll(focused).toBe('av-prompt');
  const asked = page.getByRole('group', { name: 'Which coast?' }).getByText('Which coast?');
  // The same kind of probe, 9 pixels in from the title's upper left corner: the question must not
  // be covered or scrolled out of view.
  await expect
    .poll(() => asked.evaluate((title) => title.contains(document.elementFromPoint(title.getBoundingClientRect().x + 9, title.getBoundingClientRect().y + 9))))
    .toBe(true);
  found.question = await faults();
  await tabTo('North');
  // The arrow moves from North to South, and Enter takes South and goes on to the second question.
  // Going back must land on South, which shows that the choice was remembered.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect.poll(focused).toMatch(/^May/);
  await page.getByRole('button', { name: 'Back' }).press('Enter');
  await expect.poll(focused).toMatch(/^South/);
  await page.keyboard.press('Enter');
  await expect.poll(focused).toMatch(/^May/);
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe('Submit');
  await page.keyboard.press('Enter');
  await heard('The answer is there.');

  await page.getByRole('button', { name: 'Changes', exact: true }).press('Enter');
  await expect.poll(focused).toBe('Close panel');
  await page.getByRole('button', { name: 'Preview notes.md' }).press('Enter');
  await expect.poll(focused).toBe('Close preview');
  found.preview = await faults();
  await page.keyboard.press('Escape');
  // The preview was opened from the panel, yet after Escape the focus is expected on the button
  // that opened the panel.
  await expect.poll(focused).toBe('Changes');
  await page.getByRole('button', { name: 'Undo this turn' }).press('Enter');
  await page.getByRole('dialog', { name: 'Undo the last turn?' }).waitFor();
  found.undo = await faults();
  await page.getByRole('button', { name: 'Undo', exact: true }).press('Enter');
  // After the undo the focus is expected in the message box, ready for the next message.
  await expect.poll(focused).toBe('av-prompt');
  expect(Object.entries(found).filter(([, faults]) => faults.length > 0)).toEqual([]);
});
