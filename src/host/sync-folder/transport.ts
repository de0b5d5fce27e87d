// Two computers in step through a folder that a cloud drive copies between them. Each writes one outbox file, sealed
// under the family key, and reads the others'.

import { createHash } from 'node:crypto';
import { existsSync, readdirSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as othersTurn } from 'node:timers/promises';
import type { sync } from '../../shared/bridge/sync';
import type { Handlers } from '../../shared/bridge/table';
import { sizeOfCarried } from '../../shared/document/carried';
import { eachFile, FILES } from '../../shared/document/files';
import type { Failure, Result } from '../../shared/result';
import { _atomicWriteSync } from '../core/atomic-write';
import { _decBlob, _encBlob } from '../core/envelope';
import type { Host } from '../core/host';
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

export interface FolderSyncOptions extends Pick<Host, 'dataDir' | 'log' | 'now'> {
  vault: Vault;
  meta: SyncMetaFile;
  media: MediaStore;
  deletedMoments?: DeletedMoments;
  /** Null when the parent closed the chooser. */
  pickFolder(message: string): Promise<string | null>;
}

/**
 * Photos lie in the outbox as text within sealed text, and a text can't be longer than half a gigabyte. This many bytes
 * of photos come out just below that.
 */
const PHOTOS_MAX = 300_000_000;
/** So many items are looked at before the page's other requests have their turn. */
const STEP = 250;
const TOO_MUCH = 'Your photos have become too many for a shared folder. Use "Sync anywhere" instead.';

export function syncChannels(options: FolderSyncOptions): Handlers<typeof sync> {
  const { dataDir, log, now, vault, meta, deletedMoments = () => ({}) } = options;
  const media = rememberFiled(options.media);
  // A pass comes every half minute and an outbox can be huge. One that would say the same again is neither written, which
  // would keep the cloud drive busy for good, nor read.
  let written = '';
  /** Null for what this key doesn't open, and nothing for half a file: the drive is still copying it, and changes it again. */
  const read = new Map<string, { mark: string; items?: SyncItem[] | null }>();

  async function push(events: readonly object[]): Promise<Result<{ count: number }>> {
    const key = vault._syncKey();
    if (!key) return failed('Not paired');
    const { folder } = meta._syncMeta();
    if (!folder) return failed('No sync folder');
    if (!existsSync(folder)) return failed('Sync folder not found (is it still syncing?)');
    const mark = createHash('sha256').update(key);
    let size = 0;
    for (let at = 0; at < events.length; at += STEP) {
      const some = events.slice(at, at + STEP);
      const photos = some.map((item) => _photoFile({ ...item }, dataDir));
      for (const photo of photos) size += photo?.size ?? 0;
      for (const item of some) eachFile(FILES.op, item, (path) => void (size += sizeOfCarried(path)));
      mark.update(JSON.stringify([some, photos]));
      await othersTurn();
    }
    if (size > PHOTOS_MAX) return failed(TOO_MUCH);

    const deviceId = meta._deviceId();
    const outbox = join(folder, outboxOf(deviceId));
    const content = mark.digest('hex');
    if (written !== `${content} ${markOf(outbox)}`) {
      const payload = { deviceId, updatedAt: now(), events: _packForSync(events, dataDir) };
      _atomicWriteSync(outbox, JSON.stringify(_encBlob(JSON.stringify(payload), key)));
      written = `${content} ${markOf(outbox)}`;
    }
    meta.noteTime('lastPush');
    return { ok: true, count: events.length };
  }

  async function pull(seen: readonly string[]) {
    const key = vault._syncKey();
    if (!key) return failed('Not paired');
    const { folder } = meta._syncMeta();
    if (!folder || !existsSync(folder)) return failed('Sync folder not found');
    const own = outboxOf(meta._deviceId());
    const others = readdirSync(folder).filter((name) => /^outbox-.+\.khbox$/.test(name) && name !== own);

    const shared: SyncItem[][] = [];
    const marks: string[] = [];
    let undecryptable = 0;
    for (const name of others) {
      const file = join(folder, name);
      const mark = createHash('sha256')
        .update(key)
        .update(`${name} ${markOf(file)}`)
        .digest('hex');
      const known = read.get(file);
      if (known?.mark === mark) {
        if (known.items === null) undecryptable++;
        if (!known.items) continue;
        marks.push(mark);
        if (!seen.includes(mark)) shared.push(known.items);
        continue;
      }
      const text = await readFile(file, 'latin1').catch(() => null);
      if (text === null) continue;
      const envelope = parsed(text);
      if (envelope === undefined) {
        read.set(file, { mark });
        continue;
      }
      const sent = openOutbox(envelope, key);
      if (!sent) {
        read.set(file, { mark, items: null });
        undecryptable++;
        continue;
      }
      const items = await unpack(sent);
      if (items.length === sent.length) {
        read.set(file, { mark, items });
        marks.push(mark);
      }
      shared.push(items);
    }
    meta.noteTime('lastPull');
    return { ok: true as const, events: shared.flat(), peers: others.length, undecryptable, marks };
  }

  /** An item whose photo the disk refuses stays out: once the page knows its id, the photo would never come again. */
  async function unpack(items: unknown[]): Promise<SyncItem[]> {
    const unpacked: SyncItem[] = [];
    const deleted = deletedMoments();
    for (const item of items) {
      if (typeof item !== 'object' || item === null) continue;
      try {
        unpacked.push(await _unpackItem(item as SyncItem, media, now, deleted));
      } catch (error) {
        log('sync', error);
      }
    }
    return unpacked;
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
      const { code, message } = error as NodeJS.ErrnoException;
      return failed(
        code === 'ERR_STRING_TOO_LONG' || message === 'Invalid string length' ? TOO_MUCH : message,
      );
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
  return `outbox-${deviceId}.khbox`;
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
