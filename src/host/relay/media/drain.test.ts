import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { createFamily, type Phone } from '../../../../tools/phone';
import { startRelay, type LocalRelay } from '../../../../tools/relay/server';
import type { Drained, DrainProgress, DrainRequest } from '../../../shared/bridge/relay-drain';
import { MEDIA_CHUNK } from '../../../shared/media-objects';
import { drainChannels } from './drain';
import { mediaComputer, type Kind } from './test-media';

let clock = Date.UTC(2026, 5, 1);
let relay: LocalRelay;
let phone: Phone;
beforeAll(async () => {
  relay = await startRelay({ now: () => (clock += 1000) });
});
beforeEach(async () => {
  relay.behave();
  phone = await createFamily(relay);
});
afterAll(() => relay.close());

const JPEG = Buffer.from('a photo of Anna');
const CLIP = randomBytes(2 * MEDIA_CHUNK + 1);

async function computer(options: { kind?: Kind; dir?: string; now?: () => number } = {}) {
  const client = await mediaComputer(relay, phone, options);
  const progress: DrainProgress[] = [];
  const channels = drainChannels({
    ...client,
    emit: (_, payload) => void progress.push(payload as DrainProgress),
  });
  const archive = join(client.dataDir, 'archive');
  return {
    ...client,
    progress,
    drain: (request: DrainRequest = {}) =>
      channels['relay:media-drain'](Buffer.from(JSON.stringify(request))) as Promise<Drained>,
    /** Every file of the archive, those on their way too. */
    files: () =>
      readdirSync(archive, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => relative(archive, join(entry.parentPath, entry.name)))
        .toSorted(),
  };
}

/** Up to when the relay believes the phones' media to be safe on some computer of the family. */
const safeUntil = () => [...relay.account().drained.values()];
const createdAt = async (key: string) =>
  (await phone.listMedia()).items.find(({ eventId }) => eventId === key)!.createdAt;
const haveOf = ({ taken }: Drained) => Object.fromEntries(taken.map(({ eventId, path }) => [eventId, path]));

test('photos and clips of the phones become files of the archive, and only then the relay hears of it', async () => {
  const { drain, files, progress } = await computer();
  await phone.putMedia('m1', JPEG, { mime: 'image/heic' });
  await phone.putMedia('m1-px', JPEG);
  await phone.putMedia('t-m1', JPEG);
  await phone.putMedia('clip', CLIP, { mime: 'video/quicktime' });
  await phone.putMedia('old', JPEG, { mime: 'video/x-unknown', form: 'json' });
  await phone.putMedia('h-1', JPEG);

  const answer = await drain({ own: ['h-1'] });
  const sizes = [JPEG.length, CLIP.length, JPEG.length, JPEG.length];
  expect(answer).toMatchObject({
    ok: true,
    taken: [
      { eventId: 'm1', mime: 'image/heic', proxyOnly: false, item: false },
      { eventId: 'clip', mime: 'video/quicktime' },
      { eventId: 'old' },
      { eventId: 'h-1', item: true },
    ],
    failed: 0,
    bytes: sizes.reduce((sum, each) => sum + each),
    remaining: 0,
    stopped: false,
    through: await createdAt('h-1'),
    healed: [],
  });
  expect(answer.taken.map(({ bytes }) => bytes)).toEqual(sizes);
  expect(files()).toEqual([
    expect.stringMatching(/^photos\/\d{4}\/phone-h-1\.jpg$/),
    expect.stringMatching(/^photos\/\d{4}\/phone-m1\.heic$/),
    expect.stringMatching(/^videos\/\d{4}\/phone-clip\.mov$/),
    expect.stringMatching(/^videos\/\d{4}\/phone-old\.mp4$/),
  ]);
  const have = haveOf(answer);
  expect(readFileSync(have['clip']!).equals(CLIP)).toBe(true);
  expect(readFileSync(have['old']!).equals(JPEG)).toBe(true);
  expect(safeUntil()).toEqual([answer.through]);
  expect(progress.map(({ phase, done }) => `${phase} ${done}`)).toEqual([
    'start 0',
    'working 1',
    'working 2',
    'working 3',
    'working 4',
    'done 4',
  ]);

  const seen = relay.calls.length;
  expect(await drain({ own: ['h-1'], have })).toMatchObject({ taken: [], through: answer.through });
  // The socket opens when it gets to it.
  const asked = relay.calls.slice(seen).filter(({ path }) => path !== '/v1/ws');
  expect(asked.map(({ method, path }) => `${method} ${path}`)).toEqual([
    'GET /v1/media',
    'POST /v1/media/drained',
  ]);
});

test('a transfer that breaks off anywhere leaves no half file and counts as missing until it is whole', async () => {
  const { drain, files } = await computer();
  await phone.putMedia('before', JPEG);
  await phone.putMedia('clip', CLIP, { mime: 'video/mp4' });
  await phone.putMedia('after', JPEG);
  const mark = (await createdAt('clip')) - 1;
  const have = haveOf(await drain({ max: 1 }));
  for (const part of ['manifest', '0', '1', '2'])
    for (const effect of [{ cutAnswerAt: 9 }, { status: 503 }, { status: 200, body: 'no chunk' }]) {
      // A manifest that says nothing is that of one photo.
      if (part === 'manifest' && effect.body) continue;
      relay.next(`GET /v1/media/clip/${part}`, effect);
      const answer = await drain({ have });
      expect(answer).toMatchObject({ failed: 1, remaining: 0, through: mark });
      Object.assign(have, haveOf(answer));
      expect(files().map((file) => file.replace(/\d{4}/, ''))).toEqual([
        'photos//phone-after.jpg',
        'photos//phone-before.jpg',
      ]);
    }
  const last = await drain({ have });
  expect(last).toMatchObject({ taken: [{ eventId: 'clip' }], failed: 0, through: await createdAt('after') });
  expect(readFileSync(last.taken[0]!.path).equals(CLIP)).toBe(true);
});

