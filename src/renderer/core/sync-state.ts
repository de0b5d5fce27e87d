// What the page last heard from the host about syncing. The sync engine writes it, the notice of a lost access that loss, and
// `sharing/author` whether a phone leads; everybody may read it.

import type { RelayStatus } from '../../shared/bridge/relay-account';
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

/** As the host tells it; until it has, only these three are known. */
export type RelayState = Pick<RelayStatus, 'paired' | 'url' | 'account'> & Partial<RelayStatus>;

export const _sync: SyncState = {
  mode: 'relay',
  folder: { paired: false, folder: '' },
  relay: { paired: false, url: '', account: '' },
};

export function activeTransport(): 'relay' | 'folder' | null {
  if (_sync.relay.paired) return 'relay';
  return _sync.folder.paired && _sync.folder.folder ? 'folder' : null;
}
