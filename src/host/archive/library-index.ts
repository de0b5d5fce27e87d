// What the archive has taken from the family's photo folder: one row a photo, in `archive-index.json`.

import { renameSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { asideName, readText } from '../core/private-file';

export interface LibraryRow {
  src: string;
  /** Where it lies in the archive. */
  dest: string;
  /** When the photo was taken, in milliseconds. */
  ts: number;
  /** Only a link to `src` lies there, for want of room. Earlier versions made a link of every photo. */
  linked: boolean;
}

/** By path, size and time of the last change: the same file as last time, or another. */
export type LibraryIndex = Record<string, LibraryRow>;

export interface LibraryIndexFile {
  /** Empty when there is none. A damaged one is set aside; throws when the disk doesn't give it. */
  read(): LibraryIndex;
  /** When the disk refuses, the next run finds by themselves the photos that this one took. */
  save(index: LibraryIndex): void;
}

export function createLibraryIndex({
  dataDir,
  now,
  log,
}: Pick<Host, 'dataDir' | 'now' | 'log'>): LibraryIndexFile {
  const file = join(dataDir, 'archive-index.json');
  /** That of a large library takes long to read, and the start of the app asks for it twice. */
  let last: { stamp: string; index: WeakRef<LibraryIndex> } | null = null;

  function hold(index: LibraryIndex): LibraryIndex {
    last = { stamp: stampOf(file), index: new WeakRef(index) };
    return index;
  }

  return {
    read() {
      const known = last && last.stamp === stampOf(file) && last.index.deref();
      if (known) return known;
      const text = readText(file);
      if (text === null) return {};
      const index = parse(text);
      if (index) return hold(index);
      const aside = asideName(file, now());
      renameSync(file, aside);
      log('archive', `The archive's index can't be read. It is kept as ${basename(aside)}.`);
      return {};
    },
    save(index) {
      try {
        _atomicWriteSync(file, JSON.stringify(index));
        hold(index);
      } catch {
        // The photos themselves are in place.
      }
    },
  };
}

function parse(text: string): LibraryIndex | null {
  try {
    const index: unknown = JSON.parse(text);
    return typeof index === 'object' && !Array.isArray(index) ? (index as LibraryIndex | null) : null;
  } catch {
    return null;
  }
}

/** Changes with every writing of the file; empty when there is none. */
export function stampOf(file: string): string {
  const found = statSync(file, { throwIfNoEntry: false });
  return found ? `${found.ino} ${found.size} ${found.mtimeMs}` : '';
}
