// The records that photo services export beside each photo, with its time and its words, and the ways in which they are
// named.

import { readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join, parse } from 'node:path';
import { VIDEO_EXTS } from './media-types';
import { clamp, epochMs } from './taken-date-bounds';

export interface Sidecar {
  takenMs: number | null;
  caption: string;
  /** The service tells of just this photo when it was taken, and the family may have corrected that there. */
  isCorrectable?: boolean;
}

export type SidecarRecord = Record<string, unknown>;

/** Answers the record of that name among those that may tell of a photo; null when there is none. */
export type ReadRecord = (name: string) => SidecarRecord | null;

type Clock = () => number;

/** A record is a few lines; whatever else bears its name isn't read into memory. */
const MAX_BYTES = 1024 * 1024;
const ENDING = '.supplemental-metadata';
/** How long a photo is on its way to a service, at most. */
const UPLOAD_MS = 60 * 60_000;
/** Where the name of a record is cut, its last extension not counted. */
const NAME_LENGTH = 46;
/** Where the name of a photo was once cut. */
const STEM_LENGTH = 47;
/** What an edited copy or a moving photo may have been made from. */
const ORIGINALS = ['.HEIC', '.heic', '.JPG', '.jpg', '.jpeg'];

/** What the record beside a photo or video says. */
export function sidecarMeta(path: string, now: Clock = Date.now): Sidecar {
  const [folder, photo] = [dirname(path), basename(path)];
  const found = findSidecar(photo, (name) => readRecord(join(folder, name)), now);
  const isPlain = /^[ -~]*$/.test(photo);
  if (found.takenMs !== null || found.caption || isPlain) return found;
  const records = recordsIn(folder);
  const read = (name: string) => {
    const there = records.get(plainName(name));
    return there === undefined ? null : readRecord(join(folder, there));
  };
  // Services cut names and put words behind them as they write them, each letter as one character.
  return findSidecar(photo.normalize('NFC'), read, now);
}

