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
