// The pictures that ride inside their records: of recipes, notes, contacts and children. A well-filled recipe book alone would
// be more than the relay stores.

import type { ThumbOptions } from '../../../shared/bridge/photos';
import { isCarried, lengthOfPicture } from '../../../shared/document/carried';
import { asTime, type Fields } from '../../../shared/ops-reducer/foreign';
import { breathe, jsonInSlices } from '../../core/breath';
import { carriedIn } from '../../core/carried';
import { _thumbFor } from './thumbs';

interface Row {
  id?: unknown;
  photo?: unknown;
}

export interface Pictured {
  kids?: Row[];
  people?: Row[];
  lists: { recipes?: { items: Row[] }; notes?: { items: Row[] } };
}

/** How small they become, where that is needed: as a letter's is, and then as much as a phone shows in a list. */
export const SMALLER: readonly Required<Omit<ThumbOptions, 'maxWidth'>>[] = [
  { max: 600, quality: 70 },
  { max: 320, quality: 60 },
];

const encoder = new TextEncoder();

/** As the relay counts: an umlaut is two. */
export function bytesOf(text: string): number {
  return encoder.encode(text).length;
}

/** In bytes. The pictures are counted without being written out, which would hold the page up at every change. */
export async function sizeOf(copy: Pictured): Promise<number> {
  const pictures = picturesIn(copy).map((place) => ({ place, picture: pictureAt(place) }));
  let size = 0;
  for (const { place, picture } of pictures) {
    size += lengthOfPicture(picture);
    put(place, '');
  }
  await jsonInSlices(copy, (part) => (size += bytesOf(part)));
  for (const { place, picture } of pictures) put(place, picture);
  return size;
}

/** Makes them smaller until the copy fits, all in the same way. Answers its size. */
export async function shrinkPictures(copy: Pictured, size: number, room: number): Promise<number> {
  const pictures = picturesIn(copy).map((place) => ({ ...place, full: pictureAt(place) }));
  for (const options of SMALLER) {
    if (size <= room) break;
    for (const { rows, i, full } of pictures) {
      const small = await _thumbFor(full, options);
      const length = lengthOfPicture(pictureAt({ rows, i }));
      if (!small || small.length >= length) continue;
      put({ rows, i }, small);
      size -= length - small.length;
      await breathe();
    }
  }
  return size;
}

/** Those that only name their file. To call once they fit: it reads them all. */
export async function bringPictures(copy: Pictured): Promise<void> {
  for (const place of picturesIn(copy)) {
    const photo = pictureAt(place);
    if (isCarried(photo)) put(place, await carriedIn(photo));
  }
}

/** One that is to go, the oldest first, as a function that takes it out and answers it. */
export function picturesToShed(copy: Pictured): (() => string)[] {
  const age = ({ rows, i }: Place) => {
    const { createdAt, updatedAt } = rows[i] as Fields;
    return asTime(createdAt) || asTime(updatedAt) || Infinity;
  };
  const oldestFirst = picturesIn(copy).toSorted((a, b) => (age(a) < age(b) ? -1 : 1));
  return oldestFirst.map((place) => () => {
    const picture = pictureAt(place);
    put(place, '');
    return picture;
  });
}

interface Place {
  rows: Row[];
  i: number;
}

function picturesIn({ lists, people = [], kids = [] }: Pictured): Place[] {
  return [lists.recipes?.items ?? [], lists.notes?.items ?? [], people, kids]
    .flatMap((rows) => rows.map((_, i) => ({ rows, i })))
    .filter((place) => pictureAt(place).startsWith('data:') || isCarried(pictureAt(place)));
}

function pictureAt({ rows, i }: Place): string {
  const photo = rows[i]!.photo;
  return typeof photo === 'string' ? photo : '';
}

/** Some rows are the family's own records, which keep their picture. */
function put({ rows, i }: Place, photo: string): void {
  rows[i] = { ...rows[i], photo };
}
