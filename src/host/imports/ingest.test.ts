import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ImportedItem, IngestResult } from '../../shared/bridge/import-data';
import { jpegBytes, mp4Bytes, pngBytes } from '../archive/testing/media-files';
import type { OcrResult } from '../documents/ocr';
import { partsMissing } from './other-parts';
import { testImports, type ImportTestOptions } from './test-imports';
import { zipBytes } from './zip/testing/zip-writer';

const SNAP = '2020-01-02_0a1b2c3d-0000-4000-8000-000000000001';

/** A photo that no other is like. */
const photo = (seed: string, dto = '2019:07:14 09:15:33') =>
  Buffer.concat([jpegBytes({ dto }), Buffer.from(seed)]);

function computer(options?: ImportTestOptions) {
  const made = testImports(options);
  onTestFinished(made.remove);
  const source = join(made.outside, 'export');
  mkdirSync(source);
  const put = (name: string, data: Buffer | string) => {
    mkdirSync(dirname(join(source, name)), { recursive: true });
    writeFileSync(join(source, name), data);
    return join(source, name);
  };
  /** The photos and videos in the archive, below the import's folder. */
  const stored = () => {
    const folder = join(made.host.dataDir, 'archive', 'imports', 'Old_photos');
    if (!existsSync(folder)) return [];
    const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
    return files.filter((file) => file.includes('.')).toSorted();
  };
  return { ...made, source, put, stored };
}

function done(answer: IngestResult) {
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

const byName = (items: readonly ImportedItem[]) =>
  Object.fromEntries(items.map(({ origName, ...item }) => [origName, item]));

test('an export in parts comes in beside loose photos, and never a second time', async () => {
  const { bringIn, saveMoments, source, put, stored, events, outside } = computer();
  const list = [{ uri: 'media/a.jpg', creation_timestamp: 1_560_000_000, title: 'At the lake' }];
  const second = [
    { name: 'media/a.jpg', data: photo('another') },
    { name: 'CON.mp4', data: mp4Bytes() },
  ];
  put('one.zip', zipBytes([{ name: 'media/a.jpg', data: photo('a', '') }]));
  put('two.zip', zipBytes(second));
  put('content/posts_1.json', JSON.stringify(list));
  put('loose/IMG 1.jpg', photo('loose', '2021:01:01 10:00:00'));
  put('loose/copy of it.jpg', photo('loose', '2021:01:01 10:00:00'));
  put('.hidden/b.jpg', photo('b'));

  const first = done(await bringIn(source));
  expect(first).toMatchObject({ added: 4, skipped: 1, failed: 0, scanned: 5, capped: false, accessories: 0 });
  expect(stored()).toEqual(['2019/a-1.jpg', '2019/a.jpg', expect.stringMatching(/^2021/), '2026/CON_.mp4']);
  expect(readdirSync(outside)).toEqual(['export']);
  expect(events.map((event) => (event as unknown[])[1])).toEqual([
    { phase: 'unzip', part: 1, parts: 2 },
    { phase: 'unzip', part: 2, parts: 2 },
    { phase: 'scan' },
    expect.objectContaining({ phase: 'copy', done: 5, total: 5 }),
    { phase: 'done', done: 5, total: 5, added: 4, skipped: 1 },
  ]);

  saveMoments(first.items);
  const again = done(await bringIn(source));
  expect(again).toMatchObject({ added: 0, skipped: 5, items: [], unread: { unmatchedEntries: 0 } });
  expect(stored()).toHaveLength(4);
});

test('what another of the family’s computers has brought in comes in no second time', async () => {
  const { bringIn, put, source, host } = computer();
  const [there, film] = ['photos/from her.jpg', 'videos/from her.mp4'].map((name) =>
    join(host.dataDir, 'archive', name),
  ) as [string, string];
  for (const [path, data] of [
    [there, photo('a')],
    [film, mp4Bytes()],
  ] as const) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, data);
  }
  const moments = [
    { id: 'a', photo: there },
    { id: 'b', video: film, poster: there },
  ];
  const events = JSON.stringify(moments.map((moment) => ({ ...moment, source: 'import' })));
  writeFileSync(join(host.dataDir, 'events.json'), events);
  put('a.jpg', photo('a'));
  put('b.mp4', mp4Bytes());
  put('c.jpg', photo('c'));
  expect(await bringIn(source)).toMatchObject({ added: 1, skipped: 2, items: [{ origName: 'c.jpg' }] });
});

