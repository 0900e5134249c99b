import { readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

const origin = (name: string) => (process.env[name] ? JSON.stringify(process.env[name]) : 'undefined');

/** Character tables, fonts and a picture decoder that the PDF renderer reads when a document needs them. */
const pdfFiles: Plugin = {
  name: 'pdf-files',
  apply: 'build',
  generateBundle() {
    const renderer = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
    for (const folder of ['cmaps', 'standard_fonts', 'wasm']) {
      for (const name of readdirSync(join(renderer, folder))) {
        if (name.endsWith('.wasm')) continue;
        this.emitFile({ type: 'asset', fileName: `pdf/${folder}/${name}`, source: readFileSync(join(renderer, folder, name)) });
      }
    }
  },
};

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  base: './',
  // What other build steps write for the page.
  publicDir: 'build',
  plugins: [react(), pdfFiles],
  define: { __AV_SITE_ORIGIN__: origin('AV_SITE_ORIGIN'), __AV_API_ORIGIN__: origin('AV_API_ORIGIN') },
  build: {
    outDir: 'dist',
    emptyOutDir: true,
    target: 'chrome120',
    // The page's policy takes fonts and pictures from its own folder only, never from inside a style sheet.
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 1200,
    modulePreload: { polyfill: false },
  },
});
