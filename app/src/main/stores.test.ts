import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isPosix } from '@agent-vantle/system/testing';
import { beforeEach, describe, expect, test } from 'vitest';
import { createAttachments } from '../documents/attachments';
import { createBootLog } from './boot-log';
import { createConfig, homeProblem, maskKey } from './config';
import { redact } from './redact';
import { createSecureKeys, type SecretStorage } from './secure-keys';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'av-stores-'));
});

const reversing: SecretStorage = {
  isEncryptionAvailable: () => true,
  encryptString: (text) => Buffer.from([...text].reverse().join('')),
  decryptString: (bytes) => [...bytes.toString()].reverse().join(''),
};

function stores(storage: SecretStorage | null) {
  const warnings: string[] = [];
  const keys = createSecureKeys({ dir: join(home, 'keys'), storage: () => storage, warn: (text) => warnings.push(text) });
  return { keys, warnings, config: createConfig({ home, keys }) };
}

describe('settings', () => {
  test('the first write keeps the defaults, the next ones keep other keys', () => {
    const { config } = stores(null);
    expect(config.read()).toMatchObject({ schemaVersion: 1, hideThinking: true, account: null });
    expect(existsSync(config.CONFIG_FILE)).toBe(false);
    config.write({ model: 'vantle-pro' });
    config.write({ appearance: 'dark' });
    expect(JSON.parse(readFileSync(config.CONFIG_FILE, 'utf8'))).toMatchObject({ schemaVersion: 1, model: 'vantle-pro', appearance: 'dark' });
    if (isPosix) expect(statSync(config.CONFIG_FILE).mode & 0o777).toBe(0o600);
  });

  test.each(['[]', '7', 'null', '{ "model": '])('a damaged file (%s) reads as the defaults and survives the next write', (damaged) => {
    const { config } = stores(null);
    writeFileSync(config.CONFIG_FILE, damaged);
    expect(config.read().model).toBeNull();
    expect(readFileSync(config.CONFIG_FILE, 'utf8')).toBe(damaged);
    expect(config.takeDamage()).toBe('lost');
    config.write({ model: 'vantle-pro' });
    const kept = readdirSync(home).filter((name) => name.includes('damaged'));
    expect(kept.map((name) => readFileSync(join(home, name), 'utf8'))).toEqual([damaged]);
  });

  test('a file cut at any byte reads as its last good copy, which is told once', () => {
    const { config } = stores(null);
    config.write({ model: 'vantle-pro' });
    config.write({ appearance: 'dark', textSize: 'large' });
    const whole = readFileSync(config.CONFIG_FILE);
    const wanted = config.read();
    expect(config.takeDamage()).toBeNull();
    for (let length = 0; length < whole.length; length += 1) {
      writeFileSync(config.CONFIG_FILE, whole.subarray(0, length));
      expect([length, config.read()]).toEqual([length, wanted]);
    }
    writeFileSync(config.CONFIG_FILE, Buffer.alloc(whole.length));
    expect(config.write({ hideThinking: false })).toEqual({ ...wanted, hideThinking: false });
    expect([config.takeDamage(), config.takeDamage()]).toEqual(['restored', null]);
    expect(config.read().model).toBe('vantle-pro');
  });

  test('an old record is migrated beside a copy of itself, a newer one keeps its version', () => {
    const { config } = stores(null);
    writeFileSync(config.CONFIG_FILE, '{"model":"vantle-pro","schemaVersion":-2}');
    expect(config.read()).toMatchObject({ model: 'vantle-pro', schemaVersion: 1 });
    expect(readdirSync(home).some((name) => name.startsWith('config.json.bak-0-'))).toBe(true);
    writeFileSync(config.CONFIG_FILE, '{"schemaVersion":7}');
    expect(config.write({ model: null }).schemaVersion).toBe(7);
  });
});

test('a folder that takes nothing is named before the start', () => {
  const folder = mkdtempSync(join(tmpdir(), 'av-home-'));
  writeFileSync(join(folder, 'file'), '');
  expect(homeProblem(join(folder, 'new', 'home'))).toBeNull();
  expect(homeProblem(join(folder, 'file', 'home'))).toContain(join(folder, 'file', 'home'));
});

