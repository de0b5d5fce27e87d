import {
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { testArchive, type TestArchive } from './test-archive';
import { jpegBytes } from './testing/media-files';

let computer: TestArchive;
let index: string;
beforeEach(() => {
  computer = testArchive();
  index = join(computer.host.dataDir, 'archive-index.json');
  computer.archive.rememberPhotoFolder(computer.outside);
});
afterEach(() => computer.remove());

function photo(name: string, year = 2014, text = name): string {
  const path = join(computer.outside, name);
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, Buffer.concat([jpegBytes({ dto: `${year}:03:01 12:00:00` }), Buffer.from(text)]));
  return path;
}

/** Copied, skipped and archived photos of a run. */
async function run(options = {}): Promise<unknown> {
  const answer = await computer.ask['archive:index-folder']({ folder: computer.outside, ...options });
  return answer.ok ? [answer.copied, answer.skipped, answer.archived] : answer.error;
}

const imported = () => {
  const root = join(computer.archive.ARCHIVE_DIR, 'imported');
  const files = readdirSync(root, { recursive: true, encoding: 'utf8' });
  return files.filter((file) => file.includes('.')).toSorted();
};

test('brings in each photo of the chosen folder once, by the year in which it was taken', async () => {
  const { ask, archive, outside, events, host } = computer;
  const beach = photo('beach.jpg');
  photo('2015/beach.jpg', 2014);
  photo('a/b/c/d/e/f/deep.HEIC');
  photo('a/b/c/d/e/f/g/too deep.jpg');
  photo('.hidden/x.jpg');
  photo('notes.txt');
  symlinkSync(outside, join(outside, 'round.jpg'));
  expect(await run()).toEqual([3, 0, 3]);
  expect(events).toEqual([
    ['archive:progress', { phase: 'start', total: 3 }],
    ['archive:progress', { phase: 'progress', done: 1, total: 3, copied: 1, skipped: 0 }],
    ['archive:progress', { phase: 'done', total: 3, copied: 3, skipped: 0 }],
  ]);
  expect(imported().filter((file) => file.endsWith('.jpg'))).toEqual(['2014/beach-1.jpg', '2014/beach.jpg']);
  const inodes = imported().map((file) => lstatSync(join(archive.ARCHIVE_DIR, 'imported', file)).ino);
  expect(inodes).toContain(lstatSync(beach).ino);
  expect(await run()).toEqual([0, 3, 3]);

  utimesSync(beach, 5, 5);
  photo('new.png');
  expect([await run(), imported().filter((file) => file.includes('beach'))]).toEqual([
    [2, 2, 5],
    ['2014/beach-1.jpg', '2014/beach-2.jpg', '2014/beach.jpg'],
  ]);
  expect(await ask['archive:count']()).toEqual({ ok: true, count: 5, linked: 0 });
  const list = await ask['archive:list']({ limit: 4 });
  const times = list.ok ? list.photos.map(({ ts }) => ts) : [];
  expect([times.length, times]).toEqual([4, times.toSorted((a, b) => b - a)]);
  expect(list.ok && archive.insideData(list.photos[0]!.path)).toBe(true);

  const row = Object.entries(JSON.parse(readFileSync(index, 'utf8')) as object).find(([key]) =>
    key.startsWith(`${beach}::`),
  );
  expect(row).toEqual([
    expect.stringMatching(/::\d+::\d+$/),
    {
      src: beach,
      dest: expect.stringContaining(host.dataDir) as string,
      ts: +new Date(2014, 2, 1, 12),
      linked: false,
    },
  ]);
});

