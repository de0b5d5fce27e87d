// What a pass over a run works with, be the run's memories in files or still on their way from the service.

import type { PartAsked, WindowNews } from '../../../shared/bridge/snap-window';
import type { Media } from '../../archive/media';
import type { Pictures } from '../../archive/pictures';
import type { OcrResult } from '../../documents/ocr';
import type { DirectoryEntry } from '../../imports/zip/snap-stream';
import type { Stop } from '../../runs/answers';
import type { SeenMaps } from '../upload/claims';
import type { Engine } from './engine';
import type { UploadContext } from '../upload/put-tier';
import type { ItemOverlay, SnapItem, SnapRun } from './records';
import type { JobTimings } from '../upload/timings';

/** A parent, or this computer by itself. */
export type PauseReason = 'person' | 'sleep' | 'on-battery';

/** Why a pass ends before its time. */
export interface Stopped {
  stop: Stop | 'paused' | 'no-disk-space';
  /** What the relay wrote. */
  body?: Record<string, unknown>;
  error?: string;
}

/** The engine, and the ways to tell of a run. */
export interface Reporting extends Engine {
  /** Tells the page how a run stands, and asks for the one part whose turn it is. */
  readonly _srProgress: (run: SnapRun) => void;
  readonly _snapWinEmit: (news: WindowNews | PartAsked) => void;
}

export interface Passing extends Reporting {
  /** The account that the run sends to. An upload of its own may have one that waits while the relay is busy. */
  readonly ctx: UploadContext;
  /** The family's, for the ids of its memories. */
  readonly namespace: string;
  /** A parent wants what was held to be tried again. */
  readonly retryHeld: boolean;
  /** Who wants the run to pause, if anybody does. To be asked between two memories. */
  readonly pauseRequest: () => PauseReason | null;
  readonly archive: Pick<Pictures, 'decodeImage'> & Pick<Media, '_makeVideoPoster' | 'canMakePosters'>;
  /** Reads the words in a picture: one at a time in the whole app. Never fails. */
  readonly _srOcr: (picture: Uint8Array, name: string) => Promise<OcrResult>;
}

/** How one memory goes up: `_srItem(passing, run, item, upload)` answers why the pass must stop, if it must. */
export interface ItemUpload {
  /** Go with each of its media. A renewed reservation is written into them. */
  readonly headers: Record<string, string>;
  readonly readers: PartReaders;
  readonly seen: SeenMaps;
  readonly timings?: JobTimings;
  /** Attaches the memory's overlay if that is in hand, so that it never counts as landed without it. */
  readonly attachOverlay?: () => Promise<Stopped | null>;
}

export interface PartReaders {
  /** The entries of a ZIP by their names; null when it can't be read. */
  entries(pt: number): ReadonlyMap<string, DirectoryEntry> | null;
  /** The file that holds what came from the service. */
  spool?(of: SnapItem | ItemOverlay): string | null;
}

/**
 * A pass over a run whose parts come from the service. It resolves once the journal says how the run stands; what it
 * throws makes the run "interrupted".
 */
export type StreamPass = (run: SnapRun, passing: Passing) => Promise<void>;
