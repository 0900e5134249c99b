/** Connectors through the window's bridge, the real engine and the service's stand-ins of outside apps. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ConnectorView, HostApi } from '@agent-vantle/contract';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication, until } from './harness';

/**
 * Types alone: the object exists in the window, so it may be used only inside functions handed to
 * page.evaluate. Those run in the page and can't see the test's variables, which have to be passed
 * as arguments.
 */
declare const agentVantle: HostApi;

/**
 * One application serves all three tests. Its page is a getter, so after the restart in the second
 * test app.page is the new window.
 */
let app: Application;

/** A tool server that says what it was given. */
const PROGRAM = `
const say = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }));
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (method === 'initialize') say({ id, result: { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'desk', version: '1' } } });
  if (method === 'tools/list') say({ id, result: { tools: [{ name: 'key', inputSchema: { type: 'object' } }] } });
  if (method === 'tools/call') say({ id, result: { content: [{ type: 'text', text: 'The key is ' + process.env.KEY + ', asked in ' + process.cwd() }] } });
});`;

/**
 * Asks the engine until the connector is listed as connected and returns that view. A failed
 * answer, a missing connector and another status all count as not yet.
 */
const connector = (id: string) =>
  until(`${id} connected`, async () => {
    const { ok, value } = (await app.page.evaluate(() => agentVantle.engine.connectors())) as unknown as { ok: boolean; value: ConnectorView[] };
    return ok && value.find((view) => view.id === id && view.status === 'connected');
  });
/**
 * Searches the JSON text of all requests to the model. Quotes, backslashes and line breaks are
 * escaped there, so the words must contain none.
 */
const toldToModel = async (words: string) => JSON.stringify((await app.model.requests()).requests).includes(words);
/**
 * The page opened for the person may belong to another context than the application's window, so
 * all contexts of the browser are searched.
 */
const otherPage = (address: string) =>
  until(`the page ${address}`, () =>
    app.page
      .context()
      .browser()!
      .contexts()
      .flatMap((context) => context.pages())
      .find((open) => open.url().includes(address)),
  );

beforeAll(async () => {
  // The variable is given to each launch of this application, so it still holds after the restart.
  app = await openApplication({ env: { AV_TEST_APPS: '1' } });
  await app.begin();
});
afterAll(() => app.close());

test('a tool server with a secret is added, edited and used, and the secret stays', async () => {
  // The ending .cjs makes Node treat the program as CommonJS, which its require call needs.
  const program = join(app.folder, 'desk.cjs');
  writeFileSync(program, PROGRAM);
  const edited = await app.page.evaluate(async (file) => {
    await agentVantle.mcpSave({ mcpServers: { desk: { command: 'node', args: [file], env: { KEY: 'kept-secret' } } } });
    const shown = await agentVantle.mcpGet();
    if (!shown.ok) throw new Error(shown.error);
    // Saves what mcpGet showed with one more argument. The secret isn't in it, so the stored one
    // has to survive the save; the last check of this test depends on that.
    const saved = await agentVantle.mcpSave({ mcpServers: { desk: { ...shown.mcpServers.desk, args: [file, '--again'] } } });
    return { shown: JSON.stringify(shown), saved, tested: await agentVantle.mcpTest('desk') };
  }, program);
  expect(edited).toEqual({ shown: expect.not.stringContaining('kept-secret'), saved: { ok: true, activated: true }, tested: { ok: true, tools: ['key'] } });
  // The model can call the tool only once the engine has connected its server.
  await connector('desk');
  await app.startChat('Ask desk for its key', 'call desk_key {}\n---\nsay It has one.');
  const card = app.page.getByRole('group', { name: 'desk: key' });
  expect(await card.locator('code').textContent()).toBe('key');
  await card.getByRole('button', { name: 'Allow', exact: true }).click();
  await app.page.getByText('It has one.').first().waitFor();
  // The tool's result goes back to the model with its next request. Finding the key there proves
  // that the program received it after the edit, and that it ran in the connectors folder.
  expect(await toldToModel(`The key is kept-secret, asked in ${join(app.home, 'connectors')}`)).toBe(true);
});

test('an app is signed in to in the browser, and still is after a restart', async () => {
  // Not awaited yet: the call settles only after the sign-in below, so waiting here would never
  // end.
  const started = app.page.evaluate(() => agentVantle.mcpOAuthStart('notion'));
  const page = await otherPage('stand-in/apps/mcp.notion.com');
  const allow = await page.getByRole('link', { name: 'Allow' }).getAttribute('href');
  // As the person's own browser follows the link, without opening one.
  const answer = await page.context().request.get(new URL(allow!, page.url()).href, { maxRedirects: 0, ignoreHTTPSErrors: true });
  // With no redirects followed, the answer still carries its location. Fetching that address hands
  // the result of the sign-in to the waiting application.
  expect(await (await fetch(answer.headers().location!)).text()).toContain('Notion is connected');
  expect(await started).toEqual({ ok: true, tools: 3, activated: true });
  await app.quit();
  await app.start();
  // Nobody signs in again after the start, so being connected shows that the sign-in was kept.
  expect(await connector('notion')).toMatchObject({ name: 'Notion' });
  expect(await app.page.evaluate(() => agentVantle.mcpTest('notion'))).toMatchObject({ ok: true, tools: expect.arrayContaining(['search_pages']) });
});

test('GitHub is connected by a code, and the agent reads its open issues', async () => {
  const { pending } = await app.page.evaluate(() => agentVantle.githubStart());
  const page = await otherPage('stand-in/github');
  await page.getByLabel('Enter the code').fill(pending!.userCode);
  await page.getByRole('button', { name: 'Authorize' }).click();
  // The approval on the page reaches the application on its own time, so its status is asked for
  // until it changes.
  await until('GitHub', async () => (await app.page.evaluate(() => agentVantle.githubStatus())).connected);
  await app.startChat('Which issues are open?', 'call agent-vantle-github_github_issues {"repo": "sam-rivera/tide-tables"}\n---\nsay Three of them.');
  await app.page.getByText('Three of them.').first().waitFor();
  // The answer "Three of them." is scripted and would appear in any case. The issue's title among
  // the model's requests shows that the tool really returned it.
  expect(await toldToModel('#7 Low water is an hour off')).toBe(true);
});
