import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { _srBufWake } from './live-state';
import { _srCapFor, _srHasRoom, _srModeNow } from './room';
import { _srTailInfo } from './tails';
import { aPart, aWindowRun, type TestEngine, testEngine } from '../testing';

const GB = 1e9;
let engine: TestEngine;
afterEach(() => engine.remove());

test('a part comes down whole only when it surely fits', () => {
  engine = testEngine();
  expect(_srCapFor(engine, 2 * GB, 5 * GB, 0)).toMatchObject({ mode: 'steady', cap: 1.5 * GB });
  expect(_srCapFor(engine, 2 * GB, 6 * GB, 7)).toMatchObject({ mode: 'full', cap: 2 * GB + 7 + 67_108_864 });
  expect(_srCapFor(engine, 0, 6 * GB, 0).mode).toBe('steady');
  expect(_srCapFor(engine, 2 * GB, null, 0).mode).toBe('steady');
});

test('a part begins when there is room for it', () => {
  let free: number | null = null;
  engine = testEngine({ realFree: () => free });
  const run = aWindowRun();
  const part = aPart(0, { total: 2 * GB });
  expect(_srHasRoom(engine, run, part)).toBe(true);
  engine._srBufOf(run.runId).bytes = 1.45 * GB;
  expect(_srHasRoom(engine, run, part)).toBe(false);
  free = 6 * GB;
  expect(_srHasRoom(engine, run, part)).toBe(true);
  expect(_srHasRoom(engine, run, aPart(0))).toBe(false);
});

test('a pretended disk is as full as the runs have made it', () => {
  const env: Record<string, string> = { KINHAVEN_SNAP_SIM_FREE_TOTAL: '3e9' };
  let real: number | null = 9 * GB;
  engine = testEngine({ env, realFree: () => real });
  Object.assign(engine._srBufOf('a'), { bytes: 0.5 * GB, tail: 0.25 * GB });
  engine._srBufOf('b').ov = 0.25 * GB;
  expect(engine._srFreeBytes()).toBe(2 * GB);
  real = GB;
  expect(engine._srFreeBytes()).toBe(GB);
  real = null;
  engine._srBufOf('b').bytes = 9 * GB;
  expect(engine._srFreeBytes()).toBe(0);
  env.KINHAVEN_SNAP_SIM_FREE_TOTAL = '-1';
  expect(engine._srFreeBytes()).toBeNull();
});

test('the buffer’s rules hold before anything was measured', () => {
  engine = testEngine();
  expect([undefined, { cap: 0 }, { cap: 7 }].map(engine._srCapOf)).toEqual([1.5 * GB, 1.5 * GB, 7]);
  const seen = [NaN, 4_999_999_999, 5 * GB].map((freeSeen) => engine._srTailInCap({ freeSeen }));
  expect(seen).toEqual([true, true, false]);
  const run = aWindowRun({ parts: [aPart(0)] });
  const buffer = engine._srBufOf(run.runId);
  buffer.capMode = 'full';
  expect(_srModeNow(engine, run)).toBeNull();
  run.parts[0]!.st = 'streaming';
  expect(_srModeNow(engine, run)).toBe('full');
});

test('whoever waits for room is woken once, and one that fails keeps no other waiting', () => {
  const woken: string[] = [];
  const again = () => void buffer.wakers.push(() => void woken.push('again'));
  const fails = () => {
    throw new Error('gone');
  };
  const buffer = { wakers: [fails, again, () => void woken.push('b')] };
  _srBufWake(buffer);
  expect([woken, buffer.wakers.length]).toEqual([['b'], 1]);
});

test('a tail is read only where the run keeps its own', () => {
  engine = testEngine();
  const run = aWindowRun();
  const folder = engine._srTailDir(run.runId);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 't.raw'), Buffer.alloc(50));
  const endOf = (f: string) => _srTailInfo(engine, run, aPart(0, { tail: { f, from: 10 } }))?.end;
  expect(['t.raw', 'gone.raw', '../tail/t.raw'].map(endOf)).toEqual([60, undefined, undefined]);
});
