import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { createFamily } from '../../../tools/phone';
import { underWay } from '../relay/media/test-media';
import { arrived, phone, relay } from '../relay/test-relay';
import { writeRecord } from '../relay/test-computer';
import { archiveComputer, FOLDER, picture, startAgain } from './test-import';

test('an import reaches the phones in its folder, with dates, captions and pictures', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const runId = await mac.add(['beach.jpg', 'party.mp4']);
  expect(await mac.status(runId)).toMatchObject({ state: 'new', counts: { queued: 2 }, bytes: { done: 0 } });
  expect(await mac.resume()).toEqual({ ok: true, runs: [] });
  expect(await mac.size(runId)).toMatchObject({
    ok: true,
    count: 2,
    photos: 1,
    videos: 1,
    wouldHold: {},
    folderVis: 'family',
    folderOrigin: 'new',
    hold: null,
    privateLane: false,
    usage: { ok: true, used: 0, reserved: 0 },
    summary: { state: 'new' },
  });
  expect(await arrived()).toEqual([]);

  const done = await mac.send(runId);
  expect(done).toMatchObject({
    ok: true,
    state: 'done',
    reason: null,
    folderVis: 'family',
    folderOrigin: 'new',
    counts: { queued: 0, media: 0, sent: 2, held: 0 },
    sentKinds: { photos: 1, videos: 1 },
    ledger: 2,
  });
  const [folder, ...moments] = await arrived();
  expect(folder).toMatchObject({
    id: `impfolder-${runId}`,
    kind: 'folder-op',
    folder: { id: 'f1', name: 'Old phone', icon: '📷', visibility: 'family' },
  });
  const common = {
    scope: 'shared',
    source: 'import',
    newsletterExclude: true,
    folderId: 'f1',
    folderOnly: true,
  };
  expect(moments).toEqual([
    {
      ...common,
      id: 'beach',
      type: 'photo',
      ts: '2019-05-01T00:00:00.000Z',
      text: 'Caption of beach.jpg',
      addedAt: expect.any(Number) as number,
      kidId: null,
      _photoRef: { mediaId: 'beach', proxyId: 'beach-px', mime: 'image/jpeg' },
      _role: 'archive',
    },
    {
      ...common,
      id: 'party',
      type: 'video',
      ts: '2019-05-02T00:00:00.000Z',
      text: 'Caption of party.mp4',
      addedAt: expect.any(Number) as number,
      kidId: null,
      _videoRef: { mediaId: 'party', n: 1, name: 'party.mp4', mime: 'video/mp4' },
      _role: 'archive',
    },
  ]);
  expect((await phone.getMedia('beach')).bytes).toEqual(await picture('beach.jpg'));
  expect((await phone.getMedia('party')).bytes.toString()).toBe('clip party.mp4');
  for (const key of ['beach-px', 't-beach', 'party-px', 't-party'])
    expect((await sharp((await phone.getMedia(key)).bytes).metadata()).width).toBe(
      key.startsWith('t-') ? 256 : 400,
    );
  const { items } = await phone.listMedia();
  expect(new Set(items.map(({ vis, origin }) => `${vis} ${origin}`))).toEqual(new Set(['private import']));

  // A photo that a parent deletes later goes from the phones too, also after a restart.
  const next = await startAgain(relay, phone, mac.dir);
  expect(await next.ask['archive:moment-retract']({ id: 'beach' })).toEqual({ ok: true, queued: true });
  expect(await next.send(runId)).toEqual(done);
  await next.ask['archive:moment-flush']();
  expect(await arrived()).toMatchObject([{ kind: 'event-del', eventId: 'beach' }]);
});

