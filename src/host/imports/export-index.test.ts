import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { takenMeta } from '../archive/taken-date';
import { jpegBytes, mp4Bytes } from '../archive/testing/media-files';
import { buildExportIndex, epochMs, fixMojibake, isoUtcMs, snapDateMs, snapMediaType } from './export-index';

let root: string;
beforeEach(() => void (root = mkdtempSync(join(tmpdir(), 'kh-export-'))));
afterEach(() => rmSync(root, { recursive: true, force: true }));

/** Writes a file of the export and answers its path. */
function put(name: string, content: string | Buffer | object = 'x'): string {
  const path = join(root, name);
  mkdirSync(dirname(path), { recursive: true });
  const isBytes = typeof content === 'string' || Buffer.isBuffer(content);
  writeFileSync(path, isBytes ? content : JSON.stringify(content));
  return path;
}

const [taken, posted] = [1_562_243_696, 1_600_000_000];

test('a Facebook photo gets the time it was taken and the words of its post', async () => {
  const first = 'your_activity/posts/media/School_1/100_n.jpg';
  const second = 'your_activity/posts/media/School_1/200_n.jpg';
  put('your_activity/posts/album/0.json', {
    name: 'Mobile uploads',
    photos: [
      {
        uri: first,
        creation_timestamp: posted,
        media_metadata: { photo_metadata: { exif_data: [{ iso: 100 }, { taken_timestamp: taken }] } },
        title: 'Mobile uploads',
      },
    ],
  });
  put('your_activity/posts/your_posts__check_ins_1.json', [
    {
      timestamp: posted,
      title: 'Jane added 2 photos',
      data: [{ update_timestamp: 1 }, { post: 'First day at the CafÃ©' }],
      attachments: [{ data: [{ media: { uri: first } }, { media: { uri: second, title: 'IMG_2.jpg' } }] }],
    },
  ]);
  put('your_activity/0.json', [{ uri: 'not/in/an/album.jpg', creation_timestamp: 1 }]);

  const index = await buildExportIndex(root);
  expect(index.lookup(put(first))).toEqual({ takenMs: taken * 1000, caption: 'First day at the Café' });
  expect(index.lookup(join(root, second.toUpperCase()))).toEqual({
    takenMs: posted * 1000,
    caption: 'First day at the Café',
  });
  expect(index.lookup(put('other.jpg'))).toBeNull();
  expect(index.report()).toMatchObject({ entries: 3, matched: 3, unmatchedEntries: 0, any: true });
});

test('Facebook’s own sentences are no captions, and no file is missed where it names a web address', async () => {
  const photo = (uri: string, more = {}) => ({
    uri,
    creation_timestamp: posted,
    title: 'Sommerferie',
    ...more,
  });
  const attached = (...media: object[]) => [{ data: media.map((each) => ({ media: each })) }];
  put('posts/your_posts_1.json', [
    { timestamp: posted, title: 'Jane har tilføjet et nyt billede.', attachments: attached(photo('a.jpg')) },
    {
      title: 'Jane har tilføjet en video.',
      data: [{ post: 'Look at her go' }],
      attachments: attached(
        photo('clip', { thumbnail: { uri: 'https://cdn.example.com/v/51259_b.jpg?ccb=1-5' } }),
        photo('c.jpg', { description: 'At the lake' }),
      ),
    },
  ]);
  put('photos/your_photos.json', { photos: [photo('old.jpg')] });
  put('stories/archived_stories.json', {
    archived_stories_v2: [
      { timestamp: taken, title: 'A photo was added.', attachments: attached({ uri: 's.jpg' }) },
    ],
  });
  const { lookup, report } = await buildExportIndex(root);
  const names = ['a.jpg', 'clip', 'c.jpg', 'old.jpg', 's.jpg'];
  expect(names.map((name) => lookup(join(root, name))?.caption)).toEqual([
    '',
    'Look at her go',
    'At the lake',
    '',
    '',
  ]);
  expect(lookup(join(root, 's.jpg'))?.takenMs).toBe(taken * 1000);
  expect(report()).toMatchObject({ entries: 5, matched: 5, unmatchedEntries: 0 });
});