test('one part of an export gets its dates and words from the others', async () => {
  let happen = () => undefined as unknown;
  const { bringIn, imports, put, stored } = computer({ onProgress: () => happen() });
  const list = ['one', 'two'].map((name) => ({
    uri: `media/${name}.jpg`,
    creation_timestamp: 1_560_000_000,
    title: `Words of ${name}`,
  }));
  const record = { description: 'Far words', photoTakenTime: { timestamp: '1500000000' } };
  const one = zipBytes([
    { name: 'media/one.jpg', data: photo('one', '') },
    { name: 'Takeout/Google Photos/Photos from 2017/far.jpg', data: photo('far', '') },
  ]);
  const two = zipBytes([
    { name: 'media/two.jpg', data: photo('two', '') },
    { name: 'content/posts_1.json', data: JSON.stringify(list) },
    { name: 'Takeout/Google Photos/Photos from 2017/far.jpg.json', data: JSON.stringify(record) },
  ]);
  const path = put('instagram-anna-2026-01-01 (1).zip', one);
  const other = put('instagram-anna-2026-01-01-2.zip', two);
  put('instagram-anna-2026-01-02.zip', 'another export');
  // Without it the photos would be filed under wrong dates.
  happen = () => rmSync(other, { force: true });
  expect(await bringIn(path)).toMatchObject({ ok: false, error: expect.stringContaining('plug that in') });
  expect(stored()).toEqual([]);
  happen = () => undefined;
  put(basename(other), two);
  const answer = done(await bringIn(path));
  expect(answer).toMatchObject({ added: 2, unread: { entries: 2, unmatchedEntries: 0 } });
  expect(byName(answer.items)).toMatchObject({
    'one.jpg': { takenAt: 1_560_000_000_000, caption: 'Words of one' },
    'far.jpg': { takenAt: 1_500_000_000_000, caption: 'Far words' },
  });

  // The photos of the others are still to come, also for whoever goes on another day.
  expect(answer.partsLeft).toEqual([other]);
  expect(await imports['import:inspect']({ srcPath: other })).toMatchObject({ ok: true, kind: 'zip' });
  expect(done(await bringIn(other))).toMatchObject({ added: 1 });
  expect(done(await bringIn(path)).partsLeft).toBeUndefined();
});

test.each([
  [
    ['takeout-20250101T000000Z-001.zip', 'takeout-20250101T000000Z-004.zip'],
    [2, 3],
  ],
  [['takeout-20250101T000000Z-002.zip'], []],
  [['takeout-20250101T000000Z-001 (1).zip', 'takeout-20250101T000000Z-003(2).zip'], [2]],
  [['mydata~1781172000000.zip', 'mydata~1781172000000-3.zip', 'takeout-20250101T000000Z-001.zip'], [2]],
  [['iCloud Photos Part 2 of 3.zip'], [1, 3]],
  [['iCloud Photos Part 2 of 99999999999.zip'], []],
  [
    ['instagram-anna-2026-01-15.zip', 'instagram-anna-2026-01-15-2.zip', 'holiday-7.zip', 'holiday-9.zip'],
    [],
  ],
])('of the export in %j the parts %j are missing', (zips, missing) => {
  expect(partsMissing(zips)).toEqual(missing);
});

test('a ZIP that reaches its folder while that comes in is still to come', async () => {
  let happen = () => undefined as unknown;
  const { bringIn, put, source } = computer({ onProgress: () => happen() });
  const name = 'takeout-20250101T000000Z-00';
  put(`${name}1.zip`, zipBytes([{ name: 'a.jpg', data: photo('a') }]));
  happen = () => put(`${name}2.zip`, zipBytes([{ name: 'b.jpg', data: photo('b') }]));
  expect(done(await bringIn(source)).partsLeft).toEqual([join(source, `${name}2.zip`)]);
  expect(done(await bringIn(source)).partsLeft).toBeUndefined();
});

