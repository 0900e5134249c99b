/*
 * Follows skills and connections between an account and one computer, mostly through the Account
 * section of the settings. `app.model` plays the service: it holds the account's tools and can be
 * told to fail. The tests share one app and depend on their order, since the last one edits the
 * skill that the first one brought. A restart replaces `page`, so the helpers are functions that
 * look it up on each call.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ConnectorView, HostApi } from '@agent-vantle/contract';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, allowInBrowser, openApplication, until } from './harness';

declare const agentVantle: HostApi;

let app: Application;
let page: Page;

beforeAll(async () => {
  app = await openApplication({ env: { AV_TEST_APPS: '1' } });
  page = await app.begin();
});
// The app is still undefined if opening it failed, and the cleanup should not hide that error
// behind its own.
afterAll(async () => {
  await app?.close();
});

/**
 * The text comes last, without a line break after it, so a test can tell versions apart by how the
 * file ends.
 */
const skill = (text: string) => ({ 'SKILL.md': `---\nname: house-letters\ndescription: Letters in our tone\n---\n${text}` });
const file = () => join(app.folder, 'skills', 'house-letters', 'SKILL.md');
const sync = () => page.getByRole('list', { name: 'Account sync' });
const tool = (name: string) => sync().getByRole('listitem').filter({ hasText: name });

async function openAccount(): Promise<void> {
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name: 'Account', exact: true }).click();
  await sync().waitFor();
}
const refresh = () => page.getByRole('button', { name: 'Reload' }).click();

test('a skill of the account arrives, and a change on two computers is settled by the person', async () => {
  // The id is kept so that the later change goes to this same skill and doesn't add a second one.
  const id = await app.model.tool({ account: 'paid', name: 'house-letters', files: skill('One') });
  await openAccount();
  await refresh();
  await until('the skill', () => existsSync(file()));
  const use = tool('house-letters').getByRole('switch');

  // No answer from the service, while the account changes elsewhere.
  await app.model.fault({ path: '/api/desktop/account-sync/catalog', status: 503 });
  // Switched off while the service answers 503, so this change can't reach the account. The
  // account then gets its own change, and the two sides disagree once the fault is cleared.
  await use.click();
  await until('the skill to be put away', () => !existsSync(file()));
  await page.getByText('Agent Vantle keeps trying').waitFor();
  await app.model.tool({ account: 'paid', id, name: 'house-letters', files: skill('Two') });
  await app.model.clearFaults();
  await refresh();
  await tool('house-letters').getByText('Here: Off. In your account: On.').waitFor();
  await page.getByRole('button', { name: 'Use what is in the account' }).click();
  // Taking the account's side has to bring back the file with the newer text, and the switch with
  // it.
  await until('the newer skill', () => existsSync(file()) && readFileSync(file(), 'utf8').endsWith('Two'));
  expect(await use.isChecked()).toBe(true);
});

test('a connection of the account is signed in to once on each computer', async () => {
  await page.getByLabel('Add to your account').selectOption({ label: 'Notion' });
  await page.getByRole('button', { name: 'Sign in: Notion' }).click();
  await allowInBrowser(page);
  const state = () => page.evaluate(() => agentVantle.engine.connectors()) as unknown as Promise<{ value?: ConnectorView[] }>;
  // Without a value in the answer this is undefined, which `until` is given like a plain no.
  const connected = async () => (await state()).value?.some(({ name, status }) => name === 'Notion' && status === 'connected');
  await until('Notion', connected);

  // A killed app gets no chance to save on its way out, so the connection must already have been
  // stored.
  await app.quit('SIGKILL');
  page = await app.start();
  await until('Notion after a restart', connected);

  // The app ends the sign-in: both pages say so, and either mends it.
  await app.model.standIns({ revoke: true });
  const id = (await state()).value!.find(({ app }) => app === 'notion')!.id;
  // Makes the app try the connection now, so that it can notice the revoked sign-in before the
  // pages are looked at.
  await page.evaluate((server) => agentVantle.engine.connectorTest(server), id);
  await openAccount();
  await tool('Notion').getByRole('button', { name: 'Sign in: Notion' }).waitFor();
  await page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name: 'Connectors', exact: true }).click();
  // Closes sign-in pages left from before, so that the one opened by Reconnect is the only one
  // when it is allowed.
  for (const old of page.context().pages()) if (old.url().includes('/authorize?')) await old.close();
  await page.getByRole('button', { name: 'Reconnect Notion' }).click();
  await allowInBrowser(page);
  await until('Notion after a new sign-in', connected);
  await page.getByRole('listitem').filter({ hasText: 'Search, read and write pages' }).getByText('3 tools available to the agent').waitFor();
});

test('a skill that the person has changed is kept, and the rest goes on once they say so', async () => {
  // The file is edited while the app is closed, so the change is there to be found at the next
  // start.
  await app.quit();
  const mine = join(app.home, 'skills-disabled', 'house-letters', 'SKILL.md');
  // The skill may lie in the folder for disabled skills or in the active one; whichever copy
  // exists is the one edited, and the last line looks it up the same way.
  writeFileSync(existsSync(mine) ? mine : file(), skill('Mine')['SKILL.md']);
  page = await app.start();
  await openAccount();
  await page.getByRole('button', { name: 'Keep as my own' }).click();
  await tool('house-letters').getByText('A skill of your own has this name').waitFor();
  expect(readFileSync(existsSync(mine) ? mine : file(), 'utf8')).toContain('Mine');
});
