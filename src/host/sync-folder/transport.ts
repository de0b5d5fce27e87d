// Two computers in step through a folder that a cloud drive copies between them. Each writes an outbox, sealed under the
// family key, and reads the others': one file, and beside it one for each photo once there are many.

import { createHash, createHmac } from 'node:crypto';
import { existsSync, readdirSync, rmSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as othersTurn } from 'node:timers/promises';
import type { sync } from '../../shared/bridge/sync';
import type { Handlers } from '../../shared/bridge/table';
import type { Failure, Result } from '../../shared/result';
import { carriedSize } from '../archive/carried';
import { holds } from '../archive/twins';
import { _atomicWriteSync } from '../core/atomic-write';
import { _decBlob, _encBlob } from '../core/envelope';
import { inWords } from '../core/failures';
import type { Host } from '../core/host';
import { quietly } from '../core/quietly';
import { hasRoomFor } from '../core/room';
import type { Vault } from '../core/vault';
import {
  _packForSync,
  _photoFile,
  _unpackItem,
  rememberFiled,
  type DeletedMoments,
  type MediaStore,
  type SyncItem,
} from '../sync/packing';
import { acceptPairingCode, generatePairingCode } from '../sync/pairing';
import type { SyncMetaFile } from '../sync/sync-meta';
import { keepRead, readBefore, type ReadFile } from './read-files';

export interface FolderSyncOptions extends Pick<Host, 'dataDir' | 'log' | 'now'> {
  vault: Vault;
  meta: SyncMetaFile;
  media: MediaStore;
  deletedMoments?: DeletedMoments;
  hasRoom?: typeof hasRoomFor;
  /** Null when the parent closed the chooser. */
  pickFolder(message: string): Promise<string | null>;
}

/**
 * Up to this many bytes of photos lie in one file with the words, and the drive copies all of it whenever a word has changed.
 * Beyond that each photo has a file of its own.
 */
const PHOTOS_WITH_WORDS = 20_000_000;
/** How many of these are written before the page says anew what may leave: a parent may have hidden some of the others. */
const PHOTOS_AT_ONCE = 50;
/** How many items are looked at before the page's other requests have their turn. */
const STEP = 250;
/** The photos of some years come in portions, so that what has come shows and what changes here goes out. */
const PORTION_MS = 20_000;
/** A photo is text within sealed text there. */
const AS_SEALED = 1.8;
const NO_ROOM =
  'There is too little room on the disk where it lies: photos wait until you have deleted something large.';

interface Told {
  item: object;
  /** Of its photo, in bytes. */
  size: number;
  /** Another one after every change of it. */
  mark: string;
}

