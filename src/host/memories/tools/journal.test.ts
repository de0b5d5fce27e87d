import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { _srSafeRunId, newRunId } from './journal';
import { anItem, aPart, aRun, aWindowRun, type TestEngine, testEngine } from '../testing';

let engine: TestEngine;
beforeEach(() => void (engine = testEngine()));
afterEach(() => engine.remove());
const nextStart = () => testEngine({ dataDir: engine.dataDir });

test('a run is found again as it was left, up to the last whole line', () => {
  const run = aWindowRun();
  engine._srBegin(run);
  engine._srWrite(run, { addPt: aPart(0) });
  engine._srWrite(run, { add: anItem(0) });
  engine._srWrite(run, { add: anItem(1) });
  engine._srWrite(run, { pt: 0, pp: { st: 'streaming', resumeAt: 5 }, r: { state: 'running' } });
  engine._srWrite(run, { i: 0, t: { orig: true } });
  engine._srWrite(run, { i: 0, t: { px: true }, p: { id: 'c0' } });
  engine._srWrite(run, { s: { c0: 7 }, sn: { m0: 'c0' }, done: [0, 9] });
  engine._srWrite(run, { ovm: { a: 0, b: 1 } });
  engine._srWrite(run, { ovmx: ['a', 'c'], i: 9, t: { orig: true }, p: { id: 'x' } });
  engine._srHold(run, 1, 'too-big', { id: 'c1' });
  appendFileSync(join(engine.dataDir, 'snap-run', `${run.runId}.log`), '{"r":{"state":"do');

  const found = nextStart()._srLoad(run.runId)!;
  expect(found).toEqual(run);
  expect(found).toMatchObject({
    state: 'running',
    parts: [{ st: 'streaming', resumeAt: 5, num: 1 }],
    items: [
      { st: 'sent', tiers: { orig: true, px: true }, id: 'c0' },
      { st: 'held', reason: 'too-big', id: 'c1', heldAt: engine.now() },
    ],
    sent: { c0: 7 },
    ovMem: { b: 1 },
  });
});

test('what one run has sent, every other knows', () => {
  const [first, second] = [aRun({ sent: { c1: 1 } }), aRun({ snapSent: { m2: 'c2' } })];
  for (const run of [first, second]) engine._srBegin(run);
  const next = nextStart();
  expect(next._srSentAnywhere('c1', null)).toBe(first.runId);
  expect(next._srSentAnywhere('c9', 'm2')).toBe(second.runId);
  expect(next._srSentAnywhere('toString', null)).toBeNull();
});

test('files that a window run still owes to its memories count as held from the start', () => {
  const spool = { f: 'a', size: 600, crc: 1, key: '', off: null, end: null };
  const items = [
    anItem(0, { spool }),
    anItem(1, { spool, st: 'held', reason: 'over-cap' }),
    anItem(2, { spool, st: 'held', reason: 'no-poster' }),
  ];
  const run = aWindowRun({ items });
  engine._srBegin(run);
  const next = nextStart();
  next._srLoad(run.runId);
  expect(next._srBufOf(run.runId).bytes).toBe(1200);
});

test('a run’s id names a file, so none but its own form is taken', () => {
  expect(_srSafeRunId(newRunId(engine.now()))).toBe(true);
  for (const id of ['sr-abc', 'sr-abc/../../config', 'config', `sr-${'a'.repeat(81)}`])
    expect(_srSafeRunId(id)).toBe(false);
  const run = aRun();
  engine._srBegin(run);
  expect(JSON.parse(readFileSync(join(engine.dataDir, 'snap-run', `${run.runId}.json`), 'utf8'))).toEqual(
    run,
  );
});
