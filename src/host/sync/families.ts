// One family at a time lives in the data folder. Whoever takes this computer into another one leaves the first whole below
// `families`, with its photos and its keys, and finds it again as it was on coming home. Nothing of either can reach the
// other: what isn't in the data folder is neither shown nor sent. Backups hold all of them.

import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { LeftFamily } from '../../shared/bridge/relay-account';
import type { Config } from '../../shared/document/index';
import { asText, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import type { Shell } from '../../shell/index';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { readText } from '../core/private-file';
import { ensureDataDir, keyToFile } from '../core/store';
import { createVault, type Vault } from '../core/vault';
import { createSyncMeta, type SyncMetaFile } from './sync-meta';

/** What lets a computer into a family's account. It lies in that family's own folder. */
export interface Place {
  vault: Vault;
  meta: SyncMetaFile;
}

export interface Joining {
  account: string;
  /** The children that the invite or code names. */
  kids: readonly { id?: unknown }[];
  archiveOnly?: boolean;
  /** The parent knows that another family's records make way. */
  leaves?: boolean;
}

export interface Families {
  /** The account that the records here belong to: the one in use, or the last one. Blank when there was none. */
  ownAccount(): string;
  /** Whether the records here are another family's than that of the account. */
  isOther(joining: Joining): boolean;
  /** The place of that account's family, whose folder is made when there is none. */
  placeOf(account: string): Promise<Place>;
  /** Those that were left here. */
  left(): LeftFamily[];
  /** From the next start on that account's family has the data folder. Throws when the disk refuses. */
  moveTo(account: string): void;
}

/** Below the data folder. */
export const FAMILIES = 'families';
/** What is large, says nothing of a family and serves each of them. */
const FOR_ALL = ['models', 'cloudflared', 'cloudflared.exe'];

export function createFamilies(
  host: Pick<Host, 'dataDir' | 'log' | 'now'> & { keystore: Shell['keystore'] },
  meta: SyncMetaFile,
): Families {
  const { dataDir } = host;
  const read = (key: string): unknown => readJson(keyToFile(dataDir, key));
  const config = () => (read('config') ?? {}) as Config;
  const ownAccount = () => meta._syncMeta().relayAccount || config().accountId || '';

  return {
    ownAccount,

    isOther({ account, kids, archiveOnly, leaves }) {
      if (config().setupComplete !== true || account === ownAccount()) return false;
      if (existsSync(join(familyFolder(dataDir, account), 'config.json'))) return true;
      const known = new Set([read('family')].flat().map((child) => (child as Fields | null)?.['id']));
      const isKnown = kids.some(({ id }) => !!id && known.has(id));
      // Two parents who have parted have the same children. An archive is only ever attached to the family of one's own.
      return !isKnown || (!!leaves && !archiveOnly);
    },

    async placeOf(account) {
      const there = { ...host, dataDir: familyFolder(dataDir, account) };
      ensureDataDir(there.dataDir);
      const place = { vault: createVault(there), meta: createSyncMeta(there) };
      await place.vault.unlock(true);
      const deviceId = meta._deviceId();
      if (!place.meta.updateSyncMeta((record) => void (record.deviceId ??= deviceId)))
        throw new Error('This computer couldn’t save that. Check that its disk isn’t full.');
      return place;
    },

    left() {
      const place = join(dataDir, FAMILIES);
      if (!existsSync(place)) return [];
      return readdirSync(place).flatMap((name) => {
        const account = decodeURIComponent(name);
        const folder = familyFolder(dataDir, account);
        if (!existsSync(join(folder, 'config.json'))) return [];
        const children = readJson(keyToFile(folder, 'family'));
        const names = (Array.isArray(children) ? children : [])
          .filter(isRecord)
          .map((child) => asText(child['name']));
        return [{ account, children: names.filter(Boolean) }];
      });
    },

    moveTo(account) {
      _atomicWriteSync(noteOf(dataDir), JSON.stringify({ from: ownAccount(), to: account }));
    },
  };
}

/** Null when there is none, or it is damaged. Throws when the disk doesn't give it. */
function readJson(file: string): unknown {
  const text = readText(file);
  try {
    return text === null ? null : (JSON.parse(text) as unknown);
  } catch {
    return null;
  }
}

/** Where a family lies, or will lie, that isn't the one in the data folder. */
function familyFolder(dataDir: string, account: string): string {
  // The account comes from outside, and must name no other place.
  return join(dataDir, FAMILIES, encodeURIComponent(account || 'unnamed').replaceAll('.', '%2E'));
}

/**
 * Lets the other family in, or ends what a power cut left half done. To be called before anything opens the data folder.
 * Throws when the disk refuses. Whichever family has the data folder then is whole, and the next start goes on from there.
 */
export function changeFamily(dataDir: string): void {
  const move = readNote(dataDir);
  if (!move) return;
  const leaving = `${dataDir}.leaving`;
  const isBegun = existsSync(leaving);
  if (!isBegun && !existsSync(dataDir)) return;
  if (isBegun || existsSync(familyFolder(dataDir, move.to))) {
    if (!isBegun) renameSync(dataDir, leaving);
    if (!existsSync(dataDir)) renameSync(familyFolder(leaving, move.to), dataDir);
    const [others, home] = [join(leaving, FAMILIES), join(dataDir, FAMILIES)];
    mkdirSync(home, { recursive: true });
    for (const name of FOR_ALL)
      if (existsSync(join(leaving, name)) && !existsSync(join(dataDir, name)))
        renameSync(join(leaving, name), join(dataDir, name));
    if (existsSync(others)) {
      for (const name of readdirSync(others)) renameSync(join(others, name), freePlace(join(home, name)));
      rmdirSync(others);
    }
    renameSync(leaving, freePlace(familyFolder(dataDir, move.from)));
  }
  rmSync(noteOf(dataDir), { force: true });
}

/**
 * After a restore: families that only the folder before this one knew stay on the computer. One that is in both stands as the
 * backup brought it.
 */
export function keepFamilies(before: string, dataDir: string): void {
  const [others, home] = [join(before, FAMILIES), join(dataDir, FAMILIES)];
  if (!existsSync(others)) return;
  const meta: unknown = JSON.parse(readText(join(dataDir, 'sync-meta.json')) ?? 'null');
  const here = familyFolder(dataDir, isRecord(meta) ? asText(meta['relayAccount']) : '');
  mkdirSync(home, { recursive: true });
  for (const name of readdirSync(others)) {
    const place = join(home, name);
    if (place !== here && !existsSync(place)) renameSync(join(others, name), place);
  }
}

/** Families without an account have no name of their own, and there may be two. */
function freePlace(folder: string): string {
  for (let more = 1; ; more++) {
    const place = more > 1 ? `${folder}-${more}` : folder;
    if (!existsSync(place)) return place;
  }
}

function noteOf(dataDir: string): string {
  return `${dataDir}.next-family.json`;
}

function readNote(dataDir: string): { from: string; to: string } | null {
  const note = readJson(noteOf(dataDir));
  return isRecord(note) ? { from: asText(note['from']), to: asText(note['to']) } : null;
}
