/** What counts as used: the files that something starts, what they import, and the packages that files name in other ways. */
import { readFileSync } from 'node:fs';

/** The packages that a list of font files is taken from. */
const fontsOf = (path) =>
  Object.values(JSON.parse(readFileSync(new URL(path, import.meta.url), 'utf8'))).map((source) => source.split('/').slice(0, 2).join('/'));

/** Modules that offer more than this repository calls: programs outside it build on them. */
const FACES = [
  'app/packages/engine-host/src/stand-alone/host.ts',
  'app/src/documents/blocks.ts',
  'app/src/brand-kit/index.ts',
  'app/src/main/providers.ts',
  'app/src/renderer-app/src/i18n/catalogs.ts',
];

export default {
  include: ['files', 'dependencies', 'exports', 'types', 'unlisted', 'unresolved'],
  ignoreExportsUsedInFile: true,
  ignoreIssues: Object.fromEntries(FACES.map((file) => [file, ['exports']])),
  compilers: {
    css: (text) => [...text.matchAll(/(?:@import |url\()["']([@.][^"']+)["']/g)].map(([, file]) => `import '${file}';`).join('\n'),
  },
  workspaces: {
    '.': {
      entry: ['scripts/*.mjs', 'resources/skills/*/scripts/*.mjs', 'resources/skills/*.test.ts'],
      project: ['scripts/**/*.mjs', 'resources/skills/**/*.{ts,mjs}'],
    },
    app: {
      entry: [
        'src/main/{start,main}.ts',
        'src/main/{connectors/check-program,browser-bridge/program}.ts',
        'src/preload/{app,remote}.ts',
        'src/servers/{*/main,web/page-program}.ts',
        'src/documents/server/main.ts',
        'src/main/skills/pdf-library.mjs',
        'src/documents/tables-library.ts',
        'src/renderer/page-scripts/*.ts',
        'src/renderer/preview/{main,bridge,inspector}.ts',
        'src/renderer/preview/preview.css',
        'src/renderer/remote/{host,view}/index.ts',
        'src/renderer/remote/**/page.css',
        'src/renderer-app/src/main.tsx',
        'src/renderer-app/src/dev/main.ts',
        'src/renderer-app/design-systems/make/{write.ts,capture.mts}',
        'browser-extension/src/worker.ts',
        'browser-extension/src/page/main.ts',
        '**/{build.config.mjs,vite.config.ts,bench.ts}',
        '**/*.{d.mts,test.ts,test.tsx}',
        '**/testing/*.mjs',
      ],
      project: ['*.mjs', '{src,browser-extension}/**/*.{ts,tsx,mjs,mts,css}', '!src/renderer-app/{build,dist}/**'],
      typescript: { config: ['{.,browser-extension}/tsconfig.json'] },
      ignoreDependencies: [
        ...fontsOf('app/src/documents/font-files.json'),
        ...fontsOf('app/src/base/brand/font-shelf.json'),
        // The pictures of the design styles are taken with every typeface that they name.
        '@fontsource-variable/geist-mono',
      ],
    },
    'app/packages/*': { includeEntryExports: true, project: ['src/**/*.ts'] },
    'packages/*': { includeEntryExports: true, project: ['{src,dev}/**/*.{ts,tsx,mjs,css}'] },
    'platform/*': {
      entry: [
        '{build.config.mjs,bench.ts}',
        'src/{index,run,main,service,gate-program}.ts',
        'src/panel/{index,menu}.ts',
        'src/page/*-world.ts',
        '{src,test,test-app}/**/*.test.ts',
      ],
      project: ['src/**/*.{ts,css}'],
      // Picture codecs, loaded by the kind of the picture.
      ignoreDependencies: ['@cwasm/.*', 'jpeg-js'],
    },
    e2e: { entry: ['*.test.ts', 'bench.ts'], project: ['*.ts'] },
  },
};
