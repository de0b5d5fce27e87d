import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { IngestResult } from '../../shared/bridge/import-data';
import { jpegBytes } from '../archive/testing/media-files';
import { testImports } from './test-imports';
import { zipBytes } from './zip/testing/zip-writer';

interface Saved {
  id: string;
  ts: string;
  text: string;
  photo: string;
  _at?: { text: number };
}

type Files = Record<string, Buffer | object>;

const bytesOf = (data: Buffer | object) => (Buffer.isBuffer(data) ? data : Buffer.from(JSON.stringify(data)));
const packed = (files: Files) =>
  zipBytes(Object.entries(files).map(([name, data]) => ({ name, data: bytesOf(data) })));

/** A computer whose page saves what an import answers, and one folder into which every ZIP is downloaded. */
function family() {
  const { bringIn, outside, host, remove } = testImports();
  onTestFinished(remove);
  const moments: Saved[] = [];
  const save = () => writeFileSync(join(host.dataDir, 'events.json'), JSON.stringify(moments));
  function keep({ items, dateFilled = [], captionFilled = [] }: Extract<IngestResult, { ok: true }>) {
    for (const { eventId: id, takenAt, caption: text, path: photo } of items)
      moments.push({ id, ts: new Date(takenAt).toISOString(), text, photo });
    for (const { path, takenAt } of dateFilled) of(path).ts = new Date(takenAt).toISOString();
    for (const { path, caption } of captionFilled) of(path).text = caption;
    save();
  }
  const of = (path: string) => moments.find(({ photo }) => photo === path)!;
  async function take(path: string) {
    const answer = await bringIn(path);
    if (!answer.ok) throw new Error(answer.error);
    keep(answer);
    return answer;
  }
  return {
    moments,
    save,
    bringIn: async (name: string, files: Files, isKept = false) => {
      const zip = join(outside, name);
      writeFileSync(zip, packed(files));
      const answer = await take(zip);
      if (!isKept) rmSync(zip);
      return answer;
    },
    /** A folder with ZIPs and what the browser has unpacked. */
    bringInFolder: async (zips: Record<string, Files>, unpacked: Files) => {
      const folder = join(outside, 'Downloads');
      const files = Object.entries(zips).map(([name, zip]) => [name, packed(zip)] as const);
      for (const [name, data] of [...files, ...Object.entries(unpacked)]) {
        mkdirSync(dirname(join(folder, name)), { recursive: true });
        writeFileSync(join(folder, name), bytesOf(data));
      }
      return take(folder);
    },
    /** What is kept of exports for their later parts. */
    kept: () => {
      const folder = join(host.dataDir, 'import-lists');
      return readdirSync(folder)
        .map((name) => readFileSync(join(folder, name), 'utf8'))
        .join('');
    },
    /** Of each photo, by its last bytes. */
    told: () =>
      Object.fromEntries(
        moments.map(({ photo, ts, text }) => [
          /\w+ \w+$/.exec(readFileSync(photo, 'latin1'))![0],
          `${ts.slice(0, 10)} ${text}`,
        ]),
      ),
  };
}

const photo = (mark: string) => Buffer.concat([jpegBytes({}), Buffer.from(`. ${mark}`)]);

/** What an export of each service tells of a photo, and where the photo lies. */
const SERVICES = {
  facebook: (name: string, time: number, words: string) => ({
    place: `your_facebook_activity/posts/media/x/${name}.jpg`,
    list: 'your_facebook_activity/posts/album/0.json',
    tells: {
      photos: [
        {
          uri: `your_facebook_activity/posts/media/x/${name}.jpg`,
          creation_timestamp: time,
          description: words,
        },
      ],
    },
  }),
  takeout: (name: string, time: number, words: string) => ({
    place: `Takeout/Google Photos/Photos from 2019/${name}.jpg`,
    list: `Takeout/Google Photos/Photos from 2019/${name}.jpg.supplemental-metadata.json`,
    tells: {
      title: `${name}.jpg`,
      description: words,
      photoTakenTime: { timestamp: String(time) },
      geoData: {},
    },
  }),
};

