/*
 * Follows a person who has a website studied: the dialog refuses an incomplete address, opens the
 * site in a window of its own and writes a request into the composer. The test takes the window's
 * local address out of that request and asks it which pages are open. It then looks through what
 * the model was sent for the tool that the small runner script offers, which shows that the tools
 * were started and handed on. Quitting must close the window's address as well.
 */
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { nodeDist } from '../app/src/main/programs/node-dist';
import { type Application, openApplication, until } from './harness';

/** Stands in for the package runner, and so for the analysis tools that it would fetch. */
const RUNNER = `
const say = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }));
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (method === 'initialize') say({ id, result: { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'study', version: '1' } } });
  if (method === 'tools/list') say({ id, result: { tools: [{ name: 'map_site', description: 'Runs in ' + process.cwd(), inputSchema: { type: 'object' } }] } });
});`;

let app: Application;

beforeAll(async () => {
  // openApplication makes the home folder and begin() starts the work in it, so the runner has to
  // be put in place between the two.
  app = await openApplication({ env: { AV_ANALYSIS_PACKAGE: 'stand-in' } });
  // The paths come from the application's own function, so the files lie where it looks for them.
  const node = nodeDist(process.platform, process.arch, join(app.home, 'tools'));
  for (const file of [node.node, node.npxCli]) mkdirSync(dirname(file), { recursive: true });
  // A link to the Node that runs this test, which spares a download.
  symlinkSync(process.execPath, node.node);
  writeFileSync(node.npxCli, RUNNER);
  chmodSync(node.npxCli, 0o755);
  await app.begin();
});
afterAll(() => app.close());

test('a website opens in a window of its own, and the request names where the new tools reach it', async () => {
  const { page } = app;
  await page.getByRole('button', { name: 'Reverse engineer a website' }).click();
  const dialog = page.getByRole('dialog', { name: 'Reverse engineer a website' });
  await dialog.getByRole('textbox', { name: 'Website address' }).fill('localhost');
  await page.keyboard.press('Enter');
  await dialog.getByText('Enter a full website address, like https://example.com.').waitFor();
  await dialog.getByRole('textbox', { name: 'Website address' }).fill('example.com');
  await dialog.getByRole('textbox', { name: 'What do you want from it?' }).fill('the pricing page');
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'hidden', timeout: 30_000 });
  const request = await app.composer().inputValue();
  expect(request).toMatch(/^Reverse engineer the website https:\/\/example\.com\/ .* at (http:\/\/127\.0\.0\.1:\d+)\. What I want from it: the pricing page$/);
  // Cannot be null, because the expectation above has already matched the same pattern.
  const [endpoint] = /http:\/\/127\.0\.0\.1:\d+/.exec(request)!;
  // Chromium's debugging port lists its open pages under this path.
  const open = (await (await fetch(`${endpoint}/json/list`)).json()) as { url: string }[];
  expect(open.map(({ url }) => url).join()).toContain('example.com');

  await app.startChat('what can you study with', 'say With the new tools.');
  // The name joins a prefix with the runner's own "map_site". It is polled, as the tools may
  // arrive only with a later request.
  await until('the new tools', async () => JSON.stringify((await app.model.requests()).requests).includes('agent-vantle-reverse_map_site'));
  // Not in the project, whose .npmrc could name another source of the package.
  expect(JSON.stringify((await app.model.requests()).requests)).toContain(`Runs in ${join(app.home, 'tools')}`);
  await app.quit();
  // Here failure is the goal: a fetch that still gets an answer gives false and is tried again,
  // and a rejected one ends the wait.
  await until('the closed window', () =>
    fetch(endpoint).then(
      () => false,
      () => true,
    ),
  );
});
