import { randomBytes } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { startMemoriesService, type MemoriesService } from '../../../../tools/memories-service/server';
import { type ZipItem, zipBytes } from '../../imports/zip/testing/zip-writer';
import { phone, relay } from '../../relay/test-relay';
import type { SnapSummary } from '../../../shared/bridge/snap-run';
import { type ExportShape, testExport, type TestExport } from './test-export';
import { arrived, digest, startComputer, type StartOptions, type StreamComputer } from './test-stream';

/** The parent clicks what they are asked for. */
async function scene(
  { parts }: Pick<TestExport, 'parts'>,
  { linkLife, ...more }: Partial<StartOptions> & { linkLife?: number } = {},
) {
  const service = await startMemoriesService({ parts, linkLife });
  onTestFinished(() => service.close());
  const options: StartOptions = { service, relay, phone, byHand: true, ...more };
  const mac = await startComputer(options);
  await mac.openWindow();
  return { service, mac, options };
}

const clickAll = (mac: StreamComputer, { parts }: TestExport) => {
  for (const part of parts.keys()) mac.click(part + 1);
};
const lacks = (count: number) => expect.objectContaining({ count }) as SnapSummary['missing'];
const fromOf = ({ requests }: MemoriesService) => requests.map(({ from }) => from);

const WITHOUT_PART_2 = {
  state: 'awaiting-parts',
  missing: lacks(10),
  head: expect.objectContaining({ n: 2, ask: true, autoStop: null }) as SnapSummary['head'],
} as const;

test.each<[what: string, ExportShape, Partial<SnapSummary>, gone?: 'file' | 'link']>([
  ['is whole', { photos: 40, parts: 4 }, { state: 'done' }],
  [
    'lacks memories of its own list',
    { photos: 40, parts: 4, lacking: 2 },
    { state: 'done', missing: lacks(2) },
  ],
  [
    'comes in one ZIP that lacks one',
    { photos: 10, parts: 1, lacking: 1 },
    { state: 'done', missing: lacks(1) },
  ],
  ['has a part that fails for good', { photos: 40, parts: 4, overlayEach: 100 }, WITHOUT_PART_2, 'file'],
  ['has a part without a link', { photos: 40, parts: 4, overlayEach: 100 }, WITHOUT_PART_2, 'link'],
])(
  'a parent signs in and leaves the rest alone: all that can be had of an export arrives once, whole and with its date, when it %s',
  async (_, shape, end, gone) => {
    const whole = await testExport(shape);
    const { mac, service } = await scene(whole, { byHand: undefined });
    if (gone === 'link') mac.dead.part = 2;
    if (gone === 'file') service.next(2, { status: 404 }, Infinity);
    const isGone = (i: number) => gone !== undefined && i >= 10 && i < 20;
    const came = whole.memories.filter((_memory, i) => !isGone(i));
    const sent = expect.objectContaining({ sent: came.length }) as SnapSummary['counts'];
    await expect.poll(mac.status, { timeout: 30_000 }).toMatchObject({ ...end, counts: sent });
    expect(await arrived(phone)).toEqual(digest(came));
    if (!gone) expect([fromOf(service), mac.held()]).toEqual([whole.parts.map(() => 0), 0]);
    if (gone !== 'link') return;
    // The parent comes back, and by now it works.
    mac.dead.part = 0;
    mac.click(2);
    await mac.until('done');
    expect(await arrived(phone)).toEqual(digest(whole.memories));
  },
);

test.each<
  [string, { env?: Record<string, string>; next?: Parameters<MemoriesService['next']>[1] }, number[]]
