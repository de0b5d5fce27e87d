import type { Milliseconds } from '../document';
import type { Failure } from '../result';
import type { LeftFamily } from './relay-account';
import { area, event, request } from './table';

/** How the photos are laid out by date: under a second name, as second copies, or not at all. */
export type ReadableMode = 'link' | 'copy' | 'off';

export interface BackupProgress {
  phase: 'copy' | 'readable' | 'verify';
  done: number;
  total: number;
  /** Of the copy of the data folder. */
  bytes: number;
  totalBytes: number;
  mode?: 'link' | 'copy';
}

export interface FinishedBackup {
  ok: true;
  dest: string;
  files: number;
  bytes: number;
  /** What macOS had put beside the files, and was removed. */
  sidecars: number;
  external: boolean;
  /** "page": the drive allowed no tree, and the page alone puts the photos in order. */
  readable: ReadableMode | 'page';
  readableFiles: number;
  /** The code with which the drive refused the tree, and the mode that was given up for it; else empty. */
  readableWhy: string;
  fellBackFrom: ReadableMode | '';
  media: number;
  captions: number;
  undated: number;
  duplicates: number;
  missing: number;
  skipped: number;
  /** True only when every copy was read back from the drive and is what this computer holds. */
  verified: boolean;
  priorBackups: number;
}

export interface FailedBackup extends Failure {
  code?: string;
  priorBackups?: number;
  priorBytes?: number;
  /** Part of a backup stands at `dest`, marked as unfinished. */
  incomplete?: boolean;
  dest?: string;
  files?: number;
  expected?: number;
  bytes?: number;
  kept?: string;
}

export type BackupResult = FinishedBackup | FailedBackup;

export type RestoreResult =
  | {
      ok: true;
      files: number;
      skipped: number;
      /** Links to files outside the folder that was chosen. */
      leftOut: number;
      /** Whether this computer stays connected to its relay account, and if not, why. */
      credentials: 'kept' | 'different-account' | 'unpaired';
    }
  /** `needsConfirm`: the backup didn't finish; `error` says what restoring it would mean. */
  | (Failure & { needsConfirm?: 'incomplete' });

/** The family's data as it was before a restore took its place. */
export interface SetAside {
  at: Milliseconds;
  path: string;
  /** Whose it is: the family that was open, and those that had been left for it. */
  families: Omit<LeftFamily, 'account'>[];
}

/** A place that can take a backup. */
export interface BackupDestination {
  kind: 'external' | 'cloud' | 'local';
  path: string;
  name: string;
  icon: string;
  /** What kind of home it is for a backup. */
  why: string;
  /** Bytes; none for a cloud, whose room this computer doesn't know. */
  free?: number;
}

export interface BackupDestinations {
  ok: true;
  /** The safest first. */
  destinations: BackupDestination[];
  archiveBytes: number;
}

export interface BackupArea {
  destinations(): Promise<BackupDestinations>;
  /** Asks for a folder when no `dest` is given. */
  run(options?: { dest?: string; readable?: ReadableMode }): Promise<BackupResult>;
  /** Asks for the backup. The app restarts shortly after it has answered that all is restored. */
  restore(options?: { acceptIncomplete?: boolean }): Promise<RestoreResult>;
  /** What restores have set aside on this computer, the latest first. */
  setAside(): Promise<SetAside[]>;
  /** Brings one of them back in place of what is here, which is set aside in turn. The app restarts as after a restore. */
  takeBack(path: string): Promise<RestoreResult>;
  /** Shows a backup, or what was set aside, in the file manager. */
  reveal(dir: string): Promise<boolean>;
  onProgress(callback: (progress: BackupProgress) => void): void;
}

export const backup = area<BackupArea>()({
  destinations: request('backup:destinations'),
  run: request('backup:run'),
  restore: request('backup:restore'),
  setAside: request('backup:set-aside'),
  takeBack: request('backup:take-back'),
  reveal: request('backup:reveal'),
  onProgress: event('backup:progress'),
});
