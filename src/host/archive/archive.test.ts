import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import sharp, { type Sharp } from 'sharp';
import { afterEach, expect, test } from 'vitest';
import { _EXT_FOR_MIME } from './media-types';
import { _importBaseName, _sanitizeCategory } from './places';
import { testArchive, type TestArchive, type TestOptions } from './test-archive';
import { heicBytes, jpegBytes, mp4Bytes } from './testing/media-files';
import { _drainTwin, _sha256File } from './twins';

let open: TestArchive[] = [];
afterEach(() => {
  for (const each of open) each.remove();
  open = [];
});

function start(options?: TestOptions) {
  const computer = testArchive(options);
  open.push(computer);
  const { host, outside } = computer;
  return {
    ...computer,
    /** A file that the family has somewhere. */
    file: (name: string, bytes: Uint8Array | string) => {
      writeFileSync(join(outside, name), bytes);
      return join(outside, name);
    },
    /** A stored path as seen from the archive. */
    place: (path: string) => relative(join(host.dataDir, 'archive'), path),
    stored: (...folder: string[]) => readdirSync(join(host.dataDir, 'archive', ...folder)).toSorted(),
  };
}

const picture = (width: number, height: number, background = '#c86432') =>
  sharp({ create: { width, height, channels: 3, background } });
const bytesOf = (dataUrl: string) => Buffer.from(dataUrl.split(',')[1]!, 'base64');

test('picked and dropped files lie in the archive under their rules, dated by when they were taken', async () => {
  const taken = +new Date(2019, 6, 4, 12);
  const dated = { dto: '2019:07:04 12:00:00' };
  const { ask, file, place, stored, outside } = start({
    shell: {
      pickFiles: () =>
        Promise.resolve([
          file('photo.jpg', jpegBytes(dated)),
          file('list.txt', 'eggs'),
          file('scan.TIFF', jpegBytes()),
        ]),
    },
  });
  const picked = await ask['photos:pick-and-import']();
  if (!picked.ok) throw new Error(picked.error);
  expect(picked.photos.map((each) => [place(each.path), each.name, each.takenAt])).toEqual([
    ['photos/2026/photo.jpg', 'photo.jpg', taken],
    ['photos/2026/scan.TIFF', 'scan.TIFF', expect.any(Number)],
  ]);
  expect(picked.errors).toEqual([
    { error: 'This can’t be added here: list.txt', source: join(outside, 'list.txt') },
  ]);
  expect(readFileSync(picked.photos[0]!.path)).toEqual(jpegBytes(dated));

  const webp = await picture(4, 4).webp().toBuffer();
  const paths = [
    file('photo.jpg', 'another one'),
    file('Beach trip (day 2).jpg', 'x'),
    join(outside, 'gone.png'),
    file('Beach trip (day 2).MOV', mp4Bytes({ created: new Date(taken) })),
    file('con.png', 'x'),
    file('notes.txt', ''),
    file('IMG_1234.HEIC', heicBytes(dated)),
    file('Ель.webp', webp),
    file('torn.jpg', ''),
  ];
  const dropped = await ask['photos:import-paths']({ paths });
  if (!dropped.ok) throw new Error(dropped.error);
  expect(dropped.photos.map(({ name }) => name)).toEqual([
    'photo-1.jpg',
    'Beach_trip__day_2_.jpg',
    'con_.png',
    'IMG_1234.HEIC',
    '___.webp',
  ]);
  expect(dropped.photos[3]!.takenAt).toBe(taken);
  expect(dropped.videos.map(({ path, ...rest }) => [place(path), rest])).toEqual([
    [
      'videos/2026/Beach trip (day 2).mov',
      { name: 'Beach trip (day 2).mov', takenAt: taken, poster: null, kind: 'video' },
    ],
  ]);
  expect(dropped.errors).toEqual([
    { error: 'That file isn’t there any more.', source: paths[2] },
    { error: '“torn.jpg” is empty and wasn’t added.', source: paths[8] },
  ]);
  // Nothing but what was named above: no half copies.
  expect(stored('photos', '2026')).toHaveLength(7);
});

