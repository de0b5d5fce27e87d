import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, expect, test } from 'vitest';
import { crc32 } from '../../imports/zip/snap-stream';
import { _srBufWake } from '../tools/live-state';
import type { SnapItem } from '../tools/records';
import { anItem, aPart, aWindowRun, type TestEngine, testEngine } from '../testing';
import { _srAdoptDir } from './adopt-folder';
import { _srSpool, type SpoolControl } from './spool';
import { _srSpoolScan } from './spool-scan';

let engine: TestEngine;
afterEach(() => engine.remove());

/** A buffer of 800 bytes, 100 of which are kept free. */
function scene(more: Parameters<typeof testEngine>[0] = {}) {
  engine = testEngine({
    env: { KINHAVEN_SNAP_BUFFER_MAX: '800', KINHAVEN_SNAP_KEEPALIVE_MS: '10' },
    ...more,
  });
  const run = aWindowRun({ parts: [aPart(0), aPart(1, { st: 'done' })] });
  engine._srBegin(run);
  const folder = engine.spoolDir(run.runId);
  mkdirSync(folder, { recursive: true });
  const buffer = engine._srBufOf(run.runId);
  const happened: string[] = [];
  const control: SpoolControl = {
    stopped: () => false,
    others: () => false,
    trickle: () => Boolean(happened.push('trickle')),
    shedTails: () => Boolean(happened.push('shed')) && Boolean((buffer.tail = 0) + 1),
    blocked: () => undefined,
  };
  const spool = (sizes: number[], how: Partial<SpoolControl> = {}, fails?: Error) => {
    const entry = {
      result: { bytes: 0, crc: 7 },
      async *chunks() {
        for (const size of sizes) yield Buffer.alloc(size, 1);
        if (fails) throw fails;
      },
    };
    return _srSpool(engine, entry, join(folder, 'a.jpg'), buffer, { ...control, ...how });
  };
  return { run, folder, buffer, spool, happened };
}

test('a memory waits for room, and gives it back when it isn’t whole', async () => {
  const { spool, buffer, folder, happened } = scene();
  expect(await spool([300, 100])).toEqual({ size: 400, crc: 7 });
  const waiting = spool([301], { others: () => true });
  await wait(25);
  expect(happened).toContain('trickle');
  buffer.bytes = 0;
  _srBufWake(buffer);
  expect(await waiting).toEqual({ size: 301, crc: 7 });
  await expect(spool([200], {}, new Error('damaged'))).rejects.toThrow('damaged');
  expect([buffer.bytes, readdirSync(folder)]).toEqual([301, []]);
});

test('only a memory that would fill an empty buffer is too big', async () => {
  const { spool, buffer, happened } = scene();
  buffer.tail = 300;
  expect(await spool([400, 300])).toEqual({ size: 700, crc: 7 });
  expect(happened).toEqual(['shed']);
  buffer.bytes = 0;
  expect(await spool([400, 301, 9])).toEqual({ tooBig: true });
  expect(buffer.bytes).toBe(0);
  // Others lie there that wait for a parent.
  buffer.bytes = 500;
  let isOver = false;
  const blocked = spool([300], { blocked: () => void (isOver = true), stopped: () => isOver });
  await expect(blocked).rejects.toMatchObject({ code: 'SR_STOPPED' });
});

test('a disk that is nearly full takes no more', async () => {
  const { spool, buffer } = scene({ realFree: () => 5e8, env: { KINHAVEN_SNAP_DISK_CHECK_BYTES: '100' } });
  await expect(spool([60, 60])).rejects.toMatchObject({ code: 'ENOSPC', lowFree: 5e8 });
  expect([buffer.bytes, buffer.freeSeen]).toEqual([0, 5e8]);
});

test('what an earlier pass left is kept, given to the memory that waits for it, or wiped', async () => {
  const { run, folder } = scene();
  const photo = Buffer.from('a photo');
  const crc = crc32(photo);
  const kept = (i: number, f: string, more: Partial<SnapItem> = {}) =>
    anItem(i, { size: 7, crc, spool: { f, size: 7, crc, key: '', off: 5, end: 9 }, ...more });
  run.items = [
    kept(0, 'kept.jpg'),
    kept(1, 'short.jpg', { crc: 1 }),
    kept(2, 'held.jpg', { st: 'held', reason: 'over-cap' }),
    kept(3, 'sent.jpg', { st: 'sent' }),
    anItem(4, { size: 7, crc, ext: 'JPG' }),
    kept(5, 'gone.jpg', { crc: 1 }),
  ];
  for (const name of ['kept.jpg', 'held.jpg', 'sent.jpg', '7.jpg', '8.jpg', 'a.mp4'])
    writeFileSync(join(folder, name), photo);
  writeFileSync(join(folder, 'short.jpg'), photo.subarray(1));
  mkdirSync(join(folder, 'folder'));

  const scan = await _srSpoolScan(engine, run, folder, null);
  expect([...scan.kept.keys()]).toEqual([2, 0, 4]);
  expect(scan).toMatchObject({ bytes: 21, reused: 2, adopted: 1, wiped: 5, wipedBytes: 27 });
  expect(readdirSync(folder)).toEqual(['7.jpg', 'held.jpg', 'kept.jpg']);
  expect(run.items.map(({ spool }) => spool?.f)).toEqual([
    'kept.jpg',
    undefined,
    'held.jpg',
    undefined,
    '7.jpg',
    undefined,
  ]);
  expect(engine.logged).toContain('spool: a.mp4 wiped (no queued memory claims it)');
  // Nobody reads them a second time.
  rmSync(join(folder, 'kept.jpg'));
  writeFileSync(join(folder, 'kept.jpg'), 'another');
  expect([...(await _srSpoolScan(engine, run, folder, null)).kept.keys()]).toEqual([4, 2]);
});

test('memories in a folder that somebody names are linked from there, and nothing in it is touched', async () => {
  const { run, folder } = scene();
  const other = mkdtempSync(join(tmpdir(), 'kh-adopt-'));
  const photo = Buffer.from('a photo');
  run.items = [anItem(0, { size: 7, crc: crc32(photo) })];
  mkdirSync(join(other, 'deep'));
  writeFileSync(join(other, 'deep', 'x.jpg'), photo);
  writeFileSync(join(other, 'y.jpg'), photo);
  const scan = await _srSpoolScan(engine, run, folder, _srAdoptDir(engine, other));
  expect([scan.fromExtra, statSync(scan.kept.get(0)!.path).ino]).toEqual([
    1,
    statSync(join(other, 'deep', 'x.jpg')).ino,
  ]);
  expect(existsSync(join(other, 'y.jpg'))).toBe(true);

  symlinkSync(folder, join(other, 'link'));
  const named = [join(other, 'link'), engine.SNAP_WORK, 'relative', join(other, 'y.jpg'), ' ', undefined];
  expect(named.map((path) => _srAdoptDir(engine, path))).toEqual(named.map(() => null));
  rmSync(other, { recursive: true });
});
