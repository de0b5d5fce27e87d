import { expect, test } from 'vitest';
import { fakeBridge } from '../../core/fake-bridge';
import { picturesToShed, shrinkPictures, sizeOf } from './pictures';

const pictureOf = (length: number) => `data:${'x'.repeat(length - 5)}`;
/** A recipe book with pictures of 1000 characters each, beside a contact, a child and one recipe without any. */
const copyOf = (recipes: number) => ({
  kids: [{ id: 'ava', photo: pictureOf(1000) }],
  people: [{ id: 'nana', photo: pictureOf(1000), updatedAt: 9 }],
  lists: {
    recipes: {
      items: [
        { id: 'plain', createdAt: 1 },
        ...Array.from({ length: recipes }, (_, i) => ({
          id: `${i}`,
          photo: pictureOf(1000),
          createdAt: recipes - i,
        })),
      ],
    },
    notes: { items: [{ id: 'note', photo: '/a/path' }] },
  },
});

test('a copy is measured with its pictures, and keeps them', async () => {
  const copy = copyOf(3);
  const text = JSON.stringify(copy);
  expect([await sizeOf(copy), JSON.stringify(copy)]).toEqual([text.length, text]);
});

test('pictures of records become as small as it takes, and then go, the oldest first', async () => {
  fakeBridge({
    'photo:thumb': ({ max = 0 }) => ({ ok: true, dataUrl: pictureOf(max) }),
  });
  for (const [room, size] of [
    [12_000, 12_000],
    [11_000, 7200],
    [5000, 3840],
    [100, 3840],
  ] as const) {
    const copy = copyOf(10);
    const [own] = copy.lists.recipes.items.slice(1);
    expect(await shrinkPictures(copy, 12_000, room)).toBe(size);
    // The family's own records keep theirs.
    expect(own).toMatchObject({ photo: pictureOf(1000) });
  }
  const copy = copyOf(2);
  for (const takeOut of picturesToShed(copy).slice(0, 3)) expect(takeOut()).toHaveLength(1000);
  expect(copy).toMatchObject({
    kids: [{ photo: pictureOf(1000) }],
    people: [{ photo: '' }],
    lists: {
      recipes: { items: [{}, { photo: '' }, { photo: '' }] },
      notes: { items: [{ photo: '/a/path' }] },
    },
  });
});
