import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { textOf } from '../../shared/record-text';
import { testArchive, type TestArchive } from './test-archive';

let here: TestArchive;
beforeEach(() => (here = testArchive()));
afterEach(() => here.remove());

const ids = Array.from({ length: 60 }, (_, i) => `m${i + 10}`);

function put(...names: string[]): string {
  const path = join(here.host.dataDir, ...names);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'bytes');
  return path;
}

function damaged(moments: object[], damage: (file: Buffer) => Buffer = (file) => file, ago = 0): void {
  const file = Buffer.from([...textOf(moments)].join(''));
  const name = `events.json.unreadable-${here.host.now() - ago}`;
  writeFileSync(join(here.host.dataDir, name), damage(file));
}

/** By its moment the photo that each finds again. */
const found = async (asked = ids) =>
  Object.fromEntries(
    (await here.ask['media:former-files']({ ids: asked })).map(([id, { photo }]) => [id, photo]),
  );

/** All between the first place and the second, the places included. */
const overwrite = (from: string, to: string, sign: number) => (file: Buffer) =>
  file.fill(sign, file.indexOf(from), file.indexOf(to) + to.length);
const replace = (from: string, to: string) => (file: Buffer) =>
  Buffer.from(file.toString().replace(from, to));

test.each<[string, (file: Buffer) => Buffer, string[]]>([
  ['the end is gone', (file) => file.subarray(0, file.indexOf('Words of m40')), ids.slice(30)],
  ['some bytes are blank', overwrite('Words of m10', 'of m10', 0), ['m10']],
  // What follows in the first one's place is the second one's.
  [
    'the end of one and the beginning of the next are',
    overwrite('Words of m20', 'of m21', 255),
    ['m20', 'm21'],
  ],
  ['an id became another’s', replace('"id": "m30"', '"id": "m31"'), ['m30', 'm31']],
  ['a photo became another’s', replace('m30.jpg', 'm31.jpg'), ['m30', 'm31']],
])('where %s, every moment that can be read finds its own photo', async (_what, damage, lost) => {
  const moments = ids.map((id) => ({
    id,
    text: `Words of ${id}`,
    photo: put('archive', 'photos', `${id}.jpg`),
  }));
  damaged(moments, damage);
  const own = moments.filter(({ id }) => !lost.includes(id)).map(({ id, photo }) => [id, photo]);
  expect(await found()).toEqual(Object.fromEntries(own));
});

test('only what lies in this family’s archive is found, and of two damaged timelines the later one counts', async () => {
  const photo = put('archive', 'photos', 'own.jpg');
  const later = put('archive', 'photos', 'later.jpg');
  damaged(
    [
      { id: 'a', photo },
      { id: 'b', photo: later },
    ],
    undefined,
    1000,
  );
  damaged([
    { id: 'a', photo: put('archive', 'photos', 'edited.jpg') },
    { id: 'gone', photo: `${photo}.gone` },
    { id: 'elsewhere', photo: 1 },
    { id: 'web', photo: 'https://example.com/a.jpg', poster: photo },
    { id: 'record', photo: put('config.json') },
    { id: 'left', photo: put('families', 'x', 'archive', 'photos', 'a.jpg') },
    { id: 'out', photo: join(here.host.dataDir, 'archive', '..', 'config.json') },
  ]);
  const asked = ['a', 'b', 'gone', 'elsewhere', 'web', 'record', 'left', 'out', 'unknown'];
  expect(await found(asked)).toEqual({ a: expect.stringContaining('edited.jpg'), b: later, web: undefined });
});
