// An export of several ZIPs keeps what it tells of the photos in one of them, or the record of a photo in another part than
// the photo. A parent who brings in one part alone gets the right dates and words too.

import { mkdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { _isMediaFile } from '../archive/media-types';
import { _guessImportSource, zipsIn } from './sources';
import type { DirectoryEntry } from './zip/directory';
import { listEntries } from './zip/directory';
import { extractEntry } from './zip/entry-extract';
import { targetOf } from './zip/zip-extract';

/** Longer lists aren't read. */
const LIST_BYTES = 256 * 1024 * 1024;

/** The ZIPs beside this one that belong to the same export. */
export async function otherParts(zip: string): Promise<string[]> {
  const name = basename(zip);
  if (!_guessImportSource(name)) return [];
  const zips = await zipsIn(dirname(zip));
  return zips.filter((other) => other !== zip && exportOf(basename(other)) === exportOf(name));
}

/**
 * Unpacks what the other parts tell, without their photos, each into a folder of its own below `folder`. A part that can't
 * be read tells nothing.
 */
export async function unpackRecords(zips: readonly string[], folder: string, win: boolean): Promise<void> {
  for (const [at, zip] of zips.entries())
    try {
      const entries = listEntries(zip).filter((entry) => !entry.isDir && !entry.unsafe);
      const media = new Set(entries.map(({ name }) => name).filter(_isMediaFile));
      const wanted = entries.filter((entry) => isWanted(entry, media));
      for (const entry of wanted) await unpack(zip, entry, join(folder, `other-${at + 1}`), win);
    } catch {
      // Its download may still be under way.
    }
}

/** A list, or a record whose photo isn't in the same part. */
function isWanted({ name, uncompressedSize }: DirectoryEntry, media: ReadonlySet<string>): boolean {
  if (!/\.json$/i.test(name) || uncompressedSize > LIST_BYTES) return false;
  const photo = /^.+?\.(?!json)[a-z\d]{3,4}(?=[.(])/i.exec(name)?.[0];
  return !photo || !media.has(photo);
}

async function unpack(zip: string, entry: DirectoryEntry, folder: string, win: boolean): Promise<void> {
  const target = targetOf(folder, entry.name, win);
  if (!target) return;
  await mkdir(dirname(target), { recursive: true });
  await extractEntry(zip, entry, target);
}

/** The name that all parts have in common. A day at its end is no number of a part. */
function exportOf(name: string): string {
  return name.toLowerCase().replace(/(?:(?<!\d{4}-\d\d)[-_ ]\d{1,3}(?: of \d+)?)?\.zip$/, '');
}