test('a closed picker is no failure, and one that can’t open says why', async () => {
  const { ask } = start({ shell: { pickFiles: () => Promise.resolve([]) } });
  expect(await ask['videos:pick-and-import']()).toEqual({ ok: false, canceled: true });
  const { ask: askNone } = start({ shell: { pickFiles: () => Promise.reject(new Error('No window.')) } });
  expect(await askNone['photos:pick-and-import']()).toEqual({ ok: false, error: 'No window.' });
});

test('a free name is never one that a lost link holds, nor one outside its folder', () => {
  const { archive, host, place } = start();
  const photos = join(host.dataDir, 'archive', 'photos', '2026');
  mkdirSync(photos, { recursive: true });
  symlinkSync('/nowhere/photo.jpg', join(photos, 'photo.jpg'));
  const names = ['photo.jpg', 'photo', '.pdf', 'end.', 'Mrs. Lee’s letter', '../../x./../../y'];
  expect(names.map((name) => place(archive._uniqueArchivePath(name)))).toEqual([
    'photos/2026/photo-1.jpg',
    'photos/2026/photo-1.jpg',
    'photos/2026/photo.pdf',
    'photos/2026/end.jpg',
    'photos/2026/Mrs. Lee’s letter',
    'photos/2026/______x______.-y',
  ]);
  expect(place(archive._uniqueCategoryPath('Plan', 'school/../con//é?'))).toBe('school/__/con_/__/2026/Plan');
  expect(place(archive._uniqueCategoryPath('a.PDF', '//'))).toBe('misc/2026/a.PDF');
  expect(_sanitizeCategory('x'.repeat(50))).toHaveLength(40);
  expect(place(archive._uniqueVideoPath('..'))).toBe('videos/2026/video.mp4');
  const clips = ['/a/.. Ünder: a/b? .MOV', `${'a'.repeat(59)}🎂.mov`, '/x/LPT1.mp4', '/x/...'];
  expect(clips.map(_importBaseName)).toEqual(['b-', 'a'.repeat(59), 'LPT1_', 'file']);
  expect([_EXT_FOR_MIME['image/jpeg'], _EXT_FOR_MIME['image/tiff']]).toEqual(['.jpg', '.tif']);
});

test('macOS turns phones’ photos into JPEGs and makes stills, each clip its own', async () => {
  const still = await picture(64, 48).png().toBuffer();
  const jpeg = await picture(8, 8).jpeg().toBuffer();
  const broken = { now: false };
  const calls: string[][] = [];
  const { ask, file, stored, archive } = start({
    platform: 'darwin',
    run(program, args) {
      calls.push([program, ...args.slice(0, 4)]);
      if (broken.now) return Promise.reject(new Error('no'));
      if (program === 'sips') writeFileSync(args.at(-1)!, jpeg);
      else writeFileSync(join(args[4]!, 'clip.mp4.PNG'), still);
      return Promise.resolve();
    },
  });
  const heic = file('IMG_1.HEIC', heicBytes());
  const paths = [heic, file('clip.mp4', 'one'), file('clip.mov', 'two')];
  const answer = await ask['photos:import-paths']({ paths });
  if (!answer.ok) throw new Error(answer.error);
  expect(calls).toEqual([
    ['sips', '-s', 'format', 'jpeg', heic],
    ...[1, 2].map(() => ['qlmanage', '-t', '-s', '640', '-o']),
  ]);
  expect(stored('photos', '2026')).toEqual(['IMG_1.jpg']);
  expect(readFileSync(answer.photos[0]!.path)).toEqual(jpeg);
  const posters = answer.videos.map(({ poster }) => poster!);
  expect(posters.map((poster) => basename(poster))).toEqual(['clip.poster.jpg', 'clip.mov.poster.jpg']);
  expect(await sharp(posters[0]).metadata()).toMatchObject({ format: 'jpeg', width: 64 });
  // Asked again, each video answers with the still that it has.
  const again = answer.videos.map(({ path }) => archive._makeVideoPoster(path));
  expect([await Promise.all(again), calls.length]).toEqual([posters, 3]);

  broken.now = true;
  const plain = await ask['photos:import-paths']({ paths: [heic, file('b.mp4', 'x')] });
  expect(plain).toMatchObject({ photos: [{ name: 'IMG_1.HEIC' }], videos: [{ poster: null }], errors: [] });
});