test('a run that is cut or killed at any step goes on there, and everything arrives once', async () => {
  let mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const runId = await mac.add(['a.jpg', 'b.mp4']);
  const objects = ['a', 'a-px', 't-a', 't-b', 'b-px', 'b'];
  const steps = [
    'POST /v1/import/plan',
    ...objects.flatMap((key) => [`PUT /v1/media/${key}/0`, `PUT /v1/media/${key}/manifest`]),
    'POST /v1/archive/moment',
    'POST /v1/archive/moment',
  ];
  const first = relay.calls.length;
  for (const [at, call] of steps.entries()) {
    // The last envelope follows that of the folder.
    if (at === steps.length - 1) relay.next(call, { delay: 0 });
    // The connection breaks before the relay has all of it, or only its answer is lost.
    relay.next(call, { cutRequestAt: 1 });
    expect(at ? await mac.resume() : { runs: [await mac.send(runId)] }).toMatchObject({
      runs: [{ state: 'interrupted' }],
    });
    if (!call.endsWith('manifest')) {
      relay.next(call, { cutAnswerAt: 0 });
      expect(await mac.resume()).toMatchObject({ runs: [{ state: 'interrupted' }] });
    }
    // The app is killed before it hears that the relay has done it.
    relay.next(call, { delay: Infinity });
    await underWay(relay, call.split(' ')[1]!, mac.resume);
    mac = await startAgain(relay, phone, mac.dir);
    expect(await mac.status(runId)).toMatchObject({ state: 'running' });
  }
  expect(await mac.resume()).toMatchObject({ runs: [{ state: 'done', counts: { sent: 2 } }] });
  expect(await mac.resume()).toEqual({ ok: true, runs: [] });

  const items = await arrived();
  expect(new Set(items.map(({ id }) => id))).toEqual(new Set([`impfolder-${runId}`, 'a', 'b']));
  // What had landed whole never went again.
  const manifests = relay.calls
    .slice(first)
    .flatMap(({ path }) => /media\/(.+)\/manifest/.exec(path)?.[1] ?? []);
  expect(manifests).toEqual(objects.flatMap((key) => [key, key]));
});

test('what the relay refuses is held with its reason, and what landed before still gets its moment', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const names = ['a.jpg', 'b.jpg', 'c.jpg', 'd.jpg'];
  const ids = async () => (await arrived()).flatMap(({ id, kind }) => (kind ? [] : [id]));

  relay.fill();
  const full = await mac.add(names);
  const { length: size } = await picture('a.jpg');
  const cases: [run: string, refuse: () => void, answer: object, came: string[]][] = [
    [full, () => undefined, { state: 'held', reason: 'over-cap', held: { 'over-cap': 4 }, retryable: 4 }, []],
    [
      full,
      () => {
        relay.fill(false);
        relay.next('PUT /v1/media/c/0', { status: 507, body: { error: 'over-cap', cap: 9 } });
      },
      {
        state: 'held',
        reason: 'over-cap',
        counts: { sent: 2, held: 2 },
        // What waits for more room isn't done.
        bytes: { done: 2 * size, total: 4 * size },
        refusal: { cap: 9 },
      },
      ['a', 'b'],
    ],
    [
      full,
      () => relay.next('PUT /v1/media/c/0', { status: 404 }),
      { state: 'done', reason: null, held: { 'refused-404': 1 }, counts: { sent: 3 }, retryable: 1 },
      ['d'],
    ],
    [
      full,
      () => relay.next('PUT /v1/media/t-c/0', { status: 401 }),
      { reason: 'refused-401', retryable: 1 },
      [],
    ],
    // All of it lies on the relay, and without its moment nobody would ever see it.
    [
      full,
      () => relay.next('POST /v1/archive/moment', { status: 403 }),
      { reason: 'refused-403', retryable: 1 },
      [],
    ],
    [full, () => undefined, { state: 'done', counts: { sent: 4 }, held: {} }, ['c']],
  ];
  for (const [run, refuse, answer, came] of cases) {
    refuse();
    expect(await mac.send(run, true)).toMatchObject({ ok: true, ...answer });
    expect(await ids()).toEqual(came);
    // Nothing that a parent has to see to is tried by itself.
    expect(await mac.resume()).toEqual({ ok: true, runs: [] });
  }

  await phone.writeSnapshot({ folders: [{ id: 'f1' }] });
  const busy = await mac.add(['e.jpg']);
  const passing: [call: string, status: number, answer: object][] = [
    ['POST /v1/import/plan', 500, { ok: false, error: 'plan 500', reason: 'plan-500' }],
    ['PUT /v1/media/e/0', 429, { ok: true, reason: 'interrupted' }],
    ['POST /v1/archive/moment', 503, { ok: true, reason: 'interrupted' }],
  ];
  for (const [call, status, answer] of passing) {
    relay.next(call, { status });
    expect(await mac.send(busy)).toMatchObject({ state: 'interrupted', held: {}, ...answer });
  }
  expect(await mac.resume()).toMatchObject({ runs: [{ state: 'done' }] });
  expect(await ids()).toEqual(['e']);
});