test.each(
  (['facebook', 'takeout'] as const).flatMap((service) =>
    ['photos first', 'lists first'].flatMap((order) =>
      [true, false].map((isKept) => [service, order, isKept] as const),
    ),
  ),
)(
  'a photo of %s and what tells of it find each other, %s (the earlier part is still there: %s), beside the other parent’s',
  async (service, order, isKept) => {
    const { bringIn, told } = family();
    const tellOf = SERVICES[service];
    const [hers, his] = [tellOf('a', 1_560_000_000, 'Her words'), tellOf('a', 1_400_000_000, 'His words')];
    const parts = [
      [`${service}-20260101T090000Z`, { [hers.place]: photo('of her') }, { [hers.list]: hers.tells }],
      [`${service}-20260102T090000Z`, { [his.place]: photo('of him') }, { [his.list]: his.tells }],
    ] as const;
    for (const at of order === 'photos first' ? ([1, 2] as const) : ([2, 1] as const))
      for (const part of parts) await bringIn(`${part[0]}-00${at}.zip`, part[at], isKept);
    expect(told()).toEqual({ 'of her': '2019-06-08 Her words', 'of him': '2014-05-13 His words' });
  },
);

test('a photo that lies in two albums under two names is dated by what tells of either, and not by its namesake’s record', async () => {
  const { bringIn, told } = family();
  const year = 'Takeout/Google Photos/Photos from 2014/';
  const album = 'Takeout/Google Photos/Summer/';
  const record = (name: string, time: number, description: string) => ({
    [`${name}.supplemental-metadata.json`]: { description, photoTakenTime: { timestamp: String(time) } },
  });
  const part = (at: number) => `takeout-20260101T090000Z-00${at}.zip`;
  await bringIn(part(1), {
    [`${year}IMG_1.jpg`]: photo('the sea'),
    [`${album}IMG_1(1).jpg`]: photo('the sea'),
  });
  await bringIn(part(2), record(`${album}IMG_1.jpg`, 1_500_000_000, 'Another'));
  await bringIn(part(3), {
    [`${album}IMG_1(1).jpg`]: photo('the sea'),
    ...record(`${year}IMG_1.jpg`, 1_400_000_000, 'The sea'),
  });
  expect(told()).toEqual({ 'the sea': '2014-05-13 The sea' });
});

test('photos whose records only differ in their numbers are dated by them, whichever part each came in', async () => {
  const { bringIn, told } = family();
  const album = 'Takeout/Google Photos/Summer/';
  const stem = 'received_11713694703692581_of_the_whole_family';
  const photoAt = (at: number) => ({ [`${album}${stem}_${at}.jpg`]: photo(`photo ${at}`) });
  const recordAt = (at: number) => ({
    [`${album}${stem}${at ? `(${at})` : ''}.json`]: {
      title: `${stem}_${at}.jpg`,
      photoTakenTime: { timestamp: String(1_560_000_000 + at * 86_400) },
    },
  });
  const part = (at: number) => `takeout-20260101T090000Z-00${at}.zip`;
  await bringIn(part(1), { ...photoAt(0), ...photoAt(1), ...recordAt(0), ...recordAt(2) });
  await bringIn(part(2), { ...photoAt(2), ...photoAt(3), ...recordAt(1), ...recordAt(3) });
  expect(told()).toEqual({
    'photo 0': '2019-06-08 ',
    'photo 1': '2019-06-09 ',
    'photo 2': '2019-06-10 ',
    'photo 3': '2019-06-11 ',
  });
});

test('what is told of the other parent’s photos, unpacked beside her ZIP, is kept for no later part of hers', async () => {
  const { bringIn, bringInFolder, told } = family();
  const [hers, his] = [1_560_000_000, 1_400_000_000].map((time, at) =>
    SERVICES.takeout('a', time, ['Her words', 'His words'][at]!),
  ) as [ReturnType<typeof SERVICES.takeout>, ReturnType<typeof SERVICES.takeout>];
  const part = (at: number) => `takeout-20260101T090000Z-00${at}.zip`;
  await bringInFolder(
    { [part(1)]: { 'Takeout/Google Photos/Photos from 2018/b.jpg': photo('of both') } },
    { [his.place]: photo('of him'), [his.list]: his.tells },
  );
  await bringIn(part(2), { [hers.place]: photo('of her') });
  await bringIn(part(3), { [hers.list]: hers.tells });
  expect(told()).toMatchObject({ 'of her': '2019-06-08 Her words', 'of him': '2014-05-13 His words' });
});

