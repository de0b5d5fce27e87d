/*
 * Plays the outbox of an archive machine through its channels, from queueing a photo to what a
 * phone pulls from the relay. Steps within a test build on each other: a moment waits in the queue
 * file, a flush sends or parks it, and the ledger then decides what a later add, move or
 * retraction answers. `relay.next` prepares the answer to a coming call, so its place before the
 * flush matters. Relay and phone are shared by the tests, which is why arrivals are acknowledged
 * and uploads are counted from a mark.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import type { Moment } from '../../../shared/document/index';
import { writeRecord } from '../test-computer';
import { newFamily, phone, relay } from '../test-relay';
import type { ImportRuns } from './outbox';
import { ARCHIVE_SENT_CAP } from './outbox-file';
import { mediaComputer, underWay } from './test-media';

async function archiveMachine(imports?: ImportRuns) {
  const computer = await mediaComputer(relay, phone, { kind: 'archive', imports });
  const { ask, dataDir, photo } = computer;
  const file = join(dataDir, 'archive-outbox.json');
  return {
    ...computer,
    file,
    // `more` is spread last and can replace the id and the photo as well. Without a `photo` of its
    // own the moment gets a file that is no real picture, so no proxy or tile is uploaded for it.
    add: (id: string, more: object = {}) =>
      ask['archive:moment-enqueue']({ event: { id, photo: photo(`${id}.jpg`), ...more } as Moment }),
    move: (id: string, folderId: string) => ask['archive:moment-moved']({ id, folderId, folderOnly: true }),
    retract: (id: string) => ask['archive:moment-retract']({ id }),
    flush: () => ask['archive:moment-flush'](),
    status: () => ask['archive:moment-status'](),
    // Reads the disk itself, past the outbox's own reader: changes that are still remembered
    // because a write failed don't show here, and it throws when there is no file.
    stored: () => JSON.parse(readFileSync(file, 'utf8')) as { items: Stored[]; sent: Record<string, number> },
  };
}

interface Stored {
  id: string;
  ev?: object;
  tries?: number;
  tiers?: object;
}

/**
 * Acknowledges what it pulled, so that the next call returns just what came since.
 */
const arrived = async () => {
  const { items, ids } = await phone.pull();
  await phone.acknowledge(ids);
  return items;
};
/**
 * An object's upload ends with its manifest, so this lists one id per finishing attempt:
 * "/v1/media/m1/manifest" splits into "", "v1", "media", "m1", "manifest", and index 3 is "m1". An
 * attempt whose connection broke counts too.
 */
const uploads = () =>
  relay.calls
    .filter(({ method, path }) => method === 'PUT' && path.endsWith('/manifest'))
    .map(({ path }) => path.split('/')[3]);

