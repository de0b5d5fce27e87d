// A page that closes takes its timers with it. Those of a test would go off in a page that is gone, and fail the run.

import { afterAll } from 'vitest';

let hasEnded = false;
afterAll(() => {
  hasEnded = true;
});

const begin = globalThis.setTimeout;
const endingTimeout = (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) =>
  begin(() => {
    if (!hasEnded) run(...args);
  }, ms);
globalThis.setTimeout = Object.assign(endingTimeout, begin);
