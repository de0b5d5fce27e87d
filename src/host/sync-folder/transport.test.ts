import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createFakeKeystore } from '../../shell/keystore-fake';
import { _encBlob } from '../core/envelope';
import { createVault } from '../core/vault';
import { _packForSync, _unpackFromSync, type MediaStore } from '../sync/packing';
import { createSyncMeta } from '../sync/sync-meta';
import { syncChannels } from './transport';

let dir: string;
let shared: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'kh-folder-'));
  shared = join(dir, 'shared');
  mkdirSync(shared);
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

/** One parent's computer, with an archive of real files. */
function computer(name: string) {
  const dataDir = join(dir, name);
  const photos = join(dataDir, 'archive', 'photos');
  mkdirSync(photos, { recursive: true });
  const state = { full: false, hasRoom: true, isSlow: false, log: [] as unknown[] };
  let time = 1_700_000_000_000;
  const save = (bytes: Uint8Array, wanted: string) => {
    if (state.full) throw new Error('no space left on device');
    let path = join(photos, wanted);
    for (let more = 1; existsSync(path); more++) path = join(photos, `${more}-${wanted}`);
    writeFileSync(path, bytes);
    return path;
  };
  const media: MediaStore = {
    savePhoto: save,
    saveVideo: save,
    findTwin: (_kind, bytes, wanted) => {
      const names = readdirSync(photos).filter((each) => each.endsWith(wanted));
      return names.map((each) => join(photos, each)).find((each) => readFileSync(each).equals(bytes)) ?? '';
    },
    _makeVideoPoster: (video) => `${video}.poster.jpg`,
  };
  const host = {
    dataDir,
    now: () => (time += state.isSlow ? 1000 : 0),
    log: (...entry: unknown[]) => void state.log.push(entry),
  };
  const keystore = createFakeKeystore(join(dir, `${name}-keystore`));
  const vault = createVault({ ...host, keystore });
  const meta = createSyncMeta(host);
  const deleted: { [momentId: string]: number } = {};
  const ask = syncChannels({
    ...host,
    vault,
    meta,
    media,
    deletedMoments: () => deleted,
    hasRoom: () => Promise.resolve(state.hasRoom),
    pickFolder: () => Promise.resolve(shared),
  });
  return { deleted, dataDir, photos, state, media, keystore, vault, meta, ask };
}

async function pair(one: ReturnType<typeof computer>, other: ReturnType<typeof computer>) {
  const made = await one.ask['sync:pair-generate']();
  if (!made.ok) throw new Error(made.error);
  expect(await other.ask['sync:pair-accept']({ code: ` kinhaven-sync:${made.code}\n` })).toEqual({
    ok: true,
  });
  for (const each of [one, other])
    expect(await each.ask['sync:pick-folder']()).toEqual({ ok: true, folder: shared });
  return made;
}

test('what one computer shares arrives at the other, its photos once however often it is read', async () => {
  const [mum, dad] = [computer('mum'), computer('dad')];
  expect(await mum.ask['sync:push']({ events: [] })).toEqual({ ok: false, error: 'Not paired' });
  await pair(mum, dad);
  expect(await dad.ask['sync:pull']()).toEqual({
    ok: true,
    events: [],
    peers: 0,
    undecryptable: 0,
    marks: [],
    isAlone: true,
  });

  writeFileSync(join(mum.photos, 'beach.jpg'), 'sand and sea');
  const moments = [
    { id: 'm1', text: 'At the beach', photo: join(mum.photos, 'beach.jpg') },
    { id: 'm2', text: 'On the relay', photo: 1 },
  ];
  expect(await mum.ask['sync:push']({ events: moments })).toEqual({ ok: true, count: 2 });
  expect(readFileSync(join(shared, readdirSync(shared)[0]!), 'utf8')).not.toMatch(/beach/i);
  const stored = join(dad.photos, 'beach.jpg');
  const arrived: object[] = [{ ...moments[0], photo: stored }, moments[1]!];
  const marks = [expect.any(String) as string];
  const answer = { ok: true, events: arrived, peers: 1, undecryptable: 0, marks, isAlone: false };
  for (let pass = 0; pass < 2; pass++) expect(await dad.ask['sync:pull']()).toEqual(answer);
  // The page has all of it on disk.
  const read = await dad.ask['sync:pull']();
  const seen = read.ok ? read.marks! : [];
  expect(await dad.ask['sync:pull']({ seen })).toEqual({ ...answer, events: [] });
  // Read anew: after a change, and after a restart.
  await mum.ask['sync:push']({ events: [...moments, { id: 'm3', text: '', photo: null }] });
  answer.events.push({ id: 'm3', text: '', photo: null });
  for (const each of [dad, computer('dad')]) expect(await each.ask['sync:pull']()).toEqual(answer);
  expect([readFileSync(stored, 'utf8'), readdirSync(dad.photos)]).toEqual(['sand and sea', ['beach.jpg']]);

  // A deleted photo doesn't come back out of an outbox that nobody has written since.
  const late = computer('dad');
  rmSync(stored);
  late.deleted['m1'] = 1;
  expect(await late.ask['sync:pull']()).toMatchObject({ events: [{ id: 'm1' }, moments[1], { id: 'm3' }] });
  expect(readdirSync(dad.photos)).toEqual([]);

  // An outbox that the drive lost is written again, though nothing else has changed.
  rmSync(join(shared, `outbox-${mum.meta._deviceId()}.khbox`));
  await mum.ask['sync:push']({ events: moments });
  expect(await dad.ask['sync:pull']()).toMatchObject({ events: arrived.slice(0, 2) });

  const times = { lastPush: null, lastPull: new Date(1_700_000_000_000).toISOString() };
  const deviceId = expect.stringMatching(/^[0-9a-f]{12}$/) as string;
  expect(await dad.ask['sync:status']()).toEqual({
    ok: true,
    paired: true,
    deviceId,
    folder: shared,
    ...times,
  });

  rmSync(shared, { recursive: true });
  expect(await mum.ask['sync:push']({ events: [] })).toEqual({
    ok: false,
    error: 'Sync folder not found (is it still syncing?)',
  });
  expect(await mum.ask['sync:pull']()).toEqual({ ok: false, error: 'Sync folder not found' });
});

