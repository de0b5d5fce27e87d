// Where the time of one upload goes, for the log: so that a run which takes days can be understood from it.

import type { Tier } from '../tools/records';

/** Written by its own job only. Durations in milliseconds; absent ones weren't measured. */
export interface JobTimings {
  /** In the queue before it began. */
  wait?: number;
  /** Jobs under way when it began, itself included. */
  inflight?: number;
  /** Until another job had finished with the same memory. */
  claim: number;
  hash?: number;
  /** Making the smaller pictures. */
  gen?: number;
  /** Reading the words on an overlay. */
  ocr?: number;
  tiers: { [T in Tier]?: { ms: number; bytes: number; req: number } };
  /** Requests that were sent. */
  req: number;
  /** Waiting while the relay was busy. */
  backoff: number;
}

export function newTimings(): JobTimings {
  return { claim: 0, tiers: {}, req: 0, backoff: 0 };
}
