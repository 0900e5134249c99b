/*
 * Checks that the choice of light or dark travels between the computers of one account, and that
 * the application's own menu and dialogs follow the language. One application plays both computers
 * by swapping its home folder while it is closed, and `page` is replaced at each start. The second
 * test needs the first: it begins on the second computer and goes back to the first, whose home
 * was set aside in dark.
 */
import { renameSync } from 'node:fs';
import type { HostApi } from '@agent-vantle/contract';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication, until } from './harness';

declare const agentVantle: HostApi;

const SYNC = '/api/desktop/account-sync';
let app: Application;
let page: Page;

const theme = () => page.evaluate(() => document.documentElement.dataset.theme);
const shows = (wanted: string) => until(`the ${wanted} page`, async () => (await theme()) === wanted);

async function choose(name: 'Light' | 'Dark'): Promise<void> {
  await app.desktop.pressMenu(['Agent Vantle', 'Settings…']);
  await page.getByRole('button', { name: 'General', exact: true }).click();
  // Forced, so the radio button is checked even if something else would receive the click.
  await page.getByRole('radio', { name, exact: true }).check({ force: true });
  await shows(name.toLowerCase());
}

/** Two homes stand for two computers of one account. */
async function changeComputer(from: string, to: string): Promise<void> {
  // The app has to be closed before its home is moved. Going from first to second, the home
  // becomes `-first` and `-second` takes its place; if there is none yet, the app starts without a
  // home.
  await app.quit();
  renameSync(app.home, `${app.home}-${from}`);
  try {
    renameSync(`${app.home}-${to}`, app.home);
  } catch {
    // Its first start.
  }
  page = await app.start();
}

beforeAll(async () => {
  app = await openApplication();
  page = await app.start();
  await app.signIn();
});
afterAll(() => app.close());

test("a second computer takes over the account's appearance", async () => {
  await choose('Dark');
  // Leaving before the choice is stored would give the second computer nothing to take over.
  await until('the stored choice', async () => (await page.evaluate(() => agentVantle.themeGet())).sync.state === 'synced');
  await changeComputer('first', 'second');
  // Light before the sign-in shows that the dark that follows comes from the account.
  expect(await theme()).toBe('light');
  await app.signIn();
  await shows('dark');
});

test('when both computers have changed it, the person is asked', async () => {
  await choose('Light');
  await until('the stored choice', async () => (await page.evaluate(() => agentVantle.themeGet())).sync.state === 'synced');
  // The account now holds light. With the service failing, the first computer can neither learn of
  // that nor send its own choice.
  await app.model.fault({ path: SYNC, status: 500 });
  await changeComputer('second', 'first');
  // This computer is already dark, so choosing Dark alone would change nothing; going through
  // Light makes it a real change.
  await choose('Light');
  await choose('Dark');
  await app.quit();
  await app.model.clearFaults();
  page = await app.start();
  // With the service answering again, dark here meets light in the account, and the app has to
  // ask.
  const question = await until('the question', async () => (await app.desktop.dialogs()).find(({ open }) => open));
  expect(question.options).toMatchObject({ buttons: ['Keep dark', 'Use light', 'Decide later'] });
  await app.desktop.answerDialog(question.id, { button: 'Use light' });
  await shows('light');
});

test("the application's menu and dialogs speak the window's language", async () => {
  await app.desktop.pressMenu(['Agent Vantle', 'Settings…']);
  await page.getByRole('button', { name: 'General', exact: true }).click();
  // The label of this box changes with the language, so the pattern fits both the English and the
  // French one.
  const speak = (language: string) => page.getByRole('combobox', { name: /^(?:App language|Langue.*)$/ }).selectOption(language);
  const says = (word: string) => until(word, async () => JSON.stringify(await app.desktop.menu()).includes(word));
  await speak('fr');
  await says('Réglages…');
  await app.desktop.pressMenu(['Agent Vantle', 'Installer l’extension du navigateur…']);
  const offer = await until('the offer', async () => (await app.desktop.dialogs()).find(({ open }) => open));
  expect(offer.options).toMatchObject({ message: 'Ajouter Agent Vantle à Chrome', buttons: ['Afficher le dossier', 'Fermer'] });
  await app.desktop.answerDialog(offer.id, { button: 'Fermer' });
  // Chosen from the French page, so the way back is tested as well.
  await speak('en');
  await says('Settings…');
});