test('a picture that lay over a photo comes with it, whichever part of the export each is in', async () => {
  const { bringIn, saveMoments, put, stored } = computer();
  const other = '2020-01-02_ffff2c3d-0000-4000-8000-000000000002';
  const file = (name: string, data: Buffer) => ({
    name: `memories/${name}`,
    data,
    time: '2020-01-02 10:20:30',
  });
  const parts = [
    [file(`${SNAP}-main.jpg`, photo('one', '')), file(`${other}-overlay.png`, pngBytes('rgba'))],
    [file(`${other}-main.jpg`, photo('two', '')), file(`${SNAP}-overlay.png`, pngBytes('rgba'))],
  ];
  const putPart = (at: number) => put(`mydata~1-${at + 1}.zip`, zipBytes(parts[at]!));

  // Who has brought in one part may delete it before the next.
  const [one, two] = [putPart(0), putPart(1)];
  const first = done(await bringIn(one));
  expect(first).toMatchObject({ added: 2, accessories: 2 });
  const time = Date.UTC(2020, 0, 2, 10, 20, 30);
  expect(first.items.map(({ takenAt }) => takenAt)).toEqual([time, time]);
  expect(stored()).toHaveLength(4);

  // The second part may still have been on its way when the first came in.
  saveMoments(first.items);
  for (const { overlay } of first.items) rmSync(overlay!);
  expect(await bringIn(two)).toMatchObject({ added: 0, skipped: 2, accessories: 2 });
  expect(stored()).toHaveLength(4);
});

test('a photo comes with its time, its words and the picture that lay over it', async () => {
  let canRead = true;
  const read = (name: string): OcrResult => {
    if (!canRead) return { ok: false, text: '', reason: 'timed out' };
    return { ok: true, fast: false, text: name.includes('main') ? '' : ' Gelato \n time' };
  };
  const { bringIn, saveMoments, put, source, stored } = computer({ read });
  put(`${SNAP}-main.jpg`, photo('snap'));
  put(`${SNAP}-overlay.png`, pngBytes('rgba'));
  put('plain.jpg', photo('plain', ''));
  const clip = put('a clip without an extension', mp4Bytes({ created: new Date('2018-05-05T05:05:05Z') }));
  const first = done(await bringIn(source));
  expect(first).toMatchObject({ added: 3, accessories: 1, captionsRead: 1, captionsUnread: 0 });
  const items = byName(first.items);
  const snap = items[`${SNAP}-main.jpg`]!;
  expect(snap).toMatchObject({
    name: `${SNAP}-main.jpg`,
    takenAt: new Date(2019, 6, 14, 9, 15, 33).getTime(),
    kind: 'photo',
    poster: null,
    caption: 'Gelato time',
    captionFrom: 'ocr',
    datePrecision: 'second',
    dateFrom: 'embedded',
    overlay: snap.path.replace('.jpg', '-overlay.png'),
  });
  expect(readFileSync(snap.overlay!)).toEqual(pngBytes('rgba'));
  expect(items[basename(clip)]).toMatchObject({
    kind: 'video',
    name: 'a clip without an extension.mp4',
    takenAt: Date.UTC(2018, 4, 5, 5, 5, 5),
  });
  expect(items['plain.jpg']).toMatchObject({ caption: '', captionFrom: null });

  // It had no time to get its moment.
  canRead = false;
  expect(byName(done(await bringIn(source)).items)[`${SNAP}-main.jpg`]).toEqual(snap);

  // A later export of the same photo knows more, and what was lost of the first comes back.
  saveMoments(first.items);
  rmSync(snap.overlay!);
  put('plain.jpg.json', JSON.stringify({ description: 'On the beach' }));
  const filled = { path: items['plain.jpg']!.path, caption: 'On the beach', captionFrom: 'sidecar' };
  expect(await bringIn(source)).toMatchObject({ added: 0, skipped: 3, captionFilled: [filled] });
  expect(stored()).toContain(`2019/${SNAP}-main-overlay.png`);
});