test('a pause lets the item under way arrive, and holds until a parent resumes', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const runId = await mac.add(['a.jpg', 'b.jpg']);
  relay.next('PUT /v1/media/a/0', { delay: 100 });
  const { end } = await underWay(relay, '/v1/media/a/0', () => mac.send(runId));
  expect(await mac.send(runId)).toEqual({ ok: true, busy: true, runId });
  expect(await mac.pause(runId)).toEqual({ ok: true, pausing: true });
  relay.next('POST /v1/archive/moment', { status: 500 });
  expect(await end).toMatchObject({ state: 'paused', paused: true, counts: { queued: 1, media: 1 } });
  expect(await mac.resume()).toEqual({ ok: true, runs: [] });
  expect(await mac.send(runId)).toMatchObject({ state: 'done', paused: false, counts: { sent: 2 } });
  expect(await mac.pause(runId)).toMatchObject({ state: 'done' });
  expect(await arrived()).toHaveLength(3);

  // The line breaks before it has come to rest.
  mac.openFolder('family', 'f2');
  const next = await mac.add(['c.jpg'], { ...FOLDER, id: 'f2' });
  relay.next('PUT /v1/media/c/0', { delay: 100 });
  relay.next('PUT /v1/media/c-px/0', { status: 500 });
  const cutOff = await underWay(relay, '/v1/media/c/0', () => mac.send(next));
  await mac.pause(next);
  expect(await mac.status(next)).toMatchObject({ state: 'running', pausing: true });
  expect(await cutOff.end).toMatchObject({ state: 'paused', counts: { queued: 1 } });
  expect(await mac.resume()).toEqual({ ok: true, runs: [] });
});

test('what a parent deletes, moves or hides during a run stays here or goes from the phones again', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const retract = (id: string) => {
    mac.change(id, null);
    return mac.ask['archive:moment-retract']({ id });
  };
  const names = ['gone', 'uploading', 'moved', 'hidden', 'filed', 'posting', 'stays'];
  const runId = await mac.add(names.map((name) => `${name}.jpg`));
  expect(await retract('gone')).toEqual({ ok: true, dropped: true });
  relay.next('PUT /v1/media/t-uploading/0', { delay: 100 });
  const { end } = await underWay(relay, '/v1/media/t-uploading/0', () => mac.send(runId));
  expect(await retract('uploading')).toEqual({ ok: true, dropped: true });
  mac.change('moved', { folderId: 'f2' });
  mac.change('hidden', { scope: 'private' });
  const [filed] = mac.timeline().filter(({ id }) => id === 'filed');
  const event = { ...filed!, folderId: null, movedByUser: true } as const;
  expect(await mac.ask['archive:moment-enqueue']({ event })).toEqual({ ok: true, queued: true });
  relay.next('POST /v1/archive/moment', { delay: 0 });
  relay.next('POST /v1/archive/moment', { delay: 200 });
  const seen = relay.calls.length;
  await expect
    .poll(() => relay.calls.slice(seen).filter(({ path }) => path === '/v1/archive/moment').length)
    .toBe(2);
  expect(await retract('posting')).toMatchObject({ queued: true });

  expect(await end).toMatchObject({
    state: 'done',
    held: { 'deleted-on-mac': 2, 'moved-on-mac': 2, private: 1 },
    counts: { sent: 2 },
    orphans: ['uploading', 'posting'].flatMap((id) => [id, `${id}-px`, `t-${id}`]),
  });
  const { eventIds } = await phone.listMedia();
  expect(['moved', 'hidden'].filter((id) => eventIds.includes(id))).toEqual([]);
  await mac.ask['archive:moment-flush']();
  const items = await arrived();
  expect(items.map(({ id }) => id).slice(1)).toEqual(['posting', 'stays', 'filed', 'archdel-posting']);

  // Of the next one the phones know, and this computer never heard so.
  const other = await mac.add(['lost.jpg']);
  await phone.writeSnapshot({ folders: [{ id: 'f1', visibility: 'family' }] });
  relay.next('POST /v1/archive/moment', { cutAnswerAt: 0 });
  expect(await mac.send(other)).toMatchObject({ state: 'interrupted', counts: { media: 1 } });
  expect(await retract('lost')).toEqual({ ok: true, queued: true });
  expect(await mac.resume()).toMatchObject({ runs: [{ state: 'done', held: { 'deleted-on-mac': 1 } }] });
});