test('a photo added on the archive machine reaches the phones, and so does its deletion', async () => {
  const mac = await archiveMachine();
  // Larger than both smaller sizes, so that each has to be scaled down: the widths come out as
  // 2000, 1600 and 256.
  const picture = await sharp({ create: { width: 2000, height: 1000, channels: 3, background: 'teal' } })
    .jpeg()
    .toBuffer();
  const photo = mac.photo('beach.jpeg', picture);
  const moment = { id: 'm1', ts: '2026-01-02T03:04:05.000Z', addedAt: 5, text: 'At the beach', tags: ['p1'] };
  // `poster` is no queued field and `photo` is a path on this computer; neither may turn up in
  // what the phones get below.
  const more = { photo, poster: 'x', scope: 'shared', type: 'photo' } as const;
  expect(await mac.add('m1', { ...moment, ...more })).toEqual({ ok: true, queued: true });
  expect(await mac.add('m1')).toEqual({ ok: true, already: true, queued: false });
  expect(await mac.flush()).toEqual({ ok: true, sent: ['m1'], parked: [], pending: 0 });

  // Compared whole, so a field that leaks out fails the test. The nulls and `folderOnly: false`
  // are the defaults of `_archiveLeanMoment`; `_role` isn't set there but added further on.
  expect(await arrived()).toEqual([
    {
      ...moment,
      kidId: null,
      type: 'photo',
      scope: 'shared',
      source: 'desktop',
      folderId: null,
      folderOnly: false,
      _photoRef: { mediaId: 'm1', proxyId: 'm1-px', mime: 'image/jpeg' },
      _role: 'archive',
    },
  ]);
  const found = await Promise.all(['m1', 'm1-px', 't-m1'].map((key) => phone.getMedia(key)));
  const widths = await Promise.all(found.map(async ({ bytes }) => (await sharp(bytes).metadata()).width));
  expect([widths, found[0]!.bytes.equals(picture)]).toEqual([[2000, 1600, 256], true]);
  expect((await phone.listMedia()).items.map(({ vis }) => vis)).toEqual(['shared', 'shared', 'shared']);

  // The item has left the queue by now, so this answer rests on the ledger of sent moments, unlike
  // the same answer before the flush.
  expect(await mac.add('m1')).toMatchObject({ already: true });
  expect(await mac.retract('m1')).toEqual({ ok: true, queued: true });
  expect(await mac.retract('m1')).toEqual({ ok: true, already: true, queued: false });
  expect(await mac.status()).toEqual({ ok: true, pending: ['del-m1'], parked: [] });
  expect(await mac.flush()).toMatchObject({ sent: ['del-m1'] });
  expect(await arrived()).toMatchObject([{ id: 'archdel-m1', kind: 'event-del', eventId: 'm1' }]);
  // A deletion that went out takes the ledger entry with it, so both halves of the record are
  // empty again.
  expect(mac.stored()).toEqual({ v: 1, items: [], sent: {} });

  // What never went needs no deletion.
  await mac.add('m2');
  expect([await mac.retract('m2'), await mac.retract('m3')]).toEqual([
    { ok: true, dropped: true },
    { ok: true, notSent: true },
  ]);
  expect(await mac.flush()).toEqual({ ok: true, sent: [], parked: [], pending: 0 });
});

test('only photos that a parent added by hand wait for the phones', async () => {
  // Stands in for the import runs, which can have sent a moment without the outbox's ledger
  // knowing: "imported" went out with a run, "held" was still waiting in one.
  const imports = {
    _icWasSentAnywhere: (id: string) => (id === 'imported' ? 'run1' : undefined),
    _icYieldToP111: vi.fn(),
    _icRetract: (id: string) => ({ imported: 'sent', held: 'dropped' })[id] as 'sent' | undefined,
  };
  const mac = await archiveMachine(imports);
  // Nearly all cases use the id "m1", and the one that succeeds comes last: had an earlier case
  // queued it by mistake, the last would answer `already` instead of `queued`.
  const cases: [more: object, answer: object][] = [
    [{ id: '' }, { ok: false, error: 'no id' }],
    [{ source: 'import' }, { skipped: 'import' }],
    [{ id: 'imported' }, { ok: true, already: true, sentBy: 'import', queued: false }],
    [{ scope: 'private' }, { skipped: 'private' }],
    [{ video: 'a.mp4' }, { skipped: 'not-a-photo-file' }],
    [{ photo: 1 }, { skipped: 'not-a-photo-file' }],
    [{ photo: 'DATA:image/png;base64,AA==' }, { skipped: 'not-a-photo-file' }],
    [{ photo: join(mac.dir, 'keystore') }, { skipped: 'not-in-archive' }],
    [{ photo: join(mac.dataDir, 'sync-meta.json') }, { skipped: 'not-in-archive' }],
    [{ photo: join(mac.dataDir, 'archive', 'gone.jpg') }, { skipped: 'not-in-archive' }],
    [
      { source: 'import', movedByUser: true },
      { ok: true, queued: true },
    ],
  ];
  for (const [more, answer] of cases) expect(await mac.add('m1', more)).toMatchObject(answer);
  // Called for the one import that a parent moved by hand, and for none of the skipped ones.
  expect(imports._icYieldToP111.mock.calls).toEqual([['m1']]);
  // What an import still holds is simply dropped there. What it has sent needs a deletion on the
  // phones, and that goes through this queue.
  expect([await mac.retract('held'), await mac.retract('imported')]).toEqual([
    { ok: true, dropped: true },
    { ok: true, queued: true },
  ]);

  const desktop = await mediaComputer(relay, phone);
  const event = { id: 'm1', photo: desktop.photo('a.jpg') };
  expect([
    await desktop.ask['archive:moment-enqueue']({ event }),
    await desktop.ask['archive:moment-retract']({ id: 'm1' }),
    await desktop.ask['archive:moment-flush'](),
  ]).toEqual([1, 2, 3].map(() => ({ ok: false, skipped: 'not-archive' })));
});

