import { expect, test } from 'vitest';
import { state } from '../core/state';
import { exportOf, goesByItself, partCameIn } from './export-parts';

test.each([
  ['/d/takeout-20260101T090000Z-001.zip', 'D:\\d\\takeout-20260101T090000Z-003 (1).zip', true],
  ['/d/takeout-20260101T090000Z-001.zip', '/d/takeout-20260102T090000Z-002.zip', false],
  // So it is called every year, and the other parent’s too.
  ['/d/iCloud Photos Part 1 of 3.zip', '/d/iCloud Photos Part 2 of 3.zip', false],
])('once %s was sent, %s goes by itself when it is downloaded later: %s', (first, next, isSame) => {
  state.config = {};
  partCameIn(first, 'ic-1', []);
  expect(goesByItself(next)).toBe(false);
  state.config.importParts!.isSent = true;
  expect(goesByItself(next)).toBe(isSame);
  partCameIn(next, 'ic-2', []);
  expect(exportOf('ic-2').parts).toEqual(isSame ? ['ic-1', 'ic-2'] : ['ic-2']);
});
