/*
 * Bundles the desktop layer with esbuild and gives guest applications a small electron package
 * that forwards to it. The forwarding packages are written first; then three builds run side by
 * side: ES modules for Node, scripts for the page worlds, and scripts for panel and menu. Paths
 * are kept relative to the repository and joined to the root that run receives.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';

const folder = 'platform/desktop';
/** Applications that find the layer as a package beside their code start without a hook for it; see src/run.ts. */
const GUESTS = ['app/build', `${folder}/test-app`].map((guest) => `${guest}/node_modules/electron`);

function offerPackage(root, guest) {
  const place = join(root, guest);
  // From app/build/node_modules/electron this gives
  // ../../../../platform/desktop/build/electron.mjs. Backslashes from Windows would be read as
  // escapes inside the import text.
  const layer = relative(place, join(root, folder, 'build/electron.mjs')).replaceAll('\\', '/');
  mkdirSync(place, { recursive: true });
  writeFileSync(join(place, 'package.json'), JSON.stringify({ name: 'electron', version: '0.0.0', type: 'module', exports: './desktop-layer.js' }));
  // A star export leaves out the default, so that has a line of its own.
  writeFileSync(join(place, 'desktop-layer.js'), `export * from '${layer}';\nexport { default } from '${layer}';\n`);
}

export default {
  inputs: [`${folder}/src`, `${folder}/build.config.mjs`],
  outputs: [
    ...['run.mjs', 'electron.mjs', 'gate-program.mjs', 'main-world.js', 'bridge-world.js', 'panel.js', 'menu.js'].map((file) => `${folder}/build/${file}`),
    ...GUESTS.map((guest) => `${guest}/package.json`),
  ],
  async run({ root }) {
    const { build } = await import('esbuild');
    const source = join(root, folder, 'src');
    const outdir = join(root, folder, 'build');
    // These files only name the layer's path, so they can be written before it is built.
    for (const guest of GUESTS) offerPackage(root, guest);
    await Promise.all([
      // The launcher and the module that the application imports share one state, so they share their code.
      build({
        entryPoints: { run: join(source, 'run.ts'), electron: join(source, 'index.ts'), 'gate-program': join(source, 'gate-program.ts') },
        outdir,
        outExtension: { '.js': '.mjs' },
        bundle: true,
        splitting: true,
        chunkNames: 'layer',
        platform: 'node',
        format: 'esm',
        target: 'node20',
        packages: 'external',
        sourcemap: true,
      }),
      build({
        entryPoints: [join(source, 'page/main-world.ts'), join(source, 'page/bridge-world.ts')],
        outdir,
        bundle: true,
        format: 'iife',
        globalName: 'page',
        target: 'chrome140',
        minify: true,
      }),
      build({
        entryPoints: { panel: join(source, 'panel/index.ts'), menu: join(source, 'panel/menu.ts') },
        outdir,
        bundle: true,
        format: 'iife',
        globalName: 'panel',
        target: 'chrome140',
        minify: true,
        loader: { '.css': 'text', '.woff2': 'dataurl' },
      }),
    ]);
  },
};