test('an export that knows the dates corrects those that were guessed, and what was never saved comes again', async () => {
  const { bringIn, saveMoments, put, source } = computer();
  const list = ['a', 'b'].map((name) => ({
    uri: `${name}.jpg`,
    creation_timestamp: 1_560_000_000,
    title: name,
  }));
  put('a.jpg', photo('a', ''));
  put('b.jpg', photo('b'));
  const first = done(await bringIn(source));
  saveMoments(first.items);
  const { path, takenAt: guess } = byName(first.items)['a.jpg']!;
  put('posts.json', JSON.stringify(list));
  // The page was killed before it could save any of it.
  for (let tries = 0; tries < 2; tries++) {
    const { dateFilled, captionFilled } = done(await bringIn(source));
    expect(dateFilled).toEqual([{ path, takenAt: 1_560_000_000_000, guess }]);
    expect(captionFilled?.map(({ caption }) => caption).toSorted()).toEqual(['a', 'b']);
  }
});

test('what was filed and never got its moment is handed out again, and what was deleted isn’t', async () => {
  const { bringIn, saveMoments, put, source, stored, host } = computer();
  for (const name of ['a', 'b', 'c', 'd']) put(`${name}.jpg`, photo(name));
  const first = done(await bringIn(source));
  const [kept, deleted, purged, lost] = first.items;
  saveMoments([kept!]);
  const config = join(host.dataDir, 'config.json');
  writeFileSync(config, JSON.stringify({ deletedMoments: { [deleted!.eventId]: 1 } }));
  rmSync(purged!.path);
  expect(await bringIn(source)).toMatchObject({ added: 1, skipped: 3, items: [lost] });
  expect(stored()).toHaveLength(3);

  // The disk has lost the photo that a moment still shows.
  rmSync(kept!.path);
  expect(await bringIn(source)).toMatchObject({ added: 1, skipped: 3, deleted: 1 });
  expect(readFileSync(kept!.path)).toEqual(readFileSync(join(source, kept!.origName)));

  // Nobody knows what a parent has deleted.
  writeFileSync(config, 'torn');
  expect(await bringIn(source)).toMatchObject({ added: 0, skipped: 4 });
});

test('a full disk keeps what came in, and the next import goes on from there', async () => {
  let room = 10;
  const { bringIn, saveMoments, put, source, stored } = computer({
    archive: (archive) => ({
      makeFolder(...names) {
        const isYear = names.length === 3;
        if (isYear && room-- <= 0) throw Object.assign(new Error('no space left'), { code: 'ENOSPC' });
        return archive.makeFolder(...names);
      },
    }),
  });
  for (let at = 0; at < 40; at++) put(`${at}.jpg`, photo(String(at)));
  const first = await bringIn(source);
  expect(first).toMatchObject({
    ok: false,
    partial: true,
    added: 10,
    failed: 1,
    scanned: 40,
    error:
      'The computer ran out of room after 10 of 40. What came in has been kept — free up some space and run it again, and it will carry on from here.',
  });
  expect(stored()).toHaveLength(10);
  saveMoments(first.ok || !first.partial ? [] : first.items);
  room = Infinity;
  expect(await bringIn(source)).toMatchObject({ ok: true, added: 30, skipped: 10 });
  expect(stored()).toHaveLength(40);
});

