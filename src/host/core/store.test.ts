import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FirstMoments } from '../../shared/first-moments';
import type { Written } from '../../shell/index';
import { createStore, ensureDataDir, removeStaleTwins, storageChannels } from './store';

let dataDir: string;
const log = vi.fn<(kind: string, detail: unknown) => void>();
const open = () => createStore({ dataDir, log, now: () => 1000 });
const files = () => readdirSync(dataDir).toSorted();

beforeEach(() => {
  dataDir = join(mkdtempSync(join(tmpdir(), 'kh-store-')), 'kinhaven-data');
  log.mockClear();
});
afterEach(() => rmSync(join(dataDir, '..'), { recursive: true, force: true }));

test('keeps each record as one indented file inside the data folder', () => {
  const store = open();
  expect(store.get('events')).toBeNull();
  expect(store.set('a/b', { b: 'é', a: [1] })).toBe(true);
  expect(readFileSync(join(dataDir, 'a_b.json'), 'utf8')).toBe('{\n  "b": "é",\n  "a": [\n    1\n  ]\n}');
  expect(store.get('a.b')).toEqual({ b: 'é', a: [1] });
  expect([store.set('../config', 1), store.set('none', null), store.get('none')]).toEqual([true, true, null]);
  expect(files()).toEqual(['___config.json', 'a_b.json', 'logs', 'none.json']);
  expect([store.delete('none'), store.delete('none')]).toEqual([true, true]);
  expect(() => store.get(7 as unknown as string)).toThrow(TypeError);
});

test('a save that fails answers false and leaves the old record', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const store = open();
  store.set('events', ['kept']);
  const cycle: unknown[] = [];
  cycle.push(cycle);
  expect([store.set('events', cycle), store.set('events', undefined)]).toEqual([false, false]);
  mkdirSync(join(dataDir, 'lists.json'));
  expect(store.set('lists', [])).toBe(false);
  expect(store.get('events')).toEqual(['kept']);
  expect(files()).toEqual(['events.json', 'lists.json', 'logs']);
  vi.mocked(console.error).mockRestore();
});

test('a record that comes in pieces takes its place once it is whole, and no overtaken save does', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const store = open();
  store.set('events', ['old']);
  const put = (save: string, at: number, text: string, isLast = false) =>
    store.setPiece('events', { save, at, text: Buffer.from(text), isLast });
  expect([put('a', 0, '[1'), put('a', 1, ',2'), store.get('events')]).toEqual([true, true, ['old']]);
  // Another save begins, by pieces or whole, and the earlier one is over.
  expect([put('b', 0, '[3'), put('a', 2, ']', true), put('b', 2, ']', true)]).toEqual([true, false, false]);
  expect([put('b', 1, ',4]', true), store.get('events')]).toEqual([true, [3, 4]]);
  expect([put('c', 0, '[5'), store.set('events', [6]), put('c', 1, ']', true)]).toEqual([true, true, false]);
  expect(store.get('events')).toEqual([6]);
  expect([put('d', 0, '[7'), store.delete('events'), put('d', 1, ']', true)]).toEqual([true, true, false]);

  mkdirSync(join(dataDir, 'events.json'));
  expect([put('e', 0, '[8'), put('e', 1, ']', true)]).toEqual([true, false]);
  expect(files()).toEqual(['events.json', 'logs']);
  vi.mocked(console.error).mockRestore();
});

test('a damaged record is set aside before anything takes its place', () => {
  ensureDataDir(dataDir);
  writeFileSync(join(dataDir, 'events.json'), '[{"id":"cut sho');
  writeFileSync(join(dataDir, 'config.json'), '');
  const store = open();
  expect([store.get('events'), store.get('config'), store.get('events')]).toEqual([null, null, null]);
  expect(store.set('events', [])).toBe(true);
  expect(readFileSync(join(dataDir, 'events.json.unreadable-1000'), 'utf8')).toBe('[{"id":"cut sho');
  expect(files()).toEqual([
    'config.json.unreadable-1000',
    'events.json',
    'events.json.unreadable-1000',
    'logs',
  ]);
  store.tellDamaged('calendar');
  expect(store.damaged()).toEqual(['events', 'config', 'calendar']);
  expect(log).toHaveBeenCalledTimes(2);
});

