/** Whoever works by keyboard, or hears the window instead of seeing it, comes everywhere too. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication } from './harness';

const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');
declare const axe: typeof import('axe-core');

let app: Application;
let page: Page;

beforeAll(async () => {
  app = await openApplication();
  page = await app.begin();
  await page.emulateMedia({ reducedMotion: 'reduce' });
});
afterAll(() => app.close());

/** What is seriously wrong with the screen, in either theme. */
async function faults(): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(checker);
  return page.evaluate(async () => {
    const found: string[] = [];
    for (const theme of ['light', 'dark']) {
      document.documentElement.dataset.theme = theme;
      const { violations } = await axe.run(document, { resultTypes: ['violations'] });
      for (const { id, impact, nodes } of violations)
        if (impact === 'serious' || impact === 'critical') found.push(`${theme}, ${id}: ${nodes.map(({ target }) => target.join(' ')).join(', ')}`);
    }
    return found;
  });
}

const focused = () =>
  page.evaluate(() => document.activeElement?.getAttribute('aria-label') || document.activeElement?.id || document.activeElement?.textContent);

test('nothing serious is wrong with any screen or menu', async () => {
  const found: Record<string, string[]> = { start: await faults() };
  for (const opener of await page.locator('[aria-haspopup="menu"]:visible').all()) {
    await opener.press('Enter');
    found[`menu ${await opener.getAttribute('aria-label')}`] = await faults();
    await page.keyboard.press('Escape');
  }
  await page.keyboard.press('Control+,');
  for (const name of await page.locator('.av-settings__nav button').allTextContents()) {
    await page.locator('.av-settings__nav').getByRole('button', { name, exact: true }).press('Enter');
    found[`settings ${name}`] = await faults();
  }
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Pick a design style' }).press('Enter');
  found.styles = await faults();
  await page.keyboard.press('Escape');
  await expect.poll(focused).toBe('Pick a design style');
  expect(Object.entries(found).filter(([, faults]) => faults.length > 0)).toEqual([]);
});
