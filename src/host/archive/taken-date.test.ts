import { mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { embeddedTakenMs, exifTakenMs, filenameDate, sidecarMeta, takenMeta, takenMs } from './taken-date';
import { heicBytes, jpegBytes, mp4Bytes } from './testing/media-files';

let dir: string;
beforeEach(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-taken-'))));
afterEach(() => rmSync(dir, { recursive: true, force: true }));

function file(name: string, content: Buffer | object): string {
  writeFileSync(join(dir, name), Buffer.isBuffer(content) ? content : JSON.stringify(content));
  return join(dir, name);
}

test('each source gives way to the one above it, and words come from wherever they are', () => {
  const sidecar = {
    photoTakenTime: { timestamp: '1600000000' },
    title: 'IMG_1.JPG',
    description: ' First steps ',
  };
  const listed = { takenMs: 1_500_000_000_000, caption: 'From the list' };
  const manifest = vi.fn(() => listed);
  const path = file(
    '20140301_143022.jpg',
    jpegBytes({ dto: '2019:07:04 12:00:00', dt: '2021:01:02 03:04:05' }),
  );
  const read = () => {
    const { takenMs: time, ...rest } = takenMeta(path, { manifest });
    return [time, ...Object.values(rest)];
  };

  file('20140301_143022.jpg.json', sidecar);
  expect(read()).toEqual([+new Date(2019, 6, 4, 12), 'second', 'embedded', 'First steps', 'sidecar']);
  expect(manifest).toHaveBeenCalledTimes(1);

  file('20140301_143022.jpg', jpegBytes({ dto: '2124:01:01 00:00:00', dt: '2021:01:02 03:04:05' }));
  expect(read()).toEqual([1_600_000_000_000, 'second', 'sidecar', 'First steps', 'sidecar']);

  rmSync(`${path}.json`);
  expect(read()).toEqual([1_500_000_000_000, 'second', 'manifest', 'From the list', 'manifest']);

  manifest.mockReturnValue({ takenMs: 9e15, caption: '' });
  expect(read()).toEqual([+new Date(2021, 0, 2, 3, 4, 5), 'second', 'exif-modify', '', null]);
  expect([embeddedTakenMs(path), exifTakenMs(path)]).toEqual([null, +new Date(2021, 0, 2, 3, 4, 5)]);

  file('20140301_143022.jpg', jpegBytes());
  expect(read()).toEqual([+new Date(2014, 2, 1, 14, 30, 22), 'second', 'filename', '', null]);
});

test('a date that the family put right is that photo’s, and neither a clip’s that goes by its record nor that of an upload', () => {
  const still = heicBytes({ dto: '2019:07:04 12:00:00' });
  const clip = mp4Bytes({ created: new Date(2019, 6, 4, 12) });
  const record = { title: 'IMG_1.HEIC', photoTakenTime: { timestamp: '-239328000' } };
  for (const number of ['', '(1)']) file(`IMG_1.HEIC.supplemental-metadata${number}.json`, record);
  const [photoTakenTime, creationTime] = ['1672653605', '1672653609'].map((timestamp) => ({ timestamp }));
  file('IMG_2.HEIC.json', { title: 'IMG_2.HEIC', photoTakenTime, creationTime });
  const photos = { 'IMG_1.HEIC': still, 'IMG_1(1).HEIC': still, 'IMG_1.MP4': clip, 'IMG_2.HEIC': still };
  const years = Object.entries(photos).map((each) => new Date(takenMs(file(...each))).getFullYear());
  expect(years).toEqual([1962, 1962, 2019, 2019]);
});

test('phones’ photos and videos are dated from within too', () => {
  const created = new Date('2020-05-06T07:08:09Z');
  const paths = [
    file('a.heic', heicBytes({ dto: '2019:07:04 12:00:00' })),
    file('b.mp4', mp4Bytes({ created })),
    file('c.heic', heicBytes({ dt: '2018:07:04 12:00:00' })),
  ];
  expect(paths.map((path) => takenMeta(path)).map(({ takenMs: time, from }) => [time, from])).toEqual([
    [+new Date(2019, 6, 4, 12), 'embedded'],
    [+created, 'embedded'],
    [+new Date(2018, 6, 4, 12), 'exif-modify'],
  ]);
});

test('without any date a file is as old as its first or its last change, whichever came first', () => {
  const path = file('beach.png', Buffer.alloc(0));
  const born = Math.round(Math.min(statSync(path).birthtimeMs || Infinity, statSync(path).mtimeMs));
  expect(takenMeta(path)).toEqual({
    takenMs: born,
    precision: 'unknown',
    from: 'stat',
    caption: '',
    captionFrom: null,
  });
  // A copy made today of a photo of 2011.
  utimesSync(path, 1_300_000_000, 1_300_000_000);
  expect(takenMs(path)).toBe(1_300_000_000_000);
  // Neither a clock that ran ahead nor a date that was never set is believed.
  const born2 = statSync(path).birthtimeMs;
  for (const wrong of [0, 9_000_000_000]) {
    utimesSync(path, wrong, wrong);
    if (born2) expect(takenMs(path)).toBe(Math.round(born2));
  }
  expect(takenMs(join(dir, 'gone.png'), () => 1234)).toBe(1234);
});

test('a sidecar is found under each of its names and read with care', () => {
  const path = join(dir, 'IMG_1.jpg');
  const read = (name: string, record: object | Buffer) => {
    const sidecar = file(name, record);
    const found = sidecarMeta(path);
    rmSync(sidecar);
    return [found.takenMs, found.caption];
  };
  const time = (timestamp: unknown) => ({ photoTakenTime: { timestamp } });

  expect(read('IMG_1.jpg.json', time('1600000000000'))).toEqual([1_600_000_000_000, '']);
  expect(read('IMG_1.json', { ...time(''), creationTime: { timestamp: 1_600_000_000 } })).toEqual([
    1_600_000_000_000,
    '',
  ]);
  expect(read('IMG_1.jpg.supplemental-metadata.json', { title: 'A day out' })).toEqual([null, 'A day out']);
  expect(read('IMG_1.supplemental-metadata.json', { date: '2020-05-06T07:08:09Z' })).toEqual([
    Date.UTC(2020, 4, 6, 7, 8, 9),
    '',
  ]);
  expect(read('IMG_1.json', { date: '2020-05-06', description: 7, title: 'IMG_1234.JPG ' })).toEqual([
    +new Date(2020, 4, 6, 12),
    '',
  ]);
  expect(read('IMG_1.jpg.json', time('-239328000'))).toEqual([Date.UTC(1962, 5, 2), '']);
  for (const useless of [Buffer.from('{"date'), [1], time(1.6e15), time({ valueOf: 1 }), time(0), time('-1')])
    expect(read('IMG_1.json', useless)).toEqual([null, '']);

  // One that can't be read hides none of the others.
  file('IMG_1.jpg.json', Buffer.from('null'));
  expect(read('IMG_1.supplemental-metadata.json', time(1_600_000_000))).toEqual([1_600_000_000_000, '']);
});

test('a record is found however the service cut and numbered its name', () => {
  const long = 'Screenshot_Messages_Anna_first_tooth';
  const longer = 'received_11713694703692581_of_the_whole_family';
  const photos: Record<string, [record: string, title?: string]> = {
    'IMG_1(1).jpg': ['IMG_1.jpg.supplemental-metadata(1).json'],
    'IMG_2(12).jpg': ['IMG_2.jpg(12).json'],
    [`${long}.png`]: [`${long}.png.suppl.json`],
    [`${long}(1).png`]: [`${long}.png.suppl(1).json`],
    [`${long} (1).png`]: [`${long} (1).png.s.json`],
    [`${longer}_at_Easter.jpeg`]: [`${longer}.json`, `${longer}_at_Easter.jpeg`],
    [`${longer}_at Anna_s.jpeg`]: [`${longer}(1).json`, `${longer}_at Anna&#39;s.jpeg`],
    // What has no record goes by that of its original.
    'IMG_1-edited(1).jpg': ['IMG_1.jpg.supplemental-metadata(1).json'],
    'IMG_7.HEIC': ['IMG_7.HEIC.supplemental-metadata.json'],
    'IMG_7.MP4': ['IMG_7.HEIC.supplemental-metadata.json'],
    'IMG_7-bearbeitet.jpg': ['IMG_7.HEIC.supplemental-metadata.json'],
    'IMG_7-ha editado.jpg': ['IMG_7.HEIC.supplemental-metadata.json'],
    [`${long}-edited.png`]: [`${long}.png.suppl.json`],
    // "ä" as one character, and as an "a" with its dots.
    ['Bär.jpg'.normalize('NFD')]: ['Bär.jpg.supplemental-metadata.json'.normalize('NFC')],
    ['Fête-modifié.jpg'.normalize('NFD')]: ['Fête.jpg.supplemental-metadata.json'.normalize('NFC')],
    [`${long}ää.png`.normalize('NFD')]: [`${long}ää.png.sup.json`.normalize('NFC')],
    ['Äpfel.jpg'.normalize('NFC')]: ['Äpfel.jpg.json'.normalize('NFD')],
  };
  const records = [...new Set(Object.values(photos).map(([name]) => name))];
  for (const [name, title = 'IMG.jpg'] of Object.values(photos))
    file(name, { title, photoTakenTime: { timestamp: 1_600_000_000 + records.indexOf(name) } });
  const found = (names: string[]) =>
    names.map((name) => {
      const { takenMs: time } = sidecarMeta(join(dir, name));
      return time === null ? null : records[time / 1000 - 1_600_000_000];
    });
  expect(found(Object.keys(photos))).toEqual(Object.values(photos).map(([name]) => name));
  expect(found([`${longer}_elsewhere.jpeg`, 'IMG_1.jpg', 'IMG_7-2.jpg', 'IMG_7(1).HEIC'])).toEqual(
    Array(4).fill(null),
  );
});

describe.each(['UTC', 'Pacific/Auckland', 'America/Los_Angeles'])(
  'a date in a file’s name, in %s',
  (zone) => {
    beforeAll(() => void vi.stubEnv('TZ', zone));
    afterAll(() => void vi.unstubAllEnvs());

    test('is read as the local time that it names', () => {
      const now = () => Date.UTC(2026, 0, 1);
      const names: Record<string, [string, number, ...number[]] | null> = {
        'IMG_20240301_143022.jpg': ['second', 2024, 2, 1, 14, 30, 22],
        'PXL_20230714_091533120.jpg': ['second', 2023, 6, 14, 9, 15, 33],
        'Screenshot 2024-03-01 at 14.30.22.png': ['second', 2024, 2, 1, 14, 30, 22],
        'Screenshot 2024-03-01 at 11.30.22\u202fPM.png': ['second', 2024, 2, 1, 23, 30, 22],
        'Screenshot 2024-03-01 at 12.05.00 AM.png': ['second', 2024, 2, 1, 0, 5],
        '20230514_231500.mp4': ['second', 2023, 4, 14, 23, 15],
        '2023-05-14_18-32-07.jpg': ['second', 2023, 4, 14, 18, 32, 7],
        '2023-05-14 18.32.jpg': ['minute', 2023, 4, 14, 18, 32],
        '2023-05-14': ['day', 2023, 4, 14, 12],
        'IMG-20230514-WA0007.jpg': ['day', 2023, 4, 14, 12],
        'scan 2023.02.31.jpg': ['day', 2023, 2, 3, 12],
        '2090-01-01 or 2020-01-01.jpg': ['day', 2020, 0, 1, 12],
        '2021-07-17_12345a70-1111-2222-3333-444455556666-main.jpg': ['day', 2021, 6, 17, 12],
        '2021-07-17_12345678-1111-2222-3333-444455556666.jpg': ['day', 2021, 6, 17, 12],
        '2021-07-17_1234567890ab.jpg': ['day', 2021, 6, 17, 12],
        '20210717T123456Z.jpg': ['second', 2021, 6, 17, 12, 34, 56],
        'phone-1700000000000.jpg': null,
        'phone-1720240301143.jpg': null,
        '001999123100.jpg': null,
        'beach.jpg': null,
      };
      const wanted = Object.values(names).map((date) => {
        if (!date) return { takenMs: null, precision: null };
        const [precision, year, month = 0, ...rest] = date;
        return { takenMs: +new Date(year, month, ...rest), precision };
      });
      expect(Object.keys(names).map((name) => filenameDate(name, now))).toEqual(wanted);
    });
  },
);
