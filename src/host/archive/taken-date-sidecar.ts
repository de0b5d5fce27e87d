// The records that photo services export beside each photo, with its time and its words, and the ways in which they are
// named.

import { readFileSync, statSync } from 'node:fs';
import { basename, dirname, join, parse } from 'node:path';
import { VIDEO_EXTS } from './media-types';
import { clamp } from './taken-date-bounds';

export interface Sidecar {
  takenMs: number | null;
  caption: string;
}

export type SidecarRecord = Record<string, unknown>;

/** Answers the record of that name among those that may tell of a photo; null when there is none. */
export type ReadRecord = (name: string) => SidecarRecord | null;

type Clock = () => number;

/** A record is a few lines; whatever else bears its name isn't read into memory. */
const MAX_BYTES = 1024 * 1024;
const ENDING = '.supplemental-metadata';
/** Where the name of a record is cut, its last extension not counted. */
const NAME_LENGTH = 46;
/** Where the name of a photo was once cut. */
const STEM_LENGTH = 47;
/** What an edited copy or a moving photo may have been made from. */
const ORIGINALS = ['.HEIC', '.heic', '.JPG', '.jpg', '.jpeg'];

/** What the record beside a photo or video says. */
export function sidecarMeta(path: string, now: Clock = Date.now): Sidecar {
  const folder = dirname(path);
  return findSidecar(basename(path), (name) => readRecord(join(folder, name)), now);
}

/** What the first record says that tells a time or words of the photo with this name. */
export function findSidecar(photo: string, read: ReadRecord, now: Clock = Date.now): Sidecar {
  for (const record of recordsOf(photo, read)) {
    const found = record && { takenMs: timeOf(record, now), caption: captionOf(record) };
    if (found && (found.takenMs !== null || found.caption)) return found;
  }
  return { takenMs: null, caption: '' };
}

export function readRecord(file: string): SidecarRecord | null {
  try {
    const found = statSync(file, { throwIfNoEntry: false });
    if (!found?.isFile() || found.size > MAX_BYTES) return null;
    const record: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isRecord(record) ? record : null;
  } catch {
    return null;
  }
}

type Records = Generator<SidecarRecord | null, void>;

function* recordsOf(photo: string, read: ReadRecord): Records {
  const { name: stem, ext } = parse(photo);
  for (const ending of ['', ENDING]) for (const name of [photo, stem]) yield read(`${name}${ending}.json`);
  yield* renamedRecords(photo, read);

  // An edited copy has no record, and of a moving photo only the still has one.
  const edited = /^(.+)-\p{L}+(\(\d+\))?$/u.exec(stem);
  const original = edited ? edited[1]! + (edited[2] ?? '') : stem;
  const isVideo = VIDEO_EXTS.has(ext.toLowerCase());
  for (const ending of new Set([...(edited ? [ext] : []), ...(edited || isVideo ? ORIGINALS : [])])) {
    const name = original + ending;
    yield read(`${name}${ENDING}.json`);
    yield read(`${name}.json`);
    yield* renamedRecords(name, read);
  }
}

/** The number of a photo's namesake stands at the end of its record's name, and a long name is cut. */
function* renamedRecords(photo: string, read: ReadRecord): Records {
  const { name: stem, ext } = parse(photo);
  const number = /\(\d+\)$/.exec(stem)?.[0] ?? '';
  const title = stem.slice(0, stem.length - number.length) + ext;
  const name = title + ENDING;
  const cut = name.slice(0, NAME_LENGTH);
  if (number) {
    const shorter = name.slice(0, NAME_LENGTH - number.length);
    for (const named of new Set([cut, shorter, title])) yield read(`${named}${number}.json`);
  } else if (photo.length <= NAME_LENGTH) {
    if (cut !== name) yield read(`${cut}.json`);
  } else
    // Names that only differ behind the cut are numbered as well, and the title tells them apart.
    for (let twin = 0, record: SidecarRecord | null; ; twin++) {
      record = read(`${cut}${twin ? `(${twin})` : ''}.json`);
      if (!record) return;
      if (isTitled(record, photo)) yield record;
    }
}

/** Whether a record's title is the name of this photo, which may lack the characters that no file name takes. */
function isTitled({ title }: SidecarRecord, photo: string): boolean {
  if (typeof title !== 'string') return true;
  const { name: stem } = parse(photo);
  const [said, ...names] = [title, photo, stem].map((name) =>
    name
      .replace(/&#?\w+;/g, '')
      .normalize('NFKD')
      .replace(/[^\p{L}\p{N}]/gu, ''),
  );
  return names.includes(said!) || (stem.length === STEM_LENGTH && said!.startsWith(names[1]!));
}

function timeOf(record: SidecarRecord, now: Clock): number | null {
  const [stamp] = [record.photoTakenTime, record.creationTime]
    .map((time) => (isRecord(time) ? time.timestamp : null))
    .filter(Boolean);
  const count = typeof stamp === 'string' || typeof stamp === 'number' ? Number(stamp) : 0;
  // So large a count of seconds lies three thousand years ahead: it counts milliseconds.
  const stamped = count > 0 ? clamp(count > 1e11 ? count : count * 1000, now) : null;
  if (stamped !== null || typeof record.date !== 'string') return stamped;
  const day = record.date.trim();
  // Without a time it's a day of the family's own calendar, not midnight in Greenwich.
  return clamp(Date.parse(/^\d{4}-\d\d-\d\d$/.test(day) ? `${day}T12:00` : day), now);
}

function captionOf({ description, title }: SidecarRecord): string {
  const said = typeof description === 'string' ? description.trim() : '';
  if (said || typeof title !== 'string') return said;
  // Most titles are but the file's name.
  return /\.[a-z\d]{2,5}$/i.test(title.trim()) ? '' : title.trim();
}

function isRecord(value: unknown): value is SidecarRecord {
  return typeof value === 'object' && value !== null;
}
