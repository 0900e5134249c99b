// Builds what changed. `node scripts/build.mjs engine app` builds only those; --force ignores the stamps.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

/**
 * Runs a target's build only when something it depends on has changed. A digest over the Node
 * version, three environment values, the inputs and the lock file is compared with the stamp left
 * by the last build that succeeded. The styles go first where needed and the other targets run
 * side by side. It works both as a module, through `build`, and from the command line.
 */
export const root = dirname(dirname(fileURLToPath(import.meta.url)));
const STAMPS = join(root, 'node_modules', '.cache', 'build-stamps');

/** Each folder's build.config.mjs exports { inputs: folders, outputs: files, run({ root }) }. Bundlers are loaded in `run`: mostly there is nothing to build. */
const TARGETS = {
  engine: 'platform/engine',
  desktop: 'platform/desktop',
  service: 'platform/service',
  app: 'app',
  styles: 'app/src/renderer-app/design-systems',
  skills: 'app/src/main/skills',
  window: 'app/src/renderer-app',
};

/**
 * Sorted, because the digest must not depend on the order in which the system lists a folder. The
 * path is hashed with the content, so a renamed file counts as a change; tests and build results
 * don't.
 */
function hashFolder(hash, path) {
  for (const entry of readdirSync(path, { withFileTypes: true }).sort((a, b) => (a.name < b.name ? -1 : 1))) {
    if (['node_modules', 'build', 'dist'].includes(entry.name) || entry.name.endsWith('.test.ts') || entry.name.endsWith('.test.tsx')) continue;
    const file = join(path, entry.name);
    if (entry.isDirectory()) hashFolder(hash, file);
    else if (entry.isFile()) hash.update(file).update(readFileSync(file));
  }
}

async function buildTarget(name, force) {
  const folder = TARGETS[name];
  if (!folder) throw new Error(`There is no build target "${name}". Known: ${Object.keys(TARGETS).join(', ')}.`);
  const config = join(root, folder, 'build.config.mjs');
  if (!existsSync(config)) return false;
  const { default: target } = await import(pathToFileURL(config).href);
  const hash = createHash('sha256').update(process.version);
  // Changing one of these values rebuilds even though no file differs. Unset and empty count as
  // the same.
  for (const key of ['AV_SITE_ORIGIN', 'AV_API_ORIGIN', 'AV_GITHUB_CLIENT_ID']) hash.update(`${key}=${process.env[key] ?? ''}`);
  for (const input of [...target.inputs, 'package-lock.json']) {
    const path = join(root, input);
    // A dot anywhere in the path marks an input as a file, so a folder listed as an input must not
    // have one.
    if (input.includes('.')) hash.update(readFileSync(path));
    else hashFolder(hash, path);
  }
  const stamp = join(STAMPS, name);
  const digest = hash.digest('hex');
  // The stamp alone is not enough: a deleted output also has to bring a build.
  const fresh = existsSync(stamp) && readFileSync(stamp, 'utf8') === digest && target.outputs.every((file) => existsSync(join(root, file)));
  if (fresh && !force) return false;
  const started = Date.now();
  await target.run({ root });
  mkdirSync(STAMPS, { recursive: true });
  // Written only once `run` has succeeded, so a failed build is tried again next time. The digest
  // dates from before the run, so an input edited meanwhile also counts as changed.
  writeFileSync(stamp, digest);
  console.log(`built ${name} in ${Date.now() - started} ms`);
  return true;
}

export async function build(names = Object.keys(TARGETS), { force = false } = {}) {
  const { NODE_ENV } = process.env;
  // The skills and the window hold what the styles' build writes.
  if (names.some((name) => ['styles', 'skills', 'window'].includes(name))) await buildTarget('styles', force);
  // Waits for all of them even if one fails, so that NODE_ENV is put back after the last bundler
  // has ended and not while one still works.
  const results = await Promise.allSettled(names.filter((name) => name !== 'styles').map((name) => buildTarget(name, force)));
  // The page's bundler leaves its own setting behind, which would reach everything started from here.
  if (NODE_ENV === undefined) delete process.env.NODE_ENV;
  else process.env.NODE_ENV = NODE_ENV;
  const failed = results.find((result) => result.status === 'rejected');
  if (failed) throw failed.reason;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const names = process.argv.slice(2).filter((arg) => !arg.startsWith('--'));
  await build(names.length ? names : undefined, { force: process.argv.includes('--force') }).catch((error) => {
    console.error(error.message ?? error);
    process.exitCode = 1;
  });
}
