// Fetches one object of the relay's media store into the archive. A clip of gigabytes goes to disk chunk by chunk.

import { open, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { MEDIA_CHUNK, type MediaManifest } from '../../../shared/media-objects';
import type { Archive } from '../../archive/archive';
import { _EXT_FOR_MIME } from '../../archive/media-types';
import { photoStem, storeWhole, videoStem, writePieces } from '../../archive/places';
import { _drainTwin, _sha256File } from '../../archive/twins';
import { _decMediaChunk } from '../../core/envelope';
import { hasRoomFor } from '../../core/room';
import type { MediaContext } from './context';

export type DrainArchive = Pick<
  Archive,
  'ARCHIVE_DIR' | 'VIDEO_DIR' | 'makeFolder' | '_uniqueArchivePath' | '_uniqueVideoPath'
>;

export interface Manifest {
  n: number;
  mime: string;
  updatedAt?: number;
}

/** Throws when the relay refuses it or gives no answer. */
export async function readManifest(ctx: MediaContext, key: string): Promise<Manifest> {
  const answer = await ctx.ask(`GET ${pathOf(key)}/manifest`, { limit: 30_000 });
  if (!answer.ok) throw new Error(`${key} manifest ${answer.status}`);
  const { n, mime, updatedAt } = answer.json<MediaManifest>();
  return {
    n: typeof n === 'number' && n >= 1 ? Math.floor(n) : 1,
    mime: typeof mime === 'string' && mime ? mime : 'image/jpeg',
    updatedAt,
  };
}

/**
 * Adds what the phones' files in the archive are called, but for extension and number. Only for an object of such a name the
 * archive is searched: for each of them, a large family's first day would pass with that.
 */
export async function noteNames(names: Set<string>, { ARCHIVE_DIR, VIDEO_DIR }: DrainArchive): Promise<void> {
  for (const folder of [ARCHIVE_DIR, VIDEO_DIR])
    for (const year of await readdir(folder).catch(() => []))
      for (const file of await readdir(join(folder, year)).catch(() => [])) {
        if (!file.startsWith('phone-')) continue;
        const stem = file.replace(/\.[^.]*$/, '');
        names.add(stem).add(stem.replace(/-\d+$/, ''));
      }
}

/** Answers the file that holds the object now: a new one, or the one that was here already. */
export async function bringHome(
  ctx: MediaContext,
  archive: DrainArchive,
  key: string,
  manifest: Manifest,
  names: Set<string>,
): Promise<{ path: string; bytes: number }> {
  const { n, mime } = manifest;
  const isVideo = mime.startsWith('video/');
  const folder = isVideo ? archive.VIDEO_DIR : archive.ARCHIVE_DIR;
  const extension = Object.hasOwn(_EXT_FOR_MIME, mime) ? _EXT_FOR_MIME[mime] : isVideo ? '.mp4' : '.jpg';
  const name = `phone-${key}${extension}`;
  const stem = isVideo ? videoStem(name) : photoStem(name);
  const choosePath = () => (isVideo ? archive._uniqueVideoPath(name) : archive._uniqueArchivePath(name));
  // Else a large clip would be fetched in vain at every pass.
  if (!(await hasRoom(archive, isVideo ? 'videos' : 'photos', n))) throw new Error('The disk is full.');

  const chunks = chunksOf(ctx, key, n);
  const isNew = !names.has(stem);
  names.add(stem);
  if (n === 1) {
    const { value: bytes } = await chunks.next();
    if (!bytes?.length) throw new Error(`${key} is empty.`);
    await checkUnchanged(ctx, key, manifest, bytes.length);
    const twin = isNew ? '' : _drainTwin(folder, `phone-${key}`, bytes);
    const path = twin || (await storeWhole(choosePath, (file) => writePieces(file, [bytes])));
    return { path, bytes: bytes.length };
  }
  let bytes = 0;
  const path = await storeWhole(choosePath, async (file) => {
    bytes = await writePieces(file, chunks);
    if (!bytes) throw new Error(`${key} is empty.`);
    await checkUnchanged(ctx, key, manifest, bytes);
  });
  const older = isNew ? '' : await olderCopy(folder, stem, path, bytes);
  if (older) await rm(path);
  return { path: older || path, bytes };
}

/** For so many chunks. */
export async function hasRoom(
  archive: DrainArchive,
  kind: 'photos' | 'videos',
  chunks = 1,
): Promise<boolean> {
  return hasRoomFor(archive.makeFolder(kind), chunks * MEDIA_CHUNK);
}

/** Puts the names of new files on disk: the relay may let go of its copies once this computer vouches for them. */
export async function flushFolder(folder: string): Promise<void> {
  // Windows does that by itself and refuses to be asked.
  const handle = await open(folder, 'r').catch(() => null);
  await handle?.sync().catch(() => undefined);
  await handle?.close();
}

/** The next chunk travels while the one before is opened and written. */
async function* chunksOf(ctx: MediaContext, key: string, n: number): AsyncGenerator<Buffer, void> {
  const fetchChunk = async (i: number) => {
    const answer = await ctx.ask(`GET ${pathOf(key)}/${i}`, { limit: 120_000, patient: true });
    if (!answer.ok) throw new Error(`${key} chunk ${i} ${answer.status}`);
    return answer.body;
  };
  let next = fetchChunk(0);
  for (let i = 0; i < n; i++) {
    const body = await next;
    // Its failure is told when its turn comes.
    if (i + 1 < n) (next = fetchChunk(i + 1)).catch(() => undefined);
    yield _decMediaChunk(body, ctx.key, i);
  }
}

/** A phone may publish an object anew while it is on its way: its chunks would then be of two versions. */
async function checkUnchanged(
  ctx: MediaContext,
  key: string,
  { n, updatedAt }: Manifest,
  bytes: number,
): Promise<void> {
  // One chunk that isn't full is all of it.
  if (n === 1 && bytes < MEDIA_CHUNK) return;
  const now = await readManifest(ctx, key);
  if (now.updatedAt !== updatedAt) throw new Error(`${key} was published anew meanwhile.`);
}

/** What `_drainTwin` does for bytes, for a file that is too large to be held in memory. */
async function olderCopy(folder: string, stem: string, path: string, size: number): Promise<string> {
  const years = (await readdir(folder)).filter((year) => !year.startsWith('.'));
  let hash: string | null = null;
  for (const year of years) {
    const names = await readdir(join(folder, year)).catch(() => []);
    for (const name of names) {
      const other = join(folder, year, name);
      const isNamed = name.startsWith(stem) && /^(-\d+)?\.[A-Za-z0-9]+$/.test(name.slice(stem.length));
      if (!isNamed || other === path || (await sizeOf(other)) !== size) continue;
      hash ??= await _sha256File(path);
      if (hash && (await _sha256File(other)) === hash) return other;
    }
  }
  return '';
}

/** 0 for what is no file, too. */
export async function sizeOf(path: string): Promise<number> {
  const found = await stat(path).catch(() => null);
  return found?.isFile() ? found.size : 0;
}

function pathOf(key: string): `/v1/media/${string}` {
  return `/v1/media/${encodeURIComponent(key)}`;
}
