import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { seal } from '../../../tools/phone-crypto';
import { fakeShell } from '../../shell/fake';
import { createArchive } from '../archive/archive';
import { batchesOf } from './push';
import { PUSH_LEDGER_CAP } from './push-ledger';
import { mailboxChannels } from './push-pull';
import { later, type After } from './request';
import { handTimers, testClient } from './test-computer';
import { phone, relay } from './test-relay';

const MIB = 1_048_576;
/** How the calls since the last question went. */
let seen = 0;
function statuses(path: string) {
  const fresh = relay.calls.slice(seen).filter((call) => call.path.startsWith(path));
  seen = relay.calls.length;
  return fresh.map(({ status }) => status);
}

/** A computer of the phone's family with an archive of its own; `again` is the same one after a restart. */
async function computer(
  kind: 'admin' | 'coparent' | 'archive' = 'admin',
  dir?: string,
  after: After = later,
) {
  const clock = { time: Date.UTC(2026, 5, 1), step: 0 };
  const now = () => (clock.time += clock.step);
  const disk = { hasRoom: true };
  const client = testClient(relay, { dir, now, after });
  const host = {
    ...client,
    userDataDir: client.dir,
    platform: 'linux' as const,
    shell: fakeShell({}),
    now,
  };
  const archive = createArchive({ ...host, emit: () => undefined });
  const ask = {
    ...client.channels,
    ...mailboxChannels({
      ...host,
      archive,
      emit: (...event) => void client.events.push(event),
      hasRoom: () => Promise.resolve(disk.hasRoom),
    }),
  };
  if (kind === 'admin') {
    if (!dir) await ask['relay:pair-accept']({ code: phone.pairingCode() });
  } else if (!dir) {
    const { inviteId, accessCode } = await phone.invite(kind);
    expect(await ask['relay:invite-accept']({ inviteId, code: accessCode })).toMatchObject({ ok: true });
  }
  const photos = join(client.dataDir, 'archive', 'photos', '2026');
  mkdirSync(photos, { recursive: true });
  return {
    ...client,
    ask,
    clock,
    disk,
    photos,
    archive,
    again: () => computer(kind, client.dir),
    photo(name: string, content: Uint8Array | string = name) {
      writeFileSync(join(photos, name), content);
      return join(photos, name);
    },
    async pulled() {
      const answer = await ask['relay:pull']();
      if (!answer.ok) throw new Error(answer.error);
      return answer;
    },
    /** What the page does once all is saved. */
    async taken() {
      const { events, ackIds } = await this.pulled();
      if (ackIds.length)
        expect(await ask['relay:ack']({ ids: ackIds })).toEqual({ ok: true, acked: ackIds.length });
      return events;
    },
  };
}

test('what one parent’s computer pushes the other’s pulls once, photos included', async () => {
  const [mum, dad] = [await computer(), await computer('coparent')];
  const moments = [
    { id: 'm1', text: 'At the beach', photo: mum.photo('beach.jpg', 'sand'), _role: 'coparent' },
    { id: 'c1', kind: 'calendar', updatedAt: 5 },
    { text: 'without an id' },
  ];
  expect(await mum.ask['relay:push']({ events: moments })).toEqual({
    ok: true,
    id: expect.any(String) as string,
    count: 3,
    blobs: 1,
  });
  expect(await mum.ask['relay:push']({ events: moments.slice(0, 2) })).toEqual({
    ok: true,
    count: 0,
    skipped: true,
  });

  // Not acknowledged: the app ended before the page had saved it.
  const first = await dad.pulled();
  const photo = (first.events[0] as { photo: string }).photo;
  expect(first).toEqual({
    ok: true,
    events: [
      { ...moments[0], photo, _role: 'admin' },
      { ...moments[1], _role: 'admin' },
      { ...moments[2], _role: 'admin' },
    ],
    ackIds: [expect.any(String)],
    pulled: 1,
    undecryptable: 0,
  });
  const restarted = await dad.again();
  expect((await restarted.taken())[0]).toEqual(first.events[0]);
  expect([readFileSync(photo, 'utf8'), readdirSync(dad.photos)]).toEqual(['sand', ['beach.jpg']]);
  expect(await restarted.taken()).toEqual([]);

  // Nothing goes back, but for a new revision.
  const held = [first.events[0]!, { id: 'c1', kind: 'calendar', updatedAt: 5 }];
  expect(await restarted.ask['relay:push']({ events: held })).toMatchObject({ skipped: true });
  await restarted.ask['relay:push']({ events: [...held, { id: 'c1', kind: 'calendar', updatedAt: 6 }] });
  expect(await mum.taken()).toEqual([{ id: 'c1', kind: 'calendar', updatedAt: 6, _role: 'coparent' }]);

  // A computer that joins later gets everything.
  expect(await mum.ask['relay:push-full']({ events: moments })).toMatchObject({ count: 3 });
  expect(await mum.ask['relay:status']()).toMatchObject({
    lastPush: new Date(mum.clock.time).toISOString(),
    lastPull: new Date(mum.clock.time).toISOString(),
  });
});

