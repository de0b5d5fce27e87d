import { beforeEach, expect, test } from 'vitest';
import type { LettersItem, Scope } from '../../shared/document';
import { state } from '../core/state';
import { isPrivateLetter, withOwnPhoto } from './received';

const hers = { at: 5, by: 'admin' } as const;
const ref = { mediaId: 'lc-1' };
const his = { at: 5, by: 'coparent' } as const;

beforeEach(() => {
  state.events = [];
  state.lettersCards = { folders: {}, items: {} };
});

const file = '/a.jpg';
test.each<[string, Partial<LettersItem> | null, Partial<LettersItem>, Partial<LettersItem>]>([
  ['new, picked there', null, { photoChosen: hers }, { photo: '', photoChosen: hers }],
  ['new words there', { photo: file, photoChosen: hers }, { photo: '', photoChosen: hers }, { photo: file }],
  ['another one there', { photo: file, photoChosen: hers }, { photoChosen: { at: 6 } }, { photo: '' }],
  ['an older one there', { photo: file, photoChosen: hers }, { photoChosen: { at: 4 } }, { photo: file }],
  ['there still a phone’s', { photo: file, photoChosen: hers }, { photo: 1 }, { photo: file }],
  ['a phone’s, and here already', { photo: file }, { photo: 1 }, { photo: file }],
  ['a phone’s, on its way', null, { photo: 1 }, { photo: 1 }],
  ['a phone’s new one', { photo: file, photoChosen: hers }, { photo: 1, _photoRef: ref }, { photo: 1 }],
  ['taken out on a phone', { photo: file, photoChosen: hers }, { photo: '' }, { photo: '' }],
  [
    'no phone ever had it',
    { photo: file, photoChosen: his },
    { photo: '' },
    { photo: file, photoChosen: his },
  ],
  ['of a moment that is here too', { photo: file }, {}, { photo: file }],
])('the photo of a letter from another device: %s', (_, held, item, kept) => {
  if (held) state.lettersCards.items['lc-1'] = { id: 'lc-1', ...held };
  const op = { kind: 'list-op', domain: 'letters', op: 'item', item: { id: 'lc-1', ...item } };
  expect(withOwnPhoto(op).item).toMatchObject(kept);
});

test('what is private here is not for others to change or delete', () => {
  const folder = (id: string, parentId: string | null, scope: Scope) => ({ id, parentId, scope });
  state.lettersCards = {
    folders: {
      f1: folder('f1', null, 'private'),
      f2: folder('f2', 'f1', 'shared'),
      f3: folder('f3', null, 'shared'),
    },
    items: {
      own: { id: 'own', scope: 'private' },
      within: { id: 'within', folderId: 'f2', scope: 'shared' },
      open: { id: 'open', folderId: 'f3' },
    },
  };
  const letters = (op: object) => isPrivateLetter({ kind: 'list-op', domain: 'letters', ...op });
  const refused = ['own', 'within', 'open', 'new'].filter(
    (id) => letters({ itemId: id }) && letters({ item: { id } }),
  );
  expect(refused).toEqual(['own', 'within']);
  expect(
    ['f1', 'f2', 'f3', 'f4'].filter((id) => letters({ folderId: id }) && letters({ folder: { id } })),
  ).toEqual(['f1', 'f2']);
  expect(isPrivateLetter({ kind: 'list-op', domain: 'todo', itemId: 'own' })).toBe(false);
});
