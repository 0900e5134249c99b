/*
 * Runs verify against a throwaway folder and locate against plain paths. Before each test, a file
 * of 1,500,000 bytes and a manifest that describes it correctly are written, so check() succeeds
 * until a test changes the file, the manifest or the options. The folder is deleted after each
 * test.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { locate, verify } from './engine-binary';

let dir: string;
let binary: string;
/**
 * Measures the binary as it stands now and lets `changes` win over the measured facts, so a case
 * can falsify one field and leave the rest true.
 */
const manifest = (changes = {}) => {
  const content = readFileSync(binary);
  const sha256 = createHash('sha256').update(content).digest('hex');
  const facts = { platform: 'linux', arch: 'x64', engineLine: 'v2', engineTag: 't1', bytes: content.length, sha256, ...changes };
  writeFileSync(join(dir, 'manifest.json'), JSON.stringify(facts));
};
const check = (more = {}) =>
  verify({ binary, expected: { line: 'v2', tag: 't1' }, cacheFile: join(dir, 'home', 'verified'), platform: 'linux', arch: 'x64', ...more });

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'engine-binary-'));
  binary = join(dir, 'vantle-engine');
  // Larger than the 1,048,576 bytes that one read takes, so the hash has to join two pieces.
  writeFileSync(binary, 'x'.repeat(1_500_000));
  manifest();
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

test('a full check is remembered until the file changes', () => {
  expect(check()).toMatchObject({ ok: true, cached: false });
  expect(check()).toMatchObject({ ok: true, cached: true });

  writeFileSync(binary, 'y'.repeat(1_500_000));
  // The size is the same as before, so the record can differ by the modification time alone.
  // Setting it to 1000 seconds makes that certain, even where both writes fall in one millisecond.
  utimesSync(binary, 1000, 1000);
  expect(check()).toEqual({ ok: false, reason: 'The new engine file does not match its manifest.' });
});

test('each fault has its own reason', () => {
  const cases: [() => void, object, string][] = [
    [() => {}, { binary: join(dir, 'absent') }, 'The new engine is not installed with this copy of the app.'],
    [() => mkdirSync(join(dir, 'folder')), { binary: join(dir, 'folder') }, 'The new engine file is damaged.'],
    [() => manifest({ arch: 'arm64' }), {}, 'The new engine was built for linux-arm64, not this computer.'],
    [() => manifest({ engineTag: 't2' }), {}, 'The new engine does not match this release.'],
    [() => manifest({ bytes: 5 }), {}, 'The new engine file is incomplete.'],
    [() => writeFileSync(join(dir, 'manifest.json'), 'null'), {}, 'The new engine has no readable manifest.'],
  ];
  for (const [arrange, options, reason] of cases) {
    // The cases share one folder, but manifest() starts from the true facts again, so `arm64` is
    // gone when `t2` is tried.
    arrange();
    expect(check(options)).toEqual({ ok: false, reason });
  }
});

test('the override counts only in development', () => {
  const options = { resourcesDir: '/res', repoRoot: '/app', env: { VANTLE_ENGINE_BIN: '/own/engine' }, platform: 'win32', arch: 'x64' };
  expect(locate({ ...options, packaged: false })).toEqual({ binary: resolve('/own/engine'), dir: resolve('/own'), target: 'win32-x64' });
  expect(locate({ ...options, packaged: true }).binary).toBe(resolve('/res/engine-vantle/win32-x64/vantle-engine.exe'));
  expect(locate({ ...options, packaged: false, env: {} }).dir).toBe(resolve('/app/build/engine-vantle/win32-x64'));
});