test('sending one moment again makes no other travel again, however large the family is', async () => {
  const mum = await computer();
  const events = Array.from({ length: PUSH_LEDGER_CAP + 9 }, (_, i) => ({ id: `m${i}` }));
  expect(await mum.ask['relay:push']({ events })).toMatchObject({ count: events.length });
  expect(await mum.ask['relay:push-full']({ events: events.slice(0, 1) })).toMatchObject({ count: 1 });
  expect(await mum.ask['relay:push']({ events })).toMatchObject({ skipped: true });

  // Only what the page no longer offers is forgotten.
  const keys = events.slice(1).map(({ id }) => id);
  expect(await mum.ask['relay:unsent']({ keys: ['new', ...keys] })).toEqual({ ok: true, keys: ['new'] });
  expect(await mum.ask['relay:unsent']({ keys: ['m0', 'm1'] })).toEqual({ ok: true, keys: ['m0'] });
});

test('cuts batches by what their items will weigh, photos included', async () => {
  const mum = await computer();
  const cut = (items: object[]) => [...batchesOf(items as { id: string }[], mum.dataDir)];
  const sizes = (given: number[]) =>
    cut(given.map((size) => ({ id: size, text: 'x'.repeat(size * MIB - 20) }))).map((batch) =>
      batch.map(({ id }) => id),
    );
  expect(sizes([10, 10, 10, 6, 6, 6, 20, 1])).toEqual([[10], [10], [10, 6], [6, 6], [20], [1]]);

  // A photo that would take an item above its limit stays behind.
  const photo = mum.photo('large.jpg', Buffer.alloc(1_000_000));
  const room = 25 * MIB - 1_370_000 - JSON.stringify({ photo, text: '' }).length;
  const [fits, over] = [room, room + 1].map((length) => ({ photo, text: 'x'.repeat(length) }));
  expect(
    cut([fits!, over!])
      .flat()
      .map((item) => item.photo),
  ).toEqual([photo, null]);
});

test('what the relay refuses for its size holds up nothing behind it', async () => {
  const mum = await computer();
  const push = (events: object[]) => mum.ask['relay:push']({ events });
  const id = expect.any(String) as string;
  // Within the limit for one item, and yet more than the relay takes.
  const photo = mum.photo('large.jpg', Buffer.alloc(19_000_000, 'photo'));
  statuses('');
  expect(await push([{ id: 'p', photo }, { id: 'q' }])).toEqual({ ok: true, id, count: 2, blobs: 2 });
  expect(statuses('/v1/push')).toEqual([200, 200]);
  relay.next('POST /v1/push', { status: 413 });
  expect(await push([{ id: 'r', photo: mum.photo('small.jpg') }])).toMatchObject({ ok: true, count: 1 });

  // One that can't shrink stays here, and the page counts the rest as sent.
  const [a, b, c] = ['a', 'b', 'c'].map((name) => ({ id: name, text: 'x'.repeat(MIB) }));
  statuses('');
  relay.next('POST /v1/push', { status: 413 }, 3);
  expect(await push([a!, b!, c!])).toEqual({ ok: true, id, count: 2, blobs: 2, tooLarge: 1 });
  expect(statuses('/v1/push')).toEqual([413, 413, 413, 200, 200]);
  expect(await push([a!, b!, c!])).toEqual({ ok: true, count: 0, skipped: true, tooLarge: 1 });
  expect(await mum.ask['relay:push-full']({ events: [a!, { id: 'd' }] })).toMatchObject({
    ok: true,
    count: 1,
    tooLarge: 1,
  });
  expect(statuses('/v1/push')).toEqual([200]);

  relay.next('POST /v1/push', { status: 413 });
  expect(await push([{ id: 'e' }])).toMatchObject({ ok: false, error: 'push 413' });
  const items = (await phone.pull()).items.map((item) => [item.id, item.photo]);
  expect(items).toEqual([
    ['p', null],
    ['q', undefined],
    ['r', null],
    ['b', undefined],
    ['c', undefined],
    ['d', undefined],
  ]);
});