test('photos stay when their folder is tidied away, those too that were only linked', async () => {
  const root = join(computer.host.userDataDir, '..');
  const otherDrive = { root, link: () => Promise.reject(new Error('EXDEV')) };
  const [beach, lake] = [photo('beach.jpg'), photo('lake.jpg')];
  const bytes = readFileSync(beach);
  // A phone's folder may hold links of its own.
  symlinkSync(lake, join(computer.outside, 'again.jpg'));

  computer = testArchive({ ...otherDrive, hasRoom: async () => false });
  await run();
  expect(await computer.ask['archive:count']()).toEqual({ ok: true, count: 3, linked: 3 });
  expect(computer.events.at(-1)).toEqual([
    'archive:progress',
    { phase: 'done', total: 3, copied: 0, skipped: 0 },
  ]);
  const moved = join(root, 'moved');
  renameSync(lake, moved);

  // Room for one photo, while the other's drive isn't there.
  computer = testArchive(otherDrive);
  expect(await run()).toEqual([0, 1, 3]);
  expect(await computer.ask['archive:count']()).toEqual({ ok: true, count: 3, linked: 2 });
  renameSync(moved, lake);
  computer = testArchive({ root });
  // The family has chosen another folder since, on a drive that isn't there.
  expect(await run({ folder: join(root, 'away') })).toBe('folder missing');
  expect(await computer.ask['archive:count']()).toEqual({ ok: true, count: 3, linked: 0 });

  rmSync(computer.outside, { recursive: true });
  const files = imported().map((file) => join(computer.archive.ARCHIVE_DIR, 'imported', file));
  expect(files.map((file) => lstatSync(file).isFile())).toEqual([true, true, true]);
  expect(files.map((file) => readFileSync(file))).toContainEqual(bytes);
});

test('a library larger than one run comes in over several', async () => {
  for (let at = 0; at < 7; at++) photo(`${at}.jpg`);
  const runs = [await run({ batchCap: 3 }), await run({ batchCap: 3 }), await run({ batchCap: 3 })];
  expect(runs.map((counts) => (counts as number[])[2])).toEqual([3, 6, 7]);
});

test('takes in no folder but one that a parent chose, one at a time', async () => {
  const other = join(computer.outside, 'other');
  mkdirSync(other);
  expect(await run({ folder: other })).toBe('folder missing');
  computer.archive.rememberPhotoFolder(other);
  const restarted = testArchive({ root: join(computer.host.userDataDir, '..') });
  const [first, second] = [other, computer.outside].map((folder) =>
    restarted.ask['archive:index-folder']({ folder }),
  );
  expect(await second).toEqual({ ok: false, error: 'already running' });
  expect(await first).toMatchObject({ ok: true });
  rmSync(other, { recursive: true });
  expect(await run({ folder: other })).toBe('folder missing');
});

test('photos that were taken in before their record was lost are known again', async () => {
  photo('beach.jpg');
  photo('b/beach.jpg', 2014, 'another');
  expect(await run()).toEqual([2, 0, 2]);
  // The drive takes no links from now on.
  const other = photo('other.jpg');
  const root = join(computer.host.userDataDir, '..');
  computer = testArchive({ root, link: () => Promise.reject(new Error('EPERM')) });
  expect(await run()).toEqual([1, 2, 3]);
  const copy = join(computer.archive.ARCHIVE_DIR, 'imported', '2014', 'other.jpg');
  expect([lstatSync(copy).isFile(), readFileSync(copy)]).toEqual([true, readFileSync(other)]);
  const before = imported();
  for (const damaged of ['', '[]', '{"cut']) {
    writeFileSync(index, damaged);
    expect([await run(), imported()]).toEqual([[3, 0, 3], before]);
  }
  const aside = readdirSync(computer.host.dataDir).filter((name) => name.includes('.unreadable-'));
  expect([aside.length, computer.log.length]).toEqual([3, 3]);
});

test('the archive below the chosen folder isn’t taken into itself', async () => {
  const root = join(computer.host.userDataDir, '..');
  computer.archive.savePhoto(jpegBytes(), 'own.jpg');
  photo('beach.jpg');
  computer.archive.rememberPhotoFolder(root);
  expect([await run({ folder: root }), await run({ folder: root })]).toEqual([
    [1, 0, 1],
    [0, 1, 1],
  ]);
  const own = join(computer.archive.ARCHIVE_DIR, 'imported');
  computer.archive.rememberPhotoFolder(own);
  expect(await run({ folder: own })).toEqual([0, 0, 1]);
});