test('a record that is named without the extension of its photo is kept for a later part, and no conversation', async () => {
  const { bringIn, told, kept } = family();
  const album = 'Takeout/Google Photos/Summer';
  await bringIn('takeout-20260101T090000Z-001.zip', {
    [`${album}/a.json`]: { title: 'a.jpg', photoTakenTime: { timestamp: '1560000000' } },
    [`${album}/message_1.json`]: { title: 'Grandma', messages: [{ content: 'See you' }] },
  });
  await bringIn('takeout-20260101T090000Z-002.zip', { [`${album}/a.jpg`]: photo('the sea') });
  expect(told()).toEqual({ 'the sea': '2019-06-08 ' });
  expect(kept()).not.toContain('Grandma');
});

test('photos that nothing gives a date are counted until a part tells it', async () => {
  const { bringIn } = family();
  const { place, list, tells } = SERVICES.facebook('a', 1_560_000_000, '');
  const renamed = { 'posts/a_list_of_another_year.json': tells };
  const first = await bringIn('facebook-anna-2026-01-01.zip', { [place]: photo('of her'), ...renamed });
  expect(first.undated).toEqual({ count: 1, mayCome: true });
  const second = await bringIn('facebook-anna-2026-01-01-2.zip', { 'b.jpg': photo('of her too') });
  expect(second.undated).toEqual({ count: 2, mayCome: true });
  const last = await bringIn('facebook-anna-2026-01-01-3.zip', { [list]: tells });
  expect(last.undated).toEqual({ count: 1, mayCome: true });
  expect((await bringIn('holiday.zip', { 'c.jpg': photo('of a holiday') })).undated).toEqual({
    count: 1,
    mayCome: false,
  });
});

test('the list of memories is kept for the parts behind it, and only once', async () => {
  const { bringIn, moments, kept } = family();
  const id = '0a1b2c3d-0000-4000-8000-000000000001';
  const memory = { Date: '2019-07-07 09:15:33 UTC', 'Download Link': `https://a.example/?mid=${id}` };
  const list = { 'json/memories_history.json': { 'Saved Media': [memory] } };
  for (let time = 0; time < 2; time++) await bringIn('mydata~1781172000000.zip', list);
  await bringIn('mydata~1781172000000-2.zip', { [`memories/2019-07-07_${id}-main.jpg`]: photo('the sea') });
  expect(moments).toMatchObject([{ ts: '2019-07-07T09:15:33.000Z' }]);
  expect(kept().split(id)).toHaveLength(2);
});

test.each<[string, (moments: Saved[]) => unknown]>([
  ['deleted', (moments) => moments.pop()],
  [
    'dated and written about',
    ([moment]) => Object.assign(moment!, { ts: '2018-01-01T10:00:00.000Z', text: 'Hers' }),
  ],
])('a photo that a parent has %s isn’t said to be missing from the export', async (_, change) => {
  const { bringIn, moments, save } = family();
  const { place, list, tells } = SERVICES.facebook('a', 1_560_000_000, 'Words');
  await bringIn('facebook-anna-2026-01-01.zip', { [place]: photo('of her') });
  change(moments);
  save();
  const { unread } = await bringIn('facebook-anna-2026-01-01-2.zip', { [list]: tells, 'b.jpg': photo('b') });
  expect(unread).toMatchObject({ entries: 1, unmatchedEntries: 0 });
});

test('what is told of a deleted photo isn’t said of another with the same name', async () => {
  const { bringIn, moments, save, told } = family();
  const { place, list, tells } = SERVICES.facebook('a', 1_560_000_000, 'Words');
  await bringIn('facebook-anna-2026-01-01.zip', { [place]: photo('of her') });
  rmSync(moments.pop()!.photo);
  save();
  await bringIn('facebook-ben-2026-01-02.zip', { [place]: photo('of him') });
  const [before] = Object.values(told());
  await bringIn('facebook-anna-2026-01-01-2.zip', { [list]: tells });
  expect(told()).toEqual({ 'of him': before });
});

test('what a later part tells changes nothing that a parent has changed', async () => {
  const { bringIn, moments, save, told } = family();
  const { place, list, tells } = SERVICES.facebook('a', 1_560_000_000, 'Words');
  await bringIn('facebook-anna-2026-01-01.zip', { [place]: photo('of her') });
  Object.assign(moments[0]!, { ts: '2018-01-01T10:00:00.000Z', _at: { text: 5 } });
  save();
  const { dateFilled, captionFilled } = await bringIn('facebook-anna-2026-01-01-2.zip', { [list]: tells });
  expect([dateFilled, captionFilled]).toEqual([undefined, undefined]);
  expect(told()).toEqual({ 'of her': '2018-01-01 ' });
});