test('a push that is refused or loses its answer goes on where it stopped', async () => {
  const mum = await computer();
  const events = ['a', 'b', 'c'].map((id) => ({ id, text: 'x'.repeat(MIB) }));
  const push = () => mum.ask['relay:push']({ events });
  // In two parts, of which the second meets a full account.
  relay.next('POST /v1/push', { status: 413 });
  relay.next('POST /v1/push', { delay: 0 });
  relay.next('POST /v1/push', { status: 507, body: { error: 'over-cap' } });
  expect(await push()).toEqual({ ok: false, error: 'over-cap', sentEvents: 2, sentBlobs: 1 });
  expect(await mum.ask['relay:status']()).toMatchObject({ lastPush: null });

  relay.next('POST /v1/push', { cutAnswerAt: 0 });
  expect(await push()).toMatchObject({ ok: false, sentEvents: 0 });
  const restarted = await mum.again();
  relay.next('POST /v1/push', { status: 200, body: '<html>Welcome to our wireless network' });
  expect(await restarted.ask['relay:push']({ events })).toMatchObject({ ok: false, sentEvents: 0 });
  expect(await restarted.ask['relay:push']({ events })).toMatchObject({ ok: true, count: 1 });
  expect((await phone.pull()).items.map(({ id }) => id)).toEqual(['a', 'b', 'c', 'c']);

  // A full disk takes no notes, and still nothing is sent twice.
  const blocked = join(mum.dataDir, `sync-meta.json.tmp-${process.pid}`);
  mkdirSync(blocked);
  const more = [...events, { id: 'd' }];
  expect(await restarted.ask['relay:push']({ events: more })).toMatchObject({ count: 1 });
  expect(await restarted.ask['relay:push']({ events: more })).toMatchObject({ skipped: true });
  rmSync(blocked, { recursive: true });
  await restarted.pulled();
  expect(await (await mum.again()).ask['relay:push']({ events: more })).toMatchObject({ skipped: true });
});

test('a batch that took too long gets more time, so that a slow line sends it at last', async () => {
  const timers = handTimers();
  const mum = await computer('admin', undefined, timers.after);
  const events = [{ id: 'a', text: 'x'.repeat(12 * MIB) }];
  // Seventeen MiB when sealed.
  for (const limit of [17 * 20_000, 17 * 60_000]) {
    relay.next('POST /v1/push', { delay: Infinity });
    const going = mum.ask['relay:push']({ events });
    await expect.poll(timers.waits).toContain(limit);
    timers.end(limit);
    expect(await going).toMatchObject({ ok: false, error: expect.stringContaining('too long') as string });
  }
});

test('a blob that doesn’t come through, open or fit on the disk holds up none behind it', async () => {
  const dad = await computer();
  const b64 = Buffer.from('sand').toString('base64');
  const envelope = (payload: unknown, key = phone.key) => seal(JSON.stringify(payload), key);
  for (const id of ['refused', 'broken']) await phone.push([{ id }]);
  await relay.plant('cut sho');
  await relay.plant(envelope({ events: [{ id: 'foreign' }] }, Buffer.alloc(32)));
  await phone.push([{ id: 'photo', photo: null, _photo: { name: 'a.jpg', b64 } }]);
  await relay.plant(envelope({ events: [{ id: 'old', _role: 'admin' }, null] }));
  await relay.plant(envelope({}));
  const clip = await phone.sendClip({ id: 'clip' }, Buffer.from('a film'), 'film.mp4', 4);

  relay.next('GET /v1/blob/*', { status: 500 });
  relay.next('GET /v1/blob/*', { cutAnswerAt: 9 });
  rmSync(dad.photos, { recursive: true });
  writeFileSync(dad.photos, 'no folder');
  const first = await dad.pulled();
  expect(first).toMatchObject({ pulled: 5, undecryptable: 1 });
  expect(first.events).toMatchObject([
    { id: 'old', _role: '' },
    { id: 'clip', _role: 'admin' },
  ]);
  const video = await dad.archive.tryAssemble({
    mediaId: (first.events[1] as { _videoRef: { mediaId: string } })._videoRef.mediaId,
  });
  expect([clip, readFileSync((video as { path: string }).path, 'utf8')]).toEqual([
    expect.any(String),
    'a film',
  ]);
  await dad.ask['relay:ack']({ ids: first.ackIds });

  rmSync(dad.photos);
  statuses('');
  const second = await dad.pulled();
  expect(second.events.map(({ id }) => id)).toEqual(['refused', 'photo', 'broken']);
  expect([second.undecryptable, statuses('/v1/blob').length]).toEqual([1, 4]);
});

