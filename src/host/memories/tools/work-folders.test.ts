import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { SnapRun } from './records';
import { anItem, aPart, aRun, aWindow, aWindowRun, type TestEngine, testEngine } from '../testing';

let engine: TestEngine;
beforeEach(() => void (engine = testEngine()));
afterEach(() => engine.remove());

function put(...path: string[]): string {
  const file = join(...path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, 'x');
  return file;
}

test('only what the app put into its own folders is ever deleted', () => {
  const theirs = put(engine.dataDir, 'home', 'photo.jpg');
  const link = join(engine.workDir('r'), 'link.jpg');
  const own = put(engine.workDir('r'), 'own.jpg');
  symlinkSync(theirs, link);
  symlinkSync(dirname(theirs), join(engine.workDir('r'), 'folder'));
  const refused = [theirs, link, join(engine.workDir('r'), 'folder', 'photo.jpg'), engine.SNAP_WORK];
  expect(refused.map(engine._srRemoveOwned)).toEqual([false, false, false, false]);
  expect(engine.logged).toEqual(
    refused.map((path) => `refused to delete a file Kinhaven did not extract: ${path}`),
  );
  expect([own, own].map(engine._srRemoveOwned)).toEqual([true, false]);
  // The link goes with its folder, what it leads to doesn't.
  expect(engine._srRemoveOwned(engine.workDir('r'))).toBe(true);
  expect(existsSync(theirs)).toBe(true);
});

const tail = { f: 't', from: 0 };
const held = { pt: 0, f: 'o', size: 1, crc: 1, name: 'o.png' };
const spooled = anItem(0, { spool: { f: 's', size: 1, crc: 1, key: '', off: null, end: null } });

test.each<[string, SnapRun, string[]]>([
  ['a run over chosen files', aRun(), []],
  [
    'one with a tail and an overlay to go on with',
    aWindowRun({ parts: [aPart(0, { tail })], ovMem: { a: held } }),
    ['ov', 'spool', 'tail'],
  ],
  [
    'one whose parts are in',
    aWindowRun({ parts: [aPart(0, { tail, st: 'done' })], ovMem: { a: 0 } }),
    ['spool'],
  ],
  ['a finished one', aWindowRun({ state: 'done' }), []],
  [
    'a finished one that left a memory out for want of room',
    aWindowRun({ state: 'done', items: [{ ...spooled, st: 'held', reason: 'over-cap' }] }),
    ['spool'],
  ],
])('%s keeps only what it needs', (_, run, left) => {
  const folder = engine.workDir(run.runId);
  for (const name of ['spool/s', 'tail/t', 'ov/o', '3.poster.jpg']) put(folder, name);
  engine._srWorkClean(run);
  expect(existsSync(folder) ? readdirSync(folder).toSorted() : []).toEqual(left);
});

test('a download that no run knows is swept away', () => {
  const busy = put(engine.SNAP_PARTS, 'busy.zip');
  const sweeping = testEngine({
    dataDir: engine.dataDir,
    snapWindow: () => aWindow({ inFlightPaths: () => [busy] }),
  });
  const known = put(engine.SNAP_PARTS, 'known.zip');
  put(engine.SNAP_PARTS, 'stray.zip');
  sweeping._srBegin(aRun({ parts: [{ path: known, kind: 'zip', st: 'done' }] }));
  expect(sweeping._srSweepParts()).toBe(1);
  expect(readdirSync(engine.SNAP_PARTS).toSorted()).toEqual(['busy.zip', 'known.zip']);
});
