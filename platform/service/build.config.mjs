/**
 * Bundles the service's TypeScript entry point and the modules it imports into one ES module for
 * Node 20, resolving the paths given to esbuild against the caller's root, whatever the current
 * working directory is.
 */
export default {
  inputs: ['platform/service/src', 'platform/service/package.json', 'packages/system/src'],
  outputs: ['platform/service/build/service.mjs'],
  async run({ root }) {
    const { build } = await import('esbuild');
    await build({
      absWorkingDir: root,
      entryPoints: ['platform/service/src/service.ts'],
      outfile: 'platform/service/build/service.mjs',
      bundle: true,
      platform: 'node',
      format: 'esm',
      target: 'node20',
      // The certificate library is CommonJS and asks for Node's own modules.
      banner: { js: "import { createRequire as __createRequire } from 'node:module';\nconst require = __createRequire(import.meta.url);" },
      logLevel: 'warning',
    });
  },
};
