import { expect, test } from 'vitest';
import { takeUpHeld } from './before-sending';
import { anItem, aRun, aWindowRun, testEngine } from './testing';

test('a clip of which no still can be made doesn’t have its part fetched again', () => {
  const engine = testEngine();
  const items = () =>
    ['over-cap', 'no-poster', 'too-big'].map((reason, i) => anItem(i, { st: 'held', reason }));
  const takenUp = (run = aWindowRun({ items: items() }), canMakePosters = false) => {
    engine._srBegin(run);
    takeUpHeld(engine, run, canMakePosters);
    return run.items.filter(({ st }) => st === 'queued').map(({ i }) => i);
  };
  expect(takenUp()).toEqual([0]);
  expect(takenUp(undefined, true)).toEqual([0, 1]);
  // A parent's own files are there anyway.
  expect(takenUp(aRun({ items: items() }))).toEqual([0, 1]);
  engine.remove();
});
