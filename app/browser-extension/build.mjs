/** The browser extension, unpacked as browsers load it. Its code stays readable: people may look at what they let into their browser. */
import { copyFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

const here = import.meta.dirname;

export async function buildExtension(outdir, { logLevel }) {
  const folder = join(outdir, 'browser-extension');
  await mkdir(folder, { recursive: true });
  const program = { bundle: true, target: 'chrome120', logLevel, outdir: folder };
  await Promise.all([
    build({ ...program, format: 'esm', entryPoints: [join(here, 'src', 'worker.ts')] }),
    build({ ...program, format: 'iife', entryPoints: { page: join(here, 'src', 'page', 'main.ts') } }),
    ...['manifest.json', 'icon.png'].map((name) => copyFile(join(here, name), join(folder, name))),
  ]);
}