test('what stands in a record’s place and isn’t that record is kept too, however large it is', () => {
  ensureDataDir(dataDir);
  writeFileSync(join(dataDir, 'config.json'), '[1]');
  const large = JSON.stringify({ a: 'x'.repeat(100_000) });
  writeFileSync(join(dataDir, 'events.json'), large);
  const store = open();
  const ask = storageChannels(store, { dataDir, now: Date.now })['storage:get'];
  expect([ask('config'), ask('events'), ask('lists')]).toEqual([null, null, null]);
  expect(store.damaged()).toEqual(['config', 'events']);
  expect(readFileSync(join(dataDir, 'events.json.unreadable-1000'), 'utf8')).toBe(large);
  expect(files()).toEqual(['config.json.unreadable-1000', 'events.json.unreadable-1000', 'logs']);
});

test('a record that the disk refuses to read stays until something is saved in its place', () => {
  ensureDataDir(dataDir);
  const store = open();
  // A folder in the record's place can't be read, on any system and as any user.
  mkdirSync(join(dataDir, 'events.json'));
  expect([store.get('events'), existsSync(join(dataDir, 'events.json'))]).toEqual([null, true]);
  expect([store.set('events', [1]), store.get('events')]).toEqual([true, [1]]);
  expect(files()).toEqual(['events.json', 'events.json.unreadable-1000', 'logs']);
});

test('clearing removes the records and nothing else', () => {
  const store = open();
  store.set('events', []);
  for (const name of ['calendar.json', '_secrets.enc', `events.json.tmp-${process.pid}`])
    writeFileSync(join(dataDir, name), 'x');
  expect(store.clearAll()).toBe(true);
  expect(files()).toEqual(['_secrets.enc', `events.json.tmp-${process.pid}`, 'logs']);
  writeFileSync(join(dataDir, 'events.json.tmp-999999999'), 'x');
  removeStaleTwins(dataDir);
  expect(files()).toEqual(['_secrets.enc', `events.json.tmp-${process.pid}`, 'logs']);
});

test('of a long timeline the page gets the newest moments and the file, for as long as it is the same', async () => {
  const store = open();
  const events = Array.from({ length: 20_000 }, (_, i) => ({
    id: `m${i}`,
    addedAt: i,
    text: '“é” 😀'.repeat(12),
  }));
  store.set('events', events);
  const begun = () => storageChannels(store, { dataDir, now: Date.now });
  const channels = begun();
  const first = (await channels['storage:first-moments']()) as FirstMoments;
  expect([first.total, first.newest[0]]).toEqual([20_000, events.at(-1)]);
  expect(await channels['storage:moments-file']()).toMatchObject({ file: join(dataDir, 'events.json') });

  store.set('events', events.slice(1));
  const whole = (await channels['storage:first-moments']()) as unknown as Written;
  expect(whole.read()).toEqual(events.slice(1));
  expect(await channels['storage:moments-file']()).toBeNull();

  // Another program wrote it.
  for (const sign of ['é', '—']) {
    const escaped = `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`;
    const text = JSON.stringify([...events, { id: 'new', addedAt: 1e6, text: 'SIGN' }], null, 2);
    writeFileSync(join(dataDir, 'events.json'), text.replace('SIGN', escaped));
    const read = (await begun()['storage:first-moments']()) as unknown as Written;
    expect(read.read()).toContainEqual({ id: 'new', addedAt: 1e6, text: sign });
  }

  // The page finds that it can't read it, and the host sets it aside.
  truncateSync(join(dataDir, 'events.json'), 2_200_000);
  const cut = (await begun()['storage:first-moments']()) as unknown as Written;
  expect([cut.read(), store.damaged()]).toEqual([null, ['events']]);
});
