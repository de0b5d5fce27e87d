// The records of photos in an export of several parts: a photo and the record that tells its time and words may have come
// in different ones.

import { basename, dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Sidecar } from '../archive/taken-date';
import type { SidecarRecord } from '../archive/taken-date-sidecar';
import { findSidecar, plainName as plain, readRecord } from '../archive/taken-date-sidecar';

export interface FarRecords {
  /** Notes a folder in which records lie. */
  add(folder: string): void;
  /** What a record in another part than the photo's says of it. */
  lookup(photo: string): Sidecar | null;
}

/** `recordsIn` answers the names of a folder's records. */
export function createFarRecords(
  recordsIn: (folder: string) => readonly string[],
  now: () => number,
): FarRecords {
  /** The folders of each album, which has its name in all parts. */
  const albums = new Map<string, string[]>();
  /** The album of the last photo, since photos come album by album: its records by their plain names, folder by folder. */
  let album = '';
  let listed: { folder: string; records: ReadonlyMap<string, string> }[] = [];

  function open(next: string, folders: readonly string[]): void {
    if (next === album) return;
    album = next;
    listed = folders.map((folder) => ({
      folder,
      records: new Map(recordsIn(folder).map((name) => [plain(name), name])),
    }));
  }

  function read(name: string, photoFolder: string): SidecarRecord | null {
    const paths: string[] = [];
    for (const { folder, records } of listed) {
      const found = records.get(plain(name));
      // One beside the photo speaks for itself.
      if (found && folder === photoFolder) return null;
      if (found) paths.push(join(folder, found));
    }
    const [first = null, ...others] = paths.map(readRecord);
    // The parts of one export may be there twice; those of two parents tell of different photos.
    return others.every((other) => isDeepStrictEqual(other, first)) ? first : null;
  }

  return {
    add(folder) {
      const there = albums.get(albumOf(folder));
      if (there) there.push(folder);
      else albums.set(albumOf(folder), [folder]);
    },
    lookup(photo) {
      const folder = dirname(photo);
      const folders = albums.get(albumOf(folder)) ?? [];
      if (folders.every((each) => each === folder)) return null;
      open(albumOf(folder), folders);
      const found = findSidecar(basename(photo).normalize('NFC'), (name) => read(name, folder), now);
      return found.takenMs !== null || found.caption ? found : null;
    },
  };
}

/** The last two folders: what lies above them depends on where the part was unpacked to. */
function albumOf(folder: string): string {
  return plain(folder.split(/[/\\]/).slice(-2).join('/'));
}