test('a photo that comes back with what the other tells isn’t kept twice, and none stands in for another', async () => {
  const [mum, dad] = [computer('mum'), computer('dad')];
  await pair(mum, dad);
  const imports = join(mum.dataDir, 'archive', 'imports');
  mkdirSync(imports);
  const [photo, edited] = [join(imports, 'beach.jpg'), join(imports, 'edited.jpg')];
  writeFileSync(photo, 'sand and sea');
  writeFileSync(edited, 'sand');
  const tell = (moment: object) => mum.ask['sync:push']({ events: [{ id: 'm1', ...moment }] });
  await tell({ photo });
  const read = await dad.ask['sync:pull']();
  await dad.ask['sync:push']({ events: read.ok ? read.events : [] });
  // He hasn't heard of the edit yet.
  await tell({ photo: edited, origPhoto: photo });
  expect(await mum.ask['sync:pull']()).toMatchObject({ events: [{ id: 'm1', photo }] });
  expect(readdirSync(mum.photos)).toEqual([]);

  // His was deleted, and another one is called the same.
  writeFileSync(join(dad.photos, 'beach.jpg'), 'a lake');
  await tell({ id: 'm2', photo });
  const again = await dad.ask['sync:pull']();
  expect(readFileSync(again.ok ? (again.events[0]!.photo as string) : '', 'utf8')).toBe('sand and sea');
});

test('of many photos each is written once, whatever else changes, and all arrive', async () => {
  const [mum, dad] = [computer('mum'), computer('dad')];
  await pair(mum, dad);
  const moments = Array.from({ length: 60 }, (_, i) => ({
    id: `m${i}`,
    photo: join(mum.photos, `${i}.jpg`),
  }));
  for (const { id, photo } of moments) writeFileSync(photo, id.padEnd(400_000));
  const todo = (text: string) => ({ id: text, kind: 'list-op', item: { text } });
  const files = () => readdirSync(shared).map((name) => `${name} ${statSync(join(shared, name)).ino}`);
  const events = [...moments, todo('Milk')];
  expect(await mum.ask['sync:push']({ events })).toEqual({ ok: true, count: 61, isMore: true });
  expect(await mum.ask['sync:push']({ events })).toEqual({ ok: true, count: 61 });
  const [words, ...photos] = files();
  // The drive still has to bring one of them.
  const late = join(shared, photos[1]!.split(' ')[0]!);
  renameSync(late, join(dir, 'late'));
  const arrived = async () => {
    const answer = await dad.ask['sync:pull']();
    return answer.ok && [answer.events[0]?.id, answer.events.length, readdirSync(dad.photos).length];
  };
  expect(await arrived()).toEqual(['Milk', 60, 59]);
  renameSync(join(dir, 'late'), late);
  expect(await arrived()).toEqual(['Milk', 61, 60]);

  // After a restart, which had left half a file.
  writeFileSync(join(shared, `${words!.split('.')[0]}_d.khbox.tmp-7`), '{');
  await computer('mum').ask['sync:push']({ events: [...moments, todo('Nappies')] });
  expect(files().slice(1)).toEqual(photos);
  expect(files()[0]).not.toBe(words);
  await mum.ask['sync:push']({ events: [] });
  expect(files()).toHaveLength(1);
  expect(await dad.ask['sync:pull']()).toMatchObject({ events: [], isAlone: true });
});

