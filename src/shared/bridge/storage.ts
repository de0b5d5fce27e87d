import type { Moment } from '../document';
import type { FirstMoments } from '../first-moments';
import { area, request } from './table';

export interface RecordPiece {
  /** Tells the pieces of one save from those of another. */
  save: string;
  /** Its number, from 0 on. */
  at: number;
  /** A part of the record's file. */
  text: Uint8Array;
  isLast: boolean;
}

/** The keyed store: one JSON file a key, written whole. */
export interface StorageArea {
  get(key: string): Promise<unknown>;
  /** The record `events`, or of a timeline that takes long to read what the first screen shows. */
  firstMoments(): Promise<FirstMoments | Moment[] | null>;
  /** The whole file of such a timeline; null for any other. */
  momentsFile(): Promise<Uint8Array | null>;
  /** True only when the record is on disk. */
  set(key: string, value: unknown): Promise<boolean>;
  /** A long record, one piece after the other. It takes its place once the last is there. */
  setPiece(key: string, piece: RecordPiece): Promise<boolean>;
  delete(key: string): Promise<boolean>;
  clearAll(): Promise<boolean>;
  dataPath(): Promise<string>;
  /**
   * The keys whose record couldn't be read since the app started. While there is one, what the page holds is less
   * than what the family has: tell the parent, and publish nothing that stands for the whole.
   */
  damaged(): Promise<string[]>;
  /** Why this computer's disk takes nothing more, or soon won't, and what to do; null while all is well. */
  trouble(): Promise<string | null>;
}

export const storage = area<StorageArea>()({
  get: request('storage:get'),
  firstMoments: request('storage:first-moments'),
  momentsFile: request('storage:moments-file'),
  set: request('storage:set'),
  setPiece: request('storage:set-piece'),
  delete: request('storage:delete'),
  clearAll: request('storage:clear-all'),
  dataPath: request('storage:data-path'),
  damaged: request('storage:damaged'),
  trouble: request('storage:trouble'),
});
