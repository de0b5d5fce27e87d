import { afterEach, expect, test } from 'vitest';
import type { SnapStanding } from '../../shared/bridge/snap-run';
import type { AutoStatus } from '../../shared/bridge/snap-window';
import type { SnapRun } from './tools/records';
import { _srSummary } from './summary';
import { anItem, aPart, aRun, aWindow, aWindowRun, type TestEngine, testEngine } from './testing';

let engine: TestEngine;
afterEach(() => engine.remove());
const summary = (run: SnapRun) =>
  _srSummary({ ...engine, isKeptAwake: () => false, isPausing: () => false }, run);

test('a run is told in counts', () => {
  engine = testEngine();
  const run = aRun({
    items: [
      anItem(0, { st: 'sent', kind: 'video', cap: 'Hello', ov: { pt: 0, name: 'o', size: 5 } }),
      anItem(1, { st: 'dup', reason: 'already-sent', dupOf: 'sr-1' }),
      anItem(2, { st: 'held', reason: 'no-poster' }),
      anItem(3, { st: 'dup', reason: 'same-memory', dupOf: 0 }),
      anItem(4, { st: 'held', reason: 'too-big' }),
      anItem(5, { st: 'sent', ovMiss: 'late', capFail: 'unread', cap: '' }),
    ],
    missing: { count: 60, exact: 60, inAmbiguous: 0, types: {}, dates: Array<string>(60).fill('') },
  });
  const told = summary(run);
  expect(told).toMatchObject({
    counts: { queued: 0, media: 0, sent: 2, held: 2, dup: 2 },
    held: { 'no-poster': 1, 'too-big': 1 },
    retryable: 1,
    sentKinds: { photos: 1, videos: 1 },
    withCaption: 1,
    ovMiss: 1,
    capFail: 1,
    dups: { already: 1, repeats: 1 },
    bytes: { done: 2005, total: 4005, over: 5005, left: 0 },
    source: 'files',
    dates: false,
  });
  expect(told.missing?.dates).toHaveLength(50);
  expect(told).not.toHaveProperty('mode');
  expect(told).not.toHaveProperty('queue');
});

test('a run with a window also tells its parts, what it holds, and whom it waits for', () => {
  const auto: AutoStatus = {
    on: true,
    phase: 'stopped',
    stopped: { reason: 'signed-out', n: 2 },
    everListed: true,
    parts: 3,
    presses: 4,
    log: [],
  };
  const parts = [
    aPart(0, { num: null }),
    aPart(1, { st: 'needs-click', reason: 'expired-link' }),
    aPart(2, { num: 1, st: 'done' }),
  ];
  const run = aWindowRun({ parts, items: [anItem(0, { pt: 2, st: 'sent' })] });
  engine = testEngine({
    env: { KINHAVEN_SNAP_SIM_FREE_TOTAL: '5e9' },
    snapWindow: () => aWindow({ runId: run.runId, autoStatus: () => auto }),
  });
  Object.assign(engine._srBufOf(run.runId), { bytes: 7, capMode: 'steady', cap: 2e9 });
  const told = summary(run);
  expect(told.queue?.map(({ n, sent }) => [n, sent])).toEqual([
    [1, 1],
    [2, 0],
    [null, 0],
  ]);
  expect(told).toMatchObject({
    buffer: { max: 2e9, base: 1.5e9, mode: 'steady', downloading: false, used: 7 },
    stands: 'asks',
    head: { n: 2, reason: 'expired-link', ask: true, auto: false, autoStop: 'signed-out' },
    auto: { phase: 'stopped', presses: 4 },
    dryRun: { simFreeTotal: 5e9 },
  });
  expect(told.buffer?.say).toMatch(/^slow and steady/);
  expect(told.auto).not.toHaveProperty('log');
  run.parts[1]!.st = 'streaming';
  expect(summary(run)).toMatchObject({ stands: 'goes-on', head: { ask: false, autoStop: null } });
  expect(summary(aWindowRun()).auto).toBeNull();
});

test('nobody is sent to the window for a run that first has to go on', () => {
  engine = testEngine();
  const parts = [aPart(0, { st: 'needs-click' })];
  const asks = (['needs-click', 'held', 'interrupted', 'paused'] as const).map(
    (state) => summary(aWindowRun({ state, windowOpen: false, parts })).head!.ask,
  );
  expect(asks).toEqual([true, false, false, false]);
});

const left: Partial<SnapRun> = {
  windowOpen: false,
  state: 'needs-click',
  parts: [aPart(0, { st: 'error' })],
};
test.each<[SnapStanding, string, Partial<SnapRun>, daysAgo?: number]>([
  ['goes-on', 'waits for its first part', {}, 8],
  ['asks', 'lacks a part', left],
  ['asks', 'was paused by a parent', { state: 'paused' }],
  ['goes-on', 'rests while the computer sleeps', { state: 'paused', autoPaused: 'sleep' }],
  ['ended', 'has every file, as a parent said', { ...left, signInEndedAt: 1 }],
  ['asks', 'fetches one more all the same', { ...left, signInEndedAt: 1, windowOpen: true }, 8],
  ['gone', 'was left for a week', left, 7],
  ['asks', 'reads a parent’s own files, which stay', { ...left, source: undefined }, 30],
  ['done', 'is through', { state: 'done' }, 30],
])('%s: a run that %s', (stands, _, run, daysAgo = 6) => {
  engine = testEngine();
  const createdAt = engine.now() - daysAgo * 24 * 60 * 60 * 1000;
  expect(summary(aWindowRun({ createdAt, ...run })).stands).toBe(stands);
});