test('while the family needs the room that is left, words come and photos and films wait on the relay', async () => {
  const dad = await computer();
  const b64 = Buffer.from('sand').toString('base64');
  await phone.push([{ id: 'photo', photo: null, _photo: { name: 'a.jpg', b64 } }, { id: 'pick up Ava' }]);
  await phone.push([{ id: 'words' }]);
  await phone.sendClip({ id: 'clip' }, Buffer.from('a film'), 'film.mp4', 4);
  dad.disk.hasRoom = false;
  expect((await dad.taken()).map(({ id }) => id)).toEqual(['pick up Ava', 'words', 'clip']);
  statuses('');
  expect(await dad.taken()).toEqual([]);
  expect(statuses('/v1/blob')).toEqual([]);

  dad.disk.hasRoom = true;
  expect(await dad.pulled()).toMatchObject({
    events: [{ id: 'photo' }, { id: 'pick up Ava' }],
    pulled: 3,
  });
});

test('brings a long delivery in portions, and asks for the next when one is safe', async () => {
  const dad = await computer();
  for (const id of ['a', 'b', 'c']) await phone.push([{ id }]);
  dad.clock.step = 50_000;
  const pokes = () => dad.events.filter(([channel]) => channel === 'relay:poke').length;
  expect(await dad.taken()).toMatchObject([{ id: 'a' }, { id: 'b' }]);
  expect(pokes()).toBe(1);
  expect(await dad.taken()).toMatchObject([{ id: 'c' }]);
  expect(pokes()).toBe(1);

  const ids = Array.from({ length: 450 }, (_, i) => `b${i}`);
  expect(await dad.ask['relay:ack']({ ids })).toEqual({ ok: true, acked: 450 });
  relay.next('POST /v1/ack', { delay: 0 });
  relay.next('POST /v1/ack', { status: 500 });
  expect(await dad.ask['relay:ack']({ ids })).toEqual({ ok: false, error: 'ack HTTP 500', acked: 200 });
  expect(await dad.ask['relay:ack']({ ids: [] })).toEqual({ ok: false });
  relay.next('GET /v1/pull', { status: 401 });
  expect(await dad.ask['relay:pull']()).toEqual({ ok: false, error: 'pull 401' });
});

test('a new computer reads once what waits for the parent’s others, which still get it', async () => {
  const old = await computer();
  await old.taken();
  for (const id of ['gone by then', 'a', 'b']) await phone.push([{ id }]);
  const fresh = await computer();
  relay.next('GET /v1/devices', { status: 500 });
  expect((await fresh.pulled()).events).toEqual([]);
  relay.next('GET /v1/blob/*', { status: 404 });
  const { events, ackIds } = await fresh.pulled();
  expect(events).toMatchObject([{ id: 'a' }, { id: 'b' }]);
  await fresh.ask['relay:ack']({ ids: ackIds.slice(0, 1) });
  const restarted = await fresh.again();
  expect(await restarted.taken()).toMatchObject([{ id: 'b' }]);
  expect(await old.taken()).toHaveLength(3);
  statuses('');
  expect(await restarted.taken()).toEqual([]);
  expect(statuses('')).toEqual([200]);

  // The family's archive broke, and comes back by a phone's code.
  const archive = await computer('archive');
  await archive.taken();
  await phone.push([{ id: 'd' }]);
  for (const each of [old, restarted]) await each.taken();
  expect(await (await computer()).taken()).toMatchObject([{ id: 'd' }]);

  // Nobody asks for what waits for a former co-parent.
  const former = await computer('coparent');
  await former.taken();
  await phone.call('POST', '/v1/coparent/revoke');
  const his = await computer('coparent');
  await his.taken();
  await phone.push([{ id: 'c' }]);
  const { code } = (await his.ask['relay:pair-generate']()) as { code: string };
  const laptop = await computer();
  await laptop.ask['relay:pair-accept']({ code });
  expect(await laptop.taken()).toMatchObject([{ id: 'c' }]);
  const asked = relay.calls.filter(({ path }) => path.endsWith(`?device=${former.meta._deviceId()}`));
  expect(asked).toHaveLength(1);
});

