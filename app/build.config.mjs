/*
 * Describes the app's build as data plus one action: the folders it reads, the files it produces
 * and a `run` that makes them. The tool servers whose entry file exists are picked once, when the
 * module loads. That one list both extends `outputs` and goes to `buildProgram`, so the promised
 * files and the built programs agree.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** The tool servers' programs; each becomes `build/servers/<name>.mjs`. */
const SERVERS = {
  tasks: 'src/servers/tasks/main.ts',
  web: 'src/servers/web/main.ts',
  'page-text': 'src/servers/web/page-program.ts',
  media: 'src/servers/media/main.ts',
  browser: 'src/servers/browser/main.ts',
  github: 'src/servers/github/main.ts',
  'connection-check': 'src/main/connectors/check-program.ts',
  'browser-line': 'src/main/browser-bridge/program.ts',
};
/**
 * Resolves against this file's own folder, not the working directory, so the result is the same
 * wherever the build is started.
 */
const here = (path) => existsSync(join(import.meta.dirname, path));
const servers = Object.entries(SERVERS).filter(([, entry]) => here(entry));

export default {
  inputs: [
    'app/src/base',
    'app/src/brand-kit',
    'app/src/main',
    'app/src/preload',
    'app/src/servers',
    'app/src/documents',
    'app/src/renderer',
    'app/packages',
    'app/browser-extension',
    'packages/contract/src',
    'packages/system/src',
    'packages/shell-words/src',
    'packages/ui/src/tokens',
    'app/package.json',
  ],
  outputs: [
    'app/build/main/start.js',
    'app/build/main/main.js',
    'app/build/servers/documents.mjs',
    'app/build/brand-fonts/fonts.json',
    'app/build/preload/app.cjs',
    'app/build/preload/remote.cjs',
    'app/build/pages/remote-host.html',
    'app/build/pages/fit.js',
    'app/build/browser-extension/manifest.json',
    ...servers.map(([name]) => `app/build/servers/${name}.mjs`),
  ],
  // The builder is imported only when the build runs, so reading `inputs` and `outputs` does not
  // load it.
  async run({ root }) {
    const { buildProgram } = await import('./build-program.mjs');
    await buildProgram(root, servers);
  },
};