test('a filed photo goes only where both parents see its folder on their phones', async () => {
  const mac = await archiveMachine();
  // No `visibility` counts as seen by the family, so "holidays" and "school" let a photo through.
  // "presents" is stopped by `custom`, "here" by its local reach although it says `family`.
  const folders = [
    { id: 'holidays' },
    { id: 'school', visibility: 'family' },
    { id: 'presents', visibility: 'custom' },
    { id: 'here', visibility: 'family', reach: 'local' },
  ];
  // All four start in a folder that would let them go, so a move that failed to change the queued
  // folder would show up as a photo too many in `sent`.
  for (const { id } of folders) await mac.add(`in-${id}`, { folderId: 'school' });
  // Moved before they went.
  for (const { id } of folders) expect(await mac.move(`in-${id}`, id)).toEqual({ ok: true, queued: true });
  await mac.add('in-none');
  // Without the list of folders nothing speaks for or against the four, so they wait unparked. A
  // flush asks for the list once and uses the answer for all of them; "in-none" has no folder and
  // doesn't ask.
  relay.next('GET /v1/snapshot', { status: 500 });
  const pending = folders.map(({ id }) => `in-${id}`);
  expect(await mac.flush()).toEqual({ ok: true, sent: ['in-none'], parked: [], pending: 4 });
  expect(await mac.status()).toEqual({ ok: true, pending, parked: [] });

  await phone.writeSnapshot({ folders });
  const reason = 'folder-not-on-phones';
  const parked = ['in-presents', 'in-here'].map((id) => ({ id, reason }));
  expect(await mac.flush()).toEqual({ ok: true, sent: ['in-holidays', 'in-school'], parked, pending: 0 });
  expect(await mac.status()).toEqual({ ok: true, pending: [], parked });
  expect((await arrived()).at(-1)).toMatchObject({ folderId: 'school', folderOnly: true });
  // Retracting a parked photo also takes it off the parked list, which leaves "in-presents" there.
  expect([await mac.retract('in-here'), await mac.status()]).toMatchObject([
    { notSent: true },
    { parked: parked.slice(0, 1) },
  ]);
  // As a parent is told to do with it. What has gone out, or never should, doesn't go by that.
  expect(await mac.move('in-presents', 'holidays')).toMatchObject({ queued: true });
  for (const id of ['in-school', 'never added'])
    expect(await mac.move(id, 'holidays')).toMatchObject({ queued: false });
  expect(await mac.flush()).toMatchObject({ sent: ['in-presents'], parked: [] });
  // Hidden while its files were on their way.
  await mac.add('late');
  relay.next('PUT /v1/media/late/0', { delay: 200 });
  const { end } = await underWay(relay, '/v1/media/late/0', mac.flush);
  await mac.move('late', 'presents');
  // The move is noticed after the uploads, just before the moment would be posted. It ends as
  // "later", since the new folder hasn't been checked yet; the next flush does that and parks it.
  expect(await end).toMatchObject({ sent: [], pending: 1 });
  expect(await mac.flush()).toMatchObject({ sent: [], parked: [{ id: 'late', reason }] });

  // Nobody has written a snapshot for the new family. That counts as a list without "school", so
  // the photo is parked, whereas the failed request above left it waiting.
  await newFamily();
  const other = await archiveMachine();
  await other.add('m1', { folderId: 'school' });
  expect(await other.flush()).toMatchObject({ sent: [], parked: [{ id: 'm1', reason }] });
});

