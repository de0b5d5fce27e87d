import { afterEach, expect, test } from 'vitest';
import type { MediaAsk } from '../../relay/media/context';
import type { Received } from '../../relay/request';
import type { Passing } from '../tools/pass-tools';
import type { SnapItem, SnapRun, StreamPart } from '../tools/records';
import { _srRwLock } from '../upload/reservation-lock';
import { anItem, aPart, aRun, aWindowRun, type TestEngine, testEngine } from '../testing';
import { _srAutoFinishReady } from './auto-finish';
import { endPass } from './leave-run';
import { newPass } from './new-pass-state';
import { _srOvUp } from './overlay-upload';
import { type FlushOptions, _srStreamFlush } from './stream-flush';
import { _srStreamPlan } from './stream-plan';

const LISTED = aPart(0, { st: 'done', listed: true });
const NOON = Date.UTC(2024, 2, 1, 12);

let engine: TestEngine;
afterEach(() => engine.remove());

/** A pass whose relay answers the same to every call. */
function scene(run: SnapRun, status = 200, body: object = {}) {
  engine = testEngine();
  engine._srBegin(run);
  const calls: { call: string; body: unknown }[] = [];
  const ask: MediaAsk = async (call, asking) => {
    calls.push({ call, body: asking.body });
    const answer: Partial<Received> = {
      status,
      ok: status === 200,
      json: () => body,
      body: Buffer.from('{}'),
    };
    return answer as Received;
  };
  const ctx = {
    ask,
    key: Buffer.alloc(32),
    now: engine.now,
    route: '/v1/push',
    deviceId: 'mac',
    inTurn: (_: string, act: () => unknown) => act(),
    _mediaFmtWrite: () => 'm1',
  };
  const _srOcr = async () => ({ ok: true, text: ' Hello ', fast: false });
  const passing = { ...engine, ctx, _srOcr } as unknown as Passing;
  return { passing, calls };
}

const sentOf = ({ items }: SnapRun) => items.filter(({ st }) => st === 'sent').map(({ i }) => i);

test.each<[string, Partial<SnapRun>, Partial<FlushOptions>, number[]]>([
  ['those whose part and a later one are in', {}, {}, [0, 1, 3]],
  ['none before the dates are known', { rows: null }, { final: true }, []],
  ['no few when nothing has ended', {}, { min: 4 }, []],
  ['none whose overlay is on its way', {}, { skip: ({ i }) => i < 2 }, [3]],
  [
    'all but those whose overlay would come next, once the window is closed',
    { windowOpen: false },
    { final: true },
    [0, 1, 3, 4],
  ],
  [
    'all when a parent has ended the run',
    { windowOpen: false, signInEndedAt: 1 },
    { final: true },
    [0, 1, 2, 3, 4, 5],
  ],
  [
    'all when nobody has come back for weeks',
    { windowOpen: false, createdAt: 0 },
    { final: true },
    [0, 1, 2, 3, 4, 5],
  ],
])('the family is told of %s', async (_, more, how, sent) => {
  const landed = (i: number, pt: number, item: Partial<SnapItem> = {}) =>
    anItem(i, { pt, key: `${pt}:${i}`, off: i, st: 'media', id: `m${i}`, ...item });
  const run = aWindowRun({
    createdAt: Date.UTC(2025, 0, 30),
    rows: [],
    parts: [aPart(0, { st: 'done' }), aPart(1, { st: 'done' }), aPart(2, { st: 'needs-click' })],
    items: [
      landed(0, 0),
      landed(1, 0),
      landed(2, 1),
      landed(3, 1, { off: 1, tiers: { ov: true } }),
      landed(4, 2),
      landed(5, 2),
    ],
    ...more,
  });
  const { passing } = scene(run);
  expect(await _srStreamFlush(passing, run, { final: false, ...how })).toBeNull();
  expect(sentOf(run)).toEqual(sent);
});

test('a memory keeps the time that its own file tells where the list has none for it', async () => {
  const item = anItem(0, { st: 'media', id: 'm0', ts: NOON + 5000, tsSrc: 'media', tiers: { ov: true } });
  const run = aWindowRun({ rows: [], parts: [aPart(0)], items: [item] });
  await _srStreamFlush(scene(run).passing, run, { final: true });
  expect([item.ts, item.tsSrc, item.st]).toEqual([NOON + 5000, 'media', 'sent']);
});

