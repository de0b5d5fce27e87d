import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ZipItem } from './testing/zip-writer';
import { zipBytes } from './testing/zip-writer';
import type { ExtractOptions } from './zip-extract';
import { extractZip, unpackedBytes } from './zip-extract';

let dir: string;
beforeEach(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-unzip-'))));
afterEach(() => rmSync(dir, { recursive: true, force: true }));

function extract(items: ZipItem[], options?: ExtractOptions) {
  writeFileSync(join(dir, 'export.zip'), zipBytes(items));
  return extractZip(join(dir, 'export.zip'), join(dir, 'in/out'), options);
}

/** Every file below the folder that holds the target, with its text. */
function landed(): Record<string, string> {
  const files = readdirSync(join(dir, 'in'), { recursive: true, encoding: 'utf8' });
  const texts = files
    .filter((file) => statSync(join(dir, 'in', file)).isFile())
    .map((file) => [file.replace(/^out\//, ''), readFileSync(join(dir, 'in', file), 'utf8')]);
  return Object.fromEntries(texts);
}

test('files land in their folders; what must not or can’t be written is counted', async () => {
  const video = 'first steps '.repeat(250_000);
  const told: object[] = [];
  const items: ZipItem[] = [
    { name: 'photos/2019/a.jpg', data: 'a' },
    { name: './video.mp4', data: video },
    { name: 'empty/' },
    { name: './' },
    ...['../evil.txt', '/abs.txt', 'C:x.txt'].map((name) => ({ name, data: 'x' })),
    { name: '__MACOSX/photos/._a.jpg', data: 'x' },
    { name: 'photos/._a.jpg', data: 'x' },
    { name: 'locked.jpg', data: 'x', flags: 1 },
    { name: 'new.jpg', data: 'x', method: 93 },
    { name: 'photos/2020/b.jpg', data: 'b' },
  ];
  const onEntry = (entry: object) => {
    told.push(entry);
    throw new Error('The listener has a fault of its own.');
  };
  expect(await extract(items, { onEntry })).toEqual({
    files: 3,
    dirs: 1,
    bytes: video.length + 2,
    skipped: { unsafe: 3, appleDouble: 2, encrypted: 1, unsupported: 1 },
  });
  expect(landed()).toEqual({ 'photos/2019/a.jpg': 'a', 'video.mp4': video, 'photos/2020/b.jpg': 'b' });
  expect(told).toEqual([
    { name: 'photos/2019/a.jpg', bytes: 1 },
    { name: './video.mp4', bytes: video.length },
    { name: 'photos/2020/b.jpg', bytes: 1 },
  ]);
  expect(unpackedBytes(join(dir, 'export.zip'))).toBe(video.length + 9);
});

test('what was added behind the directory is unpacked too, and replaces what it was', async () => {
  const earlier = [
    { name: 'a.jpg', data: 'old' },
    { name: 'b.jpg', data: 'b' },
  ];
  const added = [
    { name: 'a.jpg', data: 'new' },
    { name: 'c.jpg', data: 'c' },
  ];
  writeFileSync(join(dir, 'added.zip'), zipBytes(added, { earlier }));
  await extractZip(join(dir, 'added.zip'), join(dir, 'in/out'));
  expect(landed()).toEqual({ 'a.jpg': 'new', 'b.jpg': 'b', 'c.jpg': 'c' });
});

test('names are read in the code page that they were written in', async () => {
  const names = [Buffer.from([0x63, 0x61, 0x66, 0x82]), 'née', 'zoë'];
  await extract(names.map((name, index) => ({ name, flags: index === 2 ? 0x800 : 0 })));
  expect(Object.keys(landed()).toSorted()).toEqual(['café', 'née', 'zoë']);
});

test('Windows gets names that it takes, and no file replaces another one', async () => {
  const names = [
    'CON.jpg',
    'dir. /a:b.jpg',
    'a?.jpg',
    'a?.jpg.json',
    'a*.jpg',
    'a*.jpg.json',
    'a<.jpg',
    'a?.jpg',
  ];
  await extract(
    names.map((name, index) => ({ name, data: `${name} ${index}` })),
    { win: true },
  );
  expect(landed()).toEqual({
    'CON_.jpg': 'CON.jpg 0',
    'dir/a-b.jpg': 'dir. /a:b.jpg 1',
    'a-.jpg': 'a?.jpg 7',
    'a-.jpg.json': 'a?.jpg.json 3',
    'a--1.jpg': 'a*.jpg 4',
    'a--1.jpg.json': 'a*.jpg.json 5',
    'a--2.jpg': 'a<.jpg 6',
  });
});

test('the app stays alive while thousands of small files are written', async () => {
  let turns = 0;
  const seen = new Set<number>();
  const clock = setInterval(() => turns++, 1);
  const items = Array.from({ length: 3000 }, (_, at) => ({ name: `${at}.json`, data: '{}' }));
  // All of them are in the first piece of the file, so nothing but the writing is waited for.
  await extract(items, { onEntry: () => void seen.add(turns) });
  clearInterval(clock);
  expect(seen.size).toBeGreaterThan(1);
});

test('a file keeps the time on the clock of whoever packed it', async () => {
  await extract([{ name: 'a.jpg', time: '2019-07-04 09:05:30', unixTime: 1e9 }]);
  expect(statSync(join(dir, 'in/out/a.jpg')).mtime).toEqual(new Date(2019, 6, 4, 9, 5, 30));
});

test('an error stops the unpacking and leaves no half-written file', async () => {
  const good = { name: 'good.jpg', data: 'good' };
  const long = 'first steps '.repeat(250_000);
  const cases: [ZipItem[], string][] = [
    [[good, { name: 'bad.jpg', data: 'bad', claims: { crc: 1 } }], 'CRC_MISMATCH'],
    [[good, { name: 'bad.mp4', data: long, claims: { size: 2_000_000 } }], 'SIZE_MISMATCH'],
    [[good, { name: 'good.jpg/inside.jpg', data: 'x' }], 'EEXIST'],
  ];
  for (const [items, code] of cases) {
    await expect(extract(items)).rejects.toMatchObject({ code });
    expect(landed()).toEqual({ 'good.jpg': 'good' });
  }
  await expect(extract([])).rejects.toMatchObject({ code: 'NOT_ZIP' });
  await expect(extractZip(join(dir, 'gone.zip'), join(dir, 'in'))).rejects.toMatchObject({ code: 'ENOENT' });
});
