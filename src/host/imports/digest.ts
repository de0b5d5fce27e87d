// By its digest a file is known again, whatever it's called.

import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { hashFile } from '../core/copying';
import type { FoundMedia } from './find-media';

/** Up to here a file that was just unpacked is read sooner than another thread would wake up. */
const SMALL = 2 ** 20;
const SLOW_MS = 10;
/** How many files are read in the background after one that took long. */
const PATIENCE = 100;

/** Answers the SHA-256 of a file in lower-case hex; null when it can't be read. */
export function createDigest(): (
  file: Pick<FoundMedia, 'full' | 'size' | 'isUnpacked'>,
) => Promise<string | null> {
  /** Memory that is taken anew for each of thousands of files costs more than they do. */
  const room = Buffer.allocUnsafe(SMALL);
  let patience = 0;

  function readNow(path: string): string {
    const start = performance.now();
    const hash = createHash('sha256');
    const file = openSync(path, 'r');
    try {
      for (let read = readSync(file, room); read > 0; read = readSync(file, room))
        hash.update(room.subarray(0, read));
    } finally {
      closeSync(file);
    }
    if (performance.now() - start > SLOW_MS) patience = PATIENCE;
    return hash.digest('hex');
  }

  return async ({ full, size, isUnpacked }) => {
    try {
      if (isUnpacked && size <= SMALL && patience-- <= 0) return readNow(full);
      return await hashFile(full);
    } catch {
      return null;
    }
  };
}