test('knows the family’s devices, and who is owed a full copy', async () => {
  const [mum, dad] = [await computer(), await computer('coparent')];
  const self = dad.meta._deviceId();
  expect(await dad.ask['relay:seed-request']()).toEqual({ ok: true, pending: true });
  const owed = { roster: { [self]: { kind: 'desktop', seedDue: { at: expect.any(Number) as number } } } };
  expect(await mum.ask['relay:devices']()).toMatchObject({ ok: true, self: mum.meta._deviceId(), ...owed });
  expect(await mum.ask['relay:device-seeded']({ deviceId: '' })).toEqual({
    ok: false,
    error: 'no device id',
  });
  expect(await mum.ask['relay:device-seeded']({ deviceId: self })).toEqual({ ok: true });
  expect(await mum.ask['relay:devices']()).toMatchObject({ roster: { [self]: { seedDue: null } } });

  // Dad's second one comes in by the code of his first, and hears from the relay whose it is.
  const laptop = await computer();
  const { code } = (await dad.ask['relay:pair-generate']()) as { code: string };
  await laptop.ask['relay:pair-accept']({ code });
  const place = () => laptop.ask['relay:status']();
  expect(await place()).toMatchObject({ coParent: false });
  await laptop.ask['relay:devices']();
  expect([await place(), laptop.binding._isCoParentDevice()]).toMatchObject([{ coParent: true }, true]);
  // Mum's broke, and her new one came out of a backup of his.
  laptop.binding.updateSyncMeta((meta) => void (meta.replaces = 'his'));
  await laptop.ask['relay:pair-accept']({ code: phone.pairingCode() });
  await laptop.ask['relay:devices']();
  expect([await place(), laptop.binding._isCoParentDevice()]).toMatchObject([{ coParent: false }, false]);
});

test('an archive machine sends nothing, and one without a family says so', async () => {
  const archive = await computer('archive');
  const lone = testClient(relay);
  const unpaired = mailboxChannels({
    ...lone,
    platform: 'linux',
    archive: archive.archive,
    emit: () => undefined,
  });
  const refused = {
    ok: false,
    archiveOnly: true,
    error: expect.stringContaining('from your phone') as string,
  };
  const not = { ok: false, error: 'Relay not paired' };
  const stamped = { statePayload: { flip: 1 }, snapshot: { flip: 1 }, flipAt: 1 };
  const table = [
    ['relay:push', [{ events: [{ id: 'm' }] }], { ok: true, count: 0, skipped: true, archiveOnly: true }],
    [
      'relay:push-full',
      [{ events: [{ id: 'm' }] }],
      { ok: true, count: 0, skipped: true, archiveOnly: true },
    ],
    ['relay:snapshot-push', [{ snapshot: {} }], { ok: false, error: 'archive-only device' }],
    ['relay:flip', [stamped], { ok: false, error: expect.stringContaining('joined by invite') as string }],
    ['relay:flip-undo', [], { ok: false, error: 'Nothing to undo on this machine' }],
    ['relay:seed-request', [], refused],
    ['relay:device-seeded', [{ deviceId: 'd' }], refused],
  ] as const;
  statuses('');
  for (const [channel, args, expected] of table) {
    const call = (from: object) =>
      (from as Record<string, (...sent: unknown[]) => unknown>)[channel]!(...args);
    expect([channel, await call(archive.ask)]).toEqual([channel, expected]);
    expect([channel, await call(unpaired)]).toEqual([channel, not]);
  }
  for (const channel of ['relay:pull', 'relay:devices'] as const)
    expect(await unpaired[channel]()).toEqual(not);
  expect(statuses('')).toEqual([]);
});
