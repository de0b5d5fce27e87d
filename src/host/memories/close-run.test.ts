import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { closeRun } from './close-run';
import { aPart, aWindowRun, testEngine } from './testing';

test('a run that is closed leaves nothing of the part that was cut off on the disk', () => {
  const engine = testEngine();
  const tail = { f: 'p0-0-a.raw', from: 0, tot: null };
  const run = aWindowRun({ state: 'needs-click', parts: [aPart(0, { st: 'needs-click', tail })] });
  engine._srBegin(run);
  const folder = engine._srTailDir(run.runId);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, tail.f), 'x');
  closeRun(engine, run);
  expect(existsSync(folder)).toBe(false);
  engine.remove();
});
