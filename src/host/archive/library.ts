// Brings the family's photo folder into the archive. Each photo gets a second name there, so that a library of many gigabytes
// isn't kept twice and yet stays when the old folder is tidied away. From another drive it's copied.

import { lstatSync, readFileSync, readlinkSync, symlinkSync, type Stats } from 'node:fs';
import { link as linkFile, lstat, readdir, readlink, realpath, stat } from 'node:fs/promises';
import { join, parse, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { archive } from '../../shared/bridge/archive';
import type { Handlers } from '../../shared/bridge/table';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { attempt } from '../core/failures';
import { hasRoomFor } from '../core/room';
import { createLibraryIndex, type LibraryIndex, type LibraryRow } from './library-index';
import type { Media } from './media';
import { extensionOf, IMAGE_EXTS } from './media-types';
import { freePath, isInside, storeWhole, type Places } from './places';
import { takenMs } from './taken-date';
import { _sha256File } from './twins';

export interface Library {
  /** Notes that a parent chose this folder in the picker. The page can have no other taken in. */
  rememberPhotoFolder(folder: string): void;
}

type LibraryHost = Pick<Host, 'dataDir' | 'userDataDir' | 'now' | 'log' | 'emit'>;

/** What tests replace. */
export interface Disk {
  /** Gives a file a second name. Rejects on another drive, and where the system refuses. */
  link?: (source: string, path: string) => Promise<void>;
  hasRoom?: typeof hasRoomFor;
}

interface Found {
  src: string;
  key: string;
}

const LEVELS = 6;
/** New photos a run; the next start goes on from there. */
const BATCH = 5000;
const SAVE_EVERY = 25;
/** Files are looked at together, because a sleeping or distant drive answers each of them slowly. */
const AT_ONCE = 64;

export function createLibrary(
  host: LibraryHost,
  places: Places,
  media: Pick<Media, 'copyIn'>,
  { link = linkFile, hasRoom = hasRoomFor }: Disk = {},
): { library: Library; channels: Handlers<typeof archive> } {
  const { dataDir, userDataDir, now, log, emit } = host;
  const chosenFile = join(userDataDir, 'photo-folders.json');
  const indexFile = createLibraryIndex(host);
  let isRunning = false;

  function chosenFolders(): string[] {
    try {
      const folders: unknown = JSON.parse(readFileSync(chosenFile, 'utf8'));
      return Array.isArray(folders) ? folders : [];
    } catch {
      return [];
    }
  }

  async function isPhotoFolder(folder: unknown): Promise<boolean> {
    if (typeof folder !== 'string' || !chosenFolders().includes(folder)) return false;
    return (await statOf(folder))?.isDirectory() ?? false;
  }

  async function indexFolder(folder: string, batchCap: number) {
    const index = indexFile.read();
    const { fresh, known } = await search(folder, index, batchCap);
    const taken = new Set(Object.values(index).map((row) => row?.dest));
    const counts = { total: known + fresh.length, copied: 0, skipped: known };
    const save = thrifty(() => indexFile.save(index), now);
    emit('archive:progress', { phase: 'start', total: counts.total });

    let failure: unknown = null;
    for (const [at, { src, key }] of fresh.entries()) {
      // The page's calls come between any two photos.
      await setImmediate();
      try {
        const row = await takeIn(src, taken);
        index[key] = row;
        taken.add(row.dest);
        if (!row.linked) counts.copied++;
      } catch (error) {
        failure ??= error;
      }
      if (at % SAVE_EVERY > 0) continue;
      save();
      emit('archive:progress', { phase: 'progress', done: known + at + 1, ...counts });
    }
    if (fresh.length) indexFile.save(index);
    if (failure) log('archive', failure);
    emit('archive:progress', { phase: 'done', ...counts });
    return { ...counts, archived: Object.keys(index).length };
  }

  /** The photos that the index lacks, up to `cap`, and how many it knew among those seen. */
  async function search(folder: string, index: LibraryIndex, cap: number) {
    const fresh: Found[] = [];
    let known = 0;
    for await (const group of photosBelow(folder)) {
      const stats = await Promise.all(group.map(statOf));
      for (const [at, src] of group.entries()) {
        const file = stats[at];
        if (!file?.isFile()) continue;
        const key = `${src}::${file.size}::${Math.round(file.mtimeMs)}`;
        if (Object.hasOwn(index, key)) known++;
        else if (fresh.push({ src, key }) >= cap) return { fresh, known };
      }
    }
    return { fresh, known };
  }

  /** Paths in listing order, in groups. The archive may lie below the chosen folder or around it, and isn't its own source. */
  async function* photosBelow(folder: string, level = 0): AsyncGenerator<string[]> {
    if (level > LEVELS || resolve(folder) === resolve(dataDir) || isInside(dataDir, folder)) return;
    let group: string[] = [];
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (entry.name.startsWith('.')) continue;
      const path = join(folder, entry.name);
      if (entry.isDirectory()) {
        yield group;
        group = [];
        yield* photosBelow(path, level + 1);
      } else if (IMAGE_EXTS.has(extensionOf(path)) && group.push(path) >= AT_ONCE) {
        yield group;
        group = [];
      }
    }
    yield group;
  }

  async function takeIn(src: string, taken: ReadonlySet<string>): Promise<LibraryRow> {
    const ts = takenMs(src, now);
    const folder = places.makeFolder('photos', 'imported', String(new Date(ts).getFullYear()));
    const { name, ext } = parse(src);
    const earlier = await findEarlier(src, join(folder, name), ext, taken);
    if (earlier) return { src, ts, ...earlier };

    const choosePath = () => freePath(folder, name, ext);
    const own = await keep(src, choosePath);
    if (own) return { src, dest: own, ts, linked: false };
    const dest = choosePath();
    symlinkSync(src, dest);
    return { src, dest, ts, linked: true };
  }

  /**
   * Puts the photo itself into the archive, and answers where. Null while a copy would take the room that the family needs:
   * the folder on another drive may be larger than this disk.
   */
  async function keep(src: string, choosePath: () => string): Promise<string | null> {
    // Of a link only the link would get the second name.
    const photo = await realpath(src);
    try {
      return await storeWhole(choosePath, (path) => link(photo, path));
    } catch {
      const { size } = await stat(photo);
      return (await hasRoom(dataDir, size)) ? media.copyIn(photo, choosePath) : null;
    }
  }

  /** What the archive only points to is lost with the old folder. The photo takes the link's place once it's there whole. */
  async function replaceLinks(): Promise<{ copied: number }> {
    const index = indexFile.read();
    const links = Object.values(index).filter((row) => row?.linked && places.insideData(row.dest));
    const save = thrifty(() => indexFile.save(index), now);
    if (links.length) emit('archive:progress', { phase: 'start', total: links.length });
    const counts = { total: links.length, copied: 0, skipped: 0 };
    for (const [at, row] of links.entries()) {
      await setImmediate();
      if (await isOwnNow(row.dest)) {
        row.linked = false;
        counts.copied++;
      }
      if (at % SAVE_EVERY > 0) continue;
      save();
      emit('archive:progress', { phase: 'progress', done: at + 1, ...counts });
    }
    if (counts.copied) indexFile.save(index);
    return counts;
  }

  /** False while the photo isn't there or there is no room for it. */
  async function isOwnNow(dest: string): Promise<boolean> {
    try {
      if (!(await lstat(dest)).isSymbolicLink()) return true;
      return (await keep(resolve(dest, '..', await readlink(dest)), () => dest)) !== null;
    } catch {
      return false;
    }
  }

  return {
    library: {
      rememberPhotoFolder(folder) {
        const others = chosenFolders().filter((each) => each !== folder);
        _atomicWriteSync(chosenFile, JSON.stringify([folder, ...others].slice(0, 20)));
      },
    },
    channels: {
      async 'archive:index-folder'({ folder, batchCap = BATCH }) {
        if (isRunning) return { ok: false, error: 'already running' };
        isRunning = true;
        try {
          // Also those of a folder that was chosen before this one.
          const replaced = await attempt(() => replaceLinks());
          if (!replaced.ok) return replaced;
          if (!(await isPhotoFolder(folder))) return { ok: false, error: 'folder missing' };
          return await attempt(() => indexFolder(folder, batchCap));
        } finally {
          isRunning = false;
        }
      },
      'archive:count': () =>
        attempt(() => {
          const rows = Object.values(indexFile.read());
          return { count: rows.length, linked: rows.filter((row) => row?.linked).length };
        }),
      'archive:list': ({ limit = 500 }) =>
        attempt(() => {
          const rows = Object.values(indexFile.read()).filter((row) => row?.dest);
          const newest = rows.toSorted((a, b) => (b.ts || 0) - (a.ts || 0)).slice(0, limit);
          return { photos: newest.map(({ dest, ts }) => ({ path: dest, ts })) };
        }),
    },
  };
}

