/*
 * Declares the sources and the result of the window's page, and builds it with Vite, which is
 * loaded only when run is called.
 */
import { join } from 'node:path';

export default {
  inputs: [
    'app/src/renderer-app/src',
    'app/src/renderer-app/design-systems',
    'packages/ui/src',
    'packages/contract/src',
    'app/src/renderer-app/index.html',
    'app/src/renderer-app/vite.config.ts',
  ],
  outputs: ['app/src/renderer-app/dist/index.html'],
  async run({ root }) {
    const { build } = await import('vite');
    await build({ configFile: join(root, 'app/src/renderer-app/vite.config.ts'), logLevel: 'warn' });
  },
};
