import { delimiter, join } from 'node:path';
import { defineConfig } from 'vitest/config';

/** Only a test that hangs should end this way, also on a machine that is busy with other things. */
const PATIENT = { testTimeout: 60_000, hookTimeout: 60_000, expect: { poll: { timeout: 20_000 } } };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          environment: 'node',
          globalSetup: 'scripts/built.mjs',
          include: [
            'packages/contract/**/*.test.ts',
            'packages/system/**/*.test.ts',
            'packages/shell-words/**/*.test.ts',
            'app/src/{base,brand-kit,main}/**/*.test.ts',
            'resources/skills/*.test.ts',
            'scripts/*.test.ts',
            'app/src/preload/**/*.test.ts',
            'app/src/renderer/**/*.test.ts',
            'app/src/servers/**/*.test.ts',
            'app/src/documents/**/*.test.ts',
            'app/browser-extension/**/*.test.ts',
            'app/packages/**/*.test.ts',
            'platform/**/*.test.ts',
          ],
          // The desktop layer is for Linux; elsewhere Electron's own program takes its place.
          exclude: ['**/node_modules/**', '**/build/**', ...(process.platform === 'linux' ? [] : ['platform/desktop/**', '**/previews/thumbnails.test.ts'])],
          // The search program, as the application gives it to the agent.
          env: { PATH: [join(import.meta.dirname, 'resources/rg'), process.env.PATH].join(delimiter) },
          ...PATIENT,
        },
      },
      {
        test: {
          name: 'page',
          environment: 'jsdom',
          include: ['packages/ui/**/*.test.{ts,tsx}', 'app/src/renderer-app/**/*.test.{ts,tsx}'],
          exclude: ['**/node_modules/**', '**/build/**'],
          // Loading React and the page's environment anew for each file would take most of the time.
          isolate: false,
          setupFiles: ['scripts/patient-page.mjs'],
          ...PATIENT,
        },
      },
      {
        test: {
          name: 'journeys',
          environment: 'node',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          fileParallelism: false,
        },
      },
    ],
  },
});
