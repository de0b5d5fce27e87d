import type { Reporter } from 'vitest/reporters';

/** Ends a run with one plain line: how many tests passed and how many failed. */
export function closingLine(): Reporter {
  return {
    onTestRunEnd(modules) {
      const count = { passed: 0, failed: 0, skipped: 0, pending: 0 };
      for (const module of modules)
        for (const test of module.children.allTests()) count[test.result().state]++;
      const skipped = count.skipped ? `, ${count.skipped} skipped` : '';
      process.on('exit', () => console.log(`${count.passed} passed, ${count.failed} failed${skipped}`));
    },
  };
}
