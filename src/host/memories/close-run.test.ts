import { expect, test } from 'vitest';
import { closeOutdated } from './close-run';
import type { SnapRun } from './records';
import { anItem, aWindowRun, testEngine } from './testing';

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
