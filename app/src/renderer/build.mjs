/** What runs inside pages other than the main window's: the docked preview's own page, and scripts put into pages that are shown or checked. */
import { copyFile, mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';
import { buildRemotePages } from './remote/build.mjs';

const here = import.meta.dirname;

export async function buildPages(outdir, node) {
  const names = (await readdir(join(here, 'page-scripts'))).filter((name) => name.endsWith('.ts'));
  const page = { bundle: true, format: 'iife', target: 'chrome120', minify: true, logLevel: node.logLevel };
  const preview = (name) => join(here, 'preview', name);
  await mkdir(join(outdir, 'preview'), { recursive: true });
  await Promise.all([
    build({ ...page, entryPoints: names.map((name) => join(here, 'page-scripts', name)), outdir: join(outdir, 'pages') }),
    build({ ...page, entryPoints: { preview: preview('main.ts') }, outdir: join(outdir, 'preview') }),
    build({ ...page, entryPoints: [preview('preview.css')], outdir: join(outdir, 'preview') }),
    build({
      ...node,
      format: 'cjs',
      entryPoints: { preview: preview('bridge.ts'), 'preview-content': preview('inspector.ts') },
      outdir: join(outdir, 'preload'),
      outExtension: { '.js': '.cjs' },
    }),
    buildRemotePages(join(outdir, 'pages'), page),
    copyFile(preview('index.html'), join(outdir, 'preview', 'index.html')),
  ]);
}
