import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** Serves the sample page: `npm run samples -w packages/ui`. */
export default defineConfig({
  root: `${import.meta.dirname}/dev`,
  plugins: [react()],
  server: { host: '127.0.0.1' },
  build: { outDir: '../build', emptyOutDir: true },
});
