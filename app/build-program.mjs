// Bundles what the application consists of, but for the window's page.
import { readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build } from 'esbuild';
import { buildExtension } from './browser-extension/build.mjs';
import { buildBrandFonts } from './src/base/brand/build-fonts.mjs';
import { buildDocuments } from './src/documents/build.mjs';
import { buildPages } from './src/renderer/build.mjs';

/** Some bundled libraries ask for Node's modules the old way. */
const banner = { js: "import { createRequire as __createRequire } from 'node:module'; const require = __createRequire(import.meta.url);" };

const setting = (name) => (process.env[name] ? JSON.stringify(process.env[name]) : 'undefined');

/** What the first window can do without is in files of its own, read when it is asked for. */
async function buildMain(app, options) {
  const folder = app('build/main');
  const { metafile } = await build({
    ...options,
    entryPoints: [app('src/main/main.ts')],
    outdir: folder,
    splitting: true,
    // Beside main.js: code finds its files from where it stands.
    chunkNames: 'part-[name]-[hash]',
    metafile: true,
  });
  const written = new Set(Object.keys(metafile.outputs).map((file) => basename(file)));
  for (const file of readdirSync(folder)) if (file.startsWith('part-') && !written.has(file)) rmSync(join(folder, file));
}

/** `servers`: the tool servers that there are, by name. */
export async function buildProgram(root, servers) {
  const app = (path) => join(root, 'app', path);
  const node = {
    bundle: true,
    platform: 'node',
    target: 'node20',
    sourcemap: 'linked',
    logLevel: 'warning',
    external: ['electron'],
    loader: { '.md': 'text' },
    define: {
      __AV_SITE_ORIGIN__: setting('AV_SITE_ORIGIN'),
      __AV_API_ORIGIN__: setting('AV_API_ORIGIN'),
      __AV_GITHUB_CLIENT_ID__: setting('AV_GITHUB_CLIENT_ID'),
    },
  };
  await Promise.all([
    // Loads main.js itself, once Chromium is on its way.
    build({ ...node, format: 'esm', entryPoints: [app('src/main/start.ts')], outfile: app('build/main/start.js'), external: ['electron', './main.js'] }),
    buildMain(app, { ...node, format: 'esm', banner }),
    build({ ...node, format: 'cjs', entryPoints: [app('src/preload/app.ts')], outfile: app('build/preload/app.cjs') }),
    build({ ...node, format: 'cjs', entryPoints: [app('src/preload/remote.ts')], outfile: app('build/preload/remote.cjs') }),
    buildDocuments(app('build'), { ...node, banner }),
    buildBrandFonts(app('build/brand-fonts')),
    buildPages(app('build'), node),
    buildExtension(app('build'), node),
    ...servers.map(([name, entry]) => build({ ...node, format: 'esm', banner, entryPoints: [app(entry)], outfile: app(`build/servers/${name}.mjs`) })),
  ]);
}
