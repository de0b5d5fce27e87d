/*
 * Checks what a run would upload, whether its folder lets it go, and which photos an import leaves
 * out. Each test sets up an archive computer and a phone around one test relay, adds an import,
 * and then reads its size, sends it or loads its record. Files and folder settings are changed
 * after the import and before the size is asked, so the answers must come from the present state
 * and not from what was noted at import. Failures of the relay are queued just before the call
 * that should meet them.
 */
import { truncateSync } from 'node:fs';
import { expect, test } from 'vitest';
import { newFamily, phone, relay } from '../relay/test-relay';
import { archiveComputer, FOLDER, startAgain } from './test-import';

const MIB = 1024 * 1024;

test('a run’s size is what it still has to upload', async () => {
  const mac = await archiveComputer(relay, phone);
  const runId = await mac.add(['photo.jpg', 'known.jpg', 'clip.mp4', 'bare.mp4', 'long.mp4', 'gone.jpg']);
  const { photo, clip, bare, long } = Object.fromEntries(
    mac.timeline().map((moment) => [moment.id, String(moment.video ?? moment.photo)]),
  ) as Record<string, string>;
  // Files that have a length and take no room.
  truncateSync(photo!, 10_000_001);
  // Big enough for a warning, so it is the one in `bigVideos`. Its smaller sizes are estimated at
  // twice its still: 2 × 100,000 bytes.
  truncateSync(clip!, 300 * MIB);
  truncateSync(clip!.replace('.mp4', '.poster.jpg'), 100_000);
  // One byte under 150 MiB brings no warning. No still is found for this clip, so the fixed
  // estimate `still` is added.
  truncateSync(bare!, 150 * MIB - 1);
  // Too big to go: it adds to `wouldHold` and not to `videos` or `bytes`.
  truncateSync(long!, 500 * MIB + 1);
  mac.remove('gone');
  // The keys of all three tiers of one photo. With each on the relay it needs 0 bytes, so it is in
  // `photos` but not in `count`.
  for (const key of ['known', 'known-px', 't-known']) await phone.putMedia(key, Buffer.from('x'));
  const still = 512 * 1024;
  // The photo adds 10,000,001 bytes and 800,001 for its smaller sizes. The odd byte shows that the
  // estimate is rounded up.
  expect(await mac.size(runId)).toMatchObject({
    bytes: 10_800_002 + (300 * MIB + 200_000) + (150 * MIB - 1 + still),
    count: 3,
    photos: 2,
    videos: 2,
    bigVideos: 1,
    wouldHold: { 'too-big': 1, 'file-missing': 1 },
    // A new folder is the admin's own.
    folderVis: 'custom',
    hold: 'admin-only-folder',
    usage: { ok: true, used: expect.any(Number) as number },
  });
  // Without the relay's list everything counts as still to upload, so `known` joins the other
  // three and `count` becomes 4.
  relay.next('GET /v1/media', { status: 500 });
  relay.next('GET /v1/usage', { status: 500 });
  expect(await mac.size(runId)).toMatchObject({ count: 4, usage: { ok: false, error: 'usage-500' } });
  // All six are still queued, even the missing one and the one that is too big: asking for the
  // size holds nothing.
  expect(await mac.status(runId)).toMatchObject({ state: 'new', counts: { queued: 6 } });
});

/** Who sees the folder here, what the phones show, and what comes of it. */
type Case = [
  what: string,
  of: { vis?: string; minted?: boolean; sentBy?: 'this' | 'another'; hub?: object[] | null },
  plan: { hold: string | null; folderOrigin: string; privateLane: boolean },
];

const shown = [{ id: 'f1' }];
const open = { hold: null, privateLane: false };
const closed = { hold: null, privateLane: true };

