// The records of photos in an export of several parts: a photo and the record that tells its time and words may have come
// in different ones.

import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Sidecar } from '../archive/taken-date';
import type { SidecarRecord } from '../archive/taken-date-sidecar';
import { findSidecar, plainName as plain, whatItTells } from '../archive/taken-date-sidecar';

/** A folder in which records lie, or lay when an earlier part came in. */
export interface RecordFolder {
  folder: string;
  names: () => readonly string[];
  /** Null for a longer one than `maxBytes`, too. */
  read: (name: string, maxBytes?: number) => SidecarRecord | null;
}

export interface FarRecords {
  add(records: RecordFolder): void;
  /** What a record in another part than the photo's says of it. */
  lookup(photo: string): Sidecar | null;
  /** All that were added, album by album. */
  readonly folders: () => Iterable<{ album: string; folders: readonly RecordFolder[] }>;
}

/** `shelfOf` answers the export that a file belongs to. */
export function createFarRecords(shelfOf: (path: string) => string, now: () => number): FarRecords {
  /** The folders of each album, which has its name in all parts. */
  const albums = new Map<string, { album: string; folders: RecordFolder[] }>();
  /** The album of the last photo, since photos come album by album: its records by their plain names, folder by folder. */
  let last = '';
  let listed: (RecordFolder & { records: ReadonlyMap<string, string> })[] = [];

  function open(next: string, folders: readonly RecordFolder[]): void {
    if (next === last) return;
    last = next;
    listed = folders.map((each) => ({
      ...each,
      records: new Map(each.names().map((name) => [plain(name), name])),
    }));
  }

  function read(name: string, photo: string): SidecarRecord | null {
    const records: (SidecarRecord | null)[] = [];
    for (const { folder, records: there, read: readOne } of listed) {
      const found = there.get(plain(name));
      // One beside the photo speaks for itself. Numbered records are looked through until there is none.
      if (found && folder === dirname(photo)) return readOne(found);
      // Beside a namesake it tells of that one.
      if (found && !existsSync(join(folder, basename(photo)))) records.push(readOne(found));
    }
    const [first = null, ...others] = records.map((record) => record && whatItTells(record));
    // The parts of one export may be there twice; those of two parents tell of different photos.
    return others.every((other) => isDeepStrictEqual(other, first)) ? first : null;
  }

  const keyOf = (folder: string) => plain(`${shelfOf(join(folder, 'photo'))}/${albumOf(folder)}`);

  return {
    add(records) {
      const { folder } = records;
      const there = albums.get(keyOf(folder));
      if (there) there.folders.push(records);
      else albums.set(keyOf(folder), { album: albumOf(folder), folders: [records] });
    },
    lookup(photo) {
      const folder = dirname(photo);
      const key = keyOf(folder);
      const { folders = [] } = albums.get(key) ?? {};
      if (folders.every((each) => each.folder === folder)) return null;
      open(key, folders);
      const found = findSidecar(basename(photo).normalize('NFC'), (name) => read(name, photo), now);
      return found.takenMs !== null || found.caption ? found : null;
    },
    folders: () => albums.values(),
  };
}

/** The last two folders: what lies above them depends on where the part was unpacked to. */
function albumOf(folder: string): string {
  return folder.split(/[/\\]/).slice(-2).join('/');
}
