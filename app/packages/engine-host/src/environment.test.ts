/*
 * Checks the variables that `buildEngineEnv` hands to the engine: what is inherited, how the two
 * engine lines differ, which additions are refused and how a long configuration is split. Each
 * test builds an environment from an empty base and a fixed platform, so the machine's own
 * variables and system do not affect the result.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildEngineEnv, type EngineEnvOptions, V2_ABSENT } from './environment';

/**
 * Exactly the shortest password that is accepted.
 */
const password = 'p'.repeat(32);
const build = (options: Partial<EngineEnvOptions> = {}) =>
  buildEngineEnv({ line: 'v2', base: {}, dataRoot: '/data', password, relayToken: 'relay', configContent: '{}', platform: 'linux', ...options });

test('nothing of the parent reaches the engine but the listed variables', () => {
  // `Path` is a different variable from `PATH` on Linux and is not on the list, so it is dropped,
  // while both spellings of the proxy are listed and both survive.
  const env = build({ base: { PATH: '/bin', Path: '/other', http_proxy: 'a', HTTP_PROXY: 'b', NODE_OPTIONS: '--inspect', SERVICE_KEY: 'secret' } });
  expect(env).toMatchObject({ PATH: '/bin', http_proxy: 'a', HTTP_PROXY: 'b', VANTLE_DB: join('/data/data/engine.db') });
  for (const name of ['Path', 'NODE_OPTIONS', 'SERVICE_KEY', 'VANTLE_VIDEO_INPUT']) expect(env).not.toHaveProperty(name);

  // Windows ignores case in names, so each variable must arrive once, under the first spelling
  // that the list has for it.
  const windows = build({ platform: 'win32', base: { Path: 'C:\\bin', SystemRoot: 'C:\\Windows', http_proxy: 'a' } });
  expect(windows).toMatchObject({ PATH: 'C:\\bin', SYSTEMROOT: 'C:\\Windows', HTTP_PROXY: 'a' });
  for (const name of ['Path', 'SystemRoot', 'http_proxy']) expect(windows).not.toHaveProperty(name);
});

test('the engine lines differ in their credentials', () => {
  const v2 = build({ video: true });
  expect(v2).toMatchObject({ VANTLE_PASSWORD: password, VANTLE_SERVER_PASSWORD: password, VANTLE_VIDEO_INPUT: '1' });
  for (const name of V2_ABSENT) expect(v2).not.toHaveProperty(name);
  const v1 = build({ line: 'v1' });
  expect(v1.VANTLE_SERVER_USERNAME).toBe('agentvantle');
  expect(v1).not.toHaveProperty('VANTLE_PASSWORD');
});

test('only secrets of tool servers and git settings can be added', () => {
  expect(build({ extra: { AV_MCP_A_1: 'x' }, git: { GIT_CONFIG_COUNT: 1, GIT_CONFIG_KEY_10: 'k' } })).toMatchObject({
    AV_MCP_A_1: 'x',
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_10: 'k',
  });
  // Each case breaks one rule: a relative folder, a short password, a lower-case letter in a
  // secret's name, a name without the prefix, and a git key with three digits where two are the
  // limit.
  const refused: [Partial<EngineEnvOptions>, string][] = [
    [{ dataRoot: 'data' }, 'dataRoot must be absolute'],
    [{ password: 'short' }, 'password must be at least 32 characters'],
    [{ extra: { AV_MCP_a: '' } }, 'extra env AV_MCP_a is not an AV_MCP_* secret'],
    [{ extra: { PATH: '' } }, 'extra env PATH is not an AV_MCP_* secret'],
    [{ git: { GIT_CONFIG_KEY_100: '' } }, 'git env GIT_CONFIG_KEY_100 is not a GIT_CONFIG_* entry'],
  ];
  for (const [options, message] of refused) expect(() => build(options)).toThrow(message);
});

test('a long configuration reaches an engine on Windows whole, in pieces that a variable can hold', () => {
  // The leading `x` shifts every emoji, two UTF-16 units each, to an odd position. A split at an
  // even number of units would then cut one in half.
  const configContent = `x${'😀'.repeat(50_000)}`;
  const pieces = Object.entries(build({ platform: 'win32', configContent })).filter(([name]) => name.startsWith('VANTLE_CONFIG_CONTENT'));
  expect(pieces.map(([, text]) => text).join('')).toBe(configContent);
  // Half an emoji does not survive the trip through UTF-8, so an unchanged text proves that no
  // piece was cut inside a character.
  expect(pieces.every(([, text]) => text.length < 32_767 && Buffer.from(text).toString() === text)).toBe(true);
  expect(build({ configContent }).VANTLE_CONFIG_CONTENT).toBe(configContent);
});
