// The pictures that ride inside their records: of recipes, notes, contacts and children. A well-filled recipe book alone would
// be more than the relay stores.

import type { ThumbOptions } from '../../../shared/bridge/photos';
import { isCarried, lengthOfPicture } from '../../../shared/document/carried';
import {
  asId,
  asText,
  asTime,
  isRecord,
  listIn,
  mapIn,
  type Fields,
} from '../../../shared/ops-reducer/foreign';
import { breathe, jsonInSlices } from '../../core/breath';
import { carriedIn, isSamePicture } from '../../core/records/carried';
import { _thumbFor } from './thumbs';

interface Row {
  id?: unknown;
  photo?: unknown;
}

export interface Pictured {
  kids?: Row[];
  people?: Row[];
  lists: { recipes?: { items: Row[] }; notes?: { items: Row[] }; letters?: { items: Row[] } };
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

/**
 * Those that only name their file. To call once they fit: it reads them all. What can't be read stays as the phones have it, and
 * the answer tells whether there is any: nobody has measured that.
 */
export async function bringPictures(copy: Pictured): Promise<boolean> {
  // Of a letter's a small one rides, or else its name stands there still.
  const lost = placesOf(copy.lists.letters?.items).filter(isNamed);
  for (const place of picturesIn(copy).filter(isNamed)) {
    const picture = await carriedIn(pictureAt(place));
    if (picture) put(place, picture);
    else lost.push(place);
  }
  if (lost.length) await leaveOnPhones(lost);
  return lost.length > 0;
}

/** By its file each picture that can't be read here, as the phones have it; blank where they don't. */
const onPhones = new Map<string, string>();

/**
 * What a damaged disk has lost stays with the phones as it is there. Where that is the whole picture, its file is put right by it.
 * Rejects when the phones' copy can't be read: written over it, theirs would be gone, too.
 */
async function leaveOnPhones(lost: readonly Place[]): Promise<void> {
  if (lost.some((place) => !onPhones.has(pictureAt(place)))) {
    const answer = await kinhaven.relay.snapshotRead();
    if (!answer.ok) throw new Error(answer.error);
    const rows = new Map(picturedRows(answer.snapshot ?? {}).map((row) => [row.id, row]));
    for (const place of lost) {
      const picture = asText(rows.get(place.rows[place.i]!.id)?.photo);
      onPhones.set(pictureAt(place), picture);
      await isSamePicture(pictureAt(place), picture);
    }
  }
  for (const place of lost) put(place, onPhones.get(pictureAt(place))!);
}

/** The records of a copy that can have a picture. */
export function picturedRows(copy: Fields): Fields[] {
  const lists = ['recipes', 'notes', 'letters'].map((name) => mapIn(mapIn(copy, 'lists'), name));
  return [listIn(copy, 'kids'), listIn(copy, 'people'), ...lists.map((list) => listIn(list, 'items'))]
    .flat()
    .filter((row): row is Fields => isRecord(row) && asId(row.id) !== '');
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

function picturesIn({ lists, people, kids }: Pictured): Place[] {
  return [lists.recipes?.items, lists.notes?.items, people, kids]
    .flatMap(placesOf)
    .filter((place) => pictureAt(place).startsWith('data:') || isNamed(place));
}

function placesOf(rows: Row[] = []): Place[] {
  return rows.map((_, i) => ({ rows, i }));
}

function isNamed(place: Place): boolean {
  return isCarried(pictureAt(place));
}

function pictureAt({ rows, i }: Place): string {
  const photo = rows[i]!.photo;
  return typeof photo === 'string' ? photo : '';
}

/** Some rows are the family's own records, which keep their picture. */
function put({ rows, i }: Place, photo: string): void {
  rows[i] = { ...rows[i], photo };
}
