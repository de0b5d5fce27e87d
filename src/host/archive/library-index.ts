// What the archive has taken from the family's photo folder: one row a photo, in `archive-index.json`.

import { renameSync } from 'node:fs';
import { basename, join } from 'node:path';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { asideName, readText } from '../core/private-file';

export interface LibraryRow {
  src: string;
  /** The link or the copy in the archive. */
  dest: string;
  /** When the photo was taken, in milliseconds. */
  ts: number;
  /** False for a copy. */
  linked: boolean;
}

/** By path, size and time of the last change: the same file as last time, or another. */
export type LibraryIndex = Record<string, LibraryRow>;

/** Empty when there is none. A damaged one is set aside; throws when the disk doesn't give it. */
export function readIndex({ dataDir, now, log }: Pick<Host, 'dataDir' | 'now' | 'log'>): LibraryIndex {
  const file = indexFile(dataDir);
  const text = readText(file);
  if (text === null) return {};
  try {
    const index: unknown = JSON.parse(text);
    if (typeof index === 'object' && index && !Array.isArray(index)) return index as LibraryIndex;
  } catch {
    // Told below.
  }
  const aside = asideName(file, now());
  renameSync(file, aside);
  log('archive', `The archive's index can't be read. It is kept as ${basename(aside)}.`);
  return {};
}

/** False when the disk refuses; the next run then finds by themselves the photos that it had taken. */
export function saveIndex(dataDir: string, index: LibraryIndex): boolean {
  try {
    _atomicWriteSync(indexFile(dataDir), JSON.stringify(index));
    return true;
  } catch {
    return false;
  }
}

function indexFile(dataDir: string): string {
  return join(dataDir, 'archive-index.json');
}
