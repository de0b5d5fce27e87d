import { afterEach, beforeEach, expect, test } from 'vitest';
import { _srAutoListed, _srAutoPressed, _srAutoWant, _srClick } from './download-requests';
import type { PauseReason } from './tools/pass-tools';
import type { SnapRun, StreamPart } from './tools/records';
import type { RunLoop } from './run-loop';
import { aPart, aRun, aWindow, aWindowRun, type TestEngine, testEngine } from './testing';

const HOST = 'storage.example';
const signed = (n: number) =>
  `https://${HOST}/part${n}?X-Goog-Date=20250131T000000Z&X-Goog-Expires=3600&X-Goog-Signature=secret`;

let engine: TestEngine;
let loop: RunLoop;
let kicked: string[];
let pause: PauseReason | null;
let isPressing: boolean;
beforeEach(() => {
  [kicked, pause, isPressing] = [[], null, false];
  engine = testEngine({ snapWindow: () => aWindow({ autoActive: () => isPressing }) });
  loop = {
    ...engine,
    _srKick: (runId) => void kicked.push(runId),
    _srProgress: () => undefined,
    pauseRequest: () => pause,
  } as Partial<RunLoop> as RunLoop;
});
afterEach(() => engine.remove());

function begin(more: Partial<SnapRun> = {}): SnapRun {
  const run = aWindowRun(more);
  engine._srBegin(run);
  return run;
}
const click = ({ runId }: SnapRun, name: string, n = 1, total = 0) =>
  _srClick(loop, runId, { name, url: signed(n), total, chain: ['https://accounts.example/go', signed(n)] });
const partsOf = ({ parts }: SnapRun) => parts as StreamPart[];

test('of the parts that are clicked one starts, and the others wait their turn', () => {
  const run = begin();
  expect(click(run, 'mydata~17-2 (1).zip', 1, 2e9)).toEqual({
    ok: true,
    pt: 0,
    num: 2,
    label: 'mydata~17-2.zip',
    verdict: 'starting',
    st: 'queued',
  });
  expect(click(run, 'mydata~17.zip')).toMatchObject({ num: 1, verdict: 'queued' });
  // The same part again: the link that lives longer counts.
  expect(click(run, 'mydata~17-2.zip', 3)).toMatchObject({ pt: 0, verdict: 'already' });
  expect(engine._srUrls.get(run.runId)?.get(0)).toBe(signed(3));
  expect(partsOf(run)).toMatchObject([{ total: 2e9, clicks: 1 }, { clicks: 1 }]);
  expect(kicked).toEqual([run.runId, run.runId]);

  // As the pass does with the part that it begins.
  engine._srSlot.delete(run.runId);
  for (const st of ['streaming', 'done'] as const) {
    Object.assign(run.parts[0]!, { st });
    expect(click(run, 'mydata~17-2.zip', 4)).toMatchObject({ verdict: 'already', st });
  }
  expect(engine._srUrls.get(run.runId)?.get(0)).toBe(signed(3));
  // It expired, and is clicked afresh while nothing else is on its way.
  Object.assign(run.parts[0]!, { st: 'needs-click', reason: 'expired-link' });
  Object.assign(run.parts[1]!, { st: 'done' });
  expect(click(run, 'mydata~17-2.zip', 5)).toMatchObject({ verdict: 'starting' });
  expect(partsOf(run)[0]).toMatchObject({ st: 'queued', reason: null, clicks: 2, total: 2e9 });

  expect(engine.logged[0]).toBe(
    `part 2 clicked (starting): hosts [accounts.example → ${HOST}]; link lives 3600 s, 3600 s left at the click (x-goog-expires)`,
  );
  expect(JSON.stringify([engine.logged, run])).not.toContain('secret');
});

test('a run that rests takes a click and begins nothing', () => {
  const asked = begin();
  pause = 'person';
  expect(click(asked, 'mydata~17.zip')).toMatchObject({ verdict: 'queued' });
  pause = null;
  const paused = begin({ state: 'paused', paused: true });
  expect(click(paused, 'mydata~17.zip')).toMatchObject({ verdict: 'queued' });
  expect(engine._srSlot.size).toBe(0);
  const files = aRun();
  engine._srBegin(files);
  expect(click(files, 'mydata~17.zip')).toEqual({ ok: false, error: 'no such stream run' });
  const none = { name: 'a.zip', url: '', total: 0, chain: [] };
  expect(_srClick(loop, asked.runId, none)).toEqual({ ok: false, error: 'no link' });
});

test('the parts of one export are taken from the page, and pressed in their turn', () => {
  const run = begin();
  const rows = [
    { name: 'mydata~999.zip', sizeText: '1 GB' },
    { name: 'mydata~1700-2.zip', sizeText: '1.5 GiB' },
    { name: 'mydata~1700.zip', sizeText: '2.1 GB' },
    { name: 'mydata~1600.zip', sizeText: null },
    { name: 'photo.jpg', sizeText: '1 MB' },
  ];
  expect(_srAutoListed(loop, run.runId, rows)).toEqual({ ok: true, added: 2 });
  expect(_srAutoListed(loop, run.runId, rows)).toEqual({ ok: true, added: 0 });
  expect(partsOf(run).map(({ num, total, st, reason }) => [num, total, st, reason])).toEqual([
    [2, 1_610_612_736, 'needs-click', 'not-yet'],
    [1, 2_100_000_000, 'needs-click', 'not-yet'],
  ]);
  expect(_srAutoWant(loop, run.runId)).toBeNull();
  isPressing = true;
  const wanted = { label: 'mydata~1700.zip', n: 1, reason: 'not-yet' };
  expect(_srAutoWant(loop, run.runId)).toEqual({ ...wanted, recent: [] });
  for (let press = 0; press < 65; press++) _srAutoPressed(loop, run.runId, 'mydata~1700.zip');
  expect(partsOf(run)[1]).toMatchObject({ presses: 65, pressedAt: engine.now() });
  expect(_srAutoWant(loop, run.runId)?.recent).toHaveLength(64);
  pause = 'sleep';
  expect(_srAutoWant(loop, run.runId)).toBeNull();

  const own = begin({ parts: [aPart(0, { st: 'done' })] });
  expect(_srAutoListed(loop, own.runId, rows)).toEqual({ ok: true, added: 0 });
  expect(_srAutoListed(loop, begin({ state: 'held' }).runId, rows).ok).toBe(false);
});
