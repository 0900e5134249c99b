/*
 * Takes an installed program through its whole update: a release is published to a local folder,
 * offered, downloaded, put in place of the program file and started, and a bad one is undone. What
 * happened is read from disk, from the instance lock, the recovery record and the program file
 * itself, because the process and its page change with each restart. The tests build on each
 * other: the first moves from 1.0.0 to 2.0.0, and the other two install a broken version and must
 * end at 2.0.0 again.
 */
import { spawn } from 'node:child_process';
import { chmodSync, cpSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { HostApi } from '@agent-vantle/contract';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { publishRelease, releaseKey } from '../platform/service/src/releases';
import { root } from '../scripts/launch.mjs';
import { type Application, openApplication, until } from './harness';

/** Of the page. */
declare const agentVantle: HostApi;

/**
 * An installed program is one file that the update replaces. Here it is a script that starts this build under another
 * version number: everything else (feed, signature, download, replacing, restarting, going back) is as it will be.
 */
const env: NodeJS.ProcessEnv = {};
let app: Application;
let page: Page;
let program: string;
/**
 * The environment of the first program, kept for the starts that the test makes by hand.
 */
let surroundings: NodeJS.ProcessEnv;

/**
 * Builds a version in a folder of its own and returns its program file. Only package.json is
 * written anew, with `change` spread last so that it can override any field; the rest are links
 * into this build.
 */
function release(version: string, change: object = {}): string {
  const folder = join(app.folder, `v${version}`);
  const manifest = JSON.parse(readFileSync(join(root, 'app/package.json'), 'utf8'));
  mkdirSync(join(folder, 'app'), { recursive: true });
  for (const part of ['build', 'src', 'assets']) symlinkSync(join(root, 'app', part), join(folder, 'app', part));
  symlinkSync(join(root, 'resources'), join(folder, 'resources'));
  writeFileSync(join(folder, 'app/package.json'), JSON.stringify({ ...manifest, version, ...change }));
  const file = join(folder, 'program');
  // The script names its folder by full path, so a copy elsewhere still starts the right version,
  // and its text tells which version is installed. exec keeps the process id of the shell.
  writeFileSync(file, `#!/bin/sh\nexec '${process.execPath}' '${join(root, 'platform/desktop/build/run.mjs')}' '${folder}/app' "$@"\n`);
  chmodSync(file, 0o755);
  return file;
}
const system = `${process.platform}-${process.arch}`;
const publish = (version: string, change?: object) => publishRelease(join(app.folder, 'service'), { file: release(version, change), version, system });

const running = () => {
  try {
    // The link's target begins with the process id. parseInt stops at the first character that is
    // no digit, so "4711-x" would give 4711. A missing link throws and gives 0.
    return Number.parseInt(readlinkSync(join(app.home, 'desktop/instance-lock')), 10);
  } catch {
    // Between two runs.
    return 0;
  }
};
const version = () => page.evaluate(async () => (await agentVantle.appVersion()).app);
const record = () => JSON.parse(readFileSync(join(app.home, 'logs/update-recovery.json'), 'utf8'));

/** The program that follows the one with this process id. */
async function next(before: number): Promise<void> {
  // Both conditions are needed: between two runs the id is 0, which also differs from `before`.
  await until('the next start', () => running() !== before && running() > 0, 60);
  page = await app.reattach();
  await page.locator('html[data-app-ready="1"]').waitFor({ timeout: 30_000 });
}

async function end(): Promise<void> {
  const pid = running();
  // An id of 0 must not get to kill, which would signal the test's own process group.
  if (pid) process.kill(pid, 'SIGTERM');
  await until('the end', () => running() !== pid || pid === 0);
}

beforeAll(async () => {
  app = await openApplication({ env });
  program = join(app.folder, 'Agent Vantle.AppImage');
  // The text is copied into a file of its own, so an update replaces this file and leaves the one
  // in the release folder as it was. A new file is not executable, hence the chmod.
  writeFileSync(program, readFileSync(release('1.0.0')));
  chmodSync(program, 0o755);
  // Both values need app.folder, so the object is filled only now, before the first test starts
  // the program.
  Object.assign(env, { AV_UPDATE_PROGRAM: program, AV_UPDATE_KEY: releaseKey(join(app.folder, 'service')) });
});
afterAll(async () => {
  // The program may have been started by an update or by a spawn, so it is found through its lock
  // and ended before the harness closes.
  await end();
  await app.close();
});

test('an update is offered, loaded and installed, and the new version starts', async () => {
  await publish('2.0.0');
  page = await app.start();
  await app.signIn();
  // The entries are separated by NUL and split at their first "=", so "A=b=c" becomes A with the
  // value "b=c".
  surroundings = Object.fromEntries(
    readFileSync(`/proc/${app.pid}/environ`, 'utf8')
      .split('\0')
      .filter(Boolean)
      .map((entry) => [entry.slice(0, entry.indexOf('=')), entry.slice(entry.indexOf('=') + 1)]),
  );
  // Read before the click, as afterwards the new process could already hold the lock.
  const before = running();
  await page.getByText('Agent Vantle 2.0.0 is available.').waitFor({ timeout: 30_000 });
  await page.getByRole('button', { name: 'Update now' }).click();
  await next(before);
  expect(await version()).toBe('2.0.0');
  expect(readFileSync(program, 'utf8')).toContain('v2.0.0');
  await until('a good start', () => record().failures === 0);
  expect(record()).toMatchObject({ version: '2.0.0', failedUpdate: null });
});

test('a version whose agent does not start gives way to the last good one at the third try', async () => {
  await publish('3.0.0', { vantleEngine: { line: 'v2', tag: 'v9' } });
  const updated = running();
  await page.evaluate(() => agentVantle.updateCheck());
  await until('the download', async () => (await page.evaluate(() => agentVantle.updateState())).phase === 'ready');
  // An ordinary quit installs it as well.
  await end();
  expect(readFileSync(program, 'utf8')).toContain('v3.0.0');
  // Each start adds one to the count and none sets it back, though the page itself loads.
  for (const failures of [1, 2]) {
    // Detached and unreferenced, so the test process neither waits for the program nor holds its
    // output.
    spawn(program, { env: surroundings, detached: true, stdio: 'ignore' }).unref();
    await next(updated);
    expect(await version()).toBe('3.0.0');
    expect(record().failures).toBe(failures);
    await end();
  }
  spawn(program, { env: surroundings, detached: true, stdio: 'ignore' }).unref();
  await until('the way back', () => readFileSync(program, 'utf8').includes('v2.0.0'));
  // Waits for the record first: the third start of 3.0.0 also has an id other than `updated`, and
  // `next` alone could settle for it.
  await until('the start of the last good version', () => record().version === '2.0.0' && record().failures === 0, 60);
  await next(updated);
  expect(await version()).toBe('2.0.0');
  const state = await page.evaluate(() => agentVantle.updateState());
  expect(state.installFailed).toBe('3.0.0');
});

test('a version that does not even load gives way at once', async () => {
  const file = release('4.0.0');
  const build = join(app.folder, 'v4.0.0/app/build');
  // Removes the link only; the real build behind it stays.
  rmSync(build);
  mkdirSync(join(build, 'main'), { recursive: true });
  for (const part of readdirSync(join(root, 'app/build'))) if (part !== 'main') symlinkSync(join(root, 'app/build', part), join(build, part));
  // Copied, not linked: Node follows a link to its real place, and start.js would then find its
  // neighbours in the real build and not the broken main.js.
  cpSync(join(root, 'app/build/main/start.js'), join(build, 'main/start.js'));
  writeFileSync(join(build, 'main/main.js'), 'this is no program');
  await publishRelease(join(app.folder, 'service'), { file, version: '4.0.0', system });
  const before = running();
  await page.evaluate(() => agentVantle.updateCheck());
  await until('the download', async () => (await page.evaluate(() => agentVantle.updateState())).version === '4.0.0');
  // Asked only once the state names 4.0.0, so a "ready" that belongs to another version cannot
  // pass.
  await until('the whole file', async () => (await page.evaluate(() => agentVantle.updateState())).phase === 'ready');
  await page.evaluate(() => agentVantle.updateRestart());
  // The record comes before `next` for the same reason as above: the failed start may hold the
  // lock for a moment.
  await until('the way back', () => record().undoneUpdate === '4.0.0', 60);
  await next(before);
  expect(await version()).toBe('2.0.0');
});
