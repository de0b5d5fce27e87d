import { defineConfig } from 'vitest/config';
import { closingLine } from './tools/closing-line.ts';

/** Newer versions of Node have a store of their own, which would take the place of the page's. */
const OWN_STORE = '--experimental-webstorage';

export default defineConfig({
  test: {
    reporters: ['default', closingLine()],
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.ts', 'tools/**/*.test.ts'],
          setupFiles: ['tools/end-timers.ts', 'tools/patience.ts'],
          testTimeout: 180_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 15_000 } },
          sequence: { groupOrder: 0 },
          execArgv: process.allowedNodeEnvironmentFlags.has(OWN_STORE)
            ? ['--no-experimental-webstorage']
            : [],
        },
      },
      {
        test: {
          name: 'app',
          include: ['test/e2e/**/*.test.ts'],
          globalSetup: ['test/e2e/build.ts'],
          testTimeout: 240_000,
          hookTimeout: 90_000,
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
          expect: { poll: { timeout: 15_000 } },
        },
      },
    ],
  },
});
