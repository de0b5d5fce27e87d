// What the journal keeps of a run: the run, the parts of its export, and its memories.

import type {
  CapMode,
  DiskShortage,
  MatchStats,
  MissingMemories,
  SnapItemState,
  SnapPartState,
  SnapPlan,
  SnapRefusal,
  SnapRunState,
} from '../../../shared/bridge/snap-run';
import type { MediaType } from '../../imports/export-rows';
import type { MatchedTime, MemoryRow, Stamps } from '../export/match';
import type { MemoryName } from '../export/names';

export interface SnapRun {
  v: 1;
  kind: 'stream';
  /** Its parts come through the window; without it, from files that a parent chose. */
  source?: 'window';
  mode?: 'stream';
  runId: string;
  createdAt: number;
  /** By their index. */
  parts: SnapPart[];
  /** Where the export's list of memories was read. */
  jsonFrom: string | null;
  /** The rows of that list, kept while parts may still come. */
  rows?: MemoryRow[] | null;
  windowOpen?: boolean;
  state: SnapRunState;
  reason: string | null;
  plan: SnapPlan | null;
  paused: boolean;
  autoPaused: 'sleep' | 'on-battery' | null;
  /** The relay account that it sends to; absent before the first pass. */
  account?: string;
  /** The one folder of the family that all its memories go to. */
  folder: { id: string; name: string };
  /** When the family was told of the folder; 0 before. */
  folderSent: number;
  match: MatchStats | null;
  missing: MissingRows | null;
  items: SnapItem[];
  /** Content ids, and when the relay took their moments. */
  sent: Record<string, number>;
  /** Memories' own ids, and the content id of each. */
  snapSent: Record<string, string>;
  /** Overlays that wait for their photo: in memory only (the index of their part) or in a file as well. */
  ovMem?: Record<string, number | HeldOverlay>;
  refusal?: SnapRefusal | null;
  disk?: DiskShortage | null;
  autoFinish?: 'all-matched' | 'last-part-in' | null;
  autoFinishedAt?: number;
  signInEndedAt?: number;
  /** When a parent closed its sheet; 0 once its window was opened again. */
  closedAt?: number;
}

/** Up to 400 of the `dates` are kept. */
export type MissingRows = Pick<MissingMemories, 'count' | 'exact' | 'inAmbiguous' | 'types' | 'dates'>;

export interface HeldOverlay {
  pt: number;
  /** Its file in the run's folder of overlays. */
  f: string;
  size: number;
  crc: number;
  /** Of its entry. */
  name: string;
}

interface PartRecord {
  st: SnapPartState;
  reason?: string | null;
  /** When the app deleted a file that it had downloaded itself. */
  removed?: number;
}

/** Chosen by a parent, and only ever read. */
export interface FilePart extends PartRecord {
  path: string;
  kind: 'zip' | 'dir' | 'missing';
  size?: number;
}

/** Fetched through the window. */
export interface StreamPart extends PartRecord {
  pt: number;
  kind: 'stream';
  path: null;
  label: string;
  num: number | null;
  /** In bytes; 0 while nobody knows. */
  total: number;
  received: number;
  clicks: number;
  presses?: number;
  listed?: boolean;
  listedAt?: number;
  clickedAt?: number;
  startedAt?: number;
  doneAt?: number;
  /** From where it would be read again. */
  resumeAt?: number;
  /** Its bytes from there on that lie on the disk. */
  tail?: PartTail | null;
  tailOff?: boolean;
  capMode?: CapMode;
  cap?: number;
  /** Downloads in a row that came and brought it no further. */
  vain?: number;
  pressedAt?: number;
  pressTimes?: number[];
}

export interface PartTail {
  /** Its file in the run's folder of tails. */
  f: string;
  /** Where in the part its first byte stands. */
  from: number;
  /** The size of the whole part. */
  tot?: number | null;
}

export type SnapPart = FilePart | StreamPart;

export type Tier = 'orig' | 'px' | 'tile' | 'ov';