test('a small picture is upright, within its size, and white where the original is clear', async () => {
  const { ask, archive, host, outside } = start();
  const save = async (image: Sharp, name: string) => archive.savePhoto(await image.toBuffer(), name);
  const thumb = async (path: string, options = {}) => {
    const answer = await ask['photo:thumb']({ path, ...options });
    if (!answer.ok) return answer.error;
    const { format, width, height } = await sharp(bytesOf(answer.dataUrl)).metadata();
    return [format, width, height];
  };
  const large = await save(picture(4000, 3000).jpeg(), 'large.jpg');
  expect(await thumb(large)).toEqual(['jpeg', 240, 180]);
  expect(await thumb(large, { max: 1600, quality: 72 })).toEqual(['jpeg', 1600, 1200]);
  expect(await thumb(large, { max: 1600, maxWidth: 1000 })).toEqual(['jpeg', 1000, 750]);
  expect(await thumb(await save(picture(200, 100).png(), 'small.png'))).toEqual(['jpeg', 200, 100]);
  expect(await thumb(await save(picture(2000, 3).webp(), 'strip.webp'))).toEqual(['jpeg', 240, 1]);
  const lying = picture(400, 300).jpeg().withMetadata({ orientation: 6 });
  expect(await thumb(await save(lying, 'lying.jpg'))).toEqual(['jpeg', 180, 240]);

  const clear = sharp({ create: { width: 2, height: 2, channels: 4, background: '#00000000' } });
  const dataUrl = `DATA:image/png;base64,${(await clear.png().toBuffer()).toString('base64')}`;
  const white = await ask['photo:thumb']({ path: dataUrl, quality: 99 });
  expect([
    ...(await sharp(bytesOf(white.ok ? white.dataUrl : ''))
      .raw()
      .toBuffer()),
  ]).toEqual(Array(12).fill(255));
  const qualities = [5, 20, 90, 99].map(async (quality) => ask['photo:thumb']({ path: large, quality }));
  const [low, least, most, high] = await Promise.all(qualities);
  expect([low, high]).toEqual([least, most]);

  writeFileSync(join(outside, 'a.jpg'), readFileSync(large));
  for (const path of ['', join(host.dataDir, 'archive', 'gone.jpg'), join(outside, 'a.jpg')])
    expect(await thumb(path)).toBe('missing');
  for (const bytes of [heicBytes(), Buffer.from('no picture'), Buffer.alloc(0)])
    expect(await thumb(archive.savePhoto(bytes, 'a.heic'))).toBe('empty');
});

test('a stored picture is read whole, also through a link, and nothing else is', async () => {
  const { ask, archive, host, file } = start();
  const read = (filePath: string) => ask['image:data-url']({ filePath });
  const photo = archive.savePhoto(Buffer.from('photo'), 'a.PNG');
  expect(await read(photo)).toEqual({ ok: true, dataUrl: 'data:image/png;base64,cGhvdG8=' });
  const link = archive._uniqueArchivePath('link.jpg');
  symlinkSync(file('library.webp', 'x'), link);
  expect(await read(link)).toEqual({ ok: true, dataUrl: 'data:image/webp;base64,eA==' });

  writeFileSync(join(host.dataDir, '_machine.key'), 'secret');
  writeFileSync(`${host.dataDir}-other`, 'x');
  const refused = [
    file('b.png', 'x'),
    `${photo}/../../../../../../outside/b.png`,
    join(host.dataDir, '_machine.key'),
    join(host.dataDir, 'archive', '..', '_machine.key'),
    `${host.dataDir}-other`,
    undefined as unknown as string,
  ];
  for (const path of refused) expect(await read(path)).toMatchObject({ ok: false });
});