test('a pass that is paused still says which overlay is lost before the family hears of its memory', async () => {
  const item = anItem(0, { st: 'media', id: 'm0' });
  const run = aWindowRun({ rows: [], parts: [aPart(0, { st: 'done' })], items: [item], windowOpen: false });
  const passing: Passing = { ...scene(run).passing, pauseRequest: () => 'person' };
  const pass = newPass(run, passing, () => undefined);
  pass.queue.push({ kind: 'ovmiss', item, why: 'restart' });
  pass.stop({ stop: 'paused' });
  await endPass(pass, passing);
  expect([item.st, item.ovMiss, run.state]).toEqual(['sent', 'restart', 'paused']);
});

test('an export that holds no list of its memories arrives all the same once all its parts are in', async () => {
  const item = anItem(0, { st: 'media', id: 'm0' });
  const run = aWindowRun({ parts: [LISTED], items: [item] });
  const passing: Passing = { ...scene(run).passing, pauseRequest: () => null };
  await endPass(
    newPass(run, passing, () => undefined),
    passing,
  );
  expect([item.st, item.tsSrc, run.state, run.windowOpen]).toEqual(['sent', 'day', 'done', false]);
});

test('nothing waits for the dates once the part that would hold them has come without', async () => {
  const states = async (first: Partial<StreamPart>) => {
    const parts = [aPart(0, first), aPart(1, { st: 'needs-click' }), aPart(2, { st: 'done' })];
    const items = [0, 2].map((pt, i) => anItem(i, { pt, st: 'media', id: `m${i}` }));
    const run = aWindowRun({ createdAt: Date.UTC(2025, 0, 30), parts, items, windowOpen: false });
    const passing: Passing = { ...scene(run).passing, pauseRequest: () => null };
    run.signInEndedAt = 1;
    await endPass(
      newPass(run, passing, () => undefined),
      passing,
    );
    engine.remove();
    return items.map(({ st }) => st);
  };
  expect([await states({ st: 'done' }), await states({ st: 'needs-click' })]).toEqual([
    ['sent', 'sent'],
    ['media', 'media'],
  ]);
});

test('what an earlier run has brought doesn’t count as missing, also where nothing else has landed since', async () => {
  const rows = [0, 1].map((at) => ({ t: NOON + at * 60_000, type: 'image' as const }));
  const items = rows.map(({ t }, i) => anItem(i, { st: i ? 'dup' : 'sent', stamps: { dos: t! } }));
  const missing = { count: 1, exact: 1, inAmbiguous: 0, dates: [], types: {} };
  const run = aWindowRun({ parts: [LISTED], rows, items, missing });
  const passing: Passing = { ...scene(run).passing, pauseRequest: () => null };
  await endPass(
    newPass(run, passing, () => undefined),
    passing,
  );
  expect([run.state, run.missing!.count]).toEqual(['done', 0]);
});

test.each<[string, number[], number[], Partial<SnapRun>, string | null]>([
  ['every memory of the list is there', [2], [1], {}, 'all-matched'],
  ['the last part is short', [1, 2, 3], [21, 21, 4], { rows: [{ t: 0, type: 'image' }] }, 'last-part-in'],
  [
    'the last part is as long as the others',
    [1, 2, 3],
    [21, 21, 12],
    { rows: [{ t: 0, type: 'image' }] },
    null,
  ],
  ['a part is missing between them', [1, 3], [21, 4], { rows: [{ t: 0, type: 'image' }] }, null],
  ['a memory is still to go up', [1], [1], { items: [anItem(0)] }, null],
  ['no list was read', [1], [1], { rows: [] }, null],
  [
    'the page lists no further part',
    [1],
    [1],
    { parts: [LISTED], rows: [{ t: 0, type: 'image' }] },
    'last-part-in',
  ],
])('a run may end by itself: %s', (_, numbers, sizes, more, verdict) => {
  engine = testEngine();
  const parts = numbers.map((num, pt) => aPart(pt, { num, st: 'done', received: sizes[pt] }));
  const items = [anItem(0, { st: 'media', stamps: { dos: NOON } })];
  expect(_srAutoFinishReady(aWindowRun({ parts, items, rows: [{ t: NOON, type: 'image' }], ...more }))).toBe(
    verdict,
  );
});