/** One memory: a photo or video and, if it has one, what was drawn over it. */
export interface SnapItem {
  i: number;
  /** Its part and its name. */
  key: string;
  pt: number;
  /** The entry in a ZIP, or the path below a chosen folder. */
  name: string;
  size: number;
  /** Of an entry. */
  crc?: number;
  /** Of a file in a folder. */
  mtimeMs?: number;
  snapId: string;
  fileDate: string;
  type: MediaType;
  kind: 'photo' | 'video';
  ext: string;
  ov: ItemOverlay | null;
  stamps?: Stamps;
  st: SnapItemState;
  reason: string | null;
  /** What of it has landed on the relay. */
  tiers: Partial<Record<Tier, boolean>>;
  /** Its content id, once its bytes were read. */
  id: string | null;
  ts?: number | null;
  tsSrc?: MatchedTime['src'] | 'media';
  ambiguous?: boolean;
  sha?: string;
  /** The run, or the item of this one, that has it already. */
  dupOf?: string | number;
  heldAt?: number;
  /** The words on its overlay. */
  cap?: string;
  capFail?: string;
  /** Why it went up without its overlay. */
  ovMiss?: string | null;
  mime?: string;
  /** Of a video: how many pieces it went up in. */
  n?: number;
  spool?: SpoolFile | null;
  /** Where its entry begins in a part that the window fetched. */
  off?: number;
}

export type ItemOverlay = Pick<SnapItem, 'pt' | 'name' | 'size' | 'crc' | 'mtimeMs'>;

/** The file that holds a memory until it has gone up. */
export interface SpoolFile {
  f: string;
  size: number;
  crc: number;
  key: string;
  /** Where its entry begins and ends in the part. */
  off: number | null;
  end: number | null;
  /** When a file that no line of the journal named was found to be this memory's. */
  adopted?: number;
  from?: 'adopt-dir';
}

/** One line of the journal. Each value is the one that holds from then on. */
export interface SnapEntry {
  r?: Partial<SnapRun>;
  addPt?: StreamPart;
  add?: SnapItem;
  /** Of the part `pt`. */
  pp?: Partial<StreamPart> | Partial<FilePart>;
  pt?: number;
  /** Of the item `i`, or of each of several: what has landed, and what else changed. */
  i?: number | readonly number[];
  t?: SnapItem['tiers'];
  p?: Partial<SnapItem>;
  s?: SnapRun['sent'];
  sn?: SnapRun['snapSent'];
  /** Items whose moments the relay has taken. */
  done?: readonly number[];
  ovm?: NonNullable<SnapRun['ovMem']>;
  ovmx?: readonly string[];
}

export function isStreamPart(part: SnapPart | undefined): part is StreamPart {
  return part?.kind === 'stream';
}

/** Asked anew after each wait: it is uploaded meanwhile, or held. */
export function hasLanded({ st }: SnapItem): boolean {
  return st === 'media';
}

/** Reasons for which "Continue" sends a held memory again. */
export function SR_RETRYABLE(reason: string | null): boolean {
  return (
    reason !== null && /^(?:over-cap|no-poster|admin-only-folder|part-unreadable|refused-.+)$/.test(reason)
  );
}

/** Reasons that lie with the account: the memory's file may be the only copy there is. */
export const SR_SPOOL_KEEP_HELD: ReadonlySet<string | null> = new Set([
  'over-cap',
  'refused-401',
  'refused-403',
  'admin-only-folder',
]);

/** Whether the file that holds a memory is still owed to it. */
export function _srSpoolKept({ st, reason }: SnapItem): boolean {
  return st === 'queued' || (st === 'held' && SR_SPOOL_KEEP_HELD.has(reason));
}

/** What an item is made of: a photo, video or overlay that was found in a part. */
export interface IndexedFile {
  pt: number;
  name: string;
  size: number;
  crc?: number;
  mtimeMs?: number;
  sn: MemoryName;
  stamps: Stamps;
}

export function _srItemOf(main: IndexedFile, overlay: IndexedFile | null, i: number): SnapItem {
  const { pt, name, sn, stamps } = main;
  return {
    i,
    key: `${pt}:${name}`,
    ...sourceOf(main),
    snapId: sn.snapId,
    fileDate: sn.day,
    type: sn.type,
    kind: sn.type === 'video' ? 'video' : 'photo',
    ext: sn.ext,
    ov: overlay && sourceOf(overlay),
    stamps,
    st: 'queued',
    reason: null,
    tiers: {},
    id: null,
  };
}

function sourceOf({ pt, name, size, crc, mtimeMs }: IndexedFile): ItemOverlay {
  return {
    pt,
    name,
    size,
    ...(crc !== undefined && { crc }),
    ...(mtimeMs !== undefined && { mtimeMs }),
  };
}
