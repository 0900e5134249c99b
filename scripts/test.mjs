// `npm test`: every check, side by side where they can be; the journeys in the real window come last.
import './service-settings.mjs';
import { spawn } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ensureAll } from './setup.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));

/**
 * A failing check resolves to false instead of rejecting, so Promise.all below still waits for the
 * others and the tally covers them all. Output is held back until exit and printed in one piece,
 * which keeps checks that run side by side from mixing their lines.
 */
function run(name, args) {
  return new Promise((resolve) => {
    const started = Date.now();
    const child = spawn(process.execPath, args, { cwd: root, stdio: ['ignore', 'pipe', 'pipe'], env: { ...process.env, NO_COLOR: '1' } });
    let output = '';
    child.stdout.on('data', (data) => (output += data));
    child.stderr.on('data', (data) => (output += data));
    child.on('exit', (code) => {
      const seconds = ((Date.now() - started) / 1000).toFixed(1);
      console.log(`\n=== ${name}: ${code === 0 ? 'passed' : 'FAILED'} in ${seconds} s\n${output.trimEnd()}`);
      resolve(code === 0);
    });
  });
}

const vitest = join(root, 'node_modules/vitest/vitest.mjs');

try {
  ensureAll({ display: true, tests: true });
  // Loaded here because a static import would be evaluated before ensureAll has run.
  const { build } = await import('./build.mjs');
  await build();
  const checks = await Promise.all([
    run('types', ['scripts/typecheck.mjs']),
    run('lint', [join(root, 'node_modules/@biomejs/biome/bin/biome'), 'check', '--max-diagnostics=40', '.']),
    run('unused code', [join(root, 'node_modules/knip/bin/knip.js'), '--no-progress', '--no-config-hints']),
    run('unit tests', [vitest, 'run', '--project', 'node', '--project', 'page']),
  ]);
  // Waits for the four checks above to finish, but runs even if some of them failed.
  const journeys = await run('journeys', [vitest, 'run', '--project', 'journeys']);
  const results = [...checks, journeys];
  // With one false among the five results this gives 1, so the summary reads "4 passed, 1 failed"
  // and the exit code is 1.
  const failed = results.filter((passed) => !passed).length;
  console.log(`\nchecks: ${results.length - failed} passed, ${failed} failed`);
  process.exitCode = failed ? 1 : 0;
} catch (error) {
  console.error(error.message ?? error);
  process.exitCode = 1;
}