test('room is reserved for the parts that are to come, anew with each that becomes known', async () => {
  const parts: StreamPart[] = [aPart(0, { total: 1e9 }), aPart(1), aPart(2, { st: 'done', total: 9 })];
  const run = aWindowRun({ parts });
  const granted = { ok: true, allowed: true, reserveId: 'r1', expiresAt: Date.UTC(2026, 0) };
  const { passing, calls } = scene(run, 200, granted);
  const lock = _srRwLock();
  passing._srUpLocks.set(run.runId, lock);
  const headers: Record<string, string> = {};
  const release = await lock.shared();
  const planning = _srStreamPlan(passing, run, headers, false);
  await Promise.resolve();
  expect(calls).toEqual([]);
  release();
  expect(await planning).toBeNull();
  expect(calls[0]!.body).toEqual({ runId: run.runId, bytes: 3_631_210_574, count: 866, source: 'stream' });
  expect([headers, run.plan?.parts]).toEqual([{ 'x-import-run': 'r1' }, 3]);

  const plan = async (force = false) => {
    await _srStreamPlan(passing, run, headers, force);
    return calls.length;
  };
  expect([await plan(), await plan(true)]).toEqual([1, 2]);
  run.parts.push(aPart(3));
  expect(await plan()).toBe(3);
  for (const part of run.parts) part.st = 'done';
  expect(await plan(true)).toBe(3);
});

test.each([
  [200, { ok: true, allowed: false }, { stop: 'interrupted', reason: 'plan-200' }],
  [503, {}, { stop: 'interrupted', reason: 'plan-503' }],
  [403, { error: 'no' }, { stop: 'refused-403', body: { status: 403, error: 'no' } }],
  [507, { free: 5 }, { stop: 'over-cap', body: { status: 507, free: 5 } }],
])('a reservation that is answered %i with %j', async (status, body, verdict) => {
  const run = aWindowRun({ parts: [aPart(0)] });
  const headers = { 'x-import-run': 'old' };
  const { passing } = scene(run, status, body);
  expect(await _srStreamPlan(passing, run, headers, false)).toMatchObject(verdict);
  expect(headers).toEqual({ 'x-import-run': 'old' });
});

test('where there is no room for a whole later export, it is asked for what earlier ones haven’t brought', async () => {
  // Of the part that is done, nothing comes again.
  const parts = [aPart(0, { total: 1e9 }), aPart(1, { st: 'done' })];
  const run = aWindowRun({ parts, items: [anItem(2, { pt: 1, st: 'dup' })] });
  const { passing, calls } = scene(run, 507);
  const sent = [anItem(0, { st: 'sent', size: 9e8 }), anItem(2, { st: 'sent', size: 5e8 })];
  passing._srBegin(aRun({ items: [...sent, anItem(1, { size: 5e7 })] }));
  expect(await _srStreamPlan(passing, run, {}, false)).toMatchObject({ stop: 'over-cap' });
  expect(calls.map(({ body }) => (body as { bytes: number }).bytes)).toEqual([1.08e9, 1.08e8]);
});

const PNG = Buffer.from('\x89PNG\r\n\x1a\n        ', 'latin1');

test.each<[string, Buffer, number, object | null, Partial<SnapItem>]>([
  ['goes up with its words', PNG, 200, null, { cap: 'Hello', tiers: { ov: true }, ovMiss: null }],
  ['is no picture', Buffer.alloc(20), 200, null, { ovMiss: 'not-media' }],
  ['is refused', PNG, 404, null, { ovMiss: 'refused-404' }],
  ['meets a busy relay', PNG, 429, { stop: 'interrupted' }, { ovMiss: 'restart' }],
  ['finds the storage full', PNG, 507, { stop: 'over-cap' }, { ovMiss: 'restart' }],
])('an overlay that %s', async (_, bytes, status, stopped, noted) => {
  const item = anItem(0, { st: 'media', id: 'm0', ovMiss: 'restart' });
  const run = aWindowRun({ parts: [aPart(0)], items: [item] });
  const { passing } = scene(run, status);
  const answer = await _srOvUp(passing, run, item, { bytes, name: 'a-overlay.png', pt: 0 }, { headers: {} });
  if (stopped) expect(answer).toMatchObject(stopped);
  else expect(answer).toBeNull();
  expect(item).toMatchObject(noted);
});