test('photos come in portions, no start reads them anew, and a full or stubborn disk keeps only some back', async () => {
  const mum = computer('mum');
  let dad = computer('dad');
  await pair(mum, dad);
  const events = Array.from({ length: 30 }, (_, i) => ({ id: `m${i}`, photo: join(mum.photos, `${i}.jpg`) }));
  for (const { id, photo } of events) writeFileSync(photo, id.padEnd(1_000_000));
  const photos = () => readdirSync(shared).filter((name) => name.includes('_'));

  mum.state.hasRoom = false;
  expect(await mum.ask['sync:push']({ events })).toMatchObject({ error: expect.stringMatching(/room/) });
  expect([readdirSync(shared).length, photos().length]).toEqual([1, 0]);
  mum.state.hasRoom = true;
  await mum.ask['sync:push']({ events });
  const stubborn = join(shared, photos()[0]!);
  rmSync(stubborn);
  mkdirSync(`${stubborn}.tmp-${process.pid}`);
  rmSync(join(shared, photos()[9]!));
  expect(await mum.ask['sync:push']({ events })).toMatchObject({ ok: false });
  expect(photos().filter((name) => name.endsWith('.khbox'))).toHaveLength(29);
  rmSync(`${stubborn}.tmp-${process.pid}`, { recursive: true });
  expect(await mum.ask['sync:push']({ events })).toEqual({ ok: true, count: 30 });
  // What was deleted makes room even where nothing can be written.
  const half = join(shared, `outbox-${mum.meta._deviceId()}.khbox.tmp-${process.pid}`);
  mkdirSync(half);
  const words = { id: 'l1', kind: 'list-op' };
  expect(await mum.ask['sync:push']({ events: [...events.slice(1), words] })).toMatchObject({ ok: false });
  expect(photos()).toHaveLength(29);
  rmSync(half, { recursive: true });
  await mum.ask['sync:push']({ events });

  dad.state.hasRoom = false;
  expect(await dad.ask['sync:pull']()).toMatchObject({ events: [], isAlone: false });
  Object.assign(dad.state, { hasRoom: true, isSlow: true });
  const first = await dad.ask['sync:pull']();
  expect(first).toMatchObject({ isMore: true });
  expect(readdirSync(dad.photos).length).toBeLessThan(30);
  await dad.ask['sync:pull']();
  expect(await dad.ask['sync:pull']()).not.toHaveProperty('isMore');

  // One was lost on his disk since, and the drive has put the files away.
  cpSync(shared, join(dir, 'away'), { recursive: true });
  for (const name of photos()) writeFileSync(join(shared, name), '');
  rmSync(join(dad.photos, '7.jpg'));
  dad = computer('dad');
  const held = async () => {
    const answer = await dad.ask['sync:pull']();
    return answer.ok && answer.events.map(({ photo }) => existsSync(photo as string));
  };
  expect(await held()).toEqual(events.slice(1).map(() => true));
  cpSync(join(dir, 'away'), shared, { recursive: true });
  expect(await held()).toEqual(events.map(() => true));
});

test("reads past outboxes that are cut short, half written or another family's", async () => {
  const [mum, dad] = [computer('mum'), computer('dad')];
  await pair(mum, dad);
  await mum.ask['sync:push']({ events: [{ id: 'm1' }] });
  const files = {
    'outbox-1.khbox': '{"v":1,"k":"fam"',
    'outbox-2.khbox': JSON.stringify(_encBlob('{"events":[{"id":"foreign"}]}', Buffer.alloc(32))),
    'outbox-3.khbox.tmp-77': '{}',
    'holiday.jpg': '',
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(shared, name), content);
  const [half, foreign] = [join(shared, 'outbox-1.khbox'), join(shared, 'outbox-2.khbox')];
  for (const file of [half, foreign]) utimesSync(file, 1, 1);
  const answer = {
    ok: true,
    events: [{ id: 'm1' }],
    peers: 3,
    undecryptable: 1,
    marks: [expect.any(String)],
    isAlone: false,
  };
  expect(await dad.ask['sync:pull']()).toEqual(answer);
  // They aren't read again while they look the same.
  writeFileSync(foreign, ' '.repeat(files['outbox-2.khbox'].length));
  writeFileSync(half, '{}'.padEnd(files['outbox-1.khbox'].length));
  for (const file of [half, foreign]) utimesSync(file, 1, 1);
  expect(await dad.ask['sync:pull']()).toEqual(answer);
});

