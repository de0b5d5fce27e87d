import type { Failure } from '../result';
import { area, request } from './table';

/** "new": nothing goes before a parent presses Send. Only "running" and "interrupted" carry on by themselves. */
export type ImportRunState = 'new' | 'running' | 'paused' | 'interrupted' | 'held' | 'done';

/** Why an item, or a whole run, stays on this computer. */
export type HoldReason =
  | 'too-big'
  | 'no-poster'
  | 'over-cap'
  | `refused-${number}`
  | 'admin-only-folder'
  | 'existing-folder'
  | 'folder-not-on-phones'
  | 'moved-on-mac'
  | 'deleted-on-mac'
  | 'already-sent'
  | 'not-on-mac-timeline'
  | 'private'
  | 'file-missing'
  | 'too-large'
  | 'earlier-import-unmapped'
  /** In the journals of earlier versions. */
  | 'video-not-yet';

export type RunReason =
  | HoldReason
  /** An earlier import told the phones of the folder, and they don't show it yet. */
  | 'folder-coming'
  | 'interrupted'
  | 'paused'
  | 'plan-unreachable'
  | `plan-${number}`
  | 'error';

/** "custom": the admin only. */
export type FolderVis = 'family' | 'custom';

/** Whether the phones get the folder with this run, or have it already. */
export type FolderOrigin = 'new' | 'this-run' | 'earlier-run' | 'existing';

export interface ImportFolder {
  id: string;
  name: string;
  /** An import made it. */
  minted: boolean;
}

/** Storage that the relay keeps free for a run, in bytes. */
export interface Reservation {
  reserveId: string;
  expiresAt: number;
  cap: number;
  used: number;
  reserved: number;
  free: number;
  /** What was asked for, and when. */
  bytes: number;
  count: number;
  at: number;
}

/** Of clips, in bytes: from `warn` on they take a while to open on a phone, above `max` they stay here. */
export interface VideoLimits {
  warn: number;
  max: number;
}

export type HeldCounts = { [Reason in HoldReason | 'unknown']?: number };

export interface ImportRunFacts {
  runId: string;
  state: ImportRunState;
  reason: RunReason | null;
  folder: ImportFolder;
  /** As the latest run call found them. */
  folderVis: FolderVis | null;
  folderOrigin: FolderOrigin | null;
  createdAt: number;
  paused: boolean;
  /** A parent wants it to pause, and the item that is on its way goes first. Told of a single run only. */
  pausing?: boolean;
  plan: Reservation | null;
  /** What the relay wrote when it refused. */
  refusal: Record<string, unknown> | null;
  /** "media": on the relay, but the phones don't know of it yet. */
  counts: Record<'queued' | 'media' | 'sent' | 'held', number>;
  held: HeldCounts;
  /** How many may be tried again. */
  retryable: number;
  /** How many moments it has ever sent. */
  ledger: number;
  photos: number;
  videos: number;
  bigVideos: number;
  sentKinds: { photos: number; videos: number };
  bytes: { done: number; total: number };
  limits: VideoLimits;
  /** Objects on the relay whose moment was deleted before it was sent. */
  orphans: string[];
}

export type ImportRunSummary = { ok: true } & ImportRunFacts;

export type ImportRunAnswer =
  | ImportRunSummary
  /** It is under way already. */
  | { ok: true; busy: true; runId: string }
  | (Failure & { skipped?: 'not-archive' } & Partial<ImportRunFacts>);

export type StorageUsage = { ok: true; cap: number; used: number; reserved: number; free: number } | Failure;

/** What Send would do. Nothing was sent, reserved or written to find out. */
export interface ImportSize {
  ok: true;
  runId: string;
  /** To upload, and of how many items. */
  bytes: number;
  count: number;
  photos: number;
  videos: number;
  bigVideos: number;
  wouldHold: HeldCounts;
  folder: ImportFolder;
  folderVis: FolderVis;
  folderOrigin: FolderOrigin;
  /** Why the run couldn't go at all. */
  hold: HoldReason | null;
  /** It would go by itself once the phones show the folder that an earlier import told them of. */
  waits: boolean;
  /** Whether its moments go to the admin's devices only. */
  privateLane: boolean;
  usage: StorageUsage;
  limits: VideoLimits;
  summary: ImportRunSummary;
}

/** Sends what was imported on an archive machine to the family, one run for each import. */
export interface ImportCloudArea {
  /** Send, Resume and, with `retryHeld`, another try for what was held. Answers once the run stops. */
  run(runId: string, options?: { retryHeld?: boolean }): Promise<ImportRunAnswer>;
  /** `pausing`: the item that is on its way goes first. */
  pause(runId: string): Promise<ImportRunSummary | { ok: true; pausing: true } | Failure>;
  /** Carries on what was interrupted; what a parent paused or never sent stays. */
  resume(): Promise<{ ok: true; runs: ImportRunAnswer[] } | (Failure & { skipped?: 'not-archive' })>;
  /** One run, or all of them. */
  status<Id extends string | undefined = undefined>(
    runId?: Id,
  ): Promise<(Id extends string ? ImportRunSummary : { ok: true; runs: ImportRunSummary[] }) | Failure>;
  size(runId: string): Promise<ImportSize | (Failure & { skipped?: 'not-archive' })>;
}

export const importCloud = area<ImportCloudArea>()({
  run: request('import:cloud-run', (runId: string, options?: { retryHeld?: boolean }) => [
    { runId, retryHeld: Boolean(options?.retryHeld) },
  ]),
  pause: request('import:cloud-pause', (runId: string) => [{ runId }]),
  resume: request('import:cloud-resume'),
  status: request('import:cloud-status', (runId?: string) => [{ runId }]),
  size: request('import:cloud-size', (runId: string) => [{ runId }]),
});
