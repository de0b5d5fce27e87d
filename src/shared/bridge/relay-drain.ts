import type { Failure } from '../result';
import { area, event, request } from './table';

/** Files by the key under which the relay holds them. */
export interface MediaFiles {
  readonly [key: string]: string;
}

/** The same as rows: a record of a hundred thousand names takes the page long to hand over. */
export type MediaFileRows = readonly (readonly [key: string, path: string])[];

export interface DrainOptions {
  /** Files that came home before their record did: those that are still there come back as `healed`. */
  heal?: MediaFiles;
  /** The letters items and health records of this computer. Only theirs may come home. */
  own?: readonly string[];
  /** The moments of this computer. */
  moments?: readonly string[];
  /** Those of them whose files were on a computer of this parent's that is gone: the relay has the only ones. */
  lost?: readonly string[];
  /** Deleted moments: nothing of theirs may come back. */
  skip?: readonly string[];
}

export interface DrainRequest extends DrainOptions {
  /** What this computer holds already. */
  have?: MediaFiles | MediaFileRows;
  /** The most objects and bytes of one pass. */
  max?: number;
  budget?: number;
}

export interface HealedFile {
  eventId: string;
  path: string;
}

/** One object that came home, or that was here already. */
export interface DrainedFile extends HealedFile {
  mime: string;
  bytes: number;
  /** A smaller picture, whose original the relay doesn't hold. */
  proxyOnly: boolean;
  /** It belongs to a letters item or a health record. */
  item: boolean;
}

export interface Drained {
  ok: true;
  taken: DrainedFile[];
  failed: number;
  bytes: number;
  /** Not tried in this pass. */
  remaining: number;
  /** The pass ended at a limit. */
  stopped: boolean;
  /** Milliseconds: up to there the relay knows the phones' media to be safe here; 0 when it was told nothing. */
  through: number;
  healed: HealedFile[];
}

export interface DrainProgress {
  phase: 'start' | 'working' | 'done';
  total: number;
  done: number;
  bytes?: number;
  remaining?: number;
}

/** The way home for what the family's phones publish. */
export interface RelayDrainArea {
  /** One pass. `request`: a `DrainRequest` as JSON. It names all files of the family, too many for one piece of work. */
  mediaDrain(request: Uint8Array): Promise<Drained | (Failure & { healed?: HealedFile[] })>;
  onDrainProgress(callback: (progress: DrainProgress) => void): void;
}

export const relayDrain = area<RelayDrainArea>()({
  mediaDrain: request('relay:media-drain'),
  onDrainProgress: event('media-drain:progress'),
});
