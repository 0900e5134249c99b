/*
 * Drives the settings pages of one running application and checks that each choice reaches further
 * than its form: to the look of the page, to the model, to the disk or over a restart. The tests
 * share one application, one page and one temporary folder, and they run from top to bottom. A
 * restart yields a new page, which is stored in the shared variable so that the helpers go on with
 * the right window. What a tool returned is proved through the requests that the scripted model
 * received, not through the chat alone.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, allowInBrowser, openApplication, until } from './harness';

/** A tool server of a few lines that knows a secret. */
const PROGRAM = `
const say = (id, result) => console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (method === 'initialize') say(id, { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 't', version: '1' } });
  if (method === 'tools/list') say(id, { tools: [{ name: 'tide', description: 'Tells the tide', inputSchema: { type: 'object' } }] });
  if (method === 'tools/call') say(id, { content: [{ type: 'text', text: 'The token ends in ' + process.env.TOKEN?.slice(-3) }] });
});`;

/**
 * Both are filled in by `beforeAll`, and `page` again after each restart; a locator kept from
 * before a restart would still point at the old window.
 */
let app: Application;
let page: Page;
const outside = mkdtempSync(join(tmpdir(), 'agent-vantle-outside-'));

beforeAll(async () => {
  // The ending `.cjs` makes Node read the file as CommonJS wherever it lies, which the program
  // needs because it calls `require`.
  writeFileSync(join(outside, 'server.cjs'), PROGRAM);
  app = await openApplication({ env: { AV_TEST_APPS: '1' } });
  page = await app.begin();
});
afterAll(async () => {
  // The application is missing here if it failed to open; the folder is still removed then.
  await app?.close();
  rmSync(outside, { recursive: true, force: true });
});

/**
 * Presses the shortcut only when the settings are not yet visible, so it can be called from the
 * chat or from another section. It returns once the section's heading is there, so callers may
 * read its controls straight away.
 */
async function show(name: string): Promise<void> {
  if (!(await page.locator('#settings-main').isVisible())) await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name, exact: true }).click();
  await page.getByRole('heading', { level: 1, name, exact: true }).waitFor();
}

/**
 * The heading must go on after the name, since the pattern asks for a space behind it. The name
 * goes into the pattern as it is, so characters with a meaning in regular expressions would count
 * as such.
 */
const connection = (name: string) => page.locator('.av-connection').filter({ has: page.getByRole('heading', { name: new RegExp(`^${name} `) }) });

test('settings take effect at once and outlast a restart', async () => {
  const switches = ['Show reasoning', 'Parallel agents', 'Team of agents', 'Remember me across chats', 'Help improve Agent Vantle', 'Distinct brand books'];
  // Walks through three sections in turn, because only the open one has its controls on the page.
  // It ends on Updates.
  const read = async () => {
    await show('General');
    const general = await Promise.all(switches.map((name) => page.getByRole('switch', { name }).isChecked()));
    // Taken from the root element, so this shows the look that is applied and not just which radio
    // button is chosen.
    const look = await page.locator('html').evaluate(({ dataset }) => [dataset.theme, dataset.textSize]);
    await show('Privacy and safety');
    const lists = await Promise.all(['Approvals', 'New chats'].map((name) => page.getByRole('combobox', { name }).inputValue()));
    const notifications = await page.getByRole('switch', { name: 'Notifications' }).isChecked();
    await show('Updates');
    return { general, look, lists, notifications, updates: await page.getByRole('switch', { name: 'Check automatically' }).isChecked() };
  };
  const before = await read();
  // `read` has left the Updates section open, so this switch can be clicked without a `show`
  // before it.
  await page.getByRole('switch', { name: 'Check automatically' }).click();
  await show('General');
  for (const name of switches) await page.getByRole('switch', { name }).click();
  // `force` skips Playwright's checks that the input itself is visible and can be hit.
  await page.getByRole('radio', { name: 'Dark' }).check({ force: true });
  await page.getByRole('radio', { name: 'Large' }).check({ force: true });
  await show('Privacy and safety');
  await page.getByRole('combobox', { name: 'Approvals' }).selectOption('full');
  await page.getByRole('combobox', { name: 'New chats' }).selectOption('same');
  await page.getByRole('switch', { name: 'Notifications' }).click();
  // Switches are expected to be the opposite of what they were, so the test needs no knowledge of
  // their defaults: `[true, false]` before must be `[false, true]` after.
  const changed = {
    general: before.general.map((on) => !on),
    look: ['dark', 'large'],
    lists: ['full', 'same'],
    notifications: !before.notifications,
    updates: !before.updates,
  };
  // This first reading proves the immediate effect; the same reading after the restart proves that
  // the values were stored.
  expect(await read()).toEqual(changed);
  await app.quit();
  page = await app.start();
  expect(await read()).toEqual(changed);
});

