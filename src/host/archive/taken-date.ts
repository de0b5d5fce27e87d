// When a photo or video was taken, and the words that came with it. Every road into the archive files by this date, never
// by the day on which a file arrived. No function here throws: what can't be read gives way to the next source.

import { statSync } from 'node:fs';
import { basename } from 'node:path';
import { clamp } from './taken-date-bounds';
import { exifDates, heicDates, mp4TakenMs } from './taken-date-embedded';
import { sidecarMeta, type Sidecar } from './taken-date-sidecar';

export { clamp, epochMs, FLOOR_MS } from './taken-date-bounds';
export { boxes, exifDates, heicDates, mp4TakenMs, tiffDateAt } from './taken-date-embedded';
export type { ExifDates } from './taken-date-embedded';
export { sidecarMeta } from './taken-date-sidecar';
export type { Sidecar } from './taken-date-sidecar';

export interface Taken {
  takenMs: number;
  precision: 'second' | 'minute' | 'day' | 'unknown';
  from: 'embedded' | 'sidecar' | 'manifest' | 'exif-modify' | 'filename' | 'stat';
  caption: string;
  captionFrom: 'sidecar' | 'manifest' | null;
}

/** What an export's own list says of a file. */
export type ManifestLookup = (path: string) => ListedMedia | null;

export interface ListedMedia extends Sidecar {
  /** Told by the lists of a service that packs its clips anew: the list then knows their time better than they do. */
  mediaType?: 'image' | 'video';
}

export interface TakenOptions {
  manifest?: ManifestLookup;
  now?: Clock;
}

export interface NameDate {
  takenMs: number | null;
  precision: 'second' | 'minute' | 'day' | null;
}

type Clock = () => number;

/** Further apart are no two clocks of the world. */
const ZONES_MS = 2 * 86_400_000;

export function takenMeta(path: string, options: TakenOptions = {}): Taken {
  const { now = Date.now } = options;
  const { shutter, modified } = embeddedDates(path, now);
  const sidecar = sidecarMeta(path, now);
  const entry: ListedMedia = options.manifest?.(path) ?? { takenMs: null, caption: '' };
  const listed = clamp(entry.takenMs, now);

  const caption = sidecar.caption || entry.caption;
  const captionFrom = sidecar.caption ? 'sidecar' : caption ? 'manifest' : null;
  const taken = (takenMs: number, precision: Taken['precision'], from: Taken['from']): Taken => ({
    takenMs,
    precision,
    from,
    caption,
    captionFrom,
  });

  if (listed !== null && entry.mediaType) return taken(listed, 'second', 'manifest');
  // A printed photo's scan tells the day of the scan, and a camera's clock may be wrong. Whoever put that right did so there.
  const { takenMs: told, isCorrectable } = sidecar.takenMs === null ? { ...entry, takenMs: listed } : sidecar;
  const isCorrected =
    isCorrectable && told !== null && shutter !== null && Math.abs(told - shutter) > ZONES_MS;
  if (shutter !== null && !isCorrected) return taken(shutter, 'second', 'embedded');
  // A file with nothing but a modify date was rewritten by some program; the sidecar beside it knows better.
  if (sidecar.takenMs !== null) return taken(sidecar.takenMs, 'second', 'sidecar');
  if (listed !== null) return taken(listed, 'second', 'manifest');
  if (modified !== null) return taken(modified, 'second', 'exif-modify');
  const named = filenameDate(basename(path), now);
  if (named.takenMs !== null) return taken(named.takenMs, named.precision!, 'filename');
  return taken(statFallbackMs(path, now), 'unknown', 'stat');
}

export function takenMs(path: string, now?: Clock): number {
  return takenMeta(path, { now }).takenMs;
}

/** When the shutter fired, as the file itself tells it; never the time of a later change. */
export function embeddedTakenMs(path: string, now?: Clock): number | null {
  return embeddedDates(path, now).shutter;
}

export function exifTakenMs(path: string, now?: Clock): number | null {
  const { dto, dt } = exifDates(path, now);
  return dto ?? dt;
}

export function sidecarTakenMs(path: string, now?: Clock): number | null {
  return sidecarMeta(path, now).takenMs;
}

const NAMED_DAY = /((?:19|20)\d\d)[-_.]?(0[1-9]|1[0-2])[-_.]?(0[1-9]|[12]\d|3[01])/;
/** Hour, minute, perhaps a second, a fraction that is read over, and a half of the day. */
const NAMED_TIME =
  /[-_.\sT]{0,4}(?:at[\s_-]{0,2})?([01]\d|2[0-3])[-_.:]?([0-5]\d)(?:[-_.:]?([0-5]\d))?(?:[-_.]?\d{1,3})?(?:\s?([AP]M)\b)?/;
/** Digits that run into a letter belong to an id; only the mark of Greenwich stands right behind a time. */
const NO_ID = /(?!\d*(?!Z\b)[A-Za-z])/;
const NAMED_DATE = new RegExp(`${NAMED_DAY.source}(?:${NAMED_TIME.source}${NO_ID.source})?`, 'g');
const IDS = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/gi;

/** The date that cameras, phones and screenshots write into a file's name, on their own clock. */
export function filenameDate(fileName: string, now: Clock = Date.now): NameDate {
  const name = fileName.replace(IDS, '#');
  for (const match of name.matchAll(NAMED_DATE)) {
    const [whole, year, month, day, hour, minute, second, half] = match;
    // Inside a longer run of digits it's a piece of an id, of a hash or of a time counted in seconds.
    if (isDigit(name[match.index - 1]) || isDigit(name[match.index + whole.length])) continue;
    // Noon keeps a photo without a time on its day when the family moves to another time zone.
    const time = hour
      ? new Date(+year!, +month! - 1, +day!, hourOfDay(+hour, half), +minute!, +(second ?? 0))
      : new Date(+year!, +month! - 1, +day!, 12);
    const takenMs = clamp(time.getTime(), now);
    if (takenMs !== null) return { takenMs, precision: second ? 'second' : hour ? 'minute' : 'day' };
  }
  return { takenMs: null, precision: null };
}

export function filenameDateMs(name: string, now?: Clock): number | null {
  return filenameDate(name, now).takenMs;
}

/**
 * The file's own age, when nothing else tells a date. A copy is born on the day it was made and keeps the older time of
 * its last change, so the earlier of the two is nearer to the photo.
 */
export function statFallbackMs(path: string, now: Clock = Date.now): number {
  try {
    const { birthtimeMs, mtimeMs } = statSync(path);
    // File systems that keep no time of birth answer 0.
    const times = [birthtimeMs, mtimeMs].filter((time) => time !== 0 && clamp(time, now) !== null);
    if (times.length) return Math.round(Math.min(...times));
  } catch {
    // The file went away meanwhile.
  }
  return now();
}

function embeddedDates(path: string, now?: Clock): { shutter: number | null; modified: number | null } {
  const jpeg = exifDates(path, now);
  const heic = heicDates(path, now);
  return { shutter: jpeg.dto ?? heic.dto ?? mp4TakenMs(path, now), modified: jpeg.dt ?? heic.dt };
}

/** Screenshots of some computers are named in the twelve hours of a clock face. */
function hourOfDay(hour: number, half: string | undefined): number {
  return half && hour <= 12 ? (hour % 12) + (half === 'PM' ? 12 : 0) : hour;
}

function isDigit(character: string | undefined): boolean {
  return character !== undefined && character >= '0' && character <= '9';
}