export function syncChannels(options: FolderSyncOptions): Handlers<typeof sync> {
  const { dataDir, log, now, vault, meta, deletedMoments = () => ({}), hasRoom = hasRoomFor } = options;
  const media = rememberFiled(options.media);
  /** Where the photos of each moment lie that this computer tells of: they come back with what the others tell. */
  const ownPhotos = new Map<unknown, unknown[]>();
  // A pass comes every half minute and an outbox can be huge. One that would say the same again is neither written, which
  // would keep the cloud drive busy for good, nor read.
  let written = '';
  let read: { key: Uint8Array; files: Map<string, ReadFile> } | null = null;

  async function push(events: readonly object[]): Promise<Result<{ count: number; isMore?: boolean }>> {
    const key = vault._syncKey();
    if (!key) return failed('Not paired');
    const { folder } = meta._syncMeta();
    if (!folder) return failed('No sync folder');
    if (!existsSync(folder)) return failed('Sync folder not found (is it still syncing?)');
    const told = await lookAt(events, key);
    const isMuch = told.reduce((sum, { size }) => sum + size, 0) > PHOTOS_WITH_WORDS;
    const isApart = ({ size }: Told) => isMuch && size > 0;
    const own = outboxOf(meta._deviceId());

    // Each is called by what is in it, and so never written twice. The names come behind that of the words, which are read first.
    const photos = new Map(told.filter(isApart).map((each) => [`${own}_${each.mark}.khbox`, each]));
    // What was hidden or deleted goes first: on a full disk that makes the room for the rest.
    const isLeft = (name: string) => name.startsWith(own) && name !== `${own}.khbox` && !photos.has(name);
    for (const name of readdirSync(folder).filter(isLeft)) quietly(() => rmSync(join(folder, name)));

    const words = told.filter((each) => !isApart(each));
    const marks = words.map(({ mark }) => mark).join();
    const content = createHmac('sha256', key).update(marks).digest('hex');
    const outbox = join(folder, `${own}.khbox`);
    if (written !== `${content} ${markOf(outbox)}`) {
      write(outbox, words, key);
      written = `${content} ${markOf(outbox)}`;
    }

    let problem = '';
    const unwritten = [...photos].filter(([name]) => !existsSync(join(folder, name)));
    for (const [name, photo] of unwritten.slice(0, PHOTOS_AT_ONCE)) {
      if (!(await hasRoom(folder, photo.size * AS_SEALED))) return failed(NO_ROOM);
      try {
        write(join(folder, name), [photo], key);
      } catch (error) {
        // One that can't be written keeps none of the others from it.
        problem ||= inWords(error);
      }
      await othersTurn();
    }
    if (problem) return failed(problem);
    meta.noteTime('lastPush');
    const isMore = unwritten.length > PHOTOS_AT_ONCE;
    return { ok: true, count: events.length, ...(isMore && { isMore }) };
  }

  async function lookAt(events: readonly object[], key: Uint8Array): Promise<Told[]> {
    const told: Told[] = [];
    for (const item of events) {
      const { kind, id, photo: path, origPhoto } = item as SyncItem;
      if (!kind) ownPhotos.set(id, [path, origPhoto]);
      const photo = _photoFile({ photo: path }, dataDir);
      const size = (photo?.size ?? 0) + carriedSize(item);
      const mark = createHmac('sha256', key).update(JSON.stringify([item, photo]));
      told.push({ item, size, mark: mark.digest('hex') });
      if (told.length % STEP === 0) await othersTurn();
    }
    return told;
  }

  function write(file: string, told: readonly Told[], key: Uint8Array): void {
    const items = told.map(({ item }) => item);
    const payload = { deviceId: meta._deviceId(), updatedAt: now(), events: _packForSync(items, dataDir) };
    _atomicWriteSync(file, JSON.stringify(_encBlob(JSON.stringify(payload), key)));
  }

  async function pull(seen: readonly string[]) {
    const key = vault._syncKey();
    if (!key) return failed('Not paired');
    const { folder } = meta._syncMeta();
    if (!folder || !existsSync(folder)) return failed('Sync folder not found');
    const own = outboxOf(meta._deviceId());
    // Words first: photos can take long.
    const others = readdirSync(folder)
      .filter((name) => /^outbox-.+\.khbox$/.test(name) && !name.startsWith(own))
      .toSorted((a, b) => Number(isOfPhoto(a)) - Number(isOfPhoto(b)));
    if (!read || !key.equals(read.key)) read = { key, files: readBefore(dataDir, key) };
    const { files } = read;

    const isSeen = new Set(seen);
    const shared: SyncItem[][] = [];
    const marks: string[] = [];
    const began = now();
    let isMore = false;
    let hasNewPhotos = false;
    for (const name of others) {
      const file = join(folder, name);
      // That of a photo is called by what is in it.
      const mark = createHash('sha256')
        .update(key)
        .update(isOfPhoto(name) ? name : `${name} ${markOf(file)}`)
        .digest('hex');
      const known = files.get(name);
      if (known?.mark === mark) {
        if (!known.items) continue;
        marks.push(mark);
        if (!isSeen.has(mark)) shared.push(known.items);
        continue;
      }
      isMore ||= now() - began > PORTION_MS;
      if (isMore) continue;
      if (isOfPhoto(name) && !(await hasRoom(dataDir))) continue;
      const text = await readFile(file, 'latin1').catch(() => null);
      if (text === null) continue;
      const envelope = parsed(text);
      if (envelope === undefined) {
        if (!isOfPhoto(name)) files.set(name, { mark });
        continue;
      }
      const sent = openOutbox(envelope, key);
      if (!sent) {
        files.set(name, { mark, items: null });
        continue;
      }
      const items = await unpack(sent);
      if (items.length === sent.length) {
        files.set(name, { mark, items });
        marks.push(mark);
        hasNewPhotos ||= isOfPhoto(name);
      }
      shared.push(items);
    }
    const isThere = new Set(others);
    for (const name of files.keys()) if (!isThere.has(name)) files.delete(name);
    if (hasNewPhotos) keepRead(files, dataDir, key);
    meta.noteTime('lastPull');
    const held = others.map((name) => files.get(name)?.items);
    return {
      ok: true as const,
      events: shared.flat(),
      peers: others.length,
      undecryptable: held.filter((items) => items === null).length,
      marks,
      isAlone: held.every((items) => items === null || items?.length === 0),
      ...(isMore && { isMore }),
    };
  }

  /** An item whose photo the disk refuses stays out: once the page knows its id, the photo would never come again. */
  async function unpack(items: unknown[]): Promise<SyncItem[]> {
    const unpacked: SyncItem[] = [];
    const deleted = deletedMoments();
    for (const item of items) {
      if (typeof item !== 'object' || item === null) continue;
      // The family's next records need what room there is.
      if ('_photo' in item && !(await hasRoom(dataDir))) continue;
      try {
        unpacked.push(await _unpackItem(item as SyncItem, storeFor(item as SyncItem), now, deleted));
      } catch (error) {
        log('sync', error);
      }
    }
    return unpacked;
  }

  /** What this moment has here already isn't filed once more, wherever it lies and whatever the others call it. */
  function storeFor({ id, eventId }: SyncItem): MediaStore {
    const own = ownPhotos.get(eventId ?? id) ?? [];
    const isHeld = (photo: unknown, bytes: Uint8Array): photo is string =>
      holds(_photoFile({ photo }, dataDir)?.path ?? '', bytes);
    return {
      ...media,
      findTwin: (kind, bytes, name) =>
        own.find((photo) => isHeld(photo, bytes)) ?? media.findTwin(kind, bytes, name),
    };
  }

  async function pickFolder(): Promise<Result<{ folder: string }>> {
    const folder = await options.pickFolder(
      'Choose a folder you BOTH sync (e.g. inside iCloud Drive or Dropbox)',
    );
    if (!folder) return { ok: false, canceled: true };
    if (!meta.updateSyncMeta((record) => void (record.folder = folder)))
      return failed("The folder couldn't be saved. Is the disk full?");
    return { ok: true, folder };
  }

  /** Every request that reads the family key gives the keystore its time first. */
  async function answer<T extends object>(act: () => Result<T> | Promise<Result<T>>): Promise<Result<T>> {
    try {
      await vault.opened();
      return await act();
    } catch (error) {
      return failed(inWords(error));
    }
  }

  return {
    'sync:status': async () => {
      await vault.opened();
      const deviceId = meta._deviceId();
      const { folder = '', lastPush = null, lastPull = null } = meta._syncMeta();
      return { ok: true, paired: vault._syncKey() !== null, deviceId, folder, lastPush, lastPull };
    },
    'sync:pair-generate': () => answer(() => generatePairingCode(vault, meta)),
    'sync:pair-accept': ({ code }) => answer(() => acceptPairingCode(code ?? '', vault, meta)),
    'sync:unpair': () => {
      vault.deleteSecret('sync-key');
      return { ok: true };
    },
    'sync:pick-folder': () => answer(pickFolder),
    'sync:push': ({ events }) => answer(() => push(events ?? [])),
    'sync:pull': (asked) => answer(() => pull(asked?.seen ?? [])),
  };
}

function outboxOf(deviceId: string): string {
  return `outbox-${deviceId}`;
}

function isOfPhoto(name: string): boolean {
  return /_[0-9a-f]{64}\.khbox$/.test(name);
}

/** Changes with every write of the file. */
function markOf(file: string): string {
  const found = statSync(file, { throwIfNoEntry: false });
  return found ? `${found.size} ${found.mtimeMs} ${found.ino}` : 'none';
}

/** Undefined for what isn't JSON: the drive may still be bringing the file. An envelope is plain ASCII. */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Null when the family key doesn't open it. */
function openOutbox(envelope: unknown, key: Uint8Array): unknown[] | null {
  try {
    const { events } = JSON.parse(_decBlob(envelope, key)) as { events?: unknown };
    return Array.isArray(events) ? events : [];
  } catch {
    return null;
  }
}

function failed(error: string): Failure {
  return { ok: false, error };
}
