import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { closeOutdated, closeRun } from './close-run';
import type { SnapRun } from './tools/records';
import { anItem, aPart, aWindowRun, testEngine } from './testing';

test.each<[string, boolean, Partial<SnapRun>]>([
  ['has brought the same memories', true, { items: [anItem(0)] }],
  ['is still under way', false, { items: [anItem(0)], state: 'awaiting-parts' }],
  ['is another person’s', false, { items: [anItem(7)] }],
  ['brought nothing', false, {}],
  ['was begun earlier', false, { items: [anItem(0)], createdAt: 1 }],
])('a later run that %s takes the place of one that lacks a part: %s', (_, isClosed, later) => {
  const engine = testEngine();
  const left = aWindowRun({ createdAt: 2, state: 'needs-click', windowOpen: false, items: [anItem(0)] });
  engine._srBegin(left);
  engine._srBegin(aWindowRun({ createdAt: 3, state: 'done', windowOpen: false, ...later }));
  closeOutdated(engine);
  expect(Boolean(left.closedAt)).toBe(isClosed);
  engine.remove();
});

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
