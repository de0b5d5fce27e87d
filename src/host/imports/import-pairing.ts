// Tells the photos of an export from the transparent pictures that hold only the caption, sticker or drawing which lay over
// one. Names nominate a pair; only an alpha channel decides, and every doubt keeps a file as a photo.

import { basename, dirname, parse } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import type { OpenFile } from '../archive/media-head';
import { mediaExtension, readPieces } from '../archive/media-head';
import { IMAGE_EXTS, VIDEO_EXTS } from '../archive/media-types';
import { editedFrom } from '../archive/taken-date-sidecar';
import { chatSets } from './chat-media';
import { overlaidId, snapFile } from './snap-files';

/** A photo or video that was found in an import. */
export interface WalkedMedia {
  /** Its absolute path. */
  full: string;
  /** The extension that its copy gets, in lower case and with the dot. */
  ext: string;
  isVideo: boolean;
}

export interface Pairing<Media extends WalkedMedia> {
  /** What becomes a moment. */
  primaries: Media[];
  /** What is kept beside its photo or video, and previews of videos, which are in no pair. */
  accessories: Media[];
  /** The path of each photo that has one, to the path of its accessory. */
  pairs: Record<string, string>;
}

/** A file that an import came across; null when it's neither photo nor video. */
export function walkedMedia(full: string): WalkedMedia | null {
  const ext = mediaExtension(full);
  const isVideo = VIDEO_EXTS.has(ext);
  return isVideo || IMAGE_EXTS.has(ext) ? { full, ext, isVideo } : null;
}

const HEAD_BYTES = 64;
const MAX_CHUNKS = 64;
/** The disk may be slow: the window must stay alive while thousands of heads are read. */
const PAIRS_AT_ONCE = 16;

export async function classify<Media extends WalkedMedia>(media: readonly Media[]): Promise<Pairing<Media>> {
  const folders = new Map<string, Media[]>();
  for (const item of media) {
    const folder = dirname(item.full);
    const inside = folders.get(folder);
    if (inside) inside.push(item);
    else folders.set(folder, [item]);
  }

  const pairs: Record<string, string> = {};
  const aside = new Set<string>();
  const couples = partedCouples(media);
  for (const folder of folders.values()) {
    const { sets, others } = chatSets(folder);
    couples.push(...twosomes(others));
    for (const { media: clips, overlays, thumbnails } of sets) {
      if (clips.length === 1 && overlays.length === 1) couples.push([clips[0]!, overlays[0]!]);
      // A preview whose clip is missing is all that's left of it.
      if (thumbnails.length <= clips.length) for (const { full } of thumbnails) aside.add(full);
    }
    await breathe();
  }
  let read = 0;
  for (const [one, other] of couples) {
    if (++read % PAIRS_AT_ONCE === 0) await breathe();
    const [oneClear, otherClear] = [one, other].map((item) => (item.isVideo ? false : hasAlpha(item.full)));
    if (oneClear === null || otherClear === null || oneClear === otherClear) continue;
    const [primary, overlay] = oneClear ? [other, one] : [one, other];
    pairs[primary.full] = overlay.full;
    aside.add(overlay.full);
  }
  return {
    primaries: media.filter(({ full }) => !aside.has(full)),
    accessories: media.filter(({ full }) => aside.has(full)),
    pairs,
  };
}

/** Whether a picture has transparent parts, told by its first bytes; null when they don't tell. */
export function hasAlpha(path: string): boolean | null {
  return readPieces(path, null, (file) => {
    const head = file.bytes(0, HEAD_BYTES);
    if (head.length < 16) return null;
    const name = (at: number, length = 4) => head.toString('latin1', at, at + length);
    const bit = (at: number) => (at < head.length ? (head[at]! & 0x10) !== 0 : null);

    if (name(0, 8) === '\x89PNG\r\n\x1a\n') {
      if (name(12) !== 'IHDR' || head.length < 26) return null;
      const colours = head[25];
      return colours === 3 ? hasClearColour(file) : colours === 4 || colours === 6;
    }
    if (name(0) === 'RIFF' && name(8) === 'WEBP') {
      if (name(12) === 'VP8X') return bit(20);
      if (name(12) === 'VP8L') return bit(24);
      return name(12) === 'VP8 ' ? false : null;
    }
    return name(0, 3) === 'GIF' ? null : false;
  });
}

/** What two names begin with, up to the last mark that parts words. */
export function sharedStem(one: string, other: string): string {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length++;
  const shared = one.slice(0, length);
  const end = Math.max(...['-', '_', '.', '~'].map((mark) => shared.lastIndexOf(mark)));
  return end < 0 ? shared : shared.slice(0, end);
}

/** Whether a stem is an id, a hash or a full time stamp; words and plain dates are shared by files that aren't a pair. */
export function isOpaqueToken(stem: string): boolean {
  const token = stem.replace(/[^a-z\d]/gi, '');
  if (token.length < 8) return false;
  return /^(?:\d{14,}|[a-f]+)$/i.test(token) || (/\d/.test(token) && /[a-z]/i.test(token));
}

/** A memory and what lay over it may have come in different parts of an export; their names tell that they belong together. */
function partedCouples<Media extends WalkedMedia>(media: readonly Media[]): [Media, Media][] {
  const memories = new Map<string, Media[]>();
  for (const item of media) {
    const id = snapFile(item.full)?.id;
    if (id) memories.set(id, [...(memories.get(id) ?? []), item]);
  }
  return media.flatMap((item): [Media, Media][] => {
    const found = memories.get(overlaidId(item.full) ?? '') ?? [];
    const isWhole = found.some(({ full }) => dirname(full) === dirname(item.full));
    return found[0] && !isWhole ? [[found[0], item]] : [];
  });
}

/** The pairs of files in a folder that share an id with each other and with no third file. */
function twosomes<Media extends WalkedMedia>(folder: Media[]): [Media, Media][] {
  // In order of their names all files with one beginning stand together, so that only neighbours can be a pair.
  const files = folder
    .map((item) => ({ item, name: basename(item.full) }))
    .toSorted((a, b) => (a.name < b.name ? -1 : 1));
  const found: [Media, Media][] = [];
  for (let at = 1; at < files.length; at++) {
    const [one, other] = [files[at - 1]!, files[at]!];
    const stem = sharedStem(one.name, other.name);
    if (!isOpaqueToken(stem) || isEdited(one.name, other.name) || isEdited(other.name, one.name)) continue;
    const isCrowd = [files[at - 2], files[at + 1]].some((next) => next?.name.startsWith(stem));
    if (!isCrowd) found.push([one.item, other.item]);
  }
  return found;
}

/** Whether a photo is the other's edited copy. What lay over one may be named in the same way. */
function isEdited(copy: string, other: string): boolean {
  const stemOf = (name: string) => parse(name).name.normalize('NFC');
  return editedFrom(stemOf(copy)) === stemOf(other) && !/-overlay$/i.test(stemOf(copy));
}

/** A picture with a table of colours is transparent when a chunk before the pixels says so. */
function hasClearColour(file: OpenFile): boolean {
  let at = 8;
  for (let count = 0; count < MAX_CHUNKS && at + 8 <= file.size; count++) {
    const header = file.bytes(at, 8);
    const length = header.readUInt32BE(0);
    const type = header.toString('latin1', 4, 8);
    if (type === 'tRNS') return true;
    if (type === 'IDAT' || type === 'IEND' || length > file.size) return false;
    at += 12 + length;
  }
  return false;
}
