import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { joinFamily, pairPhone } from '../../../../tools/phone';
import type { PublishEntry } from '../../../shared/bridge/relay-media';
import { MEDIA_CHUNK } from '../../../shared/media-objects';
import { writeRecord } from '../test-computer';
import { phone, relay } from '../test-relay';
import { mediaComputer, underWay } from './test-media';
import { _putObject } from './upload';

const listed = async () => (await phone.listMedia()).eventIds.toSorted();
const nothing = { noPrune: false, withdrawn: [], overwrite: false };
const JPEG = Buffer.from('a small jpeg');

test('publishes what is wanted once, in order and with its stamp', async () => {
  const { ask, photo } = await mediaComputer(relay, phone);
  const desired: PublishEntry[] = [
    { eventId: 'clip', path: photo('clip'), video: true, priv: '1' },
    { eventId: 'm1', path: photo('m1.tif'), video: false, priv: '0' },
    { eventId: 'm1-ed', path: photo('edit.jpg') },
  ];
  const sync = (more: object = {}) => ask['relay:media-sync']({ ...nothing, desired, ...more });
  relay.next('PUT /v1/media/m1/manifest', { status: 500 });
  expect(await sync()).toEqual({ ok: true, pushed: 2, kept: 3, done: ['clip', 'm1-ed'], failed: [] });
  expect(await sync()).toMatchObject({ done: ['m1'] });
  expect(await sync({ overwrite: true })).toMatchObject({ done: [] });
  expect((await phone.listMedia()).items).toMatchObject([
    { eventId: 'clip', vis: 'private' },
    { eventId: 'm1-ed' },
    { eventId: 'm1', vis: 'shared' },
  ]);
  const found = await Promise.all(['clip', 'm1', 'm1-ed'].map((id) => phone.getMedia(id)));
  expect(found.map(({ mime, bytes }) => [mime, String(bytes)])).toEqual([
    ['video/mp4', 'clip'],
    ['image/tiff', 'm1.tif'],
    ['image/jpeg', 'edit.jpg'],
  ]);

  // Replaced in place: there is never a moment without it.
  const seen = relay.calls.length;
  photo('m1.tif', 'scanned anew');
  expect(await sync({ noPrune: true, overwrite: true })).toMatchObject({ pushed: 3 });
  expect(relay.calls.slice(seen).some(({ method }) => method === 'DELETE')).toBe(false);
  expect(String((await phone.getMedia('m1')).bytes)).toBe('scanned anew');
});

test('a pass stays within its budget, and no file stands in the way of the others', async () => {
  const { ask, photo, dataDir, dir } = await mediaComputer(relay, phone, { budget: 100 });
  writeFileSync(join(dir, 'letter.jpg'), 'outside');
  writeFileSync(join(dir, 'linked.jpg'), 'linked');
  symlinkSync(join(dir, 'linked.jpg'), join(dataDir, 'archive', 'photos', '2026', 'link.jpg'));
  const entry = (eventId: string, path: string) => ({ eventId, path });
  const sized = (eventId: string, size: number) => entry(eventId, photo(eventId, Buffer.alloc(size, 1)));
  const sync = (desired: PublishEntry[]) => ask['relay:media-sync']({ ...nothing, desired });

  expect(await sync([sized('a', 60)])).toMatchObject({ done: ['a'] });
  expect(await sync([sized('a', 60), sized('b', 30), sized('c', 20), sized('d', 1)])).toMatchObject({
    done: ['b'],
    failed: [],
  });
  expect(
    await sync([
      sized('large', 101),
      sized('empty', 0),
      entry('gone', join(dataDir, 'archive', 'photos', 'gone.jpg')),
      entry('vault', join(dataDir, 'sync-meta.json')),
      entry('outside', join(dir, 'letter.jpg')),
      entry('around', join(dataDir, 'archive', '..', '..', 'letter.jpg')),
      entry('folder', join(dataDir, 'archive', 'photos')),
      entry('..', photo('dots.jpg')),
      entry('link', photo('link.jpg', 'linked')),
      sized('full', 94),
    ]),
  ).toMatchObject({
    done: ['link'],
    failed: ['large', 'empty', 'gone', 'vault', 'outside', 'around', 'folder'],
  });
  // Sent before, when there was room for more: it neither counts nor fails.
  await phone.putMedia('large', JPEG);
  expect(await sync([sized('large', 101), sized('full', 100)])).toMatchObject({ done: ['full'], failed: [] });
});