/**
 * What an earlier run put there and had no time to write down. `start` is the path without extension and
 * number.
 */
async function findEarlier(
  src: string,
  start: string,
  extension: string,
  taken: ReadonlySet<string>,
): Promise<Pick<LibraryRow, 'dest' | 'linked'> | null> {
  for (let more = 0; ; more++) {
    const dest = `${start}${more ? `-${more}` : ''}${extension}`;
    if (taken.has(dest)) continue;
    const found = lstatSync(dest, { throwIfNoEntry: false });
    if (!found) return null;
    if (found.isSymbolicLink()) {
      if (readlinkSync(dest) === src) return { dest, linked: true };
    } else if (await isSameFile(dest, found, src)) return { dest, linked: false };
  }
}

async function isSameFile(dest: string, found: Stats, src: string): Promise<boolean> {
  const other = await statOf(src);
  if (!found.isFile() || other?.size !== found.size) return false;
  if (other.ino === found.ino && other.dev === found.dev) return true;
  return (await _sha256File(dest)) === (await _sha256File(src));
}

function statOf(path: string): Promise<Stats | null> {
  return stat(path).catch(() => null);
}

/** The index is written whole. With a large one that takes long, so it happens at most a tenth of the time. */
function thrifty(save: () => void, now: () => number): () => void {
  let nextAt = 0;
  return () => {
    const start = now();
    if (start < nextAt) return;
    save();
    nextAt = now() + 9 * (now() - start);
  };
}
