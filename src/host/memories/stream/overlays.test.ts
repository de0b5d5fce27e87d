import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { SnapItem, SnapRun } from '../tools/records';
import { anItem, aPart, aWindowRun, type TestEngine, testEngine } from '../testing';
import { createQueue } from './jobs';
import { overlaysInHand } from './overlays';
import { memoryKey, passItems } from './pass-items';

/** 1000 bytes of overlays may wait in memory. */
const env: Record<string, string> = { KINHAVEN_SNAP_BUFFER_MAX: '8000' };
let engine: TestEngine;
beforeEach(() => void (engine = testEngine({ env })));
afterEach(() => {
  engine.remove();
  delete env.KINHAVEN_SNAP_OV_KEEP;
});

function pass(run: SnapRun) {
  const items = passItems(run);
  const queue = createQueue(new Set());
  const buffer = engine._srBufOf(run.runId);
  const overlays = overlaysInHand(engine, run, buffer, engine.passTag(0), items, queue);
  return {
    ...overlays,
    buffer,
    files: () => readdirSync(engine._srOvDir(run.runId)),
    /** The overlay of a memory is read. */
    take: (item: SnapItem, size = 10) => {
      const name = item.name.replace('-main.jpg', '-overlay.png');
      overlays.takeOverlay(memoryKey(item), { bytes: Buffer.alloc(size, item.i), name, pt: 0 });
    },
    /** The memory itself is read. */
    meet: (item: SnapItem) => {
      engine._srWrite(run, { add: item });
      items.add(item);
      overlays.followMain(item);
    },
    waiting: () => queue.drain().map((job) => [job.kind, job.item.i, job.kind === 'ovmiss' ? job.why : null]),
  };
}

function newRun(items: SnapItem[] = []): SnapRun {
  const run = aWindowRun({ parts: [aPart(0)], items });
  engine._srBegin(run);
  return run;
}

/** The app was ended and started. */
function startAgain({ runId }: SnapRun): SnapRun {
  engine = testEngine({ env, dataDir: engine.dataDir });
  return engine._srLoad(runId)!;
}

test('an overlay and its memory meet whichever comes first, and once', () => {
  const [known, next] = [anItem(0), anItem(1)];
  const run = newRun([known]);
  const { take, meet, waiting, buffer, files, ovDone } = pass(run);
  take(next);
  expect([waiting(), buffer.ov]).toEqual([[], 10]);
  meet(next);
  take(known);
  take(known);
  expect(waiting()).toEqual([
    ['ov', 1, null],
    ['ov', 0, null],
  ]);
  for (const item of [known, next]) ovDone(memoryKey(item));
  expect([run.ovMem, files(), buffer.ov]).toEqual([{}, [], 0]);
});

test('one that comes after its moment was sent is named, also by a later run; one that the family has isn’t missed', () => {
  const before = newRun([anItem(0, { st: 'sent' }), anItem(1, { st: 'sent', tiers: { ov: true } })]);
  const again = { st: 'dup', dupOf: before.runId } as const;
  const items = [anItem(0, again), anItem(1, again), anItem(2, { st: 'sent' }), anItem(3, { st: 'dup' })];
  const { take, waiting } = pass(newRun(items));
  for (const item of items) take(item);
  expect([waiting(), items.map(({ ovMiss }) => ovMiss)]).toEqual([
    [],
    ['late', undefined, 'late', undefined],
  ]);
});

test('what waits in memory has an end, and the oldest is named when its memory comes', () => {
  const { take, meet, waiting } = pass(newRun());
  const items = [0, 1, 2, 3].map((i) => anItem(i));
  take(items[0]!, 600);
  take(items[1]!, 600);
  take(items[2]!, 1001);
  for (const item of items) meet(item);
  expect(waiting()).toEqual([
    ['ovmiss', 0, 'buffer'],
    ['ovmiss', 1, 'buffer'],
    ['ovmiss', 2, 'buffer'],
  ]);
});

test('after a new start an overlay comes from its file, or its memory says that it is lost', () => {
  const waits = anItem(0, { st: 'held', reason: 'over-cap' });
  let run = newRun([waits]);
  const items = [1, 2, 3].map((i) => anItem(i));
  const before = pass(run);
  before.take(items[0]!);
  before.take(items[1]!);
  env.KINHAVEN_SNAP_OV_KEEP = '0';
  before.take(items[2]!);
  before.take(waits);
  writeFileSync(join(engine._srOvDir(run.runId), before.files()[1]!), 'damaged!!!');
  run = startAgain(run);
  const after = pass(run);
  after.restore();
  for (const item of items) after.meet(item);
  expect(after.waiting()).toEqual([
    ['ov', 1, null],
    ['ovmiss', 2, 'restart'],
    ['ovmiss', 3, 'restart'],
  ]);
  expect(run.items[0]!.ovMiss).toBe('restart');
  expect([after.files(), after.buffer.ov]).toEqual([[expect.stringMatching(/\.ov$/)], 10]);
});

test('the overlay of a memory that waits for a parent waits with it, beyond the end of the run', () => {
  const item = anItem(0, { st: 'held', reason: 'over-cap' });
  const run = newRun([item]);
  const { take, settleHeld, settleRun, waiting } = pass(run);
  take(item);
  settleHeld();
  settleRun();
  expect(waiting()).toEqual([]);
  engine._srWrite(run, { i: 0, p: { st: 'queued' } });
  const next = pass(run);
  next.followMain(item);
  expect(next.waiting()).toEqual([['ov', 0, null]]);
});
