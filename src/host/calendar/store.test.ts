import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CAL_TOMB_TTL_MS, calendarChannels } from './store';

let dataDir: string;
let now: number;
/** By the relay's clock; this computer's is `now`. */
let relayNow: number | null;
let calendar: ReturnType<typeof calendarChannels>;
const log = vi.fn<(kind: string, detail: unknown) => void>();
const onDisk = () => JSON.parse(readFileSync(join(dataDir, 'calendar.json'), 'utf8')) as unknown;
const tellDamaged = vi.fn<(key: string) => void>();
const open = () => calendarChannels({ dataDir, log, now: () => now }, { tellDamaged }, () => relayNow);

beforeEach(() => {
  dataDir = join(mkdtempSync(join(tmpdir(), 'kh-calendar-')), 'kinhaven-data');
  [now, relayNow] = [1_000_000, null];
  log.mockClear();
  tellDamaged.mockClear();
  calendar = open();
});
afterEach(() => rmSync(join(dataDir, '..'), { recursive: true, force: true }));

test('a new event is stamped by this computer and keeps an id of its own', async () => {
  expect(await calendar['calendar:get']()).toEqual({ events: [], deleted: [] });
  const swim = await calendar['calendar:add-event']({ title: 'Swim', date: '2026-01-05', updatedAt: 7 });
  expect(swim).toEqual({
    id: expect.stringMatching(/^cal-1000000-[\da-f]{13,14}$/),
    title: 'Swim',
    date: '2026-01-05',
    created_ts: '1970-01-01T00:16:40.000Z',
    updatedAt: now,
  });
  expect(await calendar['calendar:add-event']({ id: 'h-1' })).toMatchObject({ id: 'h-1' });
  expect(await calendar['calendar:upsert-event']({ title: 'From a phone', updatedAt: 7 })).toMatchObject({
    id: expect.stringMatching(/^cal-/),
    updatedAt: 7,
  });
  expect(await open()['calendar:get']()).toEqual(onDisk());
});

test('a revision changes only what it names, and loses only against a later deletion', async () => {
  await calendar['calendar:upsert-event']({ id: 'e1', title: 'Swim', notes: 'Goggles', updatedAt: 50 });
  await calendar['calendar:upsert-event']({ id: 'e1', title: 'Swim squad', updatedAt: 60 });
  const stored = { id: 'e1', title: 'Swim squad', notes: 'Goggles', updatedAt: 60 };
  expect(onDisk()).toEqual({ events: [stored], deleted: [] });

  const tombstone = { id: 'e1', at: 70 };
  expect(await calendar['calendar:delete-event']('e1', 70)).toEqual({ ok: true, tombstone });
  expect(await calendar['calendar:upsert-event']({ ...stored, updatedAt: 69 })).toBeNull();
  // One deletion of each event, the latest to arrive, also of an event that was never here.
  await calendar['calendar:delete-event']('e1', 71);
  await calendar['calendar:delete-event']('e2');
  expect(onDisk()).toEqual({
    events: [],
    deleted: [
      { id: 'e1', at: 71 },
      { id: 'e2', at: now },
    ],
  });

  expect(await calendar['calendar:upsert-event']({ ...stored, updatedAt: 71 })).toEqual({
    ...stored,
    updatedAt: 71,
  });
  expect(onDisk()).toMatchObject({ events: [{ id: 'e1' }], deleted: [{ id: 'e2' }] });
});

test('deletions are forgotten after three years, at the next one, and by a new start', async () => {
  await calendar['calendar:delete-event']('old', 0);
  await calendar['calendar:delete-event']('young', 1);
  // A clock that is ahead ends none early.
  now = CAL_TOMB_TTL_MS;
  await calendar['calendar:delete-event']('e1');
  expect(onDisk()).toMatchObject({ deleted: [{ id: 'old' }, { id: 'young' }, { id: 'e1' }] });
  relayNow = CAL_TOMB_TTL_MS;
  await calendar['calendar:delete-event']('e9');
  expect(onDisk()).toMatchObject({ deleted: [{ id: 'young' }, { id: 'e1' }, { id: 'e9' }] });
  expect(await calendar['calendar:replace-all']({})).toEqual({ ok: true });
  expect(onDisk()).toEqual({ events: [], deleted: [] });
});

test.each([
  ['a damaged calendar', '{"events":[{"id":"cut'],
  ['another record', '[{"id":"e0"}]'],
])('%s is set aside whole before a new calendar takes its place', async (_, text) => {
  mkdirSync(dataDir);
  writeFileSync(join(dataDir, 'calendar.json'), text);
  expect(await calendar['calendar:get']()).toEqual({ events: [], deleted: [] });
  expect(tellDamaged.mock.calls).toEqual([['calendar']]);
  await calendar['calendar:add-event']({ id: 'e1' });
  expect(readFileSync(join(dataDir, 'calendar.json.unreadable-1000000'), 'utf8')).toBe(text);
  expect(onDisk()).toMatchObject({ events: [{ id: 'e1' }] });
  expect(log).toHaveBeenCalledOnce();
});

test('a calendar that the disk holds back is not written over while the page works with it', async () => {
  // A folder in its place stands for a disk that refuses.
  mkdirSync(join(dataDir, 'calendar.json'), { recursive: true });
  expect(() => calendar['calendar:add-event']({ id: 'e1' })).toThrow('EISDIR');
  expect(readdirSync(dataDir)).toEqual(['calendar.json']);

  // The app started without it: from then on a new one may begin, and the old one is kept.
  expect(await calendar['calendar:get']()).toEqual({ events: [], deleted: [] });
  expect(tellDamaged.mock.calls).toEqual([['calendar']]);
  await calendar['calendar:add-event']({ id: 'e1' });
  expect(readdirSync(dataDir).toSorted()).toEqual([
    'calendar.json',
    'calendar.json.unreadable-1000000',
    'logs',
  ]);
});