test('a run out of somebody’s backup sends no file from outside the archive, and nobody’s private health', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder('family', 'health');
  const health = { id: 'health', name: 'Health', minted: true };
  const runId = await mac.add(['scan.jpg', 'clip.mp4', 'led.jpg', 'film.mp4'], health);
  const outside = fileURLToPath(import.meta.url);
  const file = join(mac.dataDir, 'import-cloud', `${runId}.json`);
  const led = (path: string) => (path.endsWith('led.jpg') || path.endsWith('film.mp4') ? outside : path);
  const record = JSON.parse(readFileSync(file, 'utf8')) as { items: { path: string }[] };
  for (const item of record.items) item.path = led(item.path);
  writeFileSync(file, JSON.stringify(record));
  for (const { id, photo, video } of mac.timeline()) {
    const field = photo ? 'photo' : 'video';
    mac.change(id, { [field]: led(String(photo ?? video)), ...(id !== 'scan' && { kidId: 'ava' }) });
  }
  writeRecord(mac.dataDir, 'family', [{ id: 'ava', name: 'Ava' }]);
  const again = await startAgain(relay, phone, mac.dir);
  expect(await again.send(runId)).toMatchObject({
    held: { private: 1, 'file-missing': 2 },
    counts: { sent: 1 },
  });
  expect((await arrived()).map(({ id }) => id)).toEqual([`impfolder-${runId}`, 'clip']);
});

test('a folder that is closed to the other parent during a run takes nothing more', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const runId = await mac.add(['a.jpg']);
  relay.next('PUT /v1/media/a/0', { delay: 100 });
  const { end } = await underWay(relay, '/v1/media/a/0', () => mac.send(runId));
  mac.openFolder('custom');
  expect(await end).toMatchObject({ state: 'held', reason: 'admin-only-folder', retryable: 1 });
  expect(await arrived()).toEqual([]);
  mac.openFolder();
  expect(await mac.send(runId, true)).toMatchObject({ state: 'done', counts: { sent: 1 } });
});

test('a folder that the phones may know of is none that a parent can open here', async () => {
  const mac = await archiveComputer(relay, phone);
  const runId = await mac.add(['a.jpg']);
  const closed = { hold: 'admin-only-folder', folderVis: 'custom' };
  expect(await mac.size(runId)).toMatchObject({ ...closed, folderOrigin: 'new' });
  mac.openFolder();
  // They got it, and this computer never heard so.
  relay.next('POST /v1/archive/moment', { cutAnswerAt: 0 });
  expect(await mac.send(runId)).toMatchObject({ state: 'interrupted' });
  expect(await arrived()).toHaveLength(1);
  mac.openFolder('custom');
  expect(await mac.size(runId)).toMatchObject({ ...closed, folderOrigin: 'this-run' });
  expect(await mac.size(await mac.add(['b.jpg']))).toMatchObject({ ...closed, folderOrigin: 'earlier-run' });
});