test.each<[kind: 'archive' | 'flipped', cases: Case[]]>([
  [
    'archive',
    [
      ['new', { vis: 'family' }, { ...open, folderOrigin: 'new' }],
      ['new, for the admin', {}, { ...open, hold: 'admin-only-folder', folderOrigin: 'new' }],
      ['its own', { vis: 'family', sentBy: 'this' }, { ...open, folderOrigin: 'this-run' }],
      [
        'its own, closed on a phone since',
        { vis: 'family', sentBy: 'this', hub: [{ id: 'f1', visibility: 'custom' }] },
        { ...open, hold: 'existing-folder', folderOrigin: 'this-run' },
      ],
      [
        'an earlier run’s',
        { vis: 'family', sentBy: 'another' },
        { ...open, hold: 'existing-folder', folderOrigin: 'earlier-run' },
      ],
      [
        'an earlier run’s, shown',
        { vis: 'family', sentBy: 'another', hub: shown },
        { ...open, folderOrigin: 'earlier-run' },
      ],
      ['shown', { vis: 'family', minted: false, hub: shown }, { ...open, folderOrigin: 'existing' }],
      [
        'unknown',
        { vis: 'family', minted: false, hub: null },
        { ...open, hold: 'existing-folder', folderOrigin: 'existing' },
      ],
    ],
  ],
  [
    'flipped',
    [
      ['new', {}, { ...closed, folderOrigin: 'new' }],
      ['not shown', { minted: false }, { ...closed, hold: 'folder-not-on-phones', folderOrigin: 'existing' }],
      ['not shown, open here', { vis: 'family', minted: false }, { ...closed, folderOrigin: 'existing' }],
      [
        'shown to the admin',
        { minted: false, hub: [{ id: 'f1', visibility: 'custom' }] },
        { ...closed, folderOrigin: 'existing' },
      ],
    ],
  ],
])('on a computer that became the archive (%s), a folder decides whether a run goes', async (kind, cases) => {
  // A row names only what differs from a new folder for the admin alone, with nothing on the
  // phones.
  for (const [what, { vis = 'custom', minted = true, sentBy, hub = [] }, plan] of cases) {
    // Each row gets a family of its own, or folders and runs of the row before would change
    // `folderOrigin`.
    await newFamily();
    const mac = await archiveComputer(relay, phone, kind === 'flipped' ? 'admin' : 'archive');
    if (kind === 'flipped')
      mac.meta.updateSyncMeta((meta) => void Object.assign(meta, { archiveOnly: true, flippedAt: 1 }));
    mac.openFolder(vis);
    const earlier = await mac.add(['a.jpg'], { ...FOLDER, minted });
    // For `another` the size is asked of a second import into the same folder, while the first is
    // the one marked as sent below.
    const runId = sentBy === 'another' ? await mac.add(['b.jpg']) : earlier;
    // Any number but 0 means that the phones were told of the folder, so nothing has to be sent
    // for it.
    if (sentBy) mac.runs._icWrite(mac.runs._icLoad(earlier)!, { r: { folderSent: 1 } });
    if (hub?.length) await phone.writeSnapshot({ folders: hub });
    // `null` makes the snapshot unreadable, unlike the empty list, where it can be read and shows
    // no folder.
    if (!hub) relay.next('GET /v1/snapshot', { status: 500 });
    // The name of the row is compared as well, so that a failure tells which one it was.
    expect([what, await mac.size(runId)]).toMatchObject([what, plan]);
  }
});

test('a computer that handed the family over sends privately, and its phones get the folder once', async () => {
  const mac = await archiveComputer(relay, phone, 'admin');
  mac.meta.updateSyncMeta((meta) => void Object.assign(meta, { archiveOnly: true, flippedAt: 1 }));
  const runId = await mac.add(['a.jpg']);
  expect(await mac.send(runId)).toMatchObject({ state: 'done', folderVis: 'custom' });
  const { items } = await phone.pull();
  // The folder comes before the photo that lies in it, and just once.
  expect(items).toMatchObject([{ folder: { id: 'f1', icon: '📁', visibility: 'custom' } }, { id: 'a' }]);
  expect([...relay.account().blobs.values()].map((blob) => blob.private)).toEqual([true, true]);
});

test('an import remembers what it brought, what came before, and what was sent already', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const first = await mac.add(['a.jpg']);
  await mac.send(first);
  // A photo stands twice in the export, an earlier one was sent, and of a third no moment is left.
  const second = await mac.add(['b.jpg'], FOLDER, ['b', 'a', 'a', '']);
  const { items, folder } = mac.runs._icLoad(second)!;
  // The first import has the same folder, so this one doesn't count it as new.
  expect(folder).toEqual({ ...FOLDER, minted: false });
  // Four duplicates leave two items: `b` is among the new files, the second `a` is known by then,
  // and the empty id belongs to no moment, so its item gets `null`.
  expect(items.map(({ id, st, reason }) => [id, st, reason])).toEqual([
    ['b', 'queued', null],
    ['a', 'held', 'already-sent'],
    [null, 'held', 'earlier-import-unmapped'],
  ]);

  // The same photo waits in two imports. The one that is sent first takes it.
  const third = await mac.add(['c.jpg'], FOLDER, ['b']);
  // A folder from an earlier import holds a run back until the phones show it, so it must be in
  // the snapshot before the second is sent.
  await phone.writeSnapshot({ folders: shown });
  expect(await mac.send(second)).toMatchObject({ state: 'done', counts: { sent: 1 } });
  const again = await startAgain(relay, phone, mac.dir);
  // `b` was still queued when the third import was made, as nothing had sent it yet. It is held
  // only now, from what the second run wrote to disk, and `c` goes alone.
  expect(await again.send(third)).toMatchObject({ counts: { sent: 1 }, held: { 'already-sent': 1 } });
  const { runs } = (await again.status()) as { runs: { runId: string }[] };
  expect(new Set(runs.map(({ runId }) => runId))).toEqual(new Set([first, second, third]));
});