test('what was hidden while it waited stays here, and so does a file outside of the archive', async () => {
  const mac = await archiveMachine();
  for (const id of ['private', 'here', 'secret', 'fine']) await mac.add(id, { kidId: 'theo' });
  // Neither folder is restricted in the snapshot, so the relay's list lets both through. What
  // holds the photos back is the config of this computer, written below.
  await phone.writeSnapshot({ folders: [{ id: 'health' }, { id: 'school' }] });
  await mac.move('private', 'health');
  await mac.move('here', 'school');
  writeRecord(mac.dataDir, 'config', {
    folderReach: { school: 'local' },
    healthShare: { theo: 'private' },
  });
  const { items, sent } = mac.stored();
  // As a backup could bring it that somebody has changed.
  const led = items.map((item) => ({ ...item, ev: { ...item.ev, ...(item.id === 'secret' && outside) } }));
  writeRecord(mac.dataDir, 'archive-outbox', { v: 1, items: led, sent });
  expect(await mac.flush()).toMatchObject({
    sent: ['fine'],
    parked: [
      { id: 'private', reason: 'private' },
      { id: 'here', reason: 'folder-not-on-phones' },
      { id: 'secret', reason: 'file-missing' },
    ],
  });
  // Out of the Health folder again it is nobody's health.
  expect(await mac.move('private', '')).toMatchObject({ queued: true });
  // Moving helps against reasons that lie in the folder. A missing file stays missing, so "secret"
  // remains parked.
  expect(await mac.move('secret', '')).toMatchObject({ queued: false });
  expect(await mac.flush()).toMatchObject({ sent: ['private'], parked: [] });
  // His health was made private while the photo's files were on their way.
  await mac.add('late', { kidId: 'theo', folderId: 'health' });
  writeRecord(mac.dataDir, 'config', { healthShare: { theo: 'shared' } });
  relay.next('PUT /v1/media/late/0', { delay: 200 });
  const { end } = await underWay(relay, '/v1/media/late/0', mac.flush);
  writeRecord(mac.dataDir, 'config', { healthShare: { theo: 'private' } });
  // Parked at once and not put off as after a move: the folder is the same, and the second look at
  // the household after the uploads gives a definite reason.
  expect(await end).toMatchObject({ sent: [], parked: [{ id: 'late', reason: 'private' }] });
});

/**
 * A file that certainly exists, so it is its place outside of the data directory that stops it and
 * not a failed existence check. Declared after its use, which works because test bodies run once
 * the module has loaded.
 */
const outside = { photo: fileURLToPath(import.meta.url) };

test('a flush that breaks off anywhere goes on where it stopped', async () => {
  const mac = await archiveMachine();
  const picture = await sharp({ create: { width: 9, height: 9, channels: 3, background: 'teal' } })
    .jpeg()
    .toBuffer();
  await mac.add('m1', { photo: mac.photo('a.jpg', picture) });
  await mac.add('m2');
  // `relay.calls` still holds the uploads of earlier tests.
  const seen = uploads().length;
  const calls = ['m1/0', 'm1/manifest', 'm1-px/0', 'm1-px/manifest', 't-m1/0', 't-m1/manifest'];
  // Each round gets one call further than the last, because landed sizes are noted in `tiers`. A
  // broken connection stops the whole flush, so "m2" isn't begun and both stay pending.
  for (const call of [...calls.map((path) => `PUT /v1/media/${path}`), 'POST /v1/archive/moment']) {
    relay.next(call, { cutRequestAt: 1 });
    expect(await mac.flush()).toEqual({ ok: true, sent: [], parked: [], pending: 2 });
  }
  relay.next('POST /v1/archive/moment', { status: 507 });
  expect(await mac.flush()).toMatchObject({ pending: 2 });
  // Seven broken connections and the 507 make 8 tries. With all three sizes noted, just the small
  // moment is left to send for "m1".
  expect(mac.stored().items).toMatchObject([
    { tries: 8, tiers: { orig: true, px: true, tile: true } },
    { tiers: {} },
  ]);
  expect(await mac.flush()).toMatchObject({ sent: ['m1', 'm2'] });
  // Once each, but for the manifests whose connection broke; no smaller pictures of what isn't one.
  expect(new Set(uploads().slice(seen))).toEqual(new Set(['m1', 'm1-px', 't-m1', 'm2']));
  // The three manifests of "m1" were each cut once and sent again, which makes 6, and "m2" adds 1.
  expect(uploads().slice(seen)).toHaveLength(7);
  expect((await arrived()).map(({ id }) => id)).toEqual(['m1', 'm2']);
});

