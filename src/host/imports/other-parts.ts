// An export of several ZIPs keeps what it tells of the photos in one of them, or the record of a photo in another part than
// the photo. A parent who brings in one part alone gets the right dates and words too, and is told which parts are left.

import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import { partOf } from '../../shared/export-name';
import { _isMediaFile } from '../archive/media-types';
import { photoNamedIn } from '../archive/taken-date-sidecar';
import { codeOf } from '../backup/preflight';
import { isDiskFailure, whyNotUnpacked } from './disk-failure';
import type { FoundMedia } from './find-media';
import type { ImportIndex } from './import-index';
import { walkedMedia } from './import-pairing';
import { overlaidId, snapFile } from './snap-files';
import { zipsIn } from './sources';
import type { DirectoryEntry } from './zip/directory';
import { eachEntry, listEntries } from './zip/directory';
import { extractEntry } from './zip/entry-extract';
import { outOfRoom, setTimes, targetOf } from './zip/zip-extract';

/** Longer lists aren't read. */
const LIST_BYTES = 256 * 1024 * 1024;

/** The ZIPs beside this one that belong to the same export. */
export async function otherParts(zip: string): Promise<string[]> {
  const own = partOf(basename(zip));
  if (!own) return [];
  const zips = await zipsIn(dirname(zip));
  return zips.filter((other) => other !== zip && partOf(basename(other))?.whole === own.whole);
}

/**
 * The numbers of an export's parts that none of these has: a download that was forgotten, unless it came in before and was
 * deleted. One part alone tells nothing, unless its name says how many there are.
 */
export function partsMissing(zips: readonly string[]): number[] {
  const exports = new Map<string, number[][]>();
  for (const { whole, numbers } of zips.flatMap((zip) => partOf(basename(zip)) ?? []))
    // The first part of some exports has no number.
    exports.set(whole, [...(exports.get(whole) ?? []), numbers.length ? numbers : [1]]);
  return [...exports.values()].flatMap((parts) => {
    const last = parts.length > 1 ? Math.max(...parts.flat()) : (parts[0]?.[1] ?? 0);
    return Array.from({ length: last }, (_, at) => at + 1).filter(
      (number) => !parts.some(([own]) => own === number),
    );
  });
}

/**
 * Unpacks what the other parts tell, each into a folder of its own below `folder`. With it comes what belongs to a photo or
 * an overlay of this part, which has only one of the two: whoever brings in part after part may have deleted the others by
 * then. Answers these files. A part whose download is still under way tells nothing; one whose drive has gone ends the
 * import, since without its lists photos would be filed under wrong dates.
 */
export async function unpackOthers(
  zips: readonly string[],
  folder: string,
  win: boolean,
  own: readonly FoundMedia[],
  room: number,
): Promise<FoundMedia[]> {
  const memories = new Set(own.map(({ full }) => snapFile(full)?.id));
  const overlaid = new Set(own.map(({ full }) => overlaidId(full)));
  const lacks = (id: string | null | undefined, here: typeof memories, there: typeof memories) =>
    !!id && there.has(id) && !here.has(id);
  const isOtherHalf = (name: string) =>
    lacks(snapFile(name)?.id, memories, overlaid) || lacks(overlaidId(name), overlaid, memories);
  const halves: FoundMedia[] = [];
  for (const [at, zip] of zips.entries())
    try {
      const entries = listEntries(zip).filter((entry) => !entry.isDir && !entry.unsafe);
      const media = new Set(entries.map(({ name }) => name).filter(_isMediaFile));
      for (const entry of entries) {
        const isHalf = isOtherHalf(entry.name);
        if (!isHalf && !isRecord(entry, media)) continue;
        room -= entry.uncompressedSize;
        if (room < 0) throw outOfRoom();
        const path = await unpack(zip, entry, join(folder, `other-${at + 1}`), win);
        const half = isHalf && path ? walkedMedia(path) : null;
        if (half) halves.push({ ...half, size: entry.uncompressedSize, isUnpacked: true });
      }
    } catch (error) {
      if (!existsSync(zip) || isDiskFailure(codeOf(error)))
        throw new Error(whyNotUnpacked(zip, error), { cause: error });
    }
  return halves;
}

/** Notes that these came in. No photo has such a digest, so it can stand among theirs. */
export async function noteParts(zips: readonly string[], index: ImportIndex): Promise<void> {
  for (const zip of zips) {
    const digest = (await contentOf(zip))?.digest;
    if (digest && !index.has(digest)) index.set(digest, null);
  }
}

/** Those that hold photos and haven't come in yet. One that can't be read may still be downloading. */
export async function partsToCome(zips: readonly string[], index: ImportIndex): Promise<string[]> {
  const toCome: string[] = [];
  for (const zip of zips) {
    const content = await contentOf(zip);
    if (!content || (content.hasMedia && !index.has(content.digest))) toCome.push(zip);
  }
  return toCome;
}

/** By what it lists a ZIP is known again, whatever it's called. Null when it isn't whole. */
async function contentOf(zip: string): Promise<{ digest: string; hasMedia: boolean } | null> {
  await breathe();
  try {
    const hash = createHash('sha256');
    let hasMedia = false;
    for (const { name, crc, uncompressedSize } of eachEntry(zip)) {
      hash.update(`${name}\0${crc}\0${uncompressedSize}\0`);
      hasMedia ||= _isMediaFile(name);
    }
    return { digest: hash.digest('hex'), hasMedia };
  } catch {
    return null;
  }
}

/** A list, or a record whose photo isn't in the same part. */
function isRecord({ name, uncompressedSize }: DirectoryEntry, media: ReadonlySet<string>): boolean {
  if (!/\.json$/i.test(name) || uncompressedSize > LIST_BYTES) return false;
  const photo = photoNamedIn(name);
  return !photo || !media.has(photo);
}

async function unpack(
  zip: string,
  entry: DirectoryEntry,
  folder: string,
  win: boolean,
): Promise<string | null> {
  const target = targetOf(folder, entry.name, win);
  if (!target) return null;
  await mkdir(dirname(target), { recursive: true });
  await extractEntry(zip, entry, target);
  setTimes(target, entry.dosWallMs);
  return target;
}
