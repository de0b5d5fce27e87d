// The records of photos in an export of several parts: a photo and the record that tells its time and words may have come
// in different ones.

import { basename, dirname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Sidecar } from '../archive/taken-date';
import type { SidecarRecord } from '../archive/taken-date-sidecar';
import { findSidecar, readRecord } from '../archive/taken-date-sidecar';

export interface FarRecords {
  /** Notes a record that the export holds. */
  add(path: string): void;
  /** What a record in another part than the photo's says of it. */
  lookup(photo: string): Sidecar | null;
}

export function createFarRecords(now: () => number): FarRecords {
  /** By album and name, which all parts have in common. */
  const records = new Map<string, string[]>();

  function read(place: string, photoFolder: string): SidecarRecord | null {
    const paths = records.get(place) ?? [];
    // One beside the photo speaks for itself.
    if (paths.some((path) => dirname(path) === photoFolder)) return null;
    const [first = null, ...others] = paths.map(readRecord);
    // The parts of one export may be there twice; those of two parents tell of different photos.
    return others.every((other) => isDeepStrictEqual(other, first)) ? first : null;
  }

  return {
    add(path) {
      const place = keyOf(albumOf(dirname(path)), basename(path));
      const there = records.get(place);
      if (there) there.push(path);
      else records.set(place, [path]);
    },
    lookup(photo) {
      if (records.size === 0) return null;
      const folder = dirname(photo);
      const album = albumOf(folder);
      const found = findSidecar(basename(photo), (name) => read(keyOf(album, name), folder), now);
      return found.takenMs !== null || found.caption ? found : null;
    },
  };
}

/** The last two folders: what lies above them depends on where the part was unpacked to. */
function albumOf(folder: string): string {
  return folder.split(/[/\\]/).slice(-2).join('/');
}

function keyOf(album: string, name: string): string {
  return `${album}/${name}`.normalize('NFC').toLowerCase();
}
