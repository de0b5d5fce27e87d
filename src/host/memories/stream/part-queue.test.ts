import { afterEach, expect, test } from 'vitest';
import type { PartAsked, WindowNews } from '../../../shared/bridge/snap-window';
import type { Reporting } from '../tools/pass-tools';
import type { StreamPart } from '../tools/records';
import { aPart, aWindow, aWindowRun, type TestEngine, testEngine } from '../testing';
import { _srAskHead, _srHeadOf, _srNextPart, _srResumeRoom } from './part-queue';

const PAGE = 'https://accounts.snapchat.com/v2/download-my-data/part';

let engine: TestEngine;
let pressing = false;
let news: (WindowNews | PartAsked)[];
let kicks = 0;
afterEach(() => {
  engine.remove();
  pressing = false;
  kicks = 0;
});

function scene(parts: Partial<StreamPart>[], links: number[] = []) {
  const window = aWindow({ autoActive: () => pressing, autoKick: () => void (kicks += 1) });
  engine = testEngine({ snapWindow: () => window, realFree: () => null });
  news = [];
  const run = aWindowRun({ parts: parts.map((part, pt) => aPart(pt, part)) });
  engine._srUrls.set(run.runId, new Map(links.map((pt) => [pt, 'https://storage.example/part'])));
  const reporting: Reporting = {
    ...engine,
    _srProgress: () => undefined,
    _snapWinEmit: (event) => void news.push(event),
  };
  return { run, ask: () => _srAskHead(reporting, run), next: () => _srNextPart(engine, run)?.pt };
}

test('parts come in the order of their numbers, but first the one whose click was told so', () => {
  const { run, next } = scene([{ num: null }, { num: 3 }, { num: 2 }, { num: 1 }], [0, 1, 2]);
  expect(next()).toBe(2);
  engine._srSlot.set(run.runId, 1);
  expect(next()).toBe(1);
  run.parts[1]!.st = 'streaming';
  expect([next(), engine._srSlot.has(run.runId)]).toEqual([2, false]);
  expect(_srHeadOf(engine, run)).toMatchObject({ pt: 1, ask: false, room: true });
});

test('one part is asked for, once for each turn', () => {
  const { run, ask } = scene([
    { st: 'done' },
    { st: 'needs-click', reason: 'not-yet', clicks: 0 },
    { st: 'error' },
  ]);
  ask();
  ask();
  expect(news).toEqual([
    { type: 'needs-click', runId: run.runId, part: 2, label: 'mydata~17-2.zip', reason: 'not-yet' },
  ]);
  Object.assign(run.parts[1]!, { reason: 'expired-link' });
  ask();
  expect(news).toHaveLength(2);
  pressing = true;
  ask();
  expect([news.length, kicks]).toEqual([2, 1]);

  // A parent has paused it, and first wants it to go on.
  run.state = 'paused';
  ask();
  pressing = false;
  run.parts[1]!.reason = 'stalled';
  ask();
  expect([news.length, kicks]).toEqual([2, 1]);
});

test('a pass that is under way asks the service itself before it asks anybody, once each time that a part has ended', () => {
  const { run } = scene([{ st: 'needs-click' }, { st: 'needs-click' }]);
  const asked = () => _srHeadOf(engine, run)?.ask;
  engine._srChains.set(run.runId, new Map([[0, [PAGE, 'https://storage.example/part']]]));
  expect(asked()).toBe(true);
  engine._srHooks.set(run.runId, { wakeProducer: () => undefined });
  expect(asked()).toBe(false);
  engine._srRefAt.set(run.runId, new Map([[0, 1000]]));
  expect(asked()).toBe(true);
  Object.assign(run.parts[1]!, { st: 'done', doneAt: 1001 });
  expect(asked()).toBe(false);
  engine._srChains.set(run.runId, new Map([[0, ['https://snapchat.com.example/']]]));
  expect(asked()).toBe(true);
});

test('a part that was cut off waits for room enough to get somewhere', () => {
  const { run, ask } = scene([{ st: 'needs-click', reason: 'dropped', total: 2e9, resumeAt: 1e9 }]);
  const buffer = engine._srBufOf(run.runId);
  const part = run.parts[0] as StreamPart;
  buffer.bytes = 1_500_000_000 - 67_108_864 - 150_000_000;
  expect(_srResumeRoom(engine, run, part)).toMatchObject({ ok: false, room: 150_000_000, need: 225_000_000 });
  ask();
  ask();
  expect([news, engine.logged]).toEqual([
    [],
    [
      'part 1: dropped — waiting for room on this Mac before it is fetched again (room 0.15 GB, needs 0.23 GB; nobody is asked)',
    ],
  ]);
  part.resumeAt = 2e9 - 1e7;
  expect(_srHeadOf(engine, run)).toMatchObject({ ask: true, wait: null });
});