test('every list of Instagram is read', async () => {
  const lists = [
    'posts',
    'reels',
    'igtv_videos',
    'profile_photos',
    'other_content',
    'archived_posts',
    'stories',
  ];
  for (const name of lists)
    put(`media/${name}.json`, {
      [name]: [{ media: [{ uri: `${name}.jpg`, creation_timestamp: taken, title: name }] }],
    });
  put('media/posts.json', [
    {
      timestamp: posted,
      media: [{ uri: 'posts.jpg' }],
      label_values: [
        { label: 'URL', value: 'https://social.example.com/p/1', href: 'https://social.example.com/p/1' },
        { label: 'LÃ©gende', value: 'PremiÃ¨re dent' },
      ],
    },
    { media: [{ uri: 'late.jpg' }], label_values: [{ label: 'Creation time', timestamp_value: taken }] },
  ]);
  const { lookup, report } = await buildExportIndex(root);
  const answers = [...lists, 'late'].map((name) => lookup(join(root, `${name}.jpg`)));
  expect(answers).toEqual([
    { takenMs: posted * 1000, caption: 'Première dent' },
    ...[...lists.slice(1), ''].map((caption) => ({ takenMs: taken * 1000, caption })),
  ]);
  expect(report().unmatchedEntries).toBe(0);
});

test('a photo is dated by its record in another part of the export', async () => {
  const folder = (part: number) => `part-${part}/Takeout/Google Photos/Photos from 2014`;
  const record = (timestamp: number) => ({ photoTakenTime: { timestamp }, description: 'Lake' });
  const photo = put(`${folder(1)}/IMG_1(1).jpg`, jpegBytes());
  const name = 'IMG_1.jpg.supplemental-metadata(1).json';
  put(`${folder(2)}/${name}`, record(taken));
  put(`part-2/Takeout/Google Photos/Lake/${name}`, record(posted));
  const read = async () => takenMeta(photo, { manifest: (await buildExportIndex(root)).lookup });
  expect(await read()).toMatchObject({ takenMs: taken * 1000, from: 'manifest', caption: 'Lake' });
  // The same part twice is no doubt; the record of somebody else's photo is.
  put(`${folder(3)}/${name}`, record(taken));
  expect(await read()).toMatchObject({ takenMs: taken * 1000 });
  put(`${folder(4)}/${name}`, record(posted));
  expect(await read()).toMatchObject({ from: 'stat', caption: '' });
});

test('a Snapchat memory is found by the id in its name', async () => {
  const id = '0A1B2C3D-1111-2222-3333-444455556666';
  const link = (key: string) => `https://app.example.com/memories?uid=x&${key}=${id.toLowerCase()}&ts=1`;
  put('json/memories_history.json', {
    'Saved Media': [
      { Date: '2019-07-04 12:34:56 UTC', 'Media Type': 'Video', 'Download Link': link('sid') },
      { Date: '2018-01-01 00:00:00 UTC', 'Media Type': 'Image', 'Download Link': '' },
    ],
  });
  const index = await buildExportIndex([root, join(root, 'missing')]);
  const answer = { takenMs: Date.UTC(2019, 6, 4, 12, 34, 56), caption: '', mediaType: 'video' };
  for (const name of [`2019-07-04_${id}-main.mp4`, `2019-07-04_${id}.mp4`])
    expect(index.lookup(join(root, 'memories', name))).toEqual(answer);
  expect(index.lookupSnapId(id)).toEqual(answer);
  expect([index.lookup(join(root, `2019-07-04_${id}-overlay.png`)), index.lookupSnapId('x')]).toEqual([
    null,
    null,
  ]);
  expect(index.report()).toEqual({
    manifests: [{ rel: 'json/memories_history.json', source: 'snapchat', entries: 2 }],
    entries: 2,
    matched: 1,
    unmatchedEntries: 1,
    unmatchedSample: ['2018-01-01 00:00:00 UTC'],
    unparseable: [],
    htmlOnly: [],
    any: true,
  });
});

test('a moved photo is found by its name alone, unless two photos bear it', async () => {
  put('media/posts_1.json', [
    {
      media: [
        { uri: 'media/posts/201907/bär.jpg', creation_timestamp: taken, title: 'One' },
        { uri: 'media/posts/201907/photo.jpg', creation_timestamp: taken, title: '' },
        { uri: 'media/posts/201908/photo.jpg', creation_timestamp: posted, title: '' },
      ],
    },
    { creation_timestamp: posted, title: 'All of us', media: [{ uri: 'media/posts/201908/two.jpg' }] },
  ]);
  const { lookup, report } = await buildExportIndex(root);
  expect(lookup('/elsewhere/bär.jpg'.normalize('NFD'))).toEqual({ takenMs: taken * 1000, caption: 'One' });
  expect(lookup('/elsewhere/photo.jpg')).toBeNull();
  expect(lookup('C:\\export\\media\\posts\\201908\\Photo.jpg')).toEqual({
    takenMs: posted * 1000,
    caption: '',
  });
  expect(lookup('/two.jpg')).toEqual({ takenMs: posted * 1000, caption: 'All of us' });
  expect(report()).toMatchObject({ matched: 3, unmatchedEntries: 1, unmatchedSample: ['photo.jpg'] });
});