test('an export’s next part goes by itself once the phones show its folder to both parents, and not if the admin closed it', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  await mac.send(await mac.add(['a.jpg']));
  const next = await mac.add(['b.jpg']);
  expect(await mac.size(next)).toMatchObject({ hold: 'existing-folder', waits: true });
  const waiting = { state: 'interrupted', reason: 'folder-coming', held: {} };
  expect(await mac.send(next)).toMatchObject(waiting);
  expect(await mac.resume()).toMatchObject({ runs: [waiting] });
  await phone.writeSnapshot({ folders: [{ id: 'f1', visibility: 'family' }] });
  expect(await mac.resume()).toMatchObject({ runs: [{ state: 'done', counts: { sent: 1 } }] });

  const last = await mac.add(['c.jpg']);
  await phone.writeSnapshot({ folders: [{ id: 'f1', visibility: 'custom' }] });
  expect(await mac.send(last)).toMatchObject({ state: 'held', reason: 'existing-folder', retryable: 1 });
  mac.openFolder('custom');
  expect(await mac.send(last, true)).toMatchObject({ state: 'held', reason: 'admin-only-folder' });
  expect((await arrived()).map(({ id }) => id).slice(1)).toEqual(['a', 'b']);
});

test.each(['request', 'answer'])(
  'when the %s that tells the phones of a folder is lost, the next part tells them again, and opens nothing that was closed',
  async (lost) => {
    const mac = await archiveComputer(relay, phone);
    mac.openFolder();
    const first = await mac.add(['a.jpg']);
    relay.next('POST /v1/archive/moment', lost === 'request' ? { status: 503 } : { cutAnswerAt: 0 });
    expect(await mac.send(first)).toMatchObject({ state: 'interrupted' });
    mac.change('a', null);
    const next = await mac.add(['b.jpg']);
    expect(await mac.send(next)).toMatchObject({ state: 'done', counts: { sent: 1 } });
    const folders = (await arrived()).filter(({ kind }) => kind === 'folder-op');
    const told = folders.map(({ folder }) => (folder as { visibility?: string }).visibility);
    expect(told).toEqual(lost === 'request' ? [undefined] : ['family', undefined]);

    const last = await mac.add(['c.jpg']);
    await phone.writeSnapshot({ folders: [{ id: 'f1', visibility: 'custom' }] });
    expect(await mac.send(last)).toMatchObject({ state: 'held', reason: 'existing-folder' });
  },
);

test('the parts of an export that are sent at once go one after another, and tell the phones of their folder once', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const [first, second, third] = [
    await mac.add(['a.jpg']),
    await mac.add(['b.jpg']),
    await mac.add(['c.jpg']),
  ];
  relay.next('PUT /v1/media/a/0', { delay: 300 });
  const { end } = await underWay(relay, '/v1/media/a/0', () => mac.send(first));
  const others = [mac.send(second), mac.send(third)];
  await vi.waitFor(async () => expect(await mac.status(third)).toMatchObject({ state: 'running' }));
  await mac.pause(third);
  // It has nothing on its way that it would have to wait for.
  expect(await others[1]).toMatchObject({ state: 'paused' });
  expect((await phone.listMedia()).eventIds).toEqual([]);
  expect([await end, await others[0]]).toMatchObject([{ state: 'done' }, { state: 'done' }]);
  const [folder, ...moments] = await arrived();
  expect([folder!['kind'], moments.map(({ id }) => id)]).toEqual(['folder-op', ['a', 'b']]);
});

test('an envelope that is too large goes in halves, and only the moment that fits nowhere stays', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const names = Array.from({ length: 103 }, (_, i) => `p${i}`);
  const runId = await mac.add(names.map((name) => `${name}.jpg`));
  mac.change('p7', { text: 'x'.repeat(50_000) });
  // The first is that of the folder.
  relay.next('POST /v1/archive/moment', { delay: 0 });
  relay.next('POST /v1/archive/moment', { status: 413 });
  expect(await mac.send(runId)).toMatchObject({
    state: 'done',
    counts: { sent: 102 },
    held: { 'too-large': 1 },
  });
  const [, ...moments] = await arrived();
  expect(moments.map(({ id }) => id)).toEqual(names.filter((name) => name !== 'p7'));
});

