import type { Failure, Result } from '../result';
import type { Reservation } from './import-cloud';
import type { AutoStatus } from './snap-window';
import { area, event, request } from './table';

export type SnapRunState =
  /** Its files were looked through; nothing was sent. Left when a parent sends them. */
  | 'new'
  /** Its window is open, and the next part hasn't come. Left with the next part, and when the window closes. */
  | 'awaiting-parts'
  /** A pass is under way, and says at its end how it goes on. */
  | 'running'
  /** Left by the parent who paused it or has made room on the disk; after sleep or on mains by itself. */
  | 'paused'
  /** The family's relay took no more. Left when a parent presses "Continue". */
  | 'held'
  /** Something cut it off. Left by itself, as soon as this computer has heard of its family again. */
  | 'interrupted'
  /**
   * A part must be fetched again, or the one with the dates never came. Left when a parent opens the window, or puts their own
   * file back and presses "Continue". What has landed goes without them once the export is gone.
   */
  | 'needs-click'
  /** Left only when a parent wants to try again what was held. */
  | 'done';

/** Whether more will come of a run. */
export type SnapStanding =
  /** By itself, now or when what it waits for is there. */
  | 'goes-on'
  /** Once a parent has clicked the "Download" of its `head`, or a button of its sheet. */
  | 'asks'
  /** A parent has said that this was every file. */
  | 'ended'
  /** Its export can't be fetched any more. */
  | 'gone'
  | 'done';

/** `media`: it landed, and the family wasn't told of it yet. `dup`: the family had it before. */
export type SnapItemState = 'queued' | 'media' | 'sent' | 'dup' | 'held';

/** A part of the export, as a file that a parent chose or as one that the window fetches. */
export type SnapPartState =
  | 'queued'
  | 'reading'
  | 'streaming'
  | 'waiting-json'
  | 'needs-click'
  | 'error'
  | 'empty'
  | 'done';

/** `full`: a part comes down whole and goes up from the disk. `steady`: it comes down as fast as it goes up. */
export type CapMode = 'full' | 'steady';

/** How the times of the memories were told. */
export interface MatchStats {
  rows: number;
  files: number;
  /** Memories that took the time of a row of the export's list. */
  exact: number;
  /** Several rows could have been theirs. */
  ambiguous: number;
  unmatched: number;
  fileTime: number;
  dayOnly: number;
  /** Which of the files' own stamps lie on the rows: those of the ZIPs and those of unpacked folders. */
  interp: { zip: string | null; dir: string | null };
}

/** What the relay keeps free for a run. */
export interface SnapPlan extends Reservation {
  /** How many parts the run had by then. */
  parts: number;
}

/** Why the relay stopped a run; whatever else it wrote stands beside. */
export interface SnapRefusal {
  at: number;
  status?: number;
  bytes?: number;
  count?: number;
  [more: string]: unknown;
}

export interface DiskShortage {
  free: number;
  need: number;
  at: number;
  part: number;
}

/** Memories that the export's list names and no file holds. */
export interface MissingMemories {
  count: number;
  exact: number;
  /** Which of several memories of one second are missing can't be told. */
  inAmbiguous: number;
  note: string;
  likely: string;
  types: Record<string, number>;
  /** In ISO 8601; the first 50. */
  dates: (string | null)[];
}

/** One part that the window fetches. */
export interface QueuedPart {
  /** The number in its name. */
  n: number | null;
  label: string | null;
  st: SnapPartState;
  reason: string | null;
  received: number;
  /** 0 while nobody knows. */
  total: number;
  resumeAt: number;
  capMode: CapMode | null;
  clicks: number;
  presses: number;
  /** The export's page listed it. */
  listed: boolean;
  /** Its downloads came and brought it no further. A parent is asked for it once the others are in. */
  inVain: boolean;
  doneAt: number;
  sent: number;
}

/** What a run holds on this computer until it has gone up. */
export interface SnapBuffer {
  /** The most that it may hold now. */
  max: number;
  /** The most on a computer that is short of room. */
  base: number;
  mode: CapMode | null;
  downloading: boolean;
  say: string | null;
  capMax: number;
  used: number;
  peak: number;
  over: number;
  keepAlives: number;
  kaBudget: number;
}

/** The part whose turn it is: the only one that anybody is ever asked for. */
export interface QueueHead {
  n: number | null;
  st: SnapPartState;
  reason: string | null;
  /** A parent must click its "Download". */
  ask: boolean;
  /** False while it waits until others have gone up. */
  room: boolean;
  /** For room, or for a service that is busy and is asked again by itself. */
  wait: 'room' | 'service' | null;
  /** The window presses its "Download" by itself. */
  auto: boolean;
  /** Why the window doesn't any more, when a parent is asked instead. */
  autoStop: string | null;
}