test('what can’t be read is told and stops nothing', async () => {
  put('memories_history.html');
  put('posts_1.html');
  put('posts_1.json', [{ uri: 'a.jpg', creation_timestamp: taken }]);
  put('stories.json', '{"cut');
  const levels = 50_000;
  put('media.json', '[{"media":'.repeat(levels) + '1' + '}]'.repeat(levels));
  put('1/2/3/4/5/6/7/8/archived_posts.json', '{"__proto__": {"uri": "b.jpg"}, "constructor": null}');
  put('1/2/3/4/5/6/7/8/9/archived_posts.json', []);
  put('.hidden/archived_posts.json', []);
  const report = (await buildExportIndex(root)).report();
  const byName = (a: { rel: string }, b: { rel: string }) => (a.rel < b.rel ? -1 : 1);
  expect({ ...report, manifests: report.manifests.toSorted(byName) }).toMatchObject({
    manifests: [
      { rel: '1/2/3/4/5/6/7/8/archived_posts.json', source: 'instagram', entries: 1 },
      { rel: 'posts_1.json', source: 'instagram', entries: 1 },
    ],
    htmlOnly: ['snapchat'],
    any: true,
  });
  expect(report.unparseable.toSorted(byName)).toEqual([
    { rel: 'media.json', why: 'not readable as JSON' },
    { rel: 'stories.json', why: 'not readable as JSON' },
  ]);
  expect((await buildExportIndex(join(root, 'missing'))).report().any).toBe(false);
});

test('a list of many years is read whole or not at all', async () => {
  const posts = Array.from({ length: 9000 }, (_, at) => ({
    uri: `${at}.jpg`,
    title: 'x'.repeat(99),
    taken_at: taken,
  }));
  const list = JSON.stringify({ photos: posts });
  put('media.json', list);
  const index = await buildExportIndex(root);
  expect(index.lookup(join(root, '8999.jpg'))?.takenMs).toBe(taken * 1000);
  expect(index.report()).toMatchObject({ matched: 1, manifests: [{ entries: posts.length }] });
  put('media.json', list.slice(0, -1));
  expect(await buildExportIndex(root)).toMatchObject({ size: 0 });
});

test('words that only look like a caption are none', async () => {
  const captions = {
    'Mobile Uploads': '',
    'IMG_1234.jpg': '',
    ' Two words.jpg ': 'Two words.jpg',
    'æ\u0097¥æ\u009c¬': '日本',
    'Â£5 and 日': 'Â£5 and 日',
    [`${'x'.repeat(299)}🎂`]: 'x'.repeat(299),
  };
  const rows = Object.keys(captions).map((title, at) => ({ uri: `${at}.jpg`, title, taken_at: posted }));
  put('media.json', { photos: [...rows, { path: 'text.jpg', caption: { text: 'Said so' } }] });
  const { lookup } = await buildExportIndex(root);
  expect(rows.map(({ uri }) => lookup(`/${uri}`)?.caption)).toEqual(Object.values(captions));
  expect(lookup('/text.jpg')).toEqual({ takenMs: null, caption: 'Said so' });
  expect(fixMojibake('Ã\u0082\u0082 not whole')).toBe('Ã\u0082\u0082 not whole');
});

test('Snapchat’s files bear the second id of a link, where it has two', async () => {
  const id = (digit: number) => `0a1b2c3d-1111-2222-3333-44445555666${digit}`;
  const row = (second: number, sid: string, mid: string) => ({
    Date: `2024-07-07 12:00:0${second} UTC`,
    'Media Type': 'Image',
    'Download Link': `https://app.example.com/memories?uid=x&sid=${sid}&mid=${mid}`,
  });
  put('memories_history.json', { 'Saved Media': [row(1, id(2), id(1)), row(2, id(3), id(2))] });
  const { lookup } = await buildExportIndex(root);
  const found = [1, 2, 3].map((digit) => lookup(join(root, `2024-07-07_${id(digit)}-main.jpg`))?.takenMs);
  expect(found.map((ms) => new Date(ms!).getUTCSeconds())).toEqual([1, 2, 2]);
});

