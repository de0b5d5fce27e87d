// What the page last heard from the host about syncing. The sync engine writes it, the notice of a lost access that loss, and
// `sharing/author` whether a phone leads; everybody may read it.

import type { KeystoreTrouble } from '../../shared/bridge/secrets';
import type { Milliseconds } from '../../shared/document';

export interface SyncState {
  /** The pane that the sync sheet shows. */
  mode: 'relay' | 'folder';
  folder: { paired: boolean; folder: string; lastPull?: string | null };
  relay: RelayState;
  /** The account is about to change: what is here may be no business of the new one, and only the next page settles in. */
  isHeld?: boolean;
  /** The last pass could fetch nothing. */
  isMissing?: boolean;
  /** The disk refuses some of what has arrived. */
  isUnsaved?: boolean;
  /** Why the shared folder didn't take what is here; blank once it did. */
  unsent?: string;
  /** Nothing of another computer that this one can read lies in the shared folder. */
  isAlone?: boolean;
  /** Until when nothing was fetched for over a month: some of what phones sent then never comes here. 0 for none. */
  lostUntil?: Milliseconds;
  /** Whether `lostUntil` only says when this computer came out of a backup, after which some may be missing. */
  isLostSinceBackup?: boolean;
  /** The same where the other parent's weren't on either, which tell what is shared. */
  sharedLostUntil?: Milliseconds;
  /**
   * Some of what the family has sent may never come here: the relay let go of it while this computer was off, or it was sent before
   * this one joined, and no other computer tells it again.
   */
  mayLack?: boolean;
  /**
   * Whether a phone leads the family, as this computer read last. One that another of hers speaks for looks only while a computer
   * waits for its copy.
   */
  phoneLeads?: boolean;
}

export interface RelayState {
  paired: boolean;
  url: string;
  account: string;
  /** Why this computer can't open what let it into its family. */
  keystore?: KeystoreTrouble | null;
  /** A parent deleted the account from here. */
  deleted?: boolean;
  /** A new access code was made and reached no device. */
  codeLost?: boolean;
  /** ISO time since which the relay refuses this computer; null while all is well. */
  authLost?: string | null;
  /** Whether the relay can wake this computer. */
  realtime?: boolean;
  deviceId?: string;
  /** The computer out of whose backup this one came. */
  replaces?: string | null;
  defaultUrl?: string;
  coParent?: boolean;
  archiveOnly?: boolean;
  flippedAt?: string | number | null;
  lastPush?: string | null;
  lastPull?: string | null;
}

export const _sync: SyncState = {
  mode: 'relay',
  folder: { paired: false, folder: '' },
  relay: { paired: false, url: '', account: '' },
};

export function activeTransport(): 'relay' | 'folder' | null {
  if (_sync.relay.paired) return 'relay';
  return _sync.folder.paired && _sync.folder.folder ? 'folder' : null;
}
