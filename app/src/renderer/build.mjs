/** What runs inside pages other than the main window's: the docked preview's own page, and scripts put into pages that are shown or checked. */
import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

const here = import.meta.dirname;

export async function buildPages(outdir, options) {
  const scripts = (await readdir(join(here, 'page-scripts'))).filter((name) => name.endsWith('.ts'));
  const page = { bundle: true, format: 'iife', target: 'chrome120', minify: true, logLevel: options.logLevel };
  await mkdir(join(outdir, 'pages'), { recursive: true });
  await Promise.all([build({ ...page, entryPoints: scripts.map((name) => join(here, 'page-scripts', name)), outdir: join(outdir, 'pages') })]);
}