describe.each(['UTC', 'Australia/Sydney', 'America/Los_Angeles'])(
  'memories in a list without links, in %s',
  (zone) => {
    beforeAll(() => void vi.stubEnv('TZ', zone));
    afterAll(() => void vi.unstubAllEnvs());

    const rows = [
      ['2024-07-07 14:22:11', 'Image'],
      ['2024-07-07 14:22:11', 'Video'],
      ['2024-07-07 23:59:59', 'Image'],
      ['2024-07-07 23:59:59', 'Image'],
      ['2024-07-08 09:00:00', 'Image'],
    ].map(([date, type]) => ({ Date: `${date} UTC`, 'Media Type': type, 'Download Link': '' }));
    const seconds = [
      [14, 22, 10],
      [14, 22, 10],
      [23, 59, 58],
      [23, 59, 58],
      [9, 15, 2],
    ] as const;

    test.each(['on the clock of this computer', 'as the time of the world'])(
      'are known by kind and second, unpacked %s',
      async (way) => {
        put('json/memories_history.json', { 'Saved Media': rows });
        const paths = seconds.map(([hour, minute, second], at) => {
          const isChat = at === 4;
          const name = isChat
            ? 'chat_media/2024-07-07_b~AbC'
            : `memories/2024-07-07_0a1b2c3d-1111-2222-3333-44445555666${at}-main`;
          const path = put(
            `${name}${at === 1 ? '.mp4' : '.jpg'}`,
            at === 1 ? mp4Bytes({ created: new Date(1e12) }) : jpegBytes(),
          );
          const day = [2024, 6, 7, hour, minute, second] as const;
          const time = way.includes('world') ? new Date(Date.UTC(...day)) : new Date(...day);
          utimesSync(path, time, time);
          return path;
        });
        const { lookup, report } = await buildExportIndex(root);
        const times = () => paths.map((path) => takenMeta(path, { manifest: lookup }).takenMs);
        const wanted = [
          [14, 22, 11],
          [14, 22, 11],
          [23, 59, 59],
          [23, 59, 59],
          [9, 15, 2],
        ] as const;
        expect(times()).toEqual(wanted.map((time) => Date.UTC(2024, 6, 7, ...time)));
        expect(times()).toEqual(times());
        expect(report()).toMatchObject({ matched: 4, unmatchedEntries: 1 });

        // Touched since, a file has only its day.
        utimesSync(paths[0]!, 1.6e9, 1.6e9);
        expect(takenMeta(paths[0]!, { manifest: lookup })).toMatchObject({
          precision: 'day',
          from: 'filename',
        });
      },
    );
  },
);

describe.each(['UTC', 'Australia/Sydney', 'America/Los_Angeles'])(
  'times of the services, read in %s',
  (zone) => {
    beforeAll(() => void vi.stubEnv('TZ', zone));
    afterAll(() => void vi.unstubAllEnvs());

    test('are the time of the world', async () => {
      const time = Date.UTC(2019, 6, 4, 12, 34, 56);
      const forms = ['2019-07-04 12:34:56 UTC', ' 2019-07-04T12:34:56 ', '2019-07-04 12:34:56'];
      expect(forms.map((text) => snapDateMs(text))).toEqual([time, time, time]);
      const iso = ['', 'Z', '.000Z', '+00:00', '+0000', '.123456'];
      const read = iso.map((ending) => isoUtcMs(`2019-07-04T12:34:56${ending}`));
      expect(read).toEqual([time, time, time, time, time, time + 123]);
      expect([time, time / 1000, `${time / 1000}`].map((count) => epochMs(count))).toEqual([
        time,
        time,
        time,
      ]);
      const wrong = ['2019-07-04', '2019-13-04 12:34:56 UTC', '1700-01-01 00:00:00', 7, null, undefined, {}];
      expect(
        wrong.flatMap((value) => [snapDateMs(value), isoUtcMs(value)]).filter((ms) => ms !== null),
      ).toEqual([]);
      // A wedding of 1962, in seconds and in milliseconds.
      const wedding = Date.UTC(1962, 5, 2);
      expect([`${wedding / 1000}`, wedding].map((count) => epochMs(count))).toEqual([wedding, wedding]);
      const none = [0, -1, '-1', 9e15, -9e15, 'soon', [5], null];
      expect(none.map((count) => epochMs(count)).filter((ms) => ms !== null)).toEqual([]);

      // A photo without dates of its own is filed by the list.
      put('posts_1.json', [{ uri: 'media/a.jpg', taken_at: '2019-07-04T12:34:56', title: 'Beach' }]);
      const { lookup } = await buildExportIndex(root);
      expect(takenMeta(put('media/a.jpg', jpegBytes()), { manifest: lookup })).toEqual({
        takenMs: time,
        precision: 'second',
        from: 'manifest',
        caption: 'Beach',
        captionFrom: 'manifest',
      });
    });
  },
);

test('media types', () => {
  expect([' PHOTO ', 'image', 'Video', 'gif', 1].map(snapMediaType)).toEqual([
    'image',
    'image',
    'video',
    null,
    null,
  ]);
});
