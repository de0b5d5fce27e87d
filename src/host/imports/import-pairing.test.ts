import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, extname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { jpegBytes, mp4Bytes, pngBytes, uint } from '../archive/testing/media-files';
import { classify, hasAlpha, isOpaqueToken, sharedStem, walkedMedia } from './import-pairing';

let dir: string;
beforeEach(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-pairs-'))));
afterEach(() => rmSync(dir, { recursive: true, force: true }));

const [photo, overlay] = [jpegBytes(), pngBytes('rgba')];
const id = '0a1b2c3d-1111-2222-3333-444455556666';

/** Sorts the files and answers the names of the overlays with those of their photos. */
async function overlaysOf(files: Record<string, Buffer>) {
  const media = Object.entries(files).map(([name, bytes]) => {
    const full = join(dir, name);
    mkdirSync(dirname(full), { recursive: true });
    writeFileSync(full, bytes);
    return { full, ext: extname(name), isVideo: name.endsWith('.mp4') };
  });
  const { primaries, accessories, pairs } = await classify(media);
  const kept = media.filter((item) => !accessories.includes(item));
  expect(primaries).toEqual(kept);
  expect(Object.values(pairs).toSorted()).toEqual(accessories.map(({ full }) => full).toSorted());
  return Object.fromEntries(Object.entries(pairs).map(([of, over]) => [basename(over), basename(of)]));
}

test('an overlay is set aside for its photo or video', async () => {
  const found = await overlaysOf({
    [`a/2020-01-02_${id}-main.jpg`]: photo,
    [`a/2020-01-02_${id}-overlay.png`]: overlay,
    [`a/2020-01-02_ffff2c3d-1111-2222-3333-444455556666-main.mp4`]: mp4Bytes(),
    [`a/2020-01-02_ffff2c3d-1111-2222-3333-444455556666-overlay.png`]: pngBytes('clear palette'),
    'b/20200102030405~overlay.png': overlay,
    'b/20200102030405.jpg': photo,
    [`c/2020-01-02_${id}.jpg`]: photo,
    [`c/2020-01-02_${id}-overlay.webp`]: overlay,
    // In two parts of one export.
    'part-1/2020-01-02_eeee2c3d-1111-2222-3333-444455556666-main.jpg': photo,
    'part-2/2020-01-02_eeee2c3d-1111-2222-3333-444455556666-overlay.png': overlay,
  });
  expect(found).toEqual({
    [`2020-01-02_${id}-overlay.png`]: `2020-01-02_${id}-main.jpg`,
    '2020-01-02_ffff2c3d-1111-2222-3333-444455556666-overlay.png':
      '2020-01-02_ffff2c3d-1111-2222-3333-444455556666-main.mp4',
    '20200102030405~overlay.png': '20200102030405.jpg',
    [`2020-01-02_${id}-overlay.webp`]: `2020-01-02_${id}.jpg`,
    '2020-01-02_eeee2c3d-1111-2222-3333-444455556666-overlay.png':
      '2020-01-02_eeee2c3d-1111-2222-3333-444455556666-main.jpg',
  });
});

test('every doubt keeps a file as a photo', async () => {
  const doubts: Record<string, Buffer>[] = [
    { 'beach-sunset.jpg': photo, 'beach-scene.png': overlay },
    { '2020-01-02_one.jpg': photo, '2020-01-02_two.png': overlay },
    { [`${id}-1.jpg`]: photo, [`${id}-2.jpg`]: photo, [`${id}-3.png`]: overlay },
    { [`${id}-1.png`]: overlay, [`${id}-2.png`]: overlay },
    { [`${id}-1.jpg`]: photo, [`${id}-2.gif`]: Buffer.from('GIF89a with a clear colour') },
    { [`${id}-1.jpg`]: Buffer.alloc(15), [`${id}-2.png`]: overlay },
    { [`a/${id}-1.jpg`]: photo, [`b/${id}-2.png`]: overlay },
    // A transparent picture and its edited copy.
    { 'Screenshot_20240301-143022.png': overlay, 'Screenshot_20240301-143022-edited.jpg': photo },
    {
      'Screenshot_20240301-143023(1).png': overlay,
      'Screenshot_20240301-143023-bearbeitet(1).png': pngBytes('rgb'),
    },
  ];
  for (const files of doubts) expect(await overlaysOf(files)).toEqual({});
});

test('what came with a clip in a chat is set aside with it, though no id is shared', async () => {
  const files: Record<string, [bytes: Buffer, second: number]> = {
    '2025-02-13_media~zip-AA.mp4': [mp4Bytes(), 20],
    '2025-02-13_overlay~zip-BB.png': [overlay, 20],
    '2025-02-13_thumbnail~zip-CC.jpg': [photo, 20],
    // Of this clip only the preview is left.
    '2025-02-13_thumbnail~zip-DD.jpg': [photo, 30],
    // Two photos that were sent: both begin alike, and one is a sticker.
    '2025-02-13_b~EE.jpg': [photo, 40],
    '2025-02-13_b~FF.png': [overlay, 40],
  };
  const media = Object.entries(files).map(([name, [bytes, second]]) => {
    writeFileSync(join(dir, name), bytes);
    utimesSync(join(dir, name), 1.7e9 + second, 1.7e9 + second);
    return walkedMedia(join(dir, name))!;
  });
  const { accessories, pairs } = await classify(media);
  expect(accessories).toEqual([media[1], media[2]]);
  expect(pairs).toEqual({ [media[0]!.full]: media[1]!.full });
});

test('a file without an extension is known by its first bytes', () => {
  const box = (brand: string) => Buffer.from(`\0\0\0\x20ftyp${brand}\0\0\0\0`, 'latin1');
  const kinds: [Buffer, string | null][] = [
    [photo, '.jpg'],
    [overlay, '.png'],
    [Buffer.from('GIF89a'), '.gif'],
    [Buffer.from('RIFF\0\0\0\0WEBPVP8 '), '.webp'],
    [box('heic'), '.heic'],
    [box('avif'), '.avif'],
    [box('qt  '), '.mov'],
    [mp4Bytes(), '.mp4'],
    [Buffer.from('\x1a\x45\xdf\xa3\x01B\x82\x84webm', 'latin1'), '.webm'],
    [box('M4A '), null],
    [Buffer.from('{"a list": []}'), null],
    [Buffer.alloc(0), null],
  ];
  const full = join(dir, '81134866_n_12569246683978762');
  const told = kinds.map(([bytes]) => {
    writeFileSync(full, bytes);
    return walkedMedia(full);
  });
  expect(told).toEqual(
    kinds.map(([, ext]) => ext && { full, ext, isVideo: ['.mov', '.mp4', '.webm'].includes(ext) }),
  );
  expect(walkedMedia('notes.txt')).toBeNull();
});

test('transparency is told by the first bytes of each kind of picture', () => {
  const webp = (kind: string, at: number, flags: number) => {
    const head = Buffer.alloc(64);
    head.write(`RIFF\0\0\0\0WEBP${kind}`, 'latin1');
    head[at] = flags;
    return head;
  };
  const kinds: [Buffer, boolean | null][] = [
    [pngBytes('rgba'), true],
    [pngBytes('grey alpha'), true],
    [pngBytes('clear palette'), true],
    [pngBytes('palette'), false],
    [pngBytes('rgb'), false],
    [pngBytes('rgba').subarray(0, 25), null],
    // A chunk that claims to be longer than the file.
    [Buffer.concat([pngBytes('palette').subarray(0, 33), uint(0xffffffff, 4), Buffer.from('PLTE')]), false],
    [webp('VP8X', 20, 0x10), true],
    [webp('VP8X', 20, 0x2f), false],
    [webp('VP8L', 24, 0x10), true],
    [webp('VP8L', 24, 0), false],
    [webp('VP8 ', 24, 0xff), false],
    [webp('ICCP', 24, 0xff), null],
    [Buffer.from('GIF89a and so on and on'), null],
    [photo, false],
    [Buffer.alloc(15), null],
  ];
  const answers = kinds.map(([bytes]) => {
    writeFileSync(join(dir, 'picture'), bytes);
    return hasAlpha(join(dir, 'picture'));
  });
  expect(answers).toEqual(kinds.map(([, wanted]) => wanted));
  expect(hasAlpha(join(dir, 'missing'))).toBeNull();
});

test('names share a stem up to the last mark, and only an id makes a pair', () => {
  expect(sharedStem(`${id}-main.jpg`, `${id}-overlay.png`)).toBe(id);
  expect([sharedStem('abc.jpg', 'abd.jpg'), sharedStem('a_b~c1', 'a_b~c2')]).toEqual(['ab', 'a_b']);
  const ids = [id, '20200102030405', 'deadbeef', 'IMG_20200102'];
  const others = ['', 'a1b2c3', '2020-01-02', '202001020304', 'summer-holiday', 'beach sunset'];
  expect([...ids, ...others].filter(isOpaqueToken)).toEqual(ids);
});
