import { expect, test } from 'vitest';
import { leaveOutSent, takeUpHeld } from './before-sending';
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

test('what another run has brought isn’t told again, also where it has landed from here', () => {
  const engine = testEngine();
  const [first, second] = [anItem(0, { st: 'media', id: 'm0' }), anItem(1, { st: 'media', id: 'm1' })];
  const run = aWindowRun({ runId: 'sr-000001', items: [first, second] });
  engine._srBegin(run);
  engine._srBegin(aWindowRun({ runId: 'sr-000002', state: 'done', sent: { m0: 1 } }));
  leaveOutSent(engine, run);
  expect([first, second].map(({ st }) => st)).toEqual(['dup', 'media']);
  engine.remove();
});
