// A family whose records hold pictures as large as phones take them, in the form in which earlier versions kept them and other
// devices still send them: inside the records.

import { randomBytes } from 'node:crypto';
import type { FamilyDocument } from '../src/shared/document';
import { samplePhoto } from './sample-photos';

export interface Pictured {
  recipes: number;
  notes?: number;
  people?: number;
  letters?: number;
  issues?: number;
  /** The number that the first of each has in its id. */
  from?: number;
  /** Bytes of each photo. Faces and the photos of letters are small ones. */
  size?: number;
}

const SMALL = 60_000;

export async function addPictures(
  { lists, people, lettersCards, newsletters }: FamilyDocument,
  { recipes, notes = 0, people: faces = 0, letters = 0, issues = 0, size = 1_900_000, from = 0 }: Pictured,
): Promise<void> {
  const photo = await samplePhoto('table', 1, { width: 480, height: 360 });
  // What follows the end of a picture doesn't show.
  const picture = (bytes: number): string => {
    const more = randomBytes(Math.max(16, bytes - photo.length));
    return `data:image/jpeg;base64,${Buffer.concat([photo, more]).toString('base64')}`;
  };
  const ids = (count: number, name: string) => Array.from({ length: count }, (_, i) => `${name}-${from + i}`);
  const now = Date.now();
  const [book] = lists.recipes.lists;
  for (const id of ids(recipes, 'soup'))
    lists.recipes.items.push({
      id,
      listId: book!.id,
      text: `Soup ${id}`,
      ingredients: 'Water',
      method: 'Boil',
      photo: picture(size),
      createdAt: now,
      updatedAt: now,
    });
  for (const id of ids(notes, 'note'))
    lists.notes.items.push({ id, text: `Note ${id}`, photo: picture(size), createdAt: now, updatedAt: now });
  for (const id of ids(faces, 'face'))
    people.push({ id, name: `Friend ${id}`, relationship: 'friend', photo: picture(SMALL), updatedAt: now });
  for (const id of ids(letters, 'letter'))
    lettersCards.items[id] = {
      id,
      kind: 'letter',
      folderId: null,
      from: 'Oma',
      kidId: null,
      occasion: '',
      subject: `Letter ${id}`,
      text: 'Dear all',
      photo: picture(SMALL),
      scope: 'shared',
      createdAt: now,
      updatedAt: now,
    };
  for (const id of ids(issues, 'issue'))
    newsletters.push({
      id,
      title: `Issue ${id}`,
      sent: true,
      sentAt: now,
      items: [],
      html: `<article><img src="${picture(6 * SMALL)}"></article>`,
    });
}