test('what the relay or the disk refuses for good is set aside, and the others go', async () => {
  const mac = await archiveMachine();
  // The order matters: "refused", "unreadable" and "gone" fail before they post a moment, so the
  // prepared 413 meets "unwanted". "long" is found too large without using up an answer.
  for (const id of ['refused', 'unreadable', 'gone', 'unwanted', 'long', 'fine'])
    await mac.add(id, id === 'long' ? { text: 'x'.repeat(50_000) } : {});
  const unreadable = join(mac.dataDir, 'archive', 'photos', '2026', 'unreadable.jpg');
  rmSync(unreadable);
  // A folder in its place can be opened, but not read.
  mkdirSync(unreadable);
  rmSync(join(mac.dataDir, 'archive', 'photos', '2026', 'gone.jpg'));
  relay.next('PUT /v1/media/refused/0', { status: 403 });
  relay.next('POST /v1/archive/moment', { status: 413 });
  expect(await mac.flush()).toEqual({
    ok: true,
    sent: ['fine'],
    parked: [
      { id: 'refused', reason: 'refused-403' },
      { id: 'gone', reason: 'file-missing' },
      { id: 'unwanted', reason: 'refused-413' },
      { id: 'long', reason: 'too-large' },
    ],
    pending: 1,
  });
  // A failure to read may pass, so it costs a try and leaves the photo waiting; it is the 1 in
  // `pending`.
  expect(mac.stored().items.find(({ id }) => id === 'unreadable')).toMatchObject({ tries: 1 });
  expect(await mac.add('refused')).toMatchObject({ already: true });
});

test('photos added and deleted during a flush are neither lost nor left on the phones', async () => {
  const mac = await archiveMachine();
  for (const id of ['m1', 'm2', 'm3']) await mac.add(id);
  relay.next('PUT /v1/media/m1/0', { delay: 200 });
  const { end } = await underWay(relay, '/v1/media/m1/0', mac.flush);
  expect(await mac.flush()).toEqual({ ok: true, busy: true });
  expect([await mac.retract('m1'), await mac.retract('m2')]).toMatchObject([
    { dropped: true },
    { dropped: true },
  ]);
  await mac.add('m4');
  // "m1" was past recall when it was retracted, so it goes out and its deletion is queued behind
  // "m4". Neither of those two was waiting when the flush began, so `pending` is 0 although the
  // status lists both.
  expect(await end).toEqual({ ok: true, sent: ['m1', 'm3'], parked: [], pending: 0 });
  expect(await mac.status()).toMatchObject({ pending: ['m4', 'del-m1'] });
  expect(await mac.flush()).toMatchObject({ sent: ['m4', 'del-m1'] });
  // Of the second nothing ever left.
  expect((await arrived()).map(({ id }) => id)).toEqual(['m1', 'm3', 'm4', 'archdel-m1']);
  expect((await phone.listMedia()).eventIds).not.toContain('m2');
});