test('a photo that can’t be read is passed over, a drive that is pulled out stops the import', async () => {
  let happen = () => undefined as unknown;
  let when = 50;
  const { bringIn, put, source, stored, outside } = computer({
    onProgress: (progress) => ('done' in progress ? progress.done : 0) === when && happen(),
  });
  const fill = (roll: string) => {
    const record = JSON.stringify({ photoTakenTime: { timestamp: '1500000000' } });
    for (let at = 0; at < 100; at++) {
      put(`${at}.jpg`, photo(`${roll} ${at}`, ''));
      put(`${at}.jpg.json`, record);
    }
  };
  fill('one');
  const empty = put('empty.jpg', '');
  put('clip.3gp', 'of an old phone');
  put('PXL_20230714_091533120.MP', 'what moves in a photo');
  const photos = () => readdirSync(source).filter((name) => name.endsWith('.jpg'));
  happen = () => photos().forEach((name, at) => at % 2 && rmSync(join(source, name)));
  const first = done(await bringIn(source));
  expect(first.added + first.failed).toBe(101);
  expect(first.failed).toBeGreaterThan(15);
  expect(first.leftOut).toEqual({ count: 2, kinds: ['.3gp', '.mp'] });

  rmSync(empty, { force: true });
  fill('two');
  const away = join(outside, 'away');
  happen = () => renameSync(source, away);
  const stopped = await bringIn(source);
  expect(stopped).toMatchObject({ ok: false, partial: true, scanned: 100 });
  // What is filed has the date that stood beside it.
  const items = stopped.ok || !stopped.partial ? [] : stopped.items;
  expect(items.map(({ takenAt }) => takenAt)).toEqual(items.map(() => 1_500_000_000_000));
  expect(stopped.ok || stopped.error).toMatch(
    /^The drive disappeared part-way .* it will carry on from here\.$/,
  );
  expect(await bringIn(source)).toMatchObject({ ok: false, error: expect.stringContaining('plug that in') });
  renameSync(away, source);
  when = 0;
  expect(await bringIn(source)).toMatchObject({ ok: false, error: expect.stringContaining('plug that in') });
  when = 50;
  renameSync(away, source);
  happen = () => (renameSync(source, away), mkdirSync(source));
  expect(await bringIn(source)).toMatchObject({ ok: false, partial: true });
  happen = () => undefined;
  rmSync(source, { recursive: true });
  renameSync(away, source);
  expect(await bringIn(source)).toMatchObject({ ok: true, failed: 0 });
  expect(stored()).toHaveLength(first.added + 100);
});

test('a link in an export brings in no file of this computer', async () => {
  const tools: string[] = [];
  const { bringIn, put, source, stored, outside } = computer({
    platform: 'darwin',
    unpacking: {
      async run(program, args) {
        tools.push(program);
        if (program === 'ditto') throw new Error('ditto exited 1');
        const folder = args.at(-1)!;
        writeFileSync(join(folder, 'photo.jpg'), photo('photo'));
        symlinkSync(join(outside, 'secret'), join(folder, 'link.jpg'));
        symlinkSync(outside, join(folder, 'folder'));
      },
    },
  });
  writeFileSync(join(outside, 'secret'), photo('secret'));
  expect(await bringIn(put('export.zip', zipBytes([{ name: 'a' }])))).toMatchObject({ ok: true, added: 1 });
  expect([tools, stored()]).toEqual([['ditto', 'unzip'], ['2019/photo.jpg']]);

  // A parent's own folder may be made of links to photos.
  writeFileSync(join(outside, 'own.jpg'), photo('own'));
  for (const name of ['own.jpg', 'secret'])
    symlinkSync(join(outside, name), join(source, `link to ${name}.jpg`));
  expect(await bringIn(source)).toMatchObject({ ok: true, failed: 0 });
  expect(stored()).toEqual(['2019/link to own.jpg.jpg', '2019/photo.jpg']);
});

test('what can’t come in is refused before anything is copied', async () => {
  let free: number | null = 5 * 2 ** 30;
  let happen = () => undefined as unknown;
  const { bringIn, put, stored, outside } = computer({
    onProgress: () => happen(),
    free: async () => free,
    unpacking: { free: async () => free },
  });
  const zip = zipBytes([{ name: 'a.jpg', data: photo('a'), method: 0 }]);
  const refusal = async (path: string) => {
    const answer = await bringIn(path);
    return answer.ok ? '' : answer.error;
  };
  const large = put('large.zip', zipBytes([{ name: 'a.jpg', claims: { size: 3 * 2 ** 30 } }]));
  expect(await refusal(large)).toBe(
    'This export unpacks to about 3.0 GB, and bringing it in needs about 6.0 GB free on this computer while it works (it is unpacked first, then filed into your archive). There is only 5.0 GB free. Nothing has been copied. Free up some space — or import a smaller part of it — and try again.',
  );
  free = 2 ** 20;
  expect(await refusal(put('clip.mp4', Buffer.alloc(2 ** 21)))).toBe(
    'This would need about 2 MB and there is only 1 MB free on this computer. Nothing has been copied. Free up some space — or import a smaller part of it — and try again.',
  );
  free = null;
  expect(await refusal(put('cut.zip', zip.subarray(0, -9)))).toBe(
    '“cut.zip” isn’t complete: its download broke off. Download it again, then try once more.',
  );
  const pulled = put('pulled.zip', zip);
  happen = () => rmSync(pulled, { force: true });
  expect(await refusal(pulled)).toBe(
    '“pulled.zip” isn’t there any more. If it’s on a drive, plug that in, then try again.',
  );
  zip[zip.indexOf('a', 60)]! ^= 1;
  expect(await refusal(put('damaged.zip', zip))).toMatch(
    /^“damaged.zip” couldn’t be unpacked \(.*\)\. Download/,
  );
  expect([stored(), readdirSync(outside)]).toEqual([[], ['export']]);
});

