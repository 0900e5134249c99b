import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { createGithubConnector } from './connector';
import { createDeviceFlow } from './device-flow';
import { gitCredentialEnv } from './index';

let keys: Map<string, string>;
let settings: { githubLogin?: string | null };
let opened: string[];
let asked: string[];
/** What GitHub answers to each question for the token, in turn. */
let answers: (object | Error)[];
/** Held back until the test lets it go. */
let nameAsked: Promise<unknown>;

const fetchImpl = (async (input: string, init: RequestInit) => {
  const { pathname, origin } = new URL(input);
  asked.push(`${origin}${pathname}`);
  if (pathname === '/login/device/code') {
    return Response.json({
      device_code: 'device',
      user_code: 'ABCD-1234',
      verification_uri: 'https://github.com/login/device',
      expires_in: 900,
      interval: 0.001,
    });
  }
  if (pathname === '/user') {
    await nameAsked;
    return Response.json({ login: new Headers(init.headers).get('authorization') === 'token gho_1' ? 'sam' : '?' });
  }
  const answer = answers.shift() ?? { error: 'authorization_pending' };
  if (answer instanceof Error) throw answer;
  return Response.json(answer);
}) as unknown as typeof fetch;

function create(revoke = async (_token: string) => true) {
  return createGithubConnector({
    config: {
      read: () => settings,
      write: (patch: typeof settings) => Object.assign(settings, patch),
      readKey: (id: string) => keys.get(id) ?? null,
      saveKey: (id: string, key: string) => keys.set(id, key),
      deleteKey: (id: string) => keys.delete(id),
    } as never,
    flow: createDeviceFlow({ clientId: 'app', api: 'https://api.github.com', fetchImpl }),
    openExternal: async (address) => void opened.push(address),
    revoke,
    onChange: async () => {},
    log: () => {},
  });
}

beforeEach(() => {
  [keys, settings, opened, asked, answers, nameAsked] = [new Map(), {}, [], [], [], Promise.resolve()];
});

const until = async (ready: () => boolean) => {
  while (!ready()) await new Promise((resolve) => setTimeout(resolve, 1));
};
const granted = { access_token: 'gho_1', token_type: 'bearer', scope: 'repo' };

test('a code connects the account, through a lost connection and a second press', async () => {
  answers = [{ error: 'authorization_pending' }, new TypeError('fetch failed'), granted];
  const github = create();
  const [first, second] = await Promise.all([github.start(), github.start()]);
  expect(first).toMatchObject({ ok: true, pending: { userCode: 'ABCD-1234' } });
  expect(second).toEqual(first);
  await until(() => github.status().connected);
  expect(github.status()).toMatchObject({ login: 'sam', error: null });
  expect(asked.filter((address) => address === 'https://github.com/login/device/code')).toHaveLength(1);
  expect(await github.disconnect()).toMatchObject({ connected: false, login: null, revoked: true });
});

test('a sign-in that is cancelled while its name is looked up stores nothing', async () => {
  answers = [granted];
  let goOn = () => {};
  nameAsked = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  const github = create();
  await github.start();
  await until(() => asked.includes('https://api.github.com/user'));
  github.cancel();
  goOn();
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect([keys.size, github.status()]).toMatchObject([0, { connected: false, pending: null, error: null }]);
});

test.each([
  [{ error: 'access_denied' }, 'The GitHub sign-in was declined.'],
  [{ error: 'expired_token' }, 'The GitHub code expired. Start again to get a new one.'],
  [{ error: 'incorrect_client_credentials' }, 'GitHub sign-in did not complete. Try again.'],
])('a sign-in that fails says why', async (answer, error) => {
  answers = [answer];
  const github = create();
  await github.start();
  await until(() => github.status().pending === null);
  expect(github.status()).toMatchObject({ connected: false, error });
});

test('the token is forgotten here also when the service can not end it', async () => {
  keys.set('github', 'gho_1');
  const github = create(async () => {
    throw new Error('offline');
  });
  expect(await github.disconnect()).toMatchObject({ ok: true, connected: false, revoked: false });
});

test("git gets the token for GitHub alone, and the person's own helpers neither give nor get one", () => {
  const home = mkdtempSync(join(tmpdir(), 'av-git-'));
  writeFileSync(join(home, '.gitconfig'), '[credential]\n\thelper = store\n');
  writeFileSync(join(home, '.git-credentials'), 'https://old:stale@github.com\nhttps://me:mine@other.example\n');
  const env = { PATH: process.env.PATH, HOME: home, GIT_TERMINAL_PROMPT: '0', GIT_ASKPASS: 'true', TOKEN: 'fresh', ...gitCredentialEnv('TOKEN') };
  const git = (action: string, host: string, more = '') =>
    execFileSync('git', ['credential', action], { env, cwd: home, input: `protocol=https\nhost=${host}\n${more}\n`, encoding: 'utf8' });
  expect(git('fill', 'github.com')).toContain('password=fresh');
  expect(git('fill', 'other.example')).toContain('password=mine');
  git('approve', 'github.com', 'username=x-access-token\npassword=fresh\n');
  expect(readFileSync(join(home, '.git-credentials'), 'utf8')).not.toContain('fresh');
});
