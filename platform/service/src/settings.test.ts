/*
 * Checks how the settings script gathers the `AV_SERVICE_` variables. Each case imports it in a
 * new Node process with an environment of its own, which prints the settings and the variables
 * still left after the import.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';

const settings = new URL('../../../scripts/service-settings.mjs', import.meta.url).href;
const folder = mkdtempSync(join(tmpdir(), 'av-settings-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * `env` replaces the whole environment, so nothing set on the developer's machine gets in. If the
 * import fails, nothing is printed and `answer` stays an empty string; `status` and `stderr` tell
 * the rest.
 */
function settingsOf(env: NodeJS.ProcessEnv) {
  const script = `const { serviceSettings } = await import(${JSON.stringify(settings)});
    const left = Object.keys(process.env).filter((name) => name.startsWith('AV_SERVICE_'));
    console.log(JSON.stringify({ serviceSettings, left }));`;
  const { status, stdout, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', script], { env, encoding: 'utf8' });
  return { status, answer: stdout && JSON.parse(stdout), stderr };
}

test("the person's keys leave the environment, and may come from a file", () => {
  const file = join(folder, 'key');
  writeFileSync(file, 'secret\n');
  const { answer } = settingsOf({ AV_SERVICE_MODEL: 'mine', AV_SERVICE_MODEL_KEY_FILE: file });
  // The line break at the end of the file is not part of the key, and the name with `_FILE` is
  // gone from the settings.
  expect(answer).toEqual({ serviceSettings: { AV_SERVICE_MODEL: 'mine', AV_SERVICE_MODEL_KEY: 'secret' }, left: [] });
  expect(settingsOf({ AV_SERVICE_MODEL_KEY_FILE: join(folder, 'none') })).toMatchObject({
    status: 1,
    stderr: expect.stringMatching(/^AV_SERVICE_MODEL_KEY_FILE names a file/),
  });
});
