// What this computer knows of its place in the family's sync: one small record that the shared folder and the relay
// client both write, each only its own fields.

import { randomBytes } from 'node:crypto';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { Settling } from '../../shared/bridge/relay-account';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { _quarantine, readText, type SetAside } from '../core/private-file';
import { ensureDataDir } from '../core/store';

export interface SyncMeta {
  /** 12 lower-case hex digits, kept until this computer takes the place of another one. */
  deviceId?: string;
  /** The computer in whose place this one came: out of its backup, or from home to a family that was visited by mistake. */
  replaces?: string;

  /** The shared folder and the ISO times of the last push and pull through it. */
  folder?: string;
  lastPush?: string;
  lastPull?: string;

  /** The relay account: its address without a slash at the end, and its id. */
  relayUrl?: string;
  relayAccount?: string;
  /** Keys of what was sent or received, oldest first. */
  relayPushed?: string[];
  relayLastPush?: string;
  relayLastPull?: string;
  /** ISO time at which this computer was judged locked out. */
  relayAuthLost?: string;
  joinedViaInvite?: boolean;
  /** What the inviter granted; only the page reads into it. */
  coParentAccess?: object;
  /** Whether this computer holds the co-parent's secret; absent on computers that joined before this was kept. */
  coParentDevice?: boolean;
  archiveOnly?: boolean;
  /**
   * The stamp under which this computer handed the family over to the phones; of one that joined as their archive, until when it
   * had told them everything.
   */
  flippedAt?: string | number;
  /** The same while it isn't known whether the phones have it. */
  flipping?: string | number;
  /** The last projection of the phones that the page has taken in. */
  hubSnapTag?: string;

  /** What it still has to read of the post of this parent's other computers, since it joined; true before it has looked. */
  inherits?: true | Listed[];
  /** This computer came here from another family, and may be an archive of this one: that doesn't make it the parent's own. */
  visiting?: true;
  /** How this computer came into its account, for the page to settle in by. */
  arrival?: Arrival;
  /** The relay hasn't heard yet that this computer is in the account, nor which invite is spent. */
  unannounced?: { invite?: { url: string; id: string } };
  /** The account was deleted from here: nobody took this computer's access away. */
  deletion?: Asked;
  /** A new access code was asked for. `isLost`: the relay made one, and no device has it. */
  newCode?: Asked & { isLost?: true };
}

/** A sealed blob as the relay lists it. */
export interface Listed {
  id: string;
  /** Absent on blobs from before the relay knew roles. */
  role?: string;
}

/** What a parent asked of the account from here and the relay may have done, though its answer never came. */
export interface Asked {
  account: string;
  /** Milliseconds; 0 once it is known to be done. */
  at: number;
}

export interface Arrival extends Settling {
  /** The parents' sides are still to be changed in the records, or only to be put in place. */
  sides?: 'due' | 'written' | undefined;
}

type PassTime = 'lastPush' | 'lastPull' | 'relayLastPush' | 'relayLastPull';

const HOUR = 3_600_000;

export interface SyncMetaFile {
  /** As it stands on disk; empty when there is none or it can't be read. */
  _syncMeta(): Readonly<SyncMeta>;
  /**
   * Applies a change to the record as it stands on disk at that moment. False when it isn't on disk: whoever tells a
   * parent that something is done must look.
   */
  updateSyncMeta(change: (meta: SyncMeta) => void): boolean;
  /**
   * It is now that this was done. A pass that brings nothing writes no megabytes for that: the time goes on disk with the next
   * change, or after an hour.
   */
  noteTime(name: PassTime): void;
  _deviceId(): string;
}

export function createSyncMeta(host: Pick<Host, 'dataDir'> & SetAside): SyncMetaFile {
  const { dataDir, log, now } = host;
  const file = join(dataDir, 'sync-meta.json');
  let minted = '';
  /** Every call to the relay looks into the record, which can be megabytes long: it is parsed once for each change. */
  let latest: { stamp: string; record: SyncMeta } | null = null;
  let unwritten: Pick<SyncMeta, PassTime> = {};

  /** Throws when a record is there that can neither be read nor set aside; nothing may be written then. */
  function read(): SyncMeta {
    const text = readText(file);
    if (text === null) return {};
    const found = parse(text);
    if (!found) _quarantine(file, 'it is damaged', host);
    return found ?? {};
  }

  function _syncMeta(): SyncMeta {
    try {
      const stamp = stampOf(file);
      if (latest?.stamp !== stamp) latest = { stamp, record: read() };
      return { ...latest.record, ...unwritten };
    } catch (error) {
      log('sync', error);
      return {};
    }
  }

  function updateSyncMeta(change: (meta: SyncMeta) => void): boolean {
    try {
      const meta = { ...read(), ...unwritten };
      change(meta);
      ensureDataDir(dataDir);
      latest = null;
      _atomicWriteSync(file, JSON.stringify(meta, null, 2));
      unwritten = {};
      return true;
    } catch (error) {
      log('sync', error);
      return false;
    }
  }

  function noteTime(name: PassTime): void {
    _syncMeta();
    const time = now();
    const written = Date.parse(latest?.record[name] ?? '') || 0;
    unwritten = { ...unwritten, [name]: new Date(time).toISOString() };
    if (Math.abs(time - written) >= HOUR) updateSyncMeta(() => undefined);
  }

  function _deviceId(): string {
    const known = _syncMeta().deviceId;
    if (known) return known;
    // Held as well, so that it stays the same for as long as the disk refuses it.
    minted ||= newDeviceId();
    updateSyncMeta((meta) => void (meta.deviceId = minted));
    return minted;
  }

  return { _syncMeta, updateSyncMeta, noteTime, _deviceId };
}

export function newDeviceId(): string {
  return randomBytes(6).toString('hex');
}

/** Another one after every write; empty while there is no file. */
function stampOf(file: string): string {
  const found = statSync(file, { bigint: true, throwIfNoEntry: false });
  return found ? `${found.ino} ${found.mtimeNs} ${found.size}` : '';
}

function parse(text: string): SyncMeta | null {
  try {
    const found: unknown = JSON.parse(text);
    return typeof found === 'object' && !Array.isArray(found) ? found : null;
  } catch {
    return null;
  }
}
