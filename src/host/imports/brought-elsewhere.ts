// What another of the family's computers has brought in. It came here with its moments, and no index of this one knows it.

import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { isInside } from '../archive/places';
import { hashFile } from '../core/copying';
import type { FoundMedia } from './find-media';
import type { ImportIndex } from './import-index';
import { readTimeline } from './timeline';

/** Adds to the index what is as long as something that an import has found, and that no entry names. */
export async function addBroughtElsewhere(
  dataDir: string,
  found: readonly FoundMedia[],
  index: ImportIndex,
): Promise<void> {
  const sizes = new Set(found.map(({ size }) => size));
  const own = new Set([...index.values()].map((entry) => entry?.dest));
  for (const [dest, eventId] of (await readTimeline(dataDir))?.imported ?? []) {
    if (own.has(dest) || !isInside(dataDir, dest)) continue;
    const size = await stat(dest).then(
      (file) => file.size,
      () => null,
    );
    if (size === null || !sizes.has(size)) continue;
    const hash = await hashFile(dest).catch(() => null);
    if (hash !== null && !index.has(hash))
      index.set(hash, { dest, origName: basename(dest), caption: null, eventId });
  }
}