test('removes what it is told to by name, and no last copy, nor what others look after', async () => {
  const { ask, photo, _archiveRelayCtx } = await mediaComputer(relay, phone);
  const desktop = await pairPhone(phone.pairingCode(), relay.certificate, { deviceId: 'abcdef012345' });
  const archive = await joinFamily(relay, await phone.invite('archive'));
  const mine = ['gone', 'gone-ed', 'live', 'live-ed', 'wanted', 't-gone', 'gone-px', 'gone-ed-px', 'gone-ov'];
  for (const key of [...mine, 'lc-1', 'h-1']) await desktop.putMedia(key, JPEG);
  await phone.putMedia('from-phone', JPEG);
  await archive.putMedia('from-archive', JPEG);
  const { reserveId } = (await (
    await desktop.call('POST', '/v1/import/plan', { runId: 'r', bytes: 10_000, count: 1 })
  ).json()) as { reserveId: string };
  await _putObject(_archiveRelayCtx(), 'imported', JPEG, 'image/jpeg', { 'x-import-run': reserveId });

  const all = await listed();
  const path = photo('wanted.jpg');
  const sync = (more: object) =>
    ask['relay:media-sync']({ ...nothing, desired: [{ eventId: 'wanted', path }], ...more });
  const named = all.filter((key) => !key.startsWith('live')).map((eventId) => ({ eventId }));
  const withdrawn = [...named, { eventId: 'live', path: `${path}.lost` }];
  await sync({});
  await sync({ withdrawn, noPrune: true });
  const { eventIds } = await phone.listMedia();
  relay.next('GET /v1/media', { status: 200, body: { eventIds } });
  await sync({ withdrawn });
  relay.next('GET /v1/media', { status: 500 });
  await sync({ withdrawn });
  expect(await listed()).toEqual(all);

  relay.next('DELETE /v1/media/gone', { status: 500 });
  await sync({ withdrawn });
  expect(await listed()).toEqual(all.filter((key) => key !== 'gone-ed'));
  await sync({ withdrawn: [...withdrawn, { eventId: 'live-ed', path }] });
  expect(await listed()).toEqual(all.filter((key) => !['gone', 'gone-ed', 'live-ed'].includes(key)));
});

test('a pass that starts while a clip is still on its way doesn’t send it again', async () => {
  const { ask, photo } = await mediaComputer(relay, phone);
  const clip = { eventId: 'clip', path: photo('clip.mp4', Buffer.alloc(MEDIA_CHUNK + 1)), video: true };
  const fresh = { eventId: 'm1', path: photo('m1.jpg') };
  relay.next('PUT /v1/media/clip/0', { delay: 500 });
  const { end } = await underWay(relay, '/v1/media/clip/0', () =>
    ask['relay:media-sync']({ ...nothing, desired: [clip] }),
  );
  const second = await ask['relay:media-sync']({ ...nothing, desired: [clip, fresh] });
  expect([second, await end]).toMatchObject([{ done: ['m1'] }, { done: ['clip'] }]);
});

test('a folder that is kept to this computer while others are on their way stays', async () => {
  const { ask, photo, dataDir } = await mediaComputer(relay, phone);
  const desired = ['m1', 'm2', 'm3', 'm4'].map((eventId) => ({
    eventId,
    path: photo(eventId),
    folderId: eventId === 'm2' ? 'f1' : null,
  }));
  relay.next('PUT /v1/media/m1/0', { delay: 100 });
  const { end } = await underWay(relay, '/v1/media/m1/0', () =>
    ask['relay:media-sync']({ ...nothing, desired }),
  );
  writeRecord(dataDir, 'config', { folderReach: { f1: 'local' }, deletedMoments: { m3: 1 } });
  expect(await end).toMatchObject({ done: ['m1', 'm4'], failed: [] });
  expect(await listed()).toEqual(['m1', 'm4']);
});

test('a clip that changes on its way is published by a later pass, and whole', async () => {
  const { ask, photo } = await mediaComputer(relay, phone);
  const clip = (fill: number, size = 2 * MEDIA_CHUNK + 1) => photo('clip.mp4', Buffer.alloc(size, fill));
  const desired = [{ eventId: 'clip', path: clip(0) }];
  const sync = () => ask['relay:media-sync']({ ...nothing, desired });
  for (const change of [() => clip(1, 3), () => clip(2), () => clip(3, 2 * MEDIA_CHUNK + 9)]) {
    clip(0);
    relay.next('PUT /v1/media/clip/0', { delay: 300 });
    const { end } = await underWay(relay, '/v1/media/clip/0', sync);
    change();
    // Nor does it count as a file that can't be read, which isn't tried again.
    expect([await end, await listed()]).toMatchObject([{ done: [], failed: [] }, []]);
  }
  expect(await sync()).toMatchObject({ done: ['clip'] });
  expect((await phone.getMedia('clip')).bytes.equals(Buffer.alloc(2 * MEDIA_CHUNK + 9, 3))).toBe(true);
});