/** All that the page knows of one run. */
export interface SnapSummary {
  ok: true;
  /** Begins with the time of its making, so that ids in order are runs in order. */
  runId: string;
  kind: 'stream';
  state: SnapRunState;
  reason: string | null;
  stands: SnapStanding;
  /** A parent has read how it ended: nobody is told of it any more. */
  closed: boolean;
  paused: boolean;
  /** A parent wants it to pause, and what is on its way goes first. */
  pausing: boolean;
  /** This computer paused it and goes on by itself. */
  autoPaused: 'sleep' | 'on-battery' | null;
  folder: { id: string; name: string };
  folderVis: 'custom';
  parts: {
    path: string | null;
    kind: 'zip' | 'dir' | 'missing' | 'stream';
    st: SnapPartState;
    reason: string | null;
  }[];
  counts: Record<SnapItemState, number>;
  /** Held memories by their reason. */
  held: Record<string, number>;
  sentKinds: { photos: number; videos: number };
  withCaption: number;
  /** `over`: also of what was held or there already, for the pace. `left`: still to be looked at. */
  bytes: { done: number; total: number; over: number; left: number };
  source: 'window' | 'files';
  /** The export's list of memories was read. */
  dates: boolean;
  dups: { already: number; repeats: number };
  /** Sent without what was drawn over them. */
  ovMiss: number;
  /** Sent without the words that were written on them. */
  capFail: number;
  match: MatchStats | null;
  missing: MissingMemories | null;
  plan: SnapPlan | null;
  refusal: SnapRefusal | null;
  disk: DiskShortage | null;
  keptAwake: boolean;
  /** Held memories that "Continue" sends again. */
  retryable: number;
  /** From here on: only of a run that the window serves. */
  mode?: 'stream';
  windowOpen?: boolean;
  /** From then on its export counts as gone, and what waits for the dates goes without them. */
  goneAt?: number;
  autoFinish?: string | null;
  queue?: QueuedPart[];
  buffer?: SnapBuffer;
  head?: QueueHead | null;
  auto?: Omit<AutoStatus, 'log'> | null;
  /** A smaller disk is pretended, to try a run. */
  dryRun?: { simFreeTotal: number } | null;
}

/** Why nothing was begun: this computer isn't the family's archive, or another run is sending (`active`). */
export interface SnapRefused extends Failure {
  skipped?: 'not-archive';
  busy?: true;
  active?: string;
}

/** The pass failed; its run stands as the other fields say. */
export type FailedPass = Omit<SnapSummary, 'ok'> & { ok: false; error: string };

/** `busy`: the run was sending already. */
export type SnapPass = SnapSummary | FailedPass | { ok: true; busy: true; runId: string } | SnapRefused;

export interface SnapRunArea {
  /** Looks through the export's files. Nothing is sent. */
  create(paths: string[]): Promise<SnapSummary | SnapRefused>;
  /** Answers when the pass has ended. */
  start(runId: string): Promise<SnapPass>;
  /** The run that is sending stops at its next memory. */
  pause(runId: string): Promise<SnapSummary | { ok: true; pausing: true } | Failure>;
  /** As `start`; `retryHeld` also takes up what was held. */
  continue(runId: string, options?: { retryHeld?: boolean }): Promise<SnapPass>;
  /** A parent has read how a run stands, and wants to hear no more of it. */
  close(runId: string): Promise<SnapSummary | Failure>;
  /** Goes on with every run that was cut off, one after the other. */
  resume(): Promise<{ ok: true; runs: SnapPass[] } | SnapRefused>;
  /** Of one run, or of all that this computer knows. */
  status(runId: string): Promise<SnapSummary | Failure>;
  status(): Promise<Result<{ runs: SnapSummary[] }>>;
  status(runId?: string): Promise<SnapSummary | Result<{ runs: SnapSummary[] }>>;
  onProgress(callback: (run: SnapSummary) => void): void;
}

export const snapRun = area<SnapRunArea>()({
  create: request('snap:run-create', (paths: string[]) => [{ paths }]),
  start: request('snap:run-start', (runId: string) => [{ runId }]),
  pause: request('snap:run-pause', (runId: string) => [{ runId }]),
  continue: request('snap:run-continue', (runId: string, options?: { retryHeld?: boolean }) => [
    { runId, retryHeld: Boolean(options?.retryHeld) },
  ]),
  close: request('snap:run-close', (runId: string) => [{ runId }]),
  resume: request('snap:run-resume'),
  status: request('snap:run-status', (runId?: string): [{ runId?: string }] => [{ runId }]),
  onProgress: event('snap:progress'),
});
