import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Effect } from '../../../tools/relay/switches';
import { pngBytes } from '../archive/testing/media-files';
import { zipBytes } from '../imports/zip/testing/zip-writer';
import { arrived, newFamily, phone, relay } from '../relay/test-relay';
import { archiveOf, entryOf, mediaOf, partOf, snapIdOf, type TestMemory, timeOf } from './test-memories';

type Mac = Awaited<ReturnType<typeof archiveOf>>;

const ALL: TestMemory[] = [{ n: 1, overlay: true }, { n: 2, video: true }, { n: 3 }, { n: 4 }];

/** An export of two parts, in which some memories stand twice. */
function download(mac: Mac): void {
  mac.put('mydata~17.zip', partOf(ALL.slice(0, 2), ALL));
  mac.put('mydata~17-2.zip', partOf([...ALL.slice(2), ALL[1]!]));
}

/** That the phones have each memory of the export once, whole and with all that belongs to it. */
async function expectAll(items: Awaited<ReturnType<typeof arrived>>): Promise<void> {
  const moments = new Map(items.filter(({ kind }) => !kind).map((moment) => [moment.id as string, moment]));
  const found = [...moments.values()].toSorted((a, b) => String(a.snapId).localeCompare(String(b.snapId)));
  expect(found).toMatchObject(
    ALL.map(({ n, overlay }) => ({
      snapId: snapIdOf(n),
      ts: timeOf(n).toISOString(),
      tsSrc: 'json',
      text: overlay ? 'Beach day' : '',
      ...(overlay && { ov: 1 }),
    })),
  );
  const keys = [...moments].flatMap(([id, { ov }]) => [
    id,
    `${id}-px`,
    `t-${id}`,
    ...(ov ? [`${id}-ov`] : []),
  ]);
  expect((await phone.listMedia()).eventIds.toSorted()).toEqual(keys.toSorted());
  for (const [i, { id }] of found.entries())
    expect((await phone.getMedia(id as string)).bytes.equals(mediaOf(ALL[i]!))).toBe(true);
}

const read = () => ({ ok: true, text: ' Beach  day\n', fast: false }) as const;

test('downloaded parts reach the phones: each memory once, with its date, caption and overlay', async () => {
  const mac = await archiveOf(relay, phone, { read });
  download(mac);
  const { runId, counts } = await mac.create();
  expect(counts).toMatchObject({ queued: 5 });
  const done = await mac.start(runId);
  expect(done).toMatchObject({
    ok: true,
    state: 'done',
    counts: { sent: 4, dup: 1 },
    sentKinds: { photos: 3, videos: 1 },
    withCaption: 1,
    parts: [{ kind: 'dir' }, { st: 'done' }, { st: 'done' }],
    keptAwake: false,
  });
  expect(mac.shell.calls.map(([name]) => name)).toContain('power.keepAwake');
  const items = await arrived();
  const [folder, moment] = items;
  const { id, name } = (done as { folder: { id: string; name: string } }).folder;
  expect(folder).toMatchObject({
    id: `snapfolder-${runId}`,
    folder: { id, name, icon: '👻', visibility: 'custom' },
  });
  expect(moment).toMatchObject({ source: 'import', imp: 'snapchat', newsletterExclude: true, folderId: id });
  await expectAll(items);
  const { items: media } = await phone.listMedia();
  expect(new Set(media.map(({ vis, origin }) => `${vis} ${origin}`))).toEqual(new Set(['private import']));
  expect(existsSync(join(mac.dataDir, 'snap-run', 'work', runId))).toBe(false);

  // A second run of the same files has nothing to send, also after a restart.
  const next = await archiveOf(relay, phone, { dir: mac.dir });
  const seen = relay.calls.length;
  const again = await next.create();
  expect(await next.start(again.runId)).toMatchObject({ state: 'done', dups: { already: 5 } });
  expect(relay.calls.slice(seen).filter(({ method }) => method !== 'GET')).toEqual([]);
  expect(mac.written() + next.written()).not.toContain(mac.binding._relayToken()!);
});

/** The same faults at every run of the tests. */
function dice(seed: number) {
  return (sides: number): number => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % sides;
  };
}

/** What the line, the relay and the family's account can do to any call. */
const FAULTS: Effect[] = [
  { cutRequestAt: 1 },
  { cutAnswerAt: 0 },
  ...[401, 403, 404, 408, 429, 500, 503, 507].map((status) => ({ status })),
];

