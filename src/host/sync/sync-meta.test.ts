import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSyncMeta } from './sync-meta';

let dataDir: string;
let file: string;
const log = vi.fn<(kind: string, detail: unknown) => void>();
const tellDamaged = vi.fn<(key: string) => void>();
const open = () => createSyncMeta({ dataDir, log, now: () => 1000, tellDamaged });

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'kh-meta-'));
  file = join(dataDir, 'sync-meta.json');
  log.mockClear();
});
afterEach(() => rmSync(dataDir, { recursive: true, force: true }));

test("two writers keep each other's fields, and the device id stays", () => {
  const [folder, relay] = [open(), open()];
  const id = folder._deviceId();
  relay.updateSyncMeta((meta) => void (meta.relayPushed = ['m1']));
  expect(folder.updateSyncMeta((meta) => void (meta.folder = '/shared'))).toBe(true);
  expect(readFileSync(file, 'utf8')).toBe(
    JSON.stringify({ deviceId: id, relayPushed: ['m1'], folder: '/shared' }, null, 2),
  );
  expect([id, relay._deviceId(), open()._deviceId()]).toEqual([
    expect.stringMatching(/^[0-9a-f]{12}$/),
    id,
    id,
  ]);
});

test('the time of a pass that brought nothing goes on disk with the next change, or after an hour', () => {
  let now = Date.UTC(2026, 5, 1);
  const meta = createSyncMeta({ dataDir, log, now: () => now, tellDamaged });
  const onDisk = () => (JSON.parse(readFileSync(file, 'utf8')) as { relayLastPull: string }).relayLastPull;
  const pass = () => {
    meta.noteTime('relayLastPull');
    expect(meta._syncMeta().relayLastPull).toBe(new Date(now).toISOString());
    return onDisk();
  };
  const first = pass();
  now += 3_000_000;
  expect(pass()).toBe(first);
  meta.updateSyncMeta((record) => void (record.relayPushed = ['m1']));
  expect(onDisk()).toBe(new Date(now).toISOString());
  now += 3_600_000;
  expect(pass()).toBe(new Date(now).toISOString());
});

test("a damaged record is set aside; one that can't be moved or written is told, not written over", () => {
  writeFileSync(file, '{"relayAccount":"a1","relayPu');
  expect(open()._syncMeta()).toEqual({});
  expect(readFileSync(`${file}.unreadable-1000`, 'utf8')).toBe('{"relayAccount":"a1","relayPu');
  expect(log).toHaveBeenCalledOnce();
  expect(tellDamaged.mock.calls).toEqual([['pairing']]);

  mkdirSync(file);
  const meta = open();
  expect(meta.updateSyncMeta((record) => void (record.folder = '/shared'))).toBe(false);
  expect(meta._deviceId()).toBe(meta._deviceId());
});
