// Starts an application folder: `node run.mjs <folder> [arguments]`. Its code finds this layer under the name `electron`.
import { readFileSync } from 'node:fs';
import { createRequire, register } from 'node:module';
import { basename, join, resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { app } from './app';
import { startServices } from './services/start';

const HOOK = `export const resolve = (name, context, next) =>
  name === 'electron' || name === 'electron/main'
    ? { url: ${JSON.stringify(new URL('./electron.mjs', import.meta.url).href)}, shortCircuit: true }
    : next(name, context);`;

/** A hook starts a thread of its own, which costs as much as the rest of this layer. */
function findsLayer(entry: string): boolean {
  try {
    return basename(createRequire(entry).resolve('electron')) === 'desktop-layer.js';
  } catch {
    // Its own package may be there, without the program.
    return false;
  }
}

/** One broken handler doesn't take the windows away, unless the application wants it otherwise. */
function surviveFaults() {
  // Nor does a terminal that was closed: reporting that it can't be written to would only fail again.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined);
  process.on('uncaughtException', (error) => {
    if (process.listenerCount('uncaughtException') === 1) console.error('A script error occurred in the main process:\n', error);
  });
  process.on('unhandledRejection', (reason) => {
    if (process.listenerCount('unhandledRejection') === 1) console.error('Unhandled rejection:', reason);
  });
}

async function run(folderName: string | undefined) {
  if (!folderName) throw new Error('Usage: run.mjs <application folder> [arguments]');
  const folder = resolve(folderName);
  const manifest = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  const launcher = fileURLToPath(import.meta.url);
  process.argv = [process.execPath, folder, ...process.argv.slice(3)];
  Object.assign(process, { defaultApp: true, type: 'browser' });
  app.configure({ folder, launcher, name: manifest.productName ?? manifest.name, version: manifest.version ?? '0.0.0' });
  const services = startServices();
  const entry = join(folder, manifest.main ?? 'index.js');
  if (!findsLayer(entry)) register(`data:text/javascript,${encodeURIComponent(HOOK)}`);
  await import(pathToFileURL(entry).href);
  surviveFaults();
  await services;
  app.start();
}

run(process.argv[2]).catch((error) => {
  console.error(error);
  process.exit(1);
});