test('whatever goes wrong, and however often, the family ends up with the same memories', async () => {
  const roll = dice(17);
  const met = new Set<string>();
  for (let faults = 0; faults < 120;) {
    await newFamily();
    let mac = await archiveOf(relay, phone, { read });
    download(mac);
    const { runId } = await mac.create();
    for (let isDone = false; !isDone; faults++) {
      // Each one meets the run at another place.
      relay.next('* /v1/*', { delay: 0 }, 1 + roll(8));
      relay.next('* /v1/*', FAULTS[roll(FAULTS.length)]!);
      const answer = await mac.channels['snap:run-continue']({ runId, retryHeld: true });
      relay.behave();
      if (!('state' in answer)) throw new Error(JSON.stringify(answer));
      met.add(`${answer.state} ${answer.reason}`);
      isDone = answer.state === 'done' && answer.retryable === 0;
      if (roll(3) === 0) mac = await archiveOf(relay, phone, { dir: mac.dir, read });
    }
    await expectAll(await arrived());
  }
  // The run was stopped in many ways.
  expect(met.size).toBeGreaterThan(5);
});

test('what can’t go stays with its reason, and everything else goes', async () => {
  const mac = await archiveOf(relay, phone);
  const jpeg = (n: number) => mac.put(`unpacked/${entryOf({ n })}`, mediaOf({ n }));
  const [gone, changed] = [jpeg(1), jpeg(2)];
  mac.put(`unpacked/${entryOf({ n: 3 })}`, 'no picture at all');
  mac.put(`unpacked/${entryOf({ n: 4, video: true })}`, mediaOf({ n: 4, video: true }));
  const damaged = { claims: { crc: 1 }, method: 0 };
  mac.put(
    'mydata~17-2.zip',
    zipBytes([
      { name: entryOf({ n: 5 }), data: mediaOf({ n: 5 }), ...damaged },
      { name: entryOf({ n: 6 }), data: mediaOf({ n: 6 }) },
      { name: entryOf({ n: 6 }, '-overlay.png'), data: 'over', ...damaged },
    ]),
  );
  const { runId } = await mac.create(join(mac.downloads, 'unpacked'), join(mac.downloads, 'mydata~17-2.zip'));
  rmSync(gone);
  writeFileSync(changed, 'more than before');
  mac.stills.made = false;
  const held = {
    'source-missing': 1,
    'source-changed': 1,
    'not-media': 1,
    'no-poster': 1,
    'unreadable-entry': 1,
  };
  expect(await mac.start(runId)).toMatchObject({ state: 'done', held, counts: { sent: 1 }, ovMiss: 1 });
  // Only what may go better another time is tried again.
  mac.stills.made = true;
  expect(await mac.channels['snap:run-continue']({ runId, retryHeld: true })).toMatchObject({
    counts: { sent: 2, held: 4 },
    retryable: 0,
  });
});

test('a drive that is away, and a disk that is full, cost nothing but time', async () => {
  let free = 1e12;
  const mac = await archiveOf(relay, phone, { read, realFree: () => free });
  download(mac);
  const { runId } = await mac.create();
  const closed = await mac.create();
  renameSync(mac.downloads, `${mac.downloads} away`);
  const seen = relay.calls.length;
  expect(await mac.start(runId)).toMatchObject({
    state: 'interrupted',
    counts: { queued: 5 },
    parts: [{}, { st: 'error', reason: 'not-found' }, { st: 'error' }],
  });
  expect(relay.calls.slice(seen)).toEqual([]);
  // A parent doesn't want this one any more, also when the drive is back.
  await mac.start(closed.runId);
  await mac.channels['snap:run-close']({ runId: closed.runId });

  renameSync(`${mac.downloads} away`, mac.downloads);
  free = 1e9;
  const need = 1024 ** 3 + mediaOf(ALL[2]!).length;
  expect(await mac.resume()).toMatchObject({
    runs: [{ state: 'paused', reason: 'no-disk-space', disk: { free, need, part: 1 } }],
  });
  free = 1e12;
  expect(await mac.resume()).toEqual({ ok: true, runs: [] });
  expect(await mac.start(runId)).toMatchObject({ state: 'done', disk: null });
  await expectAll(await arrived());
});