>([
  ['in the middle of a memory', {}, [0, 500_000]],
  ['at its header, without the bytes before', { env: { KINHAVEN_SNAP_TAIL: '0' } }, [0, 400_000]],
  ['there though the whole part comes', { next: { ignoreRange: true } }, [0, 500_000]],
  ['from the start where the part has become another', { next: { total: 9 } }, [0, 500_000, 400_000, 0]],
])('a part that was cut off goes on %s', async (_, { env, next }, from) => {
  const whole = await testExport({ photos: 6, parts: 1, bytes: 200_000 });
  const { mac, service } = await scene(whole, { env });
  service.next(1, { cutAt: 550_000 });
  // By its first address it would go on without a click.
  service.signOut();
  service.next(1, next ?? {});
  if (next?.total) service.next(1, next);
  mac.click(1);
  await mac.until('done');
  expect(await arrived(phone)).toEqual(digest(whole.memories));
  // Where exactly the line broke is up to the system.
  expect(fromOf(service).map((byte) => Math.floor(byte / 100_000) * 100_000)).toEqual(from);
});

test('a link that has expired is asked for again without a click, as long as the sign-in holds', async () => {
  const whole = await testExport({ photos: 8, parts: 2 });
  const { mac, service } = await scene(whole);
  service.next(1, { status: 403 });
  service.next(2, { stallAt: 50_000 });
  let busy = 5;
  service.failsWith = (path) => (path.endsWith('/part') && busy-- > 0 ? 429 : null);
  clickAll(mac, whole);
  const run = await mac.until('done');
  expect(run.queue!.map(({ clicks }) => clicks)).toEqual([1, 1]);
  expect(await arrived(phone)).toEqual(digest(whole.memories));
});

test('a fresh link that takes no request for the rest brings the whole part', async () => {
  const whole = await testExport({ photos: 6, parts: 1, bytes: 200_000 });
  const { mac, service } = await scene(whole);
  for (const effect of [{ cutAt: 550_000 }, {}, { status: 403 }]) service.next(1, effect);
  mac.click(1);
  const run = await mac.until('done');
  expect(run.queue!.map(({ clicks }) => clicks)).toEqual([1]);
  expect(fromOf(service)).toEqual([0, 0, expect.toSatisfy((byte: number) => byte > 400_000)]);
  expect(await arrived(phone)).toEqual(digest(whole.memories));
});

test('a storage that is out of order is asked again until it hands everything out, and one part doesn’t keep the others', async () => {
  const whole = await testExport({ photos: 40, parts: 4, overlayEach: 100 });
  const { mac, service } = await scene(whole, { byHand: undefined });
  service.next('any', { status: 503 }, 9);
  await mac.until('done');
  expect(await arrived(phone)).toEqual(digest(whole.memories));
  const run = (await mac.status()).queue!;
  expect(run.map(({ inVain }) => inVain)).toEqual([false, false, false, false]);
});

test('a part that the storage is never ready for is asked for once the others are in', async () => {
  const whole = await testExport({ photos: 40, parts: 4, overlayEach: 100 });
  const env = { KINHAVEN_SNAP_BUSY_MS: '500' };
  const { mac, service } = await scene(whole, { byHand: undefined, env, linkLife: 1 });
  service.next(2, { status: 500 }, Infinity);
  const others = expect.objectContaining({ sent: 30 }) as SnapSummary['counts'];
  await expect.poll(mac.status, { timeout: 30_000 }).toMatchObject({ ...WITHOUT_PART_2, counts: others });
});

test('a memory that can’t be unpacked is left out, and the part goes on behind it', async () => {
  const { parts, memories } = await testExport({ photos: 3, parts: 1 });
  const broken = (n: number, more: Partial<ZipItem>): ZipItem => ({
    name: `memories/2024-03-01_00000000-0000-4000-9000-${String(n).padStart(12, '0')}-main.jpg`,
    data: memories[0]!.photo,
    ...more,
  });
  const more = zipBytes([
    broken(1, { method: 12 }),
    broken(2, { claims: { size: 100 } }),
    broken(3, { claims: { crc: 1 } }),
    broken(4, { method: 8, packed: { bytes: randomBytes(900), size: 2_000_000, crc: 1 } }),
    broken(5, { data: Buffer.alloc(2000) }),
    { name: 'memories/2024-03-01_00000000-0000-4000-9000-000000000006-overlay.png', method: 12, data: 'x' },
    broken(7, { data: Buffer.concat([memories[0]!.photo, Buffer.from('7')]) }),
  ]);
  const { mac } = await scene({ parts: [parts[0]!, { name: 'mydata~1767225600000-2.zip', bytes: more }] });
  mac.click(1);
  mac.click(2);
  const run = await mac.until('done');
  expect(run).toMatchObject({ counts: { sent: 4 }, held: { 'unreadable-entry': 4, 'not-media': 1 } });
  expect(await arrived(phone)).toHaveLength(4);
});

