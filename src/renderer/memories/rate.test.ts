import { expect, test } from 'vitest';
import { GB, part, run } from './fake-run';
import { _snapEtaLine, _snapEtaText, _snapRateOf, _snapRemaining, _snapSample } from './rate';

const MINUTE = 60_000;

test('the pace is that of the last minutes of sending, once they tell anything', () => {
  const hear = (minute: number, over: number, state = run.state) => {
    _snapSample({ ...run, state, bytes: { ...run.bytes, over } }, minute * MINUTE);
    return _snapRateOf(run.runId);
  };
  expect([hear(0, 0), hear(0.5, 600)]).toEqual([null, null]);
  expect(hear(10, 6000)).toBe(10);
  // Those of the first minutes no longer count.
  expect(hear(20, 18_000)).toBe(20);
  expect(hear(21, 100)).toBeNull();
  expect(hear(22, 100)).toBeNull();
  expect(hear(23, 1300)).toBe(10);
  expect([hear(24, 2000, 'paused'), hear(25, 2000)]).toEqual([null, null]);
});

test('what is left is what lies here and what still comes, if all of it has a size', () => {
  const queue = [part(1, 'done'), part(2, 'streaming', { received: 1.5 * GB }), part(3, 'needs-click')];
  const window = { ...run, queue, buffer: { ...run.buffer!, used: 0.2 * GB } };
  expect(_snapRemaining(window)).toBe(2.7 * GB);
  expect(_snapRemaining({ ...window, queue: [...queue, part(4, 'queued', { total: 0 })] })).toBeNull();
  expect(_snapRemaining({ ...run, source: 'files' })).toBeCloseTo(0.4 * GB);
  expect(_snapEtaLine({ ...run, source: 'files' }, 1e6)).toBe(
    '⏱ About 5 minutes left at your connection’s speed.',
  );
  expect(_snapEtaLine({ ...run, queue: [] }, 1e6)).toBe('');
});

test('a time in words that don’t promise too much', () => {
  const times = [0, Infinity, 100, 449, 450, 2699, 2700, 5399, 5400, 129_599, 129_600];
  expect(times.map(_snapEtaText)).toEqual([
    '',
    '',
    'about 5 minutes',
    'about 5 minutes',
    'about 10 minutes',
    'about 45 minutes',
    'about an hour',
    'about an hour',
    'about 2 hours',
    'about 36 hours',
    'about 2 days',
  ]);
});