test('a run rests while the computer sleeps or runs on its battery, and a parent’s pause is theirs', async () => {
  const mac = await archiveOf(relay, phone, { read });
  download(mac);
  const { runId } = await mac.create();
  const other = await mac.create();
  const state = async (of = runId) => {
    const run = await mac.channels['snap:run-status']({ runId: of });
    return 'state' in run && [run.state, run.autoPaused];
  };
  /** Begins a pass, and answers while its first upload is under way. */
  const begin = async () => {
    relay.next('PUT /v1/media/*', { delay: 100 });
    const end = mac.start(runId);
    await expect.poll(() => relay.calls.at(-1)?.method, { interval: 5 }).toBe('PUT');
    return { end };
  };
  const { end: asleep } = await begin();
  expect(await mac.start(runId)).toEqual({ ok: true, busy: true, runId });
  expect(await mac.start(other.runId)).toMatchObject({ ok: false, busy: true, active: runId });
  // Else it would begin right after.
  await mac.channels['snap:run-pause']({ runId: other.runId });
  mac.shell.tell('onPowerChange', 'sleep');
  expect(await asleep).toMatchObject({ state: 'paused', autoPaused: 'sleep', counts: { queued: 4 } });

  // On the way up again a parent wants it to stop, and then the line breaks.
  relay.next('PUT /v1/media/*', { delay: 100 });
  relay.next('PUT /v1/media/*', { status: 500 });
  mac.shell.tell('onPowerChange', 'wake');
  await expect.poll(state).toEqual(['running', null]);
  expect(await mac.channels['snap:run-pause']({ runId })).toEqual({ ok: true, pausing: true });
  await expect.poll(state).toEqual(['paused', null]);
  for (const change of ['sleep', 'wake', 'battery', 'mains']) mac.shell.tell('onPowerChange', change);
  expect(await mac.resume()).toEqual({ ok: true, runs: [] });
  expect(await state()).toEqual(['paused', null]);

  // The mains are back before the run has come to rest.
  const { end } = await begin();
  mac.shell.tell('onPowerChange', 'battery');
  mac.shell.tell('onPowerChange', 'mains');
  expect(await mac.start(other.runId)).toMatchObject({ busy: true });
  expect(await end).toMatchObject({ state: 'done' });
  await expect.poll(() => state(other.runId)).toEqual(['done', null]);
  await expectAll(await arrived());
});

test('each family gets the whole export, and only when a parent says so', async () => {
  const mac = await archiveOf(relay, phone, { read });
  download(mac);
  const { runId } = await mac.create();
  relay.next('PUT /v1/media/*', { delay: 0 }, 12);
  relay.next('PUT /v1/media/*', { status: 500 });
  expect(await mac.start(runId)).toMatchObject({ state: 'interrupted' });

  await newFamily();
  await mac.ask['relay:pair-accept']({ code: phone.pairingCode() });
  mac.meta.updateSyncMeta((meta) => void Object.assign(meta, { archiveOnly: true, flippedAt: 1 }));
  expect(await mac.resume()).toMatchObject({ runs: [{ state: 'interrupted' }] });
  expect((await phone.listMedia()).eventIds).toEqual([]);
  expect(await mac.start(runId)).toMatchObject({ state: 'done', counts: { sent: 4 } });
  await expectAll(await arrived());

  // A computer that was let in by an invite can’t write to the admin alone.
  mac.meta.updateSyncMeta((meta) => void Object.assign(meta, { joinedViaInvite: true }));
  const next = await mac.create();
  expect(await mac.start(next.runId)).toMatchObject({
    state: 'held',
    reason: 'admin-only-folder',
    retryable: 5,
  });
  mac.meta.updateSyncMeta((meta) => void Object.assign(meta, { archiveOnly: false }));
  expect(await mac.start(runId)).toEqual({ ok: false, skipped: 'not-archive' });
});

test('a sticker that lay in a file which broke off is counted once the whole file is there', async () => {
  const mac = await archiveOf(relay, phone, { read });
  const [photo, sticker] = [entryOf({ n: 1 }), entryOf({ n: 1 }, '-overlay.png')];
  mac.put('mydata~17.zip', zipBytes([{ name: photo, data: mediaOf({ n: 1 }) }]));
  const second = zipBytes([{ name: sticker, data: pngBytes('rgba') }]);
  mac.put('mydata~17-2.zip', second.subarray(0, -30));
  const { runId } = await mac.create();
  expect(await mac.start(runId)).toMatchObject({ state: 'done', counts: { sent: 1 }, ovMiss: 0 });
  mac.put('mydata~17-2.zip', second);
  const again = await mac.create();
  expect(await mac.start(again.runId)).toMatchObject({ state: 'done', dups: { already: 1 }, ovMiss: 1 });
});
