import { existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ZipItem, zipBytes } from '../imports/zip/testing/zip-writer';
import { _srCreate } from './create-run';
import type { SnapRun } from './tools/records';
import { type TestEngine, testEngine } from './testing';

let engine: TestEngine;
let chosen: string;
beforeEach(() => {
  engine = testEngine();
  chosen = join(engine.dataDir, 'Downloads');
});
afterEach(() => {
  vi.unstubAllEnvs();
  engine.remove();
});

const memory = (n: number, rest = '-main.jpg') =>
  `memories/2024-03-01_00000000-0000-4000-8000-00000000000${n}${rest}`;
const row = (second: number, type = 'Image') => ({
  Date: `2024-03-01 12:00:${String(second).padStart(2, '0')} UTC`,
  'Media Type': type,
  Location: 'Latitude, Longitude: 1.0, 2.0',
});
const list = (...rows: object[]) => JSON.stringify({ 'Saved Media': rows });
const at = (second: number) => Date.UTC(2024, 2, 1, 12, 0, second);

function put(name: string, data: string | Buffer): string {
  const file = join(chosen, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, data);
  return file;
}
const zip = (name: string, ...items: ZipItem[]) => put(name, zipBytes(items));
const create = async (...paths: string[]) => (await _srCreate(engine, paths)) as SnapRun;
const partsOf = ({ parts }: SnapRun) => parts.map(({ kind, st, reason }) => [kind, st, reason]);

test('an export in several ZIPs becomes one run, with exact times and each overlay at its photo', async () => {
  const time = '2024-03-01 12:00:00';
  zip(
    'mydata~1.zip',
    { name: 'json/memories_history.json', data: list(row(1), row(31, 'Video'), row(40), { Date: 'soon' }) },
    { name: memory(1), data: 'one', time },
    { name: 'html/IMG_1.jpg', data: 'x' },
  );
  zip(
    'mydata~1-2.zip',
    { name: memory(2, '-main.mp4'), data: 'two', time: '2024-03-01 12:00:30' },
    { name: memory(1, '-overlay.png'), data: 'over', time },
    { name: `other/${memory(1, '-overlay.png')}`, data: 'again', time },
  );
  const run = await create(chosen);

  expect(run).toMatchObject({
    state: 'new',
    jsonFrom: `${join(chosen, 'mydata~1.zip')}!json/memories_history.json`,
    folder: { id: `snapchat-${run.runId.slice(3)}`, name: 'Snapchat' },
    match: { rows: 4, files: 2, exact: 2, interp: { zip: 'dos', dir: null } },
    missing: { count: 1, exact: 1, inAmbiguous: 0, types: { image: 1 }, dates: ['2024-03-01T12:00:40.000Z'] },
  });
  // In order of their names the second part stands first.
  expect(run.items).toMatchObject([
    { i: 0, key: `1:${memory(2, '-main.mp4')}`, kind: 'video', size: 3, ts: at(31), tsSrc: 'json', ov: null },
    { i: 1, pt: 2, kind: 'photo', ts: at(1), ov: { pt: 1, name: memory(1, '-overlay.png'), size: 4 } },
  ]);
  expect(partsOf(run)).toEqual([
    ['dir', 'empty', undefined],
    ['zip', 'queued', undefined],
    ['zip', 'queued', undefined],
  ]);
  expect(JSON.stringify(run)).not.toMatch(/Latitude|stamps/);
  expect(engine._srLoad(run.runId)).toBe(run);
  expect(existsSync(engine.workDir(run.runId))).toBe(false);
  expect(readdirSync(chosen)).toHaveLength(2);
  expect((await create(chosen)).folder).toEqual(run.folder);
});

test('an unpacked export is read in place, next to the ZIPs beside it', async () => {
  vi.stubEnv('TZ', 'Australia/Brisbane');
  put('json/memories_history.json', `\ufeff${list(row(1), row(20))}`);
  const files = [1, 2].map((n) => put(memory(n), 'x'));
  // An unpacker writes the ZIP's clock as this computer's own.
  for (const [i, second] of [0, 19].entries())
    utimesSync(files[i]!, 0, new Date(2024, 2, 1, 12, 0, second).getTime() / 1000);
  put('__MACOSX/memories/._x', 'x');
  put('holiday.jpg', 'x');
  zip('mydata~1-2.zip', { name: memory(3), data: 'three' });
  const run = await create(chosen, join(chosen, 'mydata~1-2.zip'));
  expect(partsOf(run).map(([kind]) => kind)).toEqual(['dir', 'zip']);
  expect(run.items).toMatchObject([
    { name: memory(1), ts: at(1), tsSrc: 'json', mtimeMs: expect.any(Number) },
    { name: memory(2), ts: at(20), tsSrc: 'json' },
    // No row is left for it: both are files of the folder.
    { name: memory(3), ts: at(0), tsSrc: 'day' },
  ]);
  expect(run.match).toMatchObject({ interp: { zip: null, dir: 'wall' } });
  expect(run.missing?.count).toBe(0);
});

test('what can’t be used says why, and the rest goes on', async () => {
  const stub = '<?xml version="1.0"?><Error><Code>ExpiredToken</Code></Error>';
  const whole = zipBytes([{ name: memory(1), data: 'one' }]);
  const run = await create(
    join(chosen, 'gone.zip'),
    put('expired.zip', stub),
    put('photo.jpg', 'x'),
    put('cut.zip', whole.subarray(0, -10)),
    put('damaged.zip', zipBytes([{ name: 'a' }], { count: 2 })),
    put('nothing.zip', ''),
    put('whole.zip', whole),
  );
  expect(partsOf(run)).toEqual([
    ['missing', 'error', 'not-found'],
    ['zip', 'needs-click', 'expired-link'],
    ['zip', 'error', 'not-zip'],
    ['zip', 'error', 'truncated'],
    ['zip', 'error', 'CD_COUNT'],
    ['zip', 'error', 'empty'],
    ['zip', 'queued', undefined],
  ]);
  expect(run).toMatchObject({ items: [{ tsSrc: 'day' }], jsonFrom: null, missing: null });
  expect(await _srCreate(engine, [''])).toEqual({ ok: false, error: 'no parts' });
});

test('a list that can’t be read leaves the memories their own times', async () => {
  const data = { name: 'json/memories_history.json', data: '{"Saved Media": [' };
  const run = await create(zip('a.zip', data, { name: memory(1), data: 'one' }));
  expect(run).toMatchObject({ jsonFrom: null, missing: null, items: [{ ts: at(0), tsSrc: 'day' }] });
});
