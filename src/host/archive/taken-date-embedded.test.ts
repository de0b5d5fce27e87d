import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { exifDates, heicDates, mp4TakenMs } from './taken-date';
import { box, heicBytes, jpegBytes, jpegSegment, mp4Bytes, pngBytes, uint } from './testing/media-files';

const dir = mkdtempSync(join(tmpdir(), 'kh-dates-'));
const file = (name: string, bytes: Buffer) => {
  writeFileSync(join(dir, name), bytes);
  return join(dir, name);
};
afterAll(() => rmSync(dir, { recursive: true, force: true }));

const texts = { dto: '2014:03:01 23:30:00', dt: '2015:01:02 00:10:05' };
const none = { dto: null, dt: null };

describe.each(['UTC', 'Australia/Sydney', 'America/Los_Angeles'])('in %s', (zone) => {
  beforeAll(() => void vi.stubEnv('TZ', zone));
  afterAll(() => void vi.unstubAllEnvs());

  test('photos are dated on the clock of their camera, videos by the time of the world', () => {
    const dates = { dto: +new Date(2014, 2, 1, 23, 30), dt: +new Date(2015, 0, 2, 0, 10, 5) };
    const xmp = jpegSegment(0xe1, Buffer.from('http://ns.adobe.com/xap/1.0/\0<x/>'));
    const photos = [
      jpegBytes(texts),
      jpegBytes({ ...texts, order: 'MM' }),
      jpegBytes(texts, [jpegSegment(0xe0, Buffer.alloc(14)), xmp, Buffer.from([0xff])]),
    ];
    expect(photos.map((bytes) => exifDates(file('photo.JPG', bytes)))).toEqual(photos.map(() => dates));

    const phones = [
      heicBytes(texts),
      heicBytes({ ...texts, order: 'MM', wide: true }),
      heicBytes({ ...texts, media: 300_000 }),
      heicBytes({ ...texts, lead: uint(0, 4) }),
      heicBytes({ ...texts, lead: Buffer.from('\0\0\0\x7f....Exif\0\0', 'latin1') }),
    ];
    expect(phones.map((bytes) => heicDates(file('photo.heic', bytes)))).toEqual(phones.map(() => dates));

    const created = new Date('2020-05-06T07:08:09Z');
    const videos = [mp4Bytes({ created }), mp4Bytes({ created, wide: true, media: 99 })];
    expect(videos.map((bytes) => mp4TakenMs(file('clip.MOV', bytes)))).toEqual([+created, +created]);
  });
});

test('a date that is missing, unset or beyond belief is none', () => {
  const now = () => Date.UTC(2026, 0, 1);
  const [unset, future] = ['0000:00:00 00:00:00', '2027:01:01 00:00:00'];
  expect(exifDates(file('a.jpg', jpegBytes({ dt: texts.dt })))).toEqual({
    dto: null,
    dt: +new Date(2015, 0, 2, 0, 10, 5),
  });
  for (const wrong of [unset, future, '    :  :     :  :  ', '2014:13:01 00:00:00', '1825:06:01 00:00:00'])
    expect(exifDates(file('a.jpg', jpegBytes({ dto: wrong, dt: wrong })), now)).toEqual(none);
  expect(exifDates(file('a.jpg', jpegBytes()))).toEqual(none);
  expect(exifDates(file('a.jpg', pngBytes('rgb')))).toEqual(none);
  expect(exifDates(file('a.png', jpegBytes(texts)))).toEqual(none);
  // Dates that begin too far inside are left to the next source.
  const profile = Array.from({ length: 5 }, () => jpegSegment(0xe2, Buffer.alloc(65_000)));
  expect(exifDates(file('a.jpg', jpegBytes(texts, profile)))).toEqual(none);
  expect(mp4TakenMs(file('a.mp4', mp4Bytes()))).toBeNull();
  expect(mp4TakenMs(file('a.mp4', mp4Bytes({ created: new Date('2027-01-01') })), now)).toBeNull();
  expect(mp4TakenMs(join(dir, 'missing.mp4'))).toBeNull();
});

test('a video whose recorder counted from 1970 instead of 1904 is still of its own year', () => {
  const read = (created: Date) =>
    mp4TakenMs(file('a.mp4', mp4Bytes({ created })), () => Date.UTC(2026, 0, 1));
  const since1904 = (time: number) => new Date(time - 2_082_844_800_000);
  expect(read(since1904(Date.UTC(2019, 6, 4)))).toBe(Date.UTC(2019, 6, 4));
  // A film of the grandparents, dated by hand.
  expect(read(new Date('1962-05-06'))).toBe(Date.UTC(1962, 4, 6));
});

test('damaged files, cut anywhere, give the right dates or none', () => {
  const whole = { dto: +new Date(2014, 2, 1, 23, 30), dt: +new Date(2015, 0, 2, 0, 10, 5) };
  const created = new Date('2020-05-06T07:08:09Z');
  const kinds = [
    ['cut.jpg', jpegBytes(texts), exifDates],
    ['cut.heic', heicBytes(texts), heicDates],
    ['cut.mp4', mp4Bytes({ created }), (path: string) => ({ dto: mp4TakenMs(path), dt: null })],
  ] as const;
  for (const [name, bytes, read] of kinds) {
    const path = file(name, bytes);
    for (let length = bytes.length - 1; length >= 0; length--) {
      truncateSync(path, length);
      const { dto, dt } = read(path);
      expect([null, whole.dto, +created]).toContain(dto);
      expect([null, whole.dt]).toContain(dt);
    }
  }
});

test('no count or size that a file claims keeps the reader busy', () => {
  // A list of 60,000 places, each of 65,535 pieces that take no room.
  const places = Buffer.concat(Array.from({ length: 40_000 }, () => uint(0xffff, 6)));
  const item = box('infe', uint(2, 1), uint(0, 3), uint(7, 2), uint(0, 2), Buffer.from('Exif\0'));
  const meta = box(
    'meta',
    uint(0, 4),
    box('iinf', uint(0, 4), uint(1, 2), item),
    box('iloc', uint(0, 4), uint(0, 2), uint(60_000, 2), places),
  );
  expect(heicDates(file('busy.heic', Buffer.concat([box('ftyp', uint(0, 8)), meta])))).toEqual(none);
  const empty = Buffer.concat(Array.from({ length: 20_000 }, () => box('free')));
  expect(mp4TakenMs(file('busy.mp4', Buffer.concat([empty, mp4Bytes({ created: new Date(0) })])))).toBeNull();
});
