// The dates that a photo or video carries in its own format: EXIF in JPEG and HEIC, the movie header in MP4. Each reader
// answers for its own file extensions only, reads a bounded piece of the file and never throws: a date that can't be read
// is null.

import type { OpenFile } from './media-head';
import { mediaExtension, readPieces } from './media-head';
import { clamp } from './taken-date-bounds';

/** The two dates aren't interchangeable: only the first tells when the photo was taken. */
export interface ExifDates {
  /** `DateTimeOriginal`: the shutter fired. */
  dto: number | null;
  /** `DateTime`: the file was last written. */
  dt: number | null;
}

type Clock = () => number;

const HEAD_BYTES = 256 * 1024;
const MOOV_BYTES = 1024 * 1024;
/** Each box before the movie header costs a read; real files have a handful. */
const MAX_TOP_BOXES = 10_000;
/** Seconds from 1904-01-01, where movie time begins, to 1970-01-01. */
const MOVIE_EPOCH = 2_082_844_800;
const FIRST_VIDEO_FILES = Date.UTC(1990);

const EXIF_DIRECTORY = 0x8769;
const DATE_TIME_ORIGINAL = 0x9003;
const DATE_TIME = 0x0132;

export function exifDates(path: string, now: Clock = Date.now): ExifDates {
  return readKind(path, ['.jpg', '.jpeg'], noDates(), (file) => {
    const head = file.bytes(0, HEAD_BYTES);
    if (head.readUInt16BE(0) !== 0xffd8) return noDates();
    let at = 2;
    while (at + 4 < head.length && head[at] === 0xff) {
      const marker = head[at + 1];
      if (marker === 0xda) break;
      if (marker === 0xff) {
        // Any number of these bytes may stand before a marker.
        at++;
        continue;
      }
      if (marker === 0xe1 && head.toString('latin1', at + 4, at + 10) === 'Exif\0\0')
        return tiffDateAt(head, at + 10, head.length, now);
      at += 2 + head.readUInt16BE(at + 2);
    }
    return noDates();
  });
}

export function heicDates(path: string, now: Clock = Date.now): ExifDates {
  return readKind(path, ['.heic', '.heif', '.avif'], noDates(), (file) => {
    const head = file.bytes(0, HEAD_BYTES);
    if (head.toString('latin1', 4, 8) !== 'ftyp') return noDates();
    const meta = boxesOf(head, 'meta')[0]?.subarray(4);
    const id = meta && exifItemId(meta);
    const place = id === undefined ? null : itemPlace(meta!, id);
    if (!place || place.length <= 0) return noDates();

    const isInHead = place.start + place.length <= head.length;
    const payload = isInHead
      ? head.subarray(place.start, place.start + place.length)
      : file.bytes(place.start, Math.min(place.length, HEAD_BYTES));
    if (payload.length < 8) return noDates();
    let tiff = 4 + payload.readUInt32BE(0);
    if (!['II', 'MM'].includes(payload.toString('latin1', tiff, tiff + 2))) {
      const name = payload.indexOf('Exif\0\0', 0, 'latin1');
      if (name < 0) return noDates();
      tiff = name + 6;
    }
    return tiffDateAt(payload, tiff, payload.length, now);
  });
}

export function mp4TakenMs(path: string, now: Clock = Date.now): number | null {
  return readKind(path, ['.mp4', '.mov', '.m4v'], null, (file) => {
    const movie = findMovie(file);
    const header = movie && boxesOf(movie, 'mvhd')[0];
    if (!header) return null;
    const seconds = header[0] === 1 ? Number(header.readBigUInt64BE(4)) : header.readUInt32BE(4);
    return seconds ? movieTime(seconds, now) : null;
  });
}

/** Many recorders count from 1970: by the rule their videos would be older than video itself. */
function movieTime(seconds: number, now: Clock): number | null {
  const isMiscounted = seconds < MOVIE_EPOCH && seconds * 1000 >= FIRST_VIDEO_FILES;
  const counted = isMiscounted ? clamp(seconds * 1000, now) : null;
  return counted ?? clamp((seconds - MOVIE_EPOCH) * 1000, now);
}

/** The dates of the TIFF structure that begins at `start` and ends before `end`. */
export function tiffDateAt(bytes: Buffer, start: number, end: number, now: Clock = Date.now): ExifDates {
  const tiff = bytes.subarray(start, end);
  if (tiff.length < 8) return noDates();
  const isLittle = tiff.toString('latin1', 0, 2) === 'II';
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const long = (at: number) => (isLittle ? tiff.readUInt32LE(at) : tiff.readUInt32BE(at));

  /** Where the values of a directory's tags lie. */
  function directory(at: number): Map<number, number> {
    const places = new Map<number, number>();
    const count = at + 2 <= tiff.length ? short(at) : 0;
    for (let entry = at + 2, left = count; left > 0 && entry + 12 <= tiff.length; entry += 12, left--)
      places.set(short(entry), long(entry + 8));
    return places;
  }

  function date(tag: number): number | null {
    const at = main.get(tag) || exif.get(tag);
    return at ? wallClock(tiff.toString('latin1', at, at + 19), now) : null;
  }

  const main = directory(long(4));
  const inner = main.get(EXIF_DIRECTORY);
  const exif = inner ? directory(inner) : new Map<number, number>();
  return { dto: date(DATE_TIME_ORIGINAL), dt: date(DATE_TIME) };
}

