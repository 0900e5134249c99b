import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const origin = (name: string) => (process.env[name] ? JSON.stringify(process.env[name]) : 'undefined');

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  base: './',
  // What other build steps write for the page.
  publicDir: 'build',
  plugins: [react()],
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
