import { beforeEach, expect, test } from 'vitest';
import type { LettersItem } from '../../shared/document';
import { state } from '../core/state';
import { withOwnPhoto } from './received';

const hers = { at: 5, by: 'admin' } as const;
const ref = { mediaId: 'lc-1' };
const his = { at: 5, by: 'coparent' } as const;

beforeEach(() => {
  Object.assign(state, { events: [], config: { isCoParent: true } });
  state.lettersCards = { folders: {}, items: {} };
});

const file = '/a.jpg';
test.each<[string, Partial<LettersItem> | null, Partial<LettersItem>, Partial<LettersItem>]>([
  ['new, picked there', null, { photoChosen: hers }, { photo: '', photoChosen: hers }],
  ['new words there', { photo: file, photoChosen: hers }, { photo: '', photoChosen: hers }, { photo: file }],
  [
    'another one there',
    { photo: file, photoChosen: hers },
    { photoChosen: { ...his, at: 6 } },
    { photo: file, photoChosen: { ...his, at: 6 } },
  ],
  ['taken out there', { photo: file, photoChosen: hers }, { photoChosen: { at: 6 } }, { photo: '' }],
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
  [
    'her small one, back from a phone',
    { photo: file, photoChosen: his },
    { photo: 'data:a' },
    { photo: file },
  ],
  ['of a moment that is here too', { photo: file }, {}, { photo: file }],
])('the photo of a letter from another device: %s', (_, held, item, kept) => {
  if (held) state.lettersCards.items['lc-1'] = { id: 'lc-1', ...held };
  const op = { kind: 'list-op', domain: 'letters', op: 'item', item: { id: 'lc-1', ...item } };
  expect(withOwnPhoto(op).item).toMatchObject(kept);
});