describe('keys', () => {
  test('a key is encrypted, and one stored in the clear moves into the secret storage when it is read', () => {
    const { keys } = stores(reversing);
    keys.writeKey('agentvantle', '  av_secret_key  ');
    expect(keys.readKey('agentvantle')).toBe('av_secret_key');
    expect(readFileSync(keys.encryptedPath('agentvantle'), 'utf8')).not.toContain('av_secret');
    writeFileSync(keys.plainPath('github'), 'plain-token');
    expect(keys.readKey('github')).toBe('plain-token');
    expect(existsSync(keys.plainPath('github'))).toBe(false);
    expect(existsSync(keys.encryptedPath('github'))).toBe(true);
  });

  test('without secret storage a key is private to the user, said once, and an encrypted one counts as missing', () => {
    const { keys, warnings } = stores(null);
    keys.writeKey('a', 'one');
    keys.writeKey('b', 'two');
    if (isPosix) expect(statSync(keys.plainPath('a')).mode & 0o777).toBe(0o600);
    expect(warnings).toHaveLength(1);
    writeFileSync(keys.encryptedPath('a'), 'eA==');
    expect(keys.readKey('a')).toBeNull();
    keys.deleteKey('a');
    expect(keys.readKey('a')).toBeNull();
    expect(keys.readKey('b')).toBe('two');
  });

  test('a key that can no longer be decrypted reads as missing and says how to mend it', () => {
    const broken = {
      ...reversing,
      decryptString: () => {
        throw new Error('other computer');
      },
    };
    const { keys, warnings } = stores(broken);
    keys.writeKey('agentvantle', 'av_x');
    expect(keys.readKey('agentvantle')).toBeNull();
    expect(warnings[0]).toContain('sign in again');
  });

  test.each([
    ['', ''],
    ['1234567890', '****'],
    ['av_12345678', 'av_123...5678'],
  ])('%s shows as %s', (key, shown) => expect(maskKey(key)).toBe(shown));
});

test.each([
  'Authorization: Bearer abcdef123456',
  '{"authorization":"Basic YWJjZGVmMTIzNDU2"}',
  'key av_abcdef123456 refused',
  'https://user:abcdef123456@host.example/x',
  'AV_MCP_APP_TOKEN=abcdef123456 node server.js',
  'password: abcdef123456',
  'sk-abcdef123456 and ghp_abcdef123456',
  'Authorization: Token abcdef123456',
  '{"password":"two abcdef123456"}',
  String.raw`{"body":"{\"apiKey\":\"abcdef123456\"}"}`,
  'connect --api-key abcdef123456',
  'Cookie: a=1; session=abcdef123456',
])('no secret stays in "%s"', (line) => {
  const masked = redact(line);
  expect(masked).not.toContain('abcdef123456');
  expect(masked).not.toContain('YWJjZGVm');
});

test.each(['The engine stopped: exit code 1', '{"tokens":12000,"max_tokens":4096}', 'token-'.repeat(5000)])(
  'what holds no secret stays as it is, and takes no time: %.60s',
  (line) => expect(redact(line)).toBe(line),
);

test('an attachment with a long name in another script keeps its kind', async () => {
  const prepare = createAttachments({ home, extract: async () => 'words' });
  const { original } = (await prepare({ name: `${'تقرير'.repeat(40)}.pdf`, bytes: new Uint8Array([1]) })) as { original: string };
  expect(original).toMatch(/ت.*\.pdf$/);
  expect(statSync(original).size).toBe(1);
});

test('the log begins each run with a header, masks secrets and moves an old large file aside', () => {
  const file = join(home, 'logs', 'boot.log');
  mkdirSync(join(home, 'logs'));
  writeFileSync(file, 'x'.repeat(2 * 1024 * 1024 + 1));
  const printed: string[] = [];
  const log = createBootLog({ home, version: '1.2.3', smoke: true, print: (line) => printed.push(line), now: () => new Date(0) });
  log('key av_abcdef123456');
  log('second');
  expect(readFileSync(file, 'utf8')).toBe('\n--- 1970-01-01T00:00:00.000Z Agent Vantle 1.2.3 ---\nkey av_****\nsecond\n');
  expect(statSync(`${file}.1`).size).toBeGreaterThan(2 * 1024 * 1024);
  expect(printed).toEqual(['[agent-vantle] key av_****', '[agent-vantle] second']);
  expect(readFileSync(join(home, 'smoke.log'), 'utf8')).toBe('key av_****\nsecond\n');
  chmodSync(file, 0o600);
});