test('a clip goes only with a still, which is made where the system can', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const runId = await mac.add(['bare.mp4', 'photo.jpg']);
  mac.system.makesStills = false;
  expect(await mac.size(runId)).toMatchObject({ count: 1, videos: 0, wouldHold: { 'no-poster': 1 } });
  expect(await mac.send(runId)).toMatchObject({ state: 'done', held: { 'no-poster': 1 }, retryable: 1 });
  expect((await phone.listMedia()).eventIds).not.toContain('bare');
  mac.stills.add(mac.timeline()[0]!.video as string);
  expect(await mac.send(runId, true)).toMatchObject({ held: {}, sentKinds: { photos: 1, videos: 1 } });
});

test('a photo that a parent edited before goes as it is now', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const runId = await mac.add(['a.jpg']);
  const { photo: origPhoto = '' } = mac.timeline()[0]!;
  const photo = String(origPhoto).replace('a.jpg', 'edited.jpg');
  writeFileSync(photo, await picture('edited'));
  mac.change('a', { photo, origPhoto, photoEdited: true });
  expect(await mac.size(runId)).toMatchObject({ count: 1, wouldHold: {} });
  expect(await mac.send(runId)).toMatchObject({ state: 'done', counts: { sent: 1 } });
  expect((await phone.getMedia('a')).bytes).toEqual(await picture('edited'));
});

test('no file outside the archive goes, whatever a run’s record names', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const runId = await mac.add(['a.jpg', 'b.jpg']);
  const photo = join(mac.dataDir, '..', 'theirs.jpg');
  writeFileSync(photo, await picture('theirs'));
  mac.runs._icWrite(mac.runs._icLoad(runId)!, { i: 0, p: { path: photo } });
  mac.change('a', { photo });
  expect(await mac.size(runId)).toMatchObject({ count: 1, wouldHold: { 'file-missing': 1 } });
  expect(await mac.send(runId)).toMatchObject({ counts: { sent: 1 }, held: { 'file-missing': 1 } });
  expect((await phone.listMedia()).eventIds).not.toContain('a');
});

test('nothing goes while this computer doesn’t know its own timeline, family or role', async () => {
  const mac = await archiveComputer(relay, phone);
  mac.openFolder();
  const runId = await mac.add(['a.jpg', 'b.jpg']);
  const events = join(mac.dataDir, 'events.json');
  const unreadable = { ok: false, error: 'mac-timeline-unreadable' };
  const timeline = mac.timeline();
  rmSync(events);
  expect([await mac.send(runId), await mac.size(runId)]).toEqual([unreadable, unreadable]);
  for (const id of ['ic-none-12345678', '../x', '', null])
    expect(await mac.send(id as string)).toEqual({ ok: false, error: 'no such import run' });
  mac.restore(timeline);

  // The import was sent to one family. It never goes on by itself to another, whose relay has nothing of it.
  relay.next('PUT /v1/media/b/0', { status: 500 });
  expect(await mac.send(runId)).toMatchObject({ state: 'interrupted', counts: { media: 1, queued: 1 } });
  const others = await createFamily(relay);
  await mac.join(others);
  expect(await mac.resume()).toEqual({ ok: true, runs: [] });
  expect(await mac.send(runId)).toMatchObject({ state: 'done', counts: { sent: 2 } });
  expect((await others.listMedia()).eventIds).toHaveLength(6);

  const admin = await archiveComputer(relay, phone, 'admin');
  const refused = { ok: false, skipped: 'not-archive' };
  expect([await admin.send(runId), await admin.resume(), await admin.size(runId)]).toEqual([
    refused,
    refused,
    refused,
  ]);
});
