import type { Reporter } from 'vitest/reporters';

const MANY = 20;

/** Ends a run with the names of the tests that were skipped, and one plain line: how many passed and how many failed. */
export function closingLine(): Reporter {
  return {
    onTestRunEnd(modules) {
      const count = { passed: 0, failed: 0, skipped: 0, pending: 0 };
      const left: string[] = [];
      for (const module of modules)
        for (const test of module.children.allTests()) {
          const { state } = test.result();
          count[state]++;
          if (state === 'skipped') left.push(`Skipped: ${module.relativeModuleId}, ${test.name}`);
        }
      const skipped = count.skipped ? `, ${count.skipped} skipped` : '';
      // A run of a few tests by name skips all others.
      if (left.length > MANY) left.length = 0;
      left.push(`${count.passed} passed, ${count.failed} failed${skipped}`);
      process.on('exit', () => console.log(left.join('\n')));
    },
  };
}
