/** Builds the documents program, in parts that load when they are needed, and copies the files that it reads while it runs. */
import { copyFile, cp, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const require = createRequire(import.meta.url);
const PART = 'documents-part-';

/** `folder` is the application's build folder; `options` are those that its other programs are built with. */
export async function buildDocuments(folder, options) {
  const fonts = JSON.parse(await readFile(new URL('./font-files.json', import.meta.url), 'utf8'));
  const servers = join(folder, 'servers');
  await Promise.all([servers, join(folder, 'fonts')].map((path) => mkdir(path, { recursive: true })));
  const old = (await readdir(servers)).filter((name) => name.startsWith(PART));
  await Promise.all(old.map((name) => rm(join(servers, name))));
  await Promise.all([
    build({
      ...options,
      format: 'esm',
      splitting: true,
      entryPoints: { documents: fileURLToPath(new URL('./server/main.ts', import.meta.url)) },
      outdir: servers,
      outExtension: { '.js': '.mjs' },
      chunkNames: `${PART}[hash]`,
    }),
    ...Object.entries(fonts).map(([face, source]) => copyFile(require.resolve(source), join(folder, 'fonts', `${face}.ttf`))),
    copyFile(require.resolve('@resvg/resvg-wasm/index_bg.wasm'), join(folder, 'fonts', 'drawing.wasm')),
    cp(join(dirname(require.resolve('pdfjs-dist/package.json')), 'cmaps'), join(folder, 'cmaps'), { recursive: true }),
    // The font library looks for its character table beside the program.
    copyFile(require.resolve('unicode-properties/data.trie'), join(servers, 'data.trie')),
  ]);
}
