import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';

const SERVERS = ['tasks', 'web'];
/** Some bundled libraries ask for Node's modules the old way. */
const banner = { js: "import { createRequire as __createRequire } from 'node:module'; const require = __createRequire(import.meta.url);" };

const origin = (name) => (process.env[name] ? JSON.stringify(process.env[name]) : 'undefined');

export default {
  inputs: ['app/src/main', 'app/src/preload', 'app/src/servers', 'app/packages', 'packages/contract/src', 'app/package.json'],
  outputs: ['app/build/main/main.js', 'app/build/preload/app.cjs', ...SERVERS.map((name) => `app/build/servers/${name}.mjs`)],
  async run({ root }) {
    const app = (path) => join(root, 'app', path);
    const node = {
      bundle: true,
      platform: 'node',
      target: 'node20',
      sourcemap: 'linked',
      logLevel: 'warning',
      external: ['electron'],
      loader: { '.md': 'text' },
      define: { __AV_SITE_ORIGIN__: origin('AV_SITE_ORIGIN'), __AV_API_ORIGIN__: origin('AV_API_ORIGIN') },
    };
    await Promise.all([
      build({ ...node, format: 'esm', banner, entryPoints: [app('src/main/main.ts')], outfile: app('build/main/main.js') }),
      build({ ...node, format: 'cjs', entryPoints: [app('src/preload/app.ts')], outfile: app('build/preload/app.cjs') }),
      ...SERVERS.filter((name) => existsSync(app(`src/servers/${name}/main.ts`))).map((name) =>
        build({ ...node, format: 'esm', banner, entryPoints: [app(`src/servers/${name}/main.ts`)], outfile: app(`build/servers/${name}.mjs`) }),
      ),
    ]);
  },
};
