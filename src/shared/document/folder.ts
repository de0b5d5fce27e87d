import type { Milliseconds, Role } from './common';
import type { Moment } from './moment';

export interface Folder {
  /** `health`, `gallery`, `timeline`, `letters`, or the id that the folder's maker gave it. */
  id: string;
  name?: string;
  /** `custom`; a built-in folder's type is its id. */
  type?: string;
  /** One emoji. */
  icon?: string;
  /** ISO, on folders made here. */
  createdAt?: string;
  /** ISO, on folders that arrived from another device. */
  created_ts?: string;
  isSystem?: boolean;
  /** `gallery`: a collection of the drawings gallery, not a folder of its own in the tabs. */
  kind?: string;
  /** Set on a folder that the co-parent made. */
  _role?: Role;
  /** Written for the phones; this computer reads `folderReach` of the settings. */
  reach?: 'local';
}

/** `family`: both parents see the folder. Anything else: the admin only. */
export interface FolderVisibility {
  visibility?: 'family' | 'custom';
  /** Contacts who were named for an admin-only folder; nothing is sent to them. */
  parentIds?: string[];
}

/** An entry of the bin that the admin's hub keeps for thirty days. */
export type BinEntry =
  | { at?: Milliseconds; kind: 'moment'; ev: Moment }
  | { at?: Milliseconds; kind: 'folder'; folder: Folder; vis: FolderVisibility | null };
