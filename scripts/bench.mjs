// `npm run bench`: every package's measurements, each with its limit where it has one.
import './service-settings.mjs';
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ensureAll } from './setup.mjs';

/**
 * Runs the listed bench files one after another, after setup and a build. Each gets a Node process
 * of its own, fed a small script that imports the file's `bench` and prints what it measured. A
 * value above its limit gives that process exit code 1, which this one takes over while the
 * remaining benches still run.
 */
const root = dirname(dirname(fileURLToPath(import.meta.url)));
const BENCHES = [
  'platform/engine/bench.ts',
  'platform/desktop/bench.ts',
  'app/src/documents/bench.ts',
  'app/src/main/relay/bench.ts',
  'app/src/main/vantle/bench.ts',
  'app/src/renderer-app/bench.ts',
  'e2e/bench.ts',
];

ensureAll();
const { build } = await import('./build.mjs');
await build();
const wanted = process.argv.slice(2);
for (const file of BENCHES) {
  // Arguments match any part of a path: `relay` picks app/src/main/relay/bench.ts alone, and no
  // arguments pick the whole list.
  if (!existsSync(join(root, file)) || (wanted.length && !wanted.some((name) => file.includes(name)))) continue;
  console.log(`\n${file}`);
  const script = `import { bench } from ${JSON.stringify(join(root, file))};
    for (const { name, value, unit, limit } of await bench()) {
      const over = limit !== undefined && value > limit;
      console.log(\`  \${over ? '!' : ' '} \${name}: \${Math.round(value * 100) / 100} \${unit}\${limit === undefined ? '' : \` (limit \${limit})\`}\`);
      if (over) process.exitCode = 1;
    }
    process.exit();`;
  const { status } = spawnSync(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script], { cwd: root, stdio: 'inherit' });
  if (status) process.exitCode = 1;
}
