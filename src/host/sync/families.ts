// One family at a time lives in the data folder. Whoever takes this computer into another one leaves the first whole below
// `families`, with its photos and its keys, and finds it again as it was on coming home. Nothing of either can reach the
// other: what isn't in the data folder is neither shown nor sent. Backups hold all of them.

import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Leaves, LeftFamily } from '../../shared/bridge/relay-account';
import type { Config } from '../../shared/document/index';
import { asText, type Fields } from '../../shared/ops-reducer/foreign';
import type { Shell } from '../../shell/index';
import type { Host } from '../core/host';
import { ensureDataDir, keyToFile } from '../core/store';
import { createVault, type Vault } from '../core/vault';
import { moveAtNextStart } from './change-family';
import { accountIn, accountOf, FAMILIES, familyFolder, familyIn, readJson } from './family-folders';
import { createSyncMeta, type SyncMeta, type SyncMetaFile } from './sync-meta';

/** What lets a computer into a family's account. It lies in that family's own folder. */
export interface Place {
  vault: Vault;
  meta: SyncMetaFile;
}

export interface Joining {
  account: string;
  /** The children that the invite or code names. */
  kids: readonly { id?: unknown; name?: unknown }[];
  archiveOnly?: boolean;
  /** Whether what is here makes way, as the parent said; undefined before they were asked. */
  leaves?: Leaves | undefined;
}

export interface Families {
  /** The account that the records here belong to: the one in use, or the last one. Blank when there was none. */
  ownAccount(): string;
  /** Whether that family is here, open or left, as its admin has it, with all that is kept from the other parent. */
  isAdmins(account: string): boolean;
  /**
   * Whether the account is that of the family whose records are here. Parents who have parted have the same children, and so
   * has who starts anew on her own phone: only the parent can tell.
   */
  whose(joining: Joining): 'own' | 'other' | 'unsure';
  /** Where the parent's own family was left, if it has one of these children and this computer is with somebody else's. */
  home(kids: Joining['kids']): string | undefined;
  /** Where that account's family was left, or will lie: under its name, unless it has followed to that account. */
  leftAt(account: string): string;
  /** The place of a family that lies there, whose folder is made when there is none. */
  placeOf(account: string): Promise<Place>;
  /** Those that were left here. */
  left(): LeftFamily[];
  /** From the next start on that account's family has the data folder. Throws when the disk refuses. */
  moveTo(account: string): void;
}

export function createFamilies(
  host: Pick<Host, 'dataDir' | 'log' | 'now'> & { keystore: Shell['keystore'] },
  meta: SyncMetaFile,
): Families {
  const { dataDir } = host;
  const config = (folder = dataDir) => (readJson(keyToFile(folder, 'config')) ?? {}) as Config;
  const ownAccount = () => accountIn(dataDir);
  const metaIn = (folder: string) => readJson(keyToFile(folder, 'sync-meta')) as SyncMeta | null;
  const isVisit = (folder: string) => !!metaIn(folder)?.visiting;
  const at = (account: string) => familyFolder(dataDir, account);
  const childrenIn = (folder: string) =>
    [readJson(keyToFile(folder, 'family'))].flat().flatMap((child) => (child as Fields | null)?.['id'] ?? []);
  const hasOneOf = (kids: Joining['kids'], folder: string) => {
    const known = childrenIn(folder);
    return kids.some(({ id }) => !!id && known.includes(id));
  };
  /**
   * Whoever has lost the phone that led the family types the children in again on the next one, where each gets another id. An
   * archive computer can only follow; any other of hers lets that phone in itself.
   */
  const mayBeAnew = (kids: Joining['kids']) => {
    const family = config().archiveMachine ? familyIn(dataDir) : null;
    const names = family?.own ? family.children.map(plain) : [];
    return kids.some(({ name }) => names.includes(plain(name)));
  };

  function left(): LeftFamily[] {
    const place = join(dataDir, FAMILIES);
    if (!existsSync(place)) return [];
    return readdirSync(place).flatMap((name) => {
      const folder = join(place, name);
      const account = accountOf(name);
      // Whatever else lies there, brought by a backup for instance, can't be returned to.
      const family = folder === at(account) && familyIn(folder);
      return family ? [{ account, ...family }] : [];
    });
  }

  /** Her own, if it is so: never a family that she was with, nor an account of her own that was taken for one. */
  const leftHome = (isIt: (folder: string) => boolean) =>
    left().find(({ account }) => !isVisit(at(account)) && isIt(at(account)))?.account;
  const leftAt = (account: string) => leftHome((folder) => accountIn(folder) === account) ?? account;
  const home = (kids: Joining['kids']) =>
    isVisit(dataDir) ? leftHome((folder) => hasOneOf(kids, folder)) : undefined;

  return {
    ownAccount,

    isAdmins(account) {
      const folder = account === ownAccount() ? dataDir : at(leftAt(account));
      const { setupComplete, isCoParent } = config(folder);
      // One that keeps the archive may be the other parent's, too.
      const hasJoined = isCoParent || metaIn(folder)?.joinedViaInvite;
      return setupComplete === true && !hasJoined;
    },

    whose({ account, kids, archiveOnly, leaves }) {
      // Where the settings are damaged, the children tell that a family is here.
      const isNew = config().setupComplete !== true && !childrenIn(dataDir).length;
      if (isNew || account === ownAccount()) return 'own';
      const there = at(leftAt(account));
      // From a visit the way leads home. At home a parent may have called her own new account somebody else's by mistake.
      const mayBeMistaken = isVisit(there) && !isVisit(dataDir);
      if (existsSync(keyToFile(there, 'config')) && !mayBeMistaken) return 'other';
      if (!hasOneOf(kids, dataDir) && !home(kids) && !mayBeAnew(kids)) return 'other';
      if (leaves === undefined || (leaves === 'unless-archive' && archiveOnly)) return 'unsure';
      return leaves ? 'other' : 'own';
    },

    home,
    leftAt,

    async placeOf(account) {
      const there = { ...host, dataDir: at(account) };
      ensureDataDir(there.dataDir);
      const place = { vault: createVault(there), meta: createSyncMeta(there) };
      await place.vault.unlock(true);
      const deviceId = meta._deviceId();
      if (!place.meta.updateSyncMeta((record) => void (record.deviceId ??= deviceId)))
        throw new Error('This computer couldn’t save that. Check that its disk isn’t full.');
      return place;
    },

    left,

    moveTo(account) {
      moveAtNextStart(dataDir, account);
    },
  };
}

function plain(value: unknown): string {
  return asText(value).trim().toLowerCase();
}
