// Where each file of the archive lies and under which name. A name is chosen and taken in one step without waiting in
// between, so that two files never meet on one.

import { randomUUID } from 'node:crypto';
import { lstatSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { basename, dirname, join, parse, relative, resolve, sep } from 'node:path';
import type { Host } from '../core/host';
import { ignoreUnable } from '../core/copying';
import { removeStaleTwins } from '../core/store';
import { safeSegment, safeStem } from '../core/win-names';
import { FAMILIES } from '../sync/family-folders';

export interface Places {
  readonly ARCHIVE_DIR: string;
  readonly VIDEO_DIR: string;
  /** Parts of phones' videos that are still arriving. */
  readonly PENDING_MEDIA_DIR: string;
  /** Attachments that the mailbox check has fetched. */
  readonly attachmentsDir: string;
  /** Whether a path that came from elsewhere may be read or sent. Links inside may lead out of the data folder. */
  insideData(path: unknown): path is string;
  /** A free path for a photo, a video, or a file of a category; its folder is made. Write there before anything else. */
  _uniqueArchivePath(name: string): string;
  _uniqueVideoPath(name: string): string;
  _uniqueCategoryPath(name: string, category: string): string;
  /** Makes a folder of the archive and answers its path. */
  makeFolder(...names: string[]): string;
}

export function createPlaces({ dataDir, now }: Pick<Host, 'dataDir' | 'now'>): Places {
  const archive = join(resolve(dataDir), 'archive');
  const swept = new Set<string>();
  const year = () => String(new Date(now()).getFullYear());

  function makeFolder(...names: string[]): string {
    const path = join(archive, ...names);
    mkdirSync(path, { recursive: true });
    if (!swept.has(path)) removeStaleTwins(path);
    swept.add(path);
    return path;
  }

  return {
    ARCHIVE_DIR: join(archive, 'photos'),
    VIDEO_DIR: join(archive, 'videos'),
    PENDING_MEDIA_DIR: join(archive, 'videos', '.pending'),
    attachmentsDir: join(archive, 'photos', 'pending'),
    makeFolder,
    insideData: (path) => isFamilysFile(dataDir, path),
    _uniqueArchivePath(name) {
      return freePath(makeFolder('photos', year()), photoStem(name), split(name)[1] || '.jpg');
    },
    _uniqueVideoPath(name) {
      return freePath(makeFolder('videos', year()), videoStem(name), split(name)[1].toLowerCase() || '.mp4');
    },
    _uniqueCategoryPath(name, category) {
      const [stem, extension] = split(name);
      const names = (_sanitizeCategory(category) || 'misc').split('/');
      return freePath(makeFolder(...names, year()), cleaned(stem, 60) || 'file', extension);
    },
  };
}

/** Whether a path that came from elsewhere names a file that the family has put into its data folder. */
export function isFamilysFile(dataDir: string, path: unknown): path is string {
  if (typeof path !== 'string' || !path || !isInside(dataDir, path)) return false;
  const [folder, ...below] = relative(resolve(dataDir), resolve(path)).split(sep);
  // Directly there lie records and keys, never pictures, and the families that this computer has left are no part of it,
  // in whichever letters a disk that doesn't tell them apart is asked for them.
  return below.length > 0 && folder!.toLowerCase() !== FAMILIES;
}

/** Whether a path lies below a folder, `..` and doubled slashes resolved. */
export function isInside(folder: string, path: string): boolean {
  return resolve(path).startsWith(resolve(folder) + sep);
}

/** The first name under which nothing stands, not even a link to a photo that has gone. */
export function freePath(folder: string, stem: string, extension: string): string {
  for (let more = 0; ; more++) {
    const path = join(folder, `${stem}${more ? `-${more}` : ''}${extension}`);
    if (!lstatSync(path, { throwIfNoEntry: false })) return path;
  }
}

/**
 * Adds a file that takes time to write. It gets its name when it is whole: `fill` writes to a path beside it, and nobody
 * ever finds half a video.
 */
export async function storeWhole(
  choosePath: () => string,
  fill: (path: string) => Promise<unknown>,
): Promise<string> {
  const twin = join(dirname(choosePath()), `${randomUUID()}.tmp-${process.pid}`);
  try {
    await fill(twin);
    const path = choosePath();
    renameSync(twin, path);
    return path;
  } catch (error) {
    rmSync(twin, { force: true });
    throw error;
  }
}

/** Writes a file piece by piece and answers its size. The pieces may go afterwards: the file is on disk by then. */
export async function writePieces(
  path: string,
  pieces: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
): Promise<number> {
  const file = await open(path, 'w');
  let size = 0;
  try {
    for await (const piece of pieces) {
      await file.appendFile(piece);
      size += piece.length;
    }
    await file.sync().catch(ignoreUnable);
  } finally {
    await file.close();
  }
  return size;
}

/** What the transparent picture is called that lay over an imported photo and stands beside it, but for its extension. */
export function overlayStem(photo: string): string {
  return `${parse(photo).name}-overlay`;
}

/** A category as folders within folders: "documents/misc". Empty when nothing of it can name a folder. */
export function _sanitizeCategory(category: string): string {
  return String(category ?? '')
    .split('/')
    .map((piece) => cleaned(piece, 40))
    .filter(Boolean)
    .join('/');
}

/** The name of a file without its extension, in letters of any script and fit for every file system. */
export function _importBaseName(path: string): string {
  return importStem(path) || 'file';
}

/** What a photo or a video of that name is called in the archive, but for its extension and a number at the end. */
export function photoStem(name: string): string {
  return cleaned(split(name)[0], 60) || 'photo';
}

export function videoStem(name: string): string {
  return importStem(name) || 'video';
}

function importStem(path: string): string {
  const stem = split(basename(path))[0]
    .normalize('NFC')
    .replace(/\p{Cc}/gu, ' ')
    .replace(/[\\/:*?"<>|]/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^[. ]+/, '')
    .slice(0, 60)
    // Half of a sign that the cut went through.
    .replace(/[\ud800-\udbff]$/, '');
  return safeStem(stem);
}

function cleaned(stem: string, length: number): string {
  return safeStem(stem.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, length));
}

/** What follows the last dot of a sentence is no extension, and would make a name that no disk takes. */
const EXTENSION_LENGTH = 40;

/** Stem and extension. Some mail programs send names that are an extension alone. */
function split(name: string): [stem: string, extension: string] {
  const dot = name.trimEnd().lastIndexOf('.');
  if (dot < 0) return [name, ''];
  const extension = safeSegment(name.slice(dot, dot + EXTENSION_LENGTH));
  return [name.slice(0, dot), extension.length > 1 ? extension : ''];
}
