import { expect, test } from 'vitest';
import { lengthOfPicture } from './carried';
import { eachFile, FILES, filesIn, heldIn, pathIn } from './files';

test.each([
  ['/home/ana/a.jpg', '/home/ana/a.jpg'],
  ['C:\\Users\\Ana\\a.jpg', 'C:\\Users\\Ana\\a.jpg'],
  ['file:///home/ana/Kin%20haven/100%25.jpg', '/home/ana/Kin haven/100%.jpg'],
  ['file://localhost/home/100%.jpg', '/home/100%.jpg'],
  ['FILE:///C:/Users/Ana/a.jpg', 'C:/Users/Ana/a.jpg'],
  ['file://nas/photos/a.jpg', '//nas/photos/a.jpg'],
  ...['data:image/png;base64,AA', 'https://a.example/a.jpg', '1', '', 1, true, null, undefined, {}].map(
    (none) => [none, ''],
  ),
])('%j names the file %j', (field, path) => expect(pathIn(field)).toBe(path));

test('every kind of record tells its files, whatever else stands there', () => {
  const photo = '/p';
  const moment = {
    id: 'm',
    photo,
    video: '/v',
    poster: '/s',
    origPhoto: '/o',
    text: '/t',
    attachment: { path: '/a' },
  };
  expect(filesIn(FILES.stored.events, [null, 7, moment, { attachment: null, photo: 1 }])).toEqual(
    '/p /v /s /o /a'.split(' '),
  );
  expect(filesIn(FILES.stored.config, { recentlyDeleted: { m: { ev: { photo } } } })).toEqual([photo]);
  expect(filesIn(FILES.stored.inbox, [{ attachments: [{ path: '/a' }, { id: '1' }] }])).toEqual(['/a']);
  expect(
    filesIn(FILES.stored.lettersCards, { items: { a: { photo } }, letters: { b: { items: [{ photo }] } } }),
  ).toEqual([photo, photo]);
  expect(filesIn(FILES.op, { kind: 'list-op', op: 'item', item: { photo } })).toEqual([photo]);
  for (const damaged of [null, 'text', [[photo]], { photo: { photo } }])
    expect(filesIn(FILES.stored.lists, damaged)).toEqual([]);
});

test('an answer takes the place of the path, and only there', () => {
  const lists = {
    notes: { items: [{ photo: 'file:///old/a.jpg', text: '/old/a.jpg' }, { photo: '/other' }] },
  };
  eachFile(FILES.stored.lists, lists, (path) => (path === '/old/a.jpg' ? '/new/a.jpg' : undefined));
  expect(lists.notes.items).toEqual([{ photo: '/new/a.jpg', text: '/old/a.jpg' }, { photo: '/other' }]);
});

test('a picture that stands in its record is found where it could name a file, and is as long there', () => {
  const photo = `data:image/jpeg;base64,${'A'.repeat(4000)}`;
  const file = `C:\\kinhaven-data\\archive\\carried\\${'0a'.repeat(20)}-3000.jpg`;
  const page = file.replace('.jpg', '.page');
  const lists = { recipes: { items: [{ photo }, { photo: file }, { photo: 1 }] } };
  expect(heldIn(FILES.stored.lists, lists).map(({ picture }) => picture)).toEqual([photo]);
  expect(filesIn(FILES.stored.lists, lists)).toEqual([file]);
  const issues = [{ html: '<p>June</p>' }, { html: page, items: [{ files: ['/a.jpg'] }] }];
  expect(heldIn(FILES.stored.newsletters, issues).map(({ picture }) => picture)).toEqual(['<p>June</p>']);
  expect(filesIn(FILES.stored.newsletters, issues)).toEqual(['/a.jpg', page]);
  expect([photo, file].map(lengthOfPicture)).toEqual([4000, 4000]);
});