/** By which the names of a photo and its record are compared: two programs may have spelled an "ä" in two ways. */
export function plainName(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

/** Photos come folder by folder, and one may hold tens of thousands. */
let listed = { key: '', records: new Map<string, string>() };

/** The records of a folder by their plain names. */
function recordsIn(folder: string): ReadonlyMap<string, string> {
  try {
    const key = `${folder} ${statSync(folder).mtimeMs}`;
    if (listed.key !== key) {
      const names = readdirSync(folder).filter((name) => /\.json$/i.test(name));
      listed = { key, records: new Map(names.map((name) => [plainName(name), name])) };
    }
    return listed.records;
  } catch {
    return new Map();
  }
}

/** What the first record says that tells a time or words of the photo with this name. */
export function findSidecar(photo: string, read: ReadRecord, now: Clock = Date.now): Sidecar {
  for (const record of recordsOf(photo, read)) {
    const found = record && { takenMs: timeOf(record, now), caption: captionOf(record) };
    if (found && (found.takenMs !== null || found.caption))
      return { ...found, isCorrectable: tellsWhenTaken(record, now) && isOwn(record, photo) };
  }
  return { takenMs: null, caption: '' };
}

export function readRecord(file: string, maxBytes = MAX_BYTES): SidecarRecord | null {
  try {
    const found = statSync(file, { throwIfNoEntry: false });
    if (!found?.isFile() || found.size > maxBytes) return null;
    const record: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isRecord(record) ? record : null;
  } catch {
    return null;
  }
}

/** The name of the photo with which that of a record begins; null where it is cut, or the file tells of no photo. */
export function photoNamedIn(record: string): string | null {
  return /^.+?\.(?!json)[a-z\d]{3,4}(?=[.(])/i.exec(record)?.[0] ?? null;
}

/** Whether a file is by its name the record of a photo. One that is named without the photo's extension may be anything. */
export function isNamedAsRecord(name: string): boolean {
  return photoNamedIn(name) !== null || parse(name).name.length >= NAME_LENGTH;
}

/** A record without what no date and no caption is read from, such as the place. */
export function whatItTells({
  title,
  description,
  photoTakenTime,
  creationTime,
  date,
}: SidecarRecord): SidecarRecord {
  return {
    ...(title !== undefined && { title }),
    ...(description !== undefined && { description }),
    ...(photoTakenTime !== undefined && { photoTakenTime }),
    ...(creationTime !== undefined && { creationTime }),
    ...(date !== undefined && { date }),
  };
}

type Records = Generator<SidecarRecord | null, void>;

function* recordsOf(photo: string, read: ReadRecord): Records {
  const { name: stem, ext } = parse(photo);
  for (const ending of ['', ENDING]) for (const name of [photo, stem]) yield read(`${name}${ending}.json`);
  yield* renamedRecords(photo, read);

  // An edited copy has no record, and of a moving photo only the still has one.
  const original = editedFrom(stem);
  const isVideo = VIDEO_EXTS.has(ext.toLowerCase());
  for (const ending of new Set([...(original ? [ext] : []), ...(original || isVideo ? ORIGINALS : [])])) {
    const name = (original ?? stem) + ending;
    yield read(`${name}${ENDING}.json`);
    yield read(`${name}.json`);
    yield* renamedRecords(name, read);
  }
}

/** Both without extension: services put a word or two of the family's language behind the name of an edited copy. */
export function editedFrom(stem: string): string | null {
  const edited = /^(.+)-\p{L}+(?: \p{L}+)?(\(\d+\))?$/u.exec(stem);
  return edited && edited[1]! + (edited[2] ?? '');
}

/** The number of a photo's namesake stands at the end of its record's name, and a long name is cut. */
function* renamedRecords(photo: string, read: ReadRecord): Records {
  const { name: stem, ext } = parse(photo);
  const number = /\(\d+\)$/.exec(stem)?.[0];
  if (number) {
    const title = stem.slice(0, -number.length) + ext;
    const cuts = [NAME_LENGTH, NAME_LENGTH - number.length].map((end) => (title + ENDING).slice(0, end));
    for (const named of new Set([...cuts, title])) yield read(`${named}${number}.json`);
  }
  // A number that the photo had before the service got it is part of its name.
  const name = photo + ENDING;
  const cut = name.slice(0, NAME_LENGTH);
  if (photo.length <= NAME_LENGTH) {
    if (cut !== name) yield read(`${cut}.json`);
  } else
    // Names that only differ behind the cut are numbered as well, and the title tells them apart.
    for (let twin = 0, record: SidecarRecord | null; ; twin++) {
      record = read(`${cut}${twin ? `(${twin})` : ''}.json`);
      if (!record) return;
      if (isTitled(record, photo)) yield record;
    }
}

/** A service that finds no date in a photo tells the time of its upload instead. */
function tellsWhenTaken({ photoTakenTime, creationTime }: SidecarRecord, now: Clock): boolean {
  const [taken, uploaded] = [photoTakenTime, creationTime].map((time) => epochMs(stampOf(time), now));
  return taken != null && (uploaded == null || Math.abs(taken - uploaded) > UPLOAD_MS);
}

/** Whether a record's title says that it is this very photo's: clips and edited copies go by that of another. */
function isOwn(record: SidecarRecord, photo: string): boolean {
  const title = photo.replace(/\(\d+\)(?=\.\w+$)/, '');
  return typeof record.title === 'string' && [photo, title].some((name) => isTitled(record, name));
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
  const stamped = epochMs(stampOf(record.photoTakenTime) || stampOf(record.creationTime), now);
  if (stamped !== null || typeof record.date !== 'string') return stamped;
  const day = record.date.trim();
  // Without a time it's a day of the family's own calendar, not midnight in Greenwich.
  return clamp(Date.parse(/^\d{4}-\d\d-\d\d$/.test(day) ? `${day}T12:00` : day), now);
}

function stampOf(time: unknown): unknown {
  return isRecord(time) ? time.timestamp : null;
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