test('a full disk pauses the run, and “Continue” takes up what lies there', async () => {
  const whole = await testExport({ photos: 12, parts: 1 });
  let free = 4e9;
  const { mac, service } = await scene(whole, {
    free: () => free,
    env: { KINHAVEN_SNAP_DISK_CHECK_BYTES: '90000' },
  });
  service.next(1, { stallAt: 60_000 });
  mac.click(1);
  await expect.poll(() => mac.held()).toBeGreaterThan(40_000);
  free = 5e8;
  const { runId, disk, reason } = await mac.until('paused');
  expect([reason, disk]).toEqual(['no-disk-space', expect.objectContaining({ free })]);
  free = 4e9;
  await mac.channels['snap:run-continue']({ runId, retryHeld: false });
  await mac.until('done');
  expect(await arrived(phone)).toEqual(digest(whole.memories));
});

test('when nothing has got through to the family for a while, the run goes on by itself', async () => {
  const whole = await testExport({ photos: 6, parts: 1 });
  const { mac } = await scene(whole);
  relay.next('PUT /v1/media/*', { status: 503 }, 18);
  mac.click(1);
  expect(await mac.until('done')).toMatchObject({ counts: { sent: 6 } });
});

test.each([
  ['a part', 2, { sent: 7, media: 1 }],
  ['the part with the dates', 1, { sent: 0, media: 8 }],
])('what waits for %s that nobody comes back for arrives in the end', async (_, lost, counts) => {
  const whole = await testExport({ photos: 12, parts: 3, overlayEach: 100 });
  const { mac, service, options } = await scene(whole);
  mac.parent.isThere = false;
  service.next(lost, { status: 404 }, Infinity);
  clickAll(mac, whole);
  const done = async () => (await mac.status()).queue!.map(({ st }) => st);
  const ends = whole.parts.map((_part, at) => (at + 1 === lost ? 'needs-click' : 'done'));
  await expect.poll(done, { timeout: 20_000 }).toEqual(ends);
  const next = await startComputer(options, mac.switchOff());
  await next.channels['snap:run-resume']();
  expect(await next.status()).toMatchObject({ state: 'needs-click', counts });

  const env = { KINHAVEN_SNAP_SIGNIN_MAX_MS: '1' };
  const weeksLater = await startComputer({ ...options, env }, next.switchOff());
  await weeksLater.channels['snap:run-resume']();
  expect(await weeksLater.status()).toMatchObject({ state: 'needs-click', counts: { sent: 8, media: 0 } });
  expect(await weeksLater.channels['snap:run-resume']()).toEqual({ ok: true, runs: [] });
});

test('a new export brings what an earlier one lacked, and nothing counts as missing any more', async () => {
  const whole = await testExport({ photos: 40, parts: 4, overlayEach: 100 });
  const { mac } = await scene(whole, { byHand: undefined });
  mac.dead.part = 2;
  await expect
    .poll(mac.status, { timeout: 30_000 })
    .toMatchObject({ ...WITHOUT_PART_2, counts: { sent: 30 } });
  const { runId } = await mac.status();
  await mac.channels['snap:window-close']();
  await expect.poll(mac.status).toMatchObject({ state: 'needs-click', stands: 'ended', closed: false });
  await mac.channels['snap:run-close']({ runId });

  mac.dead.part = 0;
  await mac.openWindow();
  const newest = async () => {
    const answer = await mac.channels['snap:run-status']({});
    return 'runs' in answer ? answer.runs.find((run) => run.runId !== runId) : undefined;
  };
  await expect
    .poll(newest, { timeout: 30_000 })
    .toMatchObject({ state: 'done', counts: { sent: 10, dup: 30 } });
  expect((await newest())!.missing).toMatchObject({ count: 0 });
  expect(await arrived(phone)).toEqual(digest(whole.memories));
});
