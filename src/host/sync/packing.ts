// How a shared item travels: its photo's bytes go with it, and no path of one computer counts on another.

import { createHash } from 'node:crypto';
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { basename, extname, isAbsolute, relative, sep } from 'node:path';
import { eachFile, FILES } from '../../shared/document/files';
import { editName } from '../../shared/media-objects';
import { asId, asTime } from '../../shared/ops-reducer/foreign';
import { wellFormed } from '../../shared/well-formed';
import { withCarried } from '../archive/carried';
import { holds } from '../archive/twins';

/** A moment, a calendar entry or an op, with whatever fields its sender wrote. */
export type SyncItem = Record<string, unknown>;

/** By the ids of the moments that were deleted here. */
export type DeletedMoments = () => object;

/** What received photos and videos need of the archive. */
export interface MediaStore {
  /** Stores bytes under a free name made from `name`, and answers the path. Throws when the disk refuses. */
  savePhoto(bytes: Uint8Array, name: string): string;
  saveVideo(bytes: Uint8Array, name: string): string;
  /** A stored file of that name with exactly these bytes; the empty text when there is none. */
  findTwin(kind: 'photo' | 'video', bytes: Uint8Array, name: string): string;
  /** Null where no still can be made. */
  _makeVideoPoster(video: string): string | null | Promise<string | null>;
}

export interface PhotoFile {
  path: string;
  size: number;
  changedAt: number;
}

/**
 * The file that an item's photo names, links followed. Only what lies in one of the data folder's folders may leave:
 * an item can have come from elsewhere with any path in it, and beside the folders lie records and keys.
 */
export function _photoFile(item: SyncItem, dataDir: string): PhotoFile | null {
  const { photo } = item;
  if (typeof photo !== 'string' || !isAbsolute(photo)) return null;
  const within = relative(dataDir, photo);
  if (isAbsolute(within) || within.startsWith('..') || !within.includes(sep)) return null;
  try {
    const path = realpathSync(photo);
    const found = statSync(path);
    return found.isFile() ? { path, size: found.size, changedAt: found.mtimeMs } : null;
  } catch {
    return null;
  }
}

/** Copies of the items, each with the bytes of its photo where that is a file of this computer's archive. */
export function _packForSync(items: readonly object[] | null | undefined, dataDir: string): SyncItem[] {
  return (items ?? []).map((item) => {
    const copy: SyncItem = { ...withCarried(item, dataDir) };
    const file = _photoFile(copy, dataDir);
    if (!file) return copy;
    try {
      const b64 = readFileSync(file.path).toString('base64');
      return { ...copy, _photo: { name: basename(file.path), b64 }, photo: null };
    } catch {
      return copy;
    }
  });
}

/**
 * Copies of received items, their photos and videos filed in the archive. Rejects when the disk refuses one: the caller
 * then leaves the delivery where it is, so that the bytes come again.
 */
export async function _unpackFromSync(
  items: readonly unknown[],
  media: MediaStore,
  now: () => number = Date.now,
  deleted: object = {},
): Promise<SyncItem[]> {
  const unpacked: SyncItem[] = [];
  for (const item of items) {
    if (typeof item === 'object' && item !== null)
      unpacked.push(await _unpackItem(item as SyncItem, media, now, deleted));
  }
  return unpacked;
}

export async function _unpackItem(
  item: SyncItem,
  media: MediaStore,
  now: () => number,
  deleted: object,
): Promise<SyncItem> {
  const { _photo, _video, ...copy } = wellFormed(item);
  // A health record's document stays on the computer that added it; its name travels.
  eachFile(FILES.op, copy, () => null);
  // An old delivery. Nothing would ever lead to its files again.
  if (!copy.kind && Object.hasOwn(deleted, String(copy.id))) return copy;

  const photo = carried(_photo);
  if (photo) {
    const sent = named(photo.name ?? 'shared.jpg', PHOTO_NAMES, '.jpg');
    // By its name an edit goes with its moment, long after another took its place.
    const isEdit = copy.kind === 'photo-edit' && !copy.revert;
    const name = isEdit ? `${editName(asId(copy.eventId), asTime(copy.editedAt))}${extname(sent)}` : sent;
    const path = media.findTwin('photo', photo.bytes, name) || media.savePhoto(photo.bytes, name);
    delete copy.photo;
    copy[isFilm(copy) ? 'poster' : 'photo'] = path;
  }
  const video = carried(_video);
  if (video) {
    const name = named(video.name ?? `phone-${now()}.mp4`, VIDEO_NAMES, '.mp4');
    const path = media.findTwin('video', video.bytes, name) || media.saveVideo(video.bytes, name);
    const poster = await media._makeVideoPoster(path);
    Object.assign(copy, { video: path, type: copy.type || 'video' }, poster && { poster });
  }
  return copy;
}

/**
 * The shared folder brings every photo again on each pass. What was filed since the app started is known by its bytes,
 * without a search through the archive.
 */
export function rememberFiled(media: MediaStore): MediaStore {
  const filed = new Map<string, string>();
  const digest = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('base64');
  const remember = (bytes: Uint8Array, path: string) => {
    if (path) filed.set(digest(bytes), path);
    return path;
  };
  return {
    ...media,
    savePhoto: (bytes, name) => remember(bytes, media.savePhoto(bytes, name)),
    saveVideo: (bytes, name) => remember(bytes, media.saveVideo(bytes, name)),
    findTwin(kind, bytes, name) {
      const known = filed.get(digest(bytes));
      // It may have been deleted since, and another photo been filed by its name.
      return known && holds(known, bytes) ? known : remember(bytes, media.findTwin(kind, bytes, name));
    },
  };
}

/** Films stay on the computer that they were added on. What comes of one is a still from it. */
function isFilm({ kind, type, _videoRef }: SyncItem): boolean {
  return !kind && type === 'video' && !_videoRef;
}

function carried(field: unknown): { bytes: Buffer; name: string | null } | null {
  const { name, b64 } = (field ?? {}) as { name?: unknown; b64?: unknown };
  if (typeof b64 !== 'string' || !b64) return null;
  return { bytes: Buffer.from(b64, 'base64'), name: typeof name === 'string' && name ? name : null };
}

const PHOTO_NAMES =
  /^\.(jpe?g|jfif|png|gif|webp|hei[cf]|avif|tiff?|bmp|dng|pdf|docx?|txt|csv|rtf|ics|ical|ifb|pages)$/i;
const VIDEO_NAMES = /^\.(mp4|mov|m4v|webm|avi|mkv)$/i;

/** A name from another computer: without folders, and never with the ending of a program. */
function named(name: string, known: RegExp, otherwise: string): string {
  const file = basename(name.replaceAll('\\', '/'));
  return known.test(extname(file)) ? file : `${file}${otherwise}`;
}