test('bytes from the page and from other devices never become a program', async () => {
  const { ask, archive, place } = start();
  const b64 = Buffer.from('x').toString('base64');
  const save = async (dataUrl: string, name?: string) => {
    const answer = await ask['photos:save-data-url']({ dataUrl, name });
    return answer.ok ? place(answer.path) : answer.error;
  };
  expect(await save(`data:image/jpeg;base64,${b64}`, 'edited-1')).toBe('photos/2026/edited-1.jpg');
  expect(await save(`data:image/png;base64,${b64}`)).toBe('photos/2026/photo.png');
  for (const bad of [
    'image/svg+xml;base64,eA==',
    'image/exe;base64,eA==',
    'image/png;base64,',
    'text/png;base64,eA==',
  ])
    expect(await save(`data:${bad}`)).toBe('Not a valid image data URL');

  const received = ['run.exe', 'a.heic', 'letter.pdf'].map((name) =>
    archive.savePhoto(Buffer.alloc(1), name),
  );
  expect(received.map(place)).toEqual(
    ['run_exe.jpg', 'a.heic', 'letter.pdf'].map((name) => `photos/2026/${name}`),
  );
  const video = await ask['videos:save-b64']({ b64, name: 'clip.bat' });
  expect(video).toMatchObject({ ok: true, name: 'clip.bat.mp4', poster: null });
  expect(await ask['videos:save-b64']({ b64: '' })).toEqual({ ok: false, error: 'no data' });
});

test('bytes that arrive again are found, whatever number their name got', async () => {
  const { archive, host } = start();
  const [one, two] = [Buffer.from('one'), Buffer.from('two')];
  const photos = [one, two].map((bytes) => archive.savePhoto(bytes, 'phone-1.jpg'));
  const video = archive.saveVideo(two, 'Käthes Fest.mov');
  expect(archive.findTwin('photo', two, 'phone-1.jpg')).toBe(photos[1]);
  expect(archive.findTwin('video', two, 'Käthes Fest.mov')).toBe(video);
  expect(_drainTwin(archive.ARCHIVE_DIR, 'phone/1', two)).toBe('');
  expect(_drainTwin(archive.ARCHIVE_DIR, 'phone-1', one)).toBe(photos[0]);
  expect(_drainTwin(archive.ARCHIVE_DIR, 'phon', one)).toBe('');
  const id = `phone-${'0a'.repeat(40)}`;
  const long = archive.savePhoto(one, `${id}.png`);
  expect(_drainTwin(archive.ARCHIVE_DIR, id, one)).toBe(long);

  const hidden = join(host.dataDir, 'archive', 'videos', '.pending');
  mkdirSync(hidden);
  writeFileSync(join(hidden, 'phone-9.mp4'), one);
  expect(_drainTwin(archive.VIDEO_DIR, 'phone-9', one)).toBe('');
  expect(await _sha256File(photos[0]!)).toMatch(/^7692c3ad3540bb803c020b3aee66cd88/);
  expect(await _sha256File(id)).toBeNull();
});

test('tells how much of a folder is on this computer', async () => {
  const { ask, file, outside } = start();
  const gone = Array.from({ length: 7 }, (_, at) => join(outside, `gone-${at}.jpg`));
  const paths = [file('a.jpg', '123'), '', 7 as unknown as string, file('b.mp4', '4567'), ...gone];
  expect(await ask['media:stat-paths']({ paths })).toEqual({
    ok: true,
    totalBytes: 7,
    present: 2,
    missingCount: 7,
    missingSample: gone.slice(0, 5).map((path) => basename(path)),
  });
});

test('what a crash left half written is gone after the next start', () => {
  const { archive, host, ...first } = start();
  const half = join(archive.ARCHIVE_DIR, '2026', 'a.tmp-999999999');
  archive.savePhoto(Buffer.alloc(1), 'a.jpg');
  writeFileSync(half, '');
  const again = start({ root: join(host.userDataDir, '..') });
  again.archive.savePhoto(Buffer.alloc(1), 'b.jpg');
  expect([existsSync(half), first.stored('photos', '2026')]).toEqual([false, ['a.jpg', 'b.jpg']]);
});
