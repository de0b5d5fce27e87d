import { expect, test } from 'vitest';
import { state } from '../core/state';
import { partCameIn, partsOf } from './export-parts';

test.each([
  ['/d/takeout-20260101T090000Z-001.zip', 'D:\\d\\takeout-20260101T090000Z-003 (1).zip', true],
  ['/d/takeout-20260101T090000Z-001.zip', '/d/takeout-20260102T090000Z-002.zip', false],
  // So it is called every year, and the other parent’s too.
  ['/d/iCloud Photos Part 1 of 3.zip', '/d/iCloud Photos Part 2 of 3.zip', false],
])('%s goes with one press together with %s: %s', (first, next, isSame) => {
  state.config = {};
  partCameIn(first, 'ic-1', []);
  partCameIn(next, 'ic-2', []);
  expect(partsOf('ic-2').includes('ic-1')).toBe(isSame);
});
