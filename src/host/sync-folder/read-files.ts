// What the others' files in the shared folder held. That of a photo outlives a restart: read anew at each start, the photos of
// some years would keep the disk busy for minutes, and whatever the other parent has changed waiting.

import { join } from 'node:path';
import { _atomicWriteSync } from '../core/atomic-write';
import { _decBlob, _encBlob } from '../core/envelope';
import { readText } from '../core/private-file';
import { quietly } from '../core/quietly';
import { _photoFile, type SyncItem } from '../sync/packing';

/** Null for what this key doesn't open, and nothing for half a file: the drive is still copying it, and changes it again. */
export interface ReadFile {
  mark: string;
  items?: SyncItem[] | null;
}

type Kept = [name: string, read: ReadFile][];

const RECORD = 'folder-read.json';

/** Sealed, as it tells of the family. Another family's opens with another key, and counts for nothing. */
export function keepRead(read: ReadonlyMap<string, ReadFile>, dataDir: string, key: Uint8Array): void {
  const kept: Kept = [...read].filter(([, { items }]) => isFiled(items, dataDir));
  quietly(() => _atomicWriteSync(join(dataDir, RECORD), JSON.stringify(_encBlob(JSON.stringify(kept), key))));
}

export function readBefore(dataDir: string, key: Uint8Array): Map<string, ReadFile> {
  try {
    const sealed: unknown = JSON.parse(readText(join(dataDir, RECORD)) ?? 'null');
    const kept = JSON.parse(_decBlob(sealed, key)) as Kept;
    return new Map(kept.filter(([, { items }]) => isFiled(items, dataDir)));
  } catch {
    return new Map();
  }
}

/** Whether it is one photo that lies in the archive. One that was lost here since comes out of the folder once more. */
function isFiled(items: SyncItem[] | null | undefined, dataDir: string): boolean {
  const [item, ...more] = items ?? [];
  return !!item && !more.length && !!_photoFile({ photo: item['photo'] || item['poster'] }, dataDir);
}