test('what a phone publishes anew on its way isn’t mixed of two versions', async () => {
  const client = await computer();
  await phone.putMedia('m1-ed', CLIP.subarray(0, MEDIA_CHUNK + 9));
  const ctx = client._archiveRelayCtx();
  const ask: typeof ctx.ask = async (call, asking) => {
    if (call.endsWith('/m1-ed/1')) await phone.putMedia('m1-ed', CLIP.subarray(9, MEDIA_CHUNK + 18));
    return ctx.ask(call, asking);
  };
  const channels = drainChannels({
    ...client,
    emit: () => undefined,
    _archiveRelayCtx: () => ({ ...ctx, ask }),
  });
  expect(await channels['relay:media-drain'](Buffer.from('{}'))).toMatchObject({
    taken: [],
    failed: 1,
    through: 0,
  });
  expect(client.files()).toEqual([]);
});

test('what the page forgot is found again, and other bytes get a name of their own', async () => {
  const { drain, files } = await computer();
  await phone.putMedia('m1', JPEG);
  await phone.putMedia('clip', CLIP, { mime: 'video/mp4' });
  const { taken } = await drain();
  expect((await drain({ have: { m1: '/no/longer/there.jpg' } })).taken).toEqual(taken);
  expect(files()).toHaveLength(2);

  const [photo, clip] = taken.map(({ path }) => path) as [string, string];
  writeFileSync(photo, 'something else');
  writeFileSync(clip, Buffer.alloc(CLIP.length));
  expect((await drain()).taken.map(({ path }) => path)).toEqual([
    photo.replace('.jpg', '-1.jpg'),
    clip.replace('.mp4', '-1.mp4'),
  ]);
  expect(existsSync(photo)).toBe(true);
});

test('a pass ends at its limits and when the line is down, and the next one goes on', async () => {
  const { drain } = await computer();
  for (const key of ['m1', 'm2', 'm3', 'm4', 'm5']) await phone.putMedia(key, JPEG);
  const first = await drain({ max: 2 });
  expect(first).toMatchObject({ remaining: 3, stopped: true, through: await createdAt('m2') });
  const have = haveOf(first);
  const second = await drain({ have, budget: JPEG.length });
  expect(second).toMatchObject({ taken: [{ eventId: 'm3' }], remaining: 2, stopped: true });
  relay.next('GET /v1/media/*/manifest', { cutAnswerAt: 0 }, 3);
  expect(await drain()).toMatchObject({ taken: [], failed: 3, remaining: 2, stopped: false });

  // A long film keeps no photo waiting, and one for which this disk has no room isn't fetched in vain, minute after minute.
  const seen = relay.calls.length;
  relay.next('GET /v1/media/m1/manifest', { status: 200, body: { n: 1e9, mime: 'video/mp4' } }, 2);
  const photos = await drain();
  expect(Object.keys(haveOf(photos))).toEqual(['m2', 'm3', 'm4', 'm5']);
  expect(photos).toMatchObject({ remaining: 1, stopped: true });
  expect(await drain({ have: haveOf(photos) })).toMatchObject({ taken: [], failed: 1 });
  expect(relay.calls.slice(seen).some(({ path }) => path === '/v1/media/m1/0')).toBe(false);
});

test('on a slow line a pass ends early, so that what came is kept when the app is quit', async () => {
  let time = clock;
  const { drain } = await computer({ now: () => (time += 40_000) });
  for (const key of ['m1', 'm2', 'm3']) await phone.putMedia(key, JPEG);
  expect(await drain()).toMatchObject({ taken: [{ eventId: 'm1' }], remaining: 2, stopped: true });
});

test('files that are here find their records also while the relay can’t help', async () => {
  const { drain, photo } = await computer();
  const path = photo('phone-m1.jpg', JPEG);
  const heal = { m1: path, gone: `${path}.gone`, empty: '' };
  const healed = [{ eventId: 'm1', path }];
  relay.next('GET /v1/media', { status: 503 });
  expect(await drain({ heal })).toEqual({ ok: false, error: 'list 503', healed });
  relay.next('GET /v1/media', { status: 200, body: { eventIds: ['m1'] } });
  expect(await drain({ heal })).toEqual({
    ok: false,
    error: 'This relay is too old to drain from (no media index).',
    healed,
  });
  relay.next('GET /v1/media', { cutAnswerAt: 0 });
  expect(await drain({ heal })).toMatchObject({ ok: false, healed });
  expect(await drain({ heal })).toMatchObject({ ok: true, through: 0, healed });
  expect(safeUntil()).toEqual([]);

  const { meta, drain: ask } = await computer();
  meta.updateSyncMeta((record) => delete record.relayUrl);
  expect(await ask({ heal })).toEqual({ ok: false, error: 'Relay not paired' });
});

test('a co-parent’s computer takes home what he may see and vouches for nothing; the archive does', async () => {
  const [coparent, archive] = [await computer({ kind: 'coparent' }), await computer({ kind: 'archive' })];
  for (const key of ['m1', 'm2']) await phone.putMedia(key, JPEG, { private: false });
  expect(await coparent.drain({ moments: ['m2'] })).toMatchObject({ taken: [{ eventId: 'm2' }], through: 0 });
  expect(safeUntil()).toEqual([]);
  const { through } = await archive.drain();
  expect([through, safeUntil()]).toEqual([await createdAt('m2'), [through]]);
});