test('an export that holds more than it lists stops at the room that was found, whoever unpacks it', async () => {
  let free = 4e6;
  const tools: string[] = [];
  const unpacking: ImportTestOptions['unpacking'] = {
    free: async () => free,
    run: (program, _args, _timeout, stop) =>
      new Promise((_, reject) => {
        tools.push(program);
        free = 1e6;
        stop.addEventListener('abort', () => reject(new Error('killed')));
      }),
  };
  const data = Buffer.alloc(5e6);
  const bomb = zipBytes([{ name: 'a.jpg', data, descriptor: 'short', claims: { size: 9 } }]);
  for (const platform of ['linux', 'win32', 'darwin'] as const) {
    const { bringIn, put, outside } = computer({ platform, unpacking });
    expect(await bringIn(put('bomb.zip', bomb))).toMatchObject({
      ok: false,
      error: expect.stringContaining(
        'ran out of room while it unpacked the export. Nothing has been copied.',
      ),
    });
    expect(readdirSync(outside)).toEqual(['export']);
  }
  expect(tools).toEqual(['ditto']);
});

test('an import that once ran out of room needs only room for the rest', async () => {
  let free = 1e6;
  const { bringIn, put, source } = computer({ free: async () => free });
  put('a.jpg', Buffer.concat([photo('a'), Buffer.alloc(500_000)]));
  expect(await bringIn(source)).toMatchObject({ ok: true });
  free = 400_000;
  put('b.jpg', photo('b'));
  expect(await bringIn(source)).toMatchObject({ ok: true });
});

test('one import runs at a time', async () => {
  const { bringIn, put, source } = computer();
  put('a.jpg', photo('a'));
  const [first, second] = await Promise.all([bringIn(source), bringIn(source)]);
  expect(first).toMatchObject({ ok: true, added: 1 });
  expect(second).toMatchObject({ ok: false, error: expect.stringContaining('still running') });
});

test('an archive machine keeps what a parent may send to the family', async () => {
  const runs: unknown[] = [];
  let isArchive = false;
  const { bringIn, put, source, saveMoments } = computer({
    isArchiveOnly: () => isArchive,
    async keepForCloud(...run) {
      if (run[0].id === 'full') throw new Error('no room');
      runs.push(run);
      return 'ic-1';
    },
  });
  put('a.jpg', photo('a'));
  const first = done(await bringIn(source));
  saveMoments(first.items);
  put('b.jpg', photo('b'));
  put('b again.jpg', photo('b'));
  const cloud = { folderId: 'f_1', folderName: '', minted: true };
  expect(await bringIn(source, cloud)).toMatchObject({ cloud: { skipped: 'not-archive' }, added: 1 });
  isArchive = true;
  expect(await bringIn(source, { ...cloud, folderId: '' })).toMatchObject({
    cloud: { skipped: 'no-folder' },
  });
  expect(await bringIn(source, { ...cloud, folderId: 'full' })).toMatchObject({
    cloud: { error: 'no room' },
  });
  const { cloud: kept, items } = done(await bringIn(source, cloud));
  const [{ path, eventId }] = first.items as [ImportedItem];
  expect(kept).toEqual({ runId: 'ic-1' });
  expect(runs).toEqual([[{ id: 'f_1', name: 'Old photos', minted: true }, items, [{ path, eventId }]]]);
});
