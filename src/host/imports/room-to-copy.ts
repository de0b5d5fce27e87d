// Whether the archive's disk has room for an import, asked before anything is copied.

import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { fmtBytes } from '../../shared/bytes';
import type { FoundMedia } from './find-media';
import type { ImportIndex } from './import-index';
import { ROOM } from './unpacking';

/** Throws, in words for a parent, when there isn't. `free` is null when the system can't tell. */
export async function refuseWithoutRoom(
  found: readonly FoundMedia[],
  index: ImportIndex,
  free: number | null,
): Promise<void> {
  const sizeOf = (files: readonly FoundMedia[]) => files.reduce((sum, { size }) => sum + size, 0);
  if (free === null || sizeOf(found) <= free * ROOM) return;
  // An import that once ran out of room carries on with what is missing.
  const need = sizeOf(await missing(found, index));
  if (need <= free * ROOM) return;
  throw new Error(
    `This would need about ${fmtBytes(need)} and there is only ${fmtBytes(free)} free on this computer. Nothing has been copied. Free up some space — or import a smaller part of it — and try again.`,
  );
}

/** Without those that the archive seems to have, by their names and sizes. */
async function missing(found: readonly FoundMedia[], index: ImportIndex): Promise<FoundMedia[]> {
  const there = new Set<string>();
  for (const entry of index.values()) {
    const file = entry?.dest ? await stat(entry.dest).catch(() => null) : null;
    if (file) there.add(`${file.size} ${entry!.origName}`);
  }
  return found.filter(({ full, size }) => !there.has(`${size} ${basename(full)}`));
}