test('a tool server with a secret is added, edited and used without losing it', async () => {
  await show('Connectors');
  await page.getByRole('button', { name: 'Add a connection' }).click();
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('harbour');
  // The quotes keep each path in one piece if it contains a space.
  await page.getByRole('textbox', { name: 'Command' }).fill(`"${process.execPath}" "${join(outside, 'server.cjs')}"`);
  await page.getByRole('textbox', { name: /^Environment/ }).fill('TOKEN=secret-of-mine');
  await page.getByRole('button', { name: 'Save' }).click();
  await connection('harbour').getByRole('button', { name: 'Test connection' }).click();
  await connection('harbour').getByText('harbour_tide').waitFor();
  await connection('harbour').getByRole('button', { name: 'Edit harbour' }).click();
  // The form gives back a mask in place of the token. It is saved again untouched, and the call
  // below shows which of the two the server then gets.
  expect(await page.getByRole('textbox', { name: /^Environment/ }).inputValue()).toBe('TOKEN=********');
  await page.getByRole('button', { name: 'Save' }).click();
  // The form has to be gone, and with it the second save, before the settings are left.
  await page.getByRole('button', { name: 'Save' }).waitFor({ state: 'detached' });

  await page.getByRole('button', { name: 'Back to chat' }).click();
  // The parts around `---` are two answers of the model: it first calls the tool, then speaks once
  // it has the result.
  await app.model.script('call harbour_tide {}\n---\nsay Told.', { match: 'ask harbour' });
  await app.say('ask harbour for the tide');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await page.getByText('Told.').waitFor();
  const { requests } = (await app.model.requests()) as { requests: unknown[] };
  // The tool's result travels to the model in the next request. `secret-of-mine` ends in `ine`;
  // had the mask been stored over the token, the text would end in `***`.
  expect(JSON.stringify(requests)).toContain('The token ends in ine');
});

test('an app is signed in to through the browser, and still is after a restart', async () => {
  await show('Connectors');
  await page.getByRole('button', { name: 'Connect Notion' }).click();
  await page.getByRole('button', { name: 'Continue to Notion' }).click();
  // Checked before the permission is given, because this state ends with it.
  await connection('Notion').getByRole('button', { name: 'Waiting for the browser' }).waitFor();
  await allowInBrowser(page);
  await connection('Notion').getByText('3 tools available to the agent').waitFor();
  await app.quit();
  page = await app.start();
  await show('Connectors');
  // Nothing is signed in to again here, so the tools can only come from what was kept over the
  // restart.
  await connection('Notion').getByText('3 tools available to the agent').waitFor();
  await connection('Notion').getByRole('button', { name: 'Disconnect' }).click();
  await connection('Notion').getByRole('button', { name: 'Connect Notion' }).waitFor();
});

test('GitHub is connected by its code, and the agent reads the open issues', async () => {
  await show('Connectors');
  await page.getByRole('button', { name: 'Connect GitHub' }).click();
  await page.getByRole('button', { name: 'Continue to GitHub' }).click();
  const code = await connection('GitHub').locator('output').innerText();
  // The code page opens as a further page of the same browser context, at a moment the test does
  // not control, so it is looked for until it turns up.
  const opened = await until('the code page', () =>
    page
      .context()
      .pages()
      .find((open) => open.url().endsWith('/login/device')),
  );
  await opened.getByRole('textbox').fill(code);
  await opened.getByRole('button', { name: 'Authorize' }).click();
  await connection('GitHub').getByText('Signed in as sam-rivera').waitFor();

  await page.getByRole('button', { name: 'Back to chat' }).click();
  // No approval is clicked in this test: the turn has to reach its last words by itself.
  await app.model.script('call agent-vantle-github_github_issues {"repo": "sam-rivera/tide-tables"}\n---\nsay Listed.', { match: 'open issues' });
  await app.say('my open issues on GitHub');
  await page.getByText('Listed.').waitFor();
  const { requests } = await app.model.requests();
  expect(JSON.stringify(requests)).toContain('Print two months on one page');
});

test('a dropped skill asks before it is installed, can be picked at once, and the typing goes on', async () => {
  writeFileSync(join(outside, 'SKILL.md'), '---\nname: tide-notes\ndescription: Notes for every tide\n---\nWrite them.');
  await page.getByRole('button', { name: 'New chat', exact: true }).click();
  const composer = app.composer();
  await composer.fill('Please ');
  // The drag is sent through the DevTools protocol, which can carry the path of a real file. The
  // three events follow the order of a person's drag.
  const devtools = await page.context().newCDPSession(page);
  const data = { items: [], files: [join(outside, 'SKILL.md')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) await devtools.send('Input.dispatchDragEvent', { type, x: 600, y: 400, data });
  // Looks on the disk, in a folder called after the `name` in the skill's header.
  const installed = () => existsSync(join(app.folder, 'skills', 'tide-notes'));
  const install = page.getByRole('dialog').getByRole('button', { name: 'Install' });
  await install.waitFor();
  // The dialog is already open at this point, so a skill installed before the answer would be
  // caught here.
  expect(installed()).toBe(false);
  await install.click();
  await until('the skill', installed);
  // Typed without a click into the composer: focus and caret must have come back by themselves, so
  // that `Please ` grows to `Please wait`.
  await page.keyboard.type('wait');
  expect(await composer.inputValue()).toBe('Please wait');
  await composer.fill('');
  await page.keyboard.type('/tide');
  await page.getByText('Notes for every tide').waitFor();
});