test('nothing is sent twice while the disk is full, and nothing while access is lost', async () => {
  const mac = await archiveMachine();
  await mac.add('m1');
  await mac.add('m2');
  // A folder under the name of the temporary file makes each write fail, while the queue itself
  // can still be read.
  const blocked = `${mac.file}.tmp-${process.pid}`;
  mkdirSync(blocked);
  expect(await mac.add('m3')).toMatchObject({ ok: false });
  // Adding fails openly, but what a flush has sent is remembered and applied to each later read.
  // That is why the second flush finds nothing, and why the next successful write brings the
  // ledger up to date.
  expect(await mac.flush()).toMatchObject({ sent: ['m1', 'm2'] });
  expect(await mac.flush()).toMatchObject({ sent: [], pending: 0 });
  rmSync(blocked, { recursive: true });
  expect(await mac.add('m3')).toMatchObject({ queued: true });
  expect(Object.keys(mac.stored().sent)).toEqual(['m1', 'm2']);

  // Before the loss is certain, every photo and deletion would be refused as well.
  await mac.retract('m1');
  // A 401 reaches the flush in two ways: an upload throws it, while posting the moment returns it
  // as a reason. Both have to ask why and, with `valid: false`, stop without parking.
  for (const call of ['PUT /v1/media/m3/0', 'POST /v1/archive/moment']) {
    relay.next(call, { status: 401 });
    relay.next('POST /v1/auth/why', { status: 200, body: { reason: 'revoked', valid: false } });
    expect(await mac.flush()).toEqual({ ok: true, sent: [], parked: [], pending: 2 });
  }
  for (let strike = 0; strike < 3; strike++) mac.access._noteRelayAuth(401);
  expect(await mac.flush()).toMatchObject({ ok: false, sent: [] });
  mac.access._noteRelayAuth(200);
  // No answer about the reason is prepared this time, so the relay says that the access is valid.
  // The 401 is then about the photo, which is parked, and the deletion behind it still goes.
  relay.next('POST /v1/archive/moment', { status: 401 });
  const parked = [{ id: 'm3', reason: 'refused-401' }];
  expect(await mac.flush()).toEqual({ ok: true, sent: ['del-m1'], parked, pending: 0 });
});

test('a queue that can’t be read is kept beside the new one, and the ledger stays short', async () => {
  const mac = await archiveMachine();
  writeFileSync(mac.file, '{"v":1,"items":[{"id":"m0"');
  // Reading alone leaves the damaged file where it is; the add below writes, and that moves it
  // aside first.
  expect(await mac.status()).toEqual({ ok: true, pending: [], parked: [] });
  await mac.add('m1');
  const aside = readdirSync(mac.dataDir).filter((name) => name.startsWith('archive-outbox.json.unreadable-'));
  expect(aside.map((name) => readFileSync(join(mac.dataDir, name), 'utf8'))).toEqual([
    '{"v":1,"items":[{"id":"m0"',
  ]);

  // Nor is a photo taken back from the phones because the queue was damaged while it was on its way.
  relay.next('PUT /v1/media/m1/0', { delay: 200 });
  const { end } = await underWay(relay, '/v1/media/m1/0', mac.flush);
  writeFileSync(mac.file, '{"v":1,');
  expect(await end).toMatchObject({ sent: ['m1'] });
  expect(mac.stored()).toMatchObject({ items: [], sent: { m1: expect.any(Number) as number } });
  await mac.add('m2');

  // The times run from 9999 for "old0" down to 8000 for "old1999". Sending "m2" makes 2001
  // entries, and the oldest by time has to go, which is the one that stands last in the file.
  const sent = Object.fromEntries(Array.from({ length: ARCHIVE_SENT_CAP }, (_, i) => [`old${i}`, 9999 - i]));
  writeFileSync(mac.file, JSON.stringify({ v: 1, items: mac.stored().items, sent }));
  await mac.flush();
  const kept = Object.keys(mac.stored().sent);
  expect([kept.length, kept.includes('m2'), kept.includes(`old${ARCHIVE_SENT_CAP - 1}`)]).toEqual([
    ARCHIVE_SENT_CAP,
    true,
    false,
  ]);
});