test('tiles and proxies take the place of the ones before', async () => {
  const { ask } = await mediaComputer(relay, phone);
  const put = (text: string, proxy: boolean, priv: '0' | '1' | '' = '') => {
    const dataUrl = Buffer.from(text).toString('base64');
    return ask['relay:thumb-put']({
      eventId: 'm1',
      dataUrl: proxy ? dataUrl : `data:image/jpeg;base64,${dataUrl}`,
      proxy,
      priv,
    });
  };
  expect([await put('old', false, '1'), await put('proxy', true)]).toEqual([{ ok: true }, { ok: true }]);
  await put('new', false);
  expect([
    String((await phone.getMedia('t-m1')).bytes),
    String((await phone.getMedia('m1-px')).bytes),
  ]).toEqual(['new', 'proxy']);
  expect((await phone.listMedia()).items).toMatchObject([{ eventId: 'm1-px' }, { vis: 'private' }]);

  const blank = { eventId: 'm2', dataUrl: 'data:,', proxy: false, priv: '' as const };
  expect(await ask['relay:thumb-put'](blank)).toEqual({ ok: false });
  relay.next('PUT /v1/media/t-m1/0', { status: 507 });
  expect(await put('newer', false)).toEqual({ ok: false, error: 'thumb chunk 507' });
  expect(await ask['relay:media-refresh']({ eventId: 'm1-px' })).toEqual({ ok: true });
  expect(await ask['relay:media-refresh']({ eventId: 'never-there' })).toEqual({ ok: true });
  expect(await listed()).toEqual(['t-m1']);
});

test('restamps every size of a moment, and each computer asks only what it may', async () => {
  const { ask } = await mediaComputer(relay, phone);
  for (const key of ['m1', 'm1-px', 't-m1', 'm2']) await phone.putMedia(key, JPEG, { private: false });
  expect(await ask['relay:media-vis']({ ids: ['m1'], priv: true })).toMatchObject({
    ok: true,
    restamped: 3,
    refused: 0,
  });
  const vis = (await phone.listMedia()).items.map((item) => [item.eventId, item.vis]);
  expect(Object.fromEntries(vis)).toEqual({
    m1: 'private',
    'm1-px': 'private',
    't-m1': 'private',
    m2: 'shared',
  });
  expect(await ask['relay:media-vis-ratchet']()).toMatchObject({ ok: true });
  expect(relay.account().ratchetedAt).not.toBeNull();
  relay.next('POST /v1/media/vis', { status: 503 });
  expect(await ask['relay:media-vis']({ ids: ['m1'], priv: true })).toEqual({ ok: false, error: 'HTTP 503' });
  relay.next('GET /v1/media', { status: 503 });
  expect(await ask['relay:media-list']()).toEqual({ ok: false, error: 'HTTP 503' });
  relay.next('GET /v1/media', { status: 200, body: { eventIds: ['m1'] } });
  expect(await ask['relay:media-list']()).toEqual({ ok: true, eventIds: ['m1'], items: null });
  relay.next('GET /v1/media', { status: 200, body: { items: [null, { eventId: 5 }, { eventId: 'm1' }] } });
  expect(await ask['relay:media-list']()).toEqual({ ok: true, eventIds: [], items: [{ eventId: 'm1' }] });

  const archive = await mediaComputer(relay, phone, { kind: 'archive' });
  const coparent = await mediaComputer(relay, phone, { kind: 'coparent' });
  const calls = relay.calls.length;
  const dataUrl = JPEG.toString('base64');
  const thumb = { eventId: 'm1', dataUrl, proxy: false, priv: '' as const };
  const refusals = await Promise.all([
    archive.ask['relay:media-sync']({ ...nothing, desired: [] }),
    archive.ask['relay:thumb-put'](thumb),
    archive.ask['relay:media-refresh']({ eventId: 'm1' }),
    archive.ask['relay:media-vis']({ ids: [], priv: true }),
    coparent.ask['relay:media-vis-ratchet'](),
  ]);
  const archiveOnly = { ok: false, error: 'archive-only device' };
  const notAuthority = { ok: false, error: 'not the family authority' };
  expect(refusals).toEqual([archiveOnly, archiveOnly, archiveOnly, notAuthority, notAuthority]);
  expect(relay.calls.length).toBe(calls);
  const desired = [{ eventId: 'asked-for', path: archive.photo('a.jpg') }];
  expect(await archive.ask['relay:media-sync']({ ...nothing, desired, noPrune: true })).toMatchObject({
    pushed: 1,
  });
});