/**
 * Walks the boxes between `start` and `end` of an ISO media file until `visit` answers false. It's given the type and
 * where the body begins and ends.
 */
export function boxes(
  bytes: Buffer,
  start: number,
  end: number,
  visit: (type: string, bodyStart: number, bodyEnd: number) => boolean | void,
): void {
  for (let at = start; at + 8 <= end;) {
    const box = boxHead(bytes.subarray(at, end), end - at);
    if (!box || visit(box.type, at + box.header, at + box.size) === false) return;
    at += box.size;
  }
}

/** What a box says of itself; null when it's damaged. `room` is what its container has left. */
function boxHead(bytes: Buffer, room: number): { type: string; header: number; size: number } | null {
  const type = bytes.toString('latin1', 4, 8);
  let size = bytes.readUInt32BE(0);
  let header = 8;
  if (size === 1) {
    if (bytes.length < 16) return null;
    size = Number(bytes.readBigUInt64BE(8));
    header = 16;
  } else if (size === 0) size = room;
  return size < header || size > room ? null : { type, header, size };
}

function boxesOf(bytes: Buffer, wanted: string): Buffer[] {
  const found: Buffer[] = [];
  boxes(bytes, 0, bytes.length, (type, start, end) => {
    if (type === wanted) found.push(bytes.subarray(start, end));
  });
  return found;
}

/** The head of the movie box's body. It may lie behind gigabytes of media, which are never read. */
function findMovie(file: OpenFile): Buffer | null {
  let at = 0;
  for (let count = 0; count < MAX_TOP_BOXES && at + 8 <= file.size; count++) {
    const box = boxHead(file.bytes(at, 16), file.size - at);
    if (!box) return null;
    if (box.type === 'moov') return file.bytes(at + box.header, Math.min(box.size - box.header, MOOV_BYTES));
    at += box.size;
  }
  return null;
}

function exifItemId(meta: Buffer): number | undefined {
  const ids: number[] = [];
  for (const list of boxesOf(meta, 'iinf'))
    for (const item of boxesOf(list.subarray(list[0] === 0 ? 6 : 8), 'infe')) {
      const version = item[0]!;
      if (version < 2) continue;
      const idBytes = version === 2 ? 2 : 4;
      const type = item.toString('latin1', 6 + idBytes, 10 + idBytes);
      if (type === 'Exif') ids.push(item.readUIntBE(4, idBytes));
    }
  return ids.at(-1);
}

/** Where the first piece of an item lies in the file. */
function itemPlace(meta: Buffer, wanted: number): { start: number; length: number } | null {
  for (const list of boxesOf(meta, 'iloc')) {
    const version = list[0]!;
    const sizes = list.readUInt16BE(4);
    const offsetBytes = sizes >> 12;
    const lengthBytes = (sizes >> 8) & 15;
    const baseBytes = (sizes >> 4) & 15;
    const hasMethod = version === 1 || version === 2;
    const indexBytes = hasMethod ? sizes & 15 : 0;
    const idBytes = version < 2 ? 2 : 4;
    let at = 6;
    const next = (size: number): number => {
      at += size;
      return numberAt(list, at - size, size);
    };
    for (let left = next(idBytes); left > 0; left--) {
      const id = next(idBytes);
      at += hasMethod ? 4 : 2;
      const base = next(baseBytes);
      const pieces = next(2);
      if (id === wanted && pieces > 0) {
        at += indexBytes;
        return { start: base + next(offsetBytes), length: next(lengthBytes) };
      }
      // In one step: a piece may be declared to take no bytes at all, and their number is the file's word.
      at += pieces * (indexBytes + offsetBytes + lengthBytes);
    }
  }
  return null;
}

function numberAt(bytes: Buffer, at: number, size: number): number {
  if (size === 8) return Number(bytes.readBigUInt64BE(at));
  return size === 2 || size === 4 ? bytes.readUIntBE(at, size) : 0;
}

/**
 * Cameras write the time on their own clock, without a zone. Read as local time it stays on its own day. One whose clock
 * was never set writes zeros, which would otherwise count as a day in 1899.
 */
function wallClock(text: string, now: Clock): number | null {
  const fields =
    /^([1-9]\d{3}):(0[1-9]|1[0-2]):(0[1-9]|[12]\d|3[01])\s([01]\d|2[0-4]):([0-5]\d):([0-5]\d|60)$/.exec(text);
  if (!fields) return null;
  const [, year, month, day, hour, minute, second] = fields.map(Number);
  return clamp(new Date(year!, month! - 1, day, hour, minute, second).getTime(), now);
}

function noDates(): ExifDates {
  return { dto: null, dt: null };
}

function readKind<T>(
  path: string,
  extensions: readonly string[],
  nothing: T,
  read: (file: OpenFile) => T,
): T {
  return extensions.includes(mediaExtension(path)) ? readPieces(path, nothing, read) : nothing;
}