test('a photo that the full disk refuses comes again with its moment', async () => {
  const [mum, dad] = [computer('mum'), computer('dad')];
  await pair(mum, dad);
  writeFileSync(join(mum.photos, 'a.jpg'), 'a');
  await mum.ask['sync:push']({ events: [{ id: 'm1', photo: join(mum.photos, 'a.jpg') }, { id: 'm2' }] });
  dad.state.full = true;
  expect(await dad.ask['sync:pull']()).toMatchObject({ ok: true, events: [{ id: 'm2' }] });
  dad.state.full = false;
  expect(await dad.ask['sync:pull']()).toMatchObject({
    events: [{ id: 'm1', photo: join(dad.photos, 'a.jpg') }, { id: 'm2' }],
  });
});

test('pairing never costs a family its key', async () => {
  const [mum, dad] = [computer('mum'), computer('dad')];
  const { code, qr } = await pair(mum, dad);
  expect([code.length, qr?.slice(0, 22)]).toEqual([43, 'data:image/png;base64,']);
  expect(await mum.ask['sync:pair-generate']()).toMatchObject({ code });
  expect(await dad.ask['sync:pair-accept']({ code: code.slice(1) })).toEqual({
    ok: false,
    error: "That code doesn't look right (wrong length).",
  });

  dad.meta.updateSyncMeta((meta) => Object.assign(meta, { relayUrl: 'https://relay', relayAccount: 'a1' }));
  const other = Buffer.alloc(32, 9).toString('base64url');
  expect(await dad.ask['sync:pair-accept']({ code: other })).toMatchObject({ ok: false });
  expect(await dad.ask['sync:pair-accept']({ code })).toEqual({ ok: true });
  expect(dad.vault._syncKey()?.toString('base64url')).toBe(code);
  await dad.ask['sync:unpair']();
  expect(await dad.ask['sync:pair-generate']()).toMatchObject({ ok: false });
  expect(await dad.ask['sync:status']()).toMatchObject({ paired: false, folder: shared });

  const locked = computer('locked');
  locked.keystore.mode = 'locked';
  expect(await locked.ask['sync:pair-accept']({ code })).toMatchObject({
    error: expect.stringContaining('Unlock it') as string,
  });
});

test('only files of the archive leave with an item', () => {
  const { dataDir, photos } = computer('mum');
  const outside = join(dir, 'library.jpg');
  for (const file of [outside, join(dataDir, '_machine.key')]) writeFileSync(file, 'x');
  symlinkSync(outside, join(photos, 'linked.jpg'));
  const stay = [
    1,
    'data:image/png;base64,eA==',
    join(photos, 'gone.jpg'),
    photos,
    outside,
    join(dataDir, '_machine.key'),
    join(photos, '..', '..', '_machine.key'),
    join(photos, '..', '..', '..', 'library.jpg'),
  ].map((photo) => ({ photo }));
  expect(_packForSync(stay, dataDir)).toEqual(stay);
  expect(_packForSync([{ id: 'm', photo: join(photos, 'linked.jpg') }], dataDir)).toEqual([
    { id: 'm', photo: null, _photo: { name: 'library.jpg', b64: 'eA==' } },
  ]);
  expect(_packForSync(null, dataDir)).toEqual([]);
});

test('received items keep no path of another computer, and no file gets the ending of a program', async () => {
  const { photos, media } = computer('dad');
  const b64 = Buffer.from('x').toString('base64');
  const items = [
    { id: '1', photo: '/home/mum/a.jpg', video: 'C:\\a.mp4', poster: '/etc/passwd', origPhoto: '/x' },
    { id: '2', photo: 'data:image/png;base64,eA==', video: true, origPhoto: '1' },
    { id: '3', photo: null, _photo: { name: '../../run me.exe', b64 } },
    { id: '4', photo: null, _photo: { b64 } },
    { id: '5', photo: null, _photo: { name: 'report.PDF', b64 } },
    { id: '6', _video: { b64 } },
    { id: '7', type: 'drawing', _video: { name: 'a.mov', b64 } },
    { id: '8', attachment: { path: '/home/mum/scan.pdf', name: 'scan.pdf' } },
    { id: '9', kind: 'list-op', item: { id: 'lc', photo: '/home/mum/card.jpg' } },
    { id: '10', type: 'video', photo: null, _photo: { name: 'still.jpg', b64 } },
    'no item',
  ];
  const video = (name: string) => ({ video: join(photos, name), poster: join(photos, `${name}.poster.jpg`) });
  expect(await _unpackFromSync(items, media, () => 5)).toEqual([
    { id: '1' },
    items[1],
    { id: '3', photo: join(photos, 'run me.exe.jpg') },
    { id: '4', photo: join(photos, 'shared.jpg') },
    { id: '5', photo: join(photos, 'report.PDF') },
    { id: '6', type: 'video', ...video('phone-5.mp4') },
    { id: '7', type: 'drawing', ...video('a.mov') },
    { id: '8', attachment: { name: 'scan.pdf' } },
    { id: '9', kind: 'list-op', item: { id: 'lc' } },
    { id: '10', type: 'video', poster: join(photos, 'still.jpg') },
  ]);
});
