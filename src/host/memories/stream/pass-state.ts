// What the two loops of a pass share with the reading of a part and with the uploads.

import type { RunBuffer } from '../tools/live-state';
import type { Passing, Stopped } from '../tools/pass-tools';
import { _srSpoolKept, type SnapRun, type StreamPart } from '../tools/records';
import type { Job, JobQueue } from './jobs';
import type { Overlays } from './overlays';
import type { PassItems } from './pass-items';
import type { ResumePoint } from './resume-point';
import type { TailFiles } from './tail-files';
import type { Waker } from './waker';

export interface Pass {
  readonly passing: Passing;
  readonly run: SnapRun;
  readonly buffer: RunBuffer;
  /** Begins the name of each file that this pass makes. */
  readonly tag: string;
  /** Numbers the memories that it writes into files. */
  readonly nextFile: () => number;
  /** Go with every upload; the reservation in them is renewed as parts become known. */
  readonly headers: Record<string, string>;
  readonly items: PassItems;
  readonly queue: JobQueue;
  readonly running: Set<Job>;
  /** Jobs that the relay didn't take, until they are tried again. */
  readonly cooling: CoolingJob[];
  readonly overlays: Overlays;
  readonly resume: ResumePoint;
  readonly tails: TailFiles;
  readonly producer: Waker;
  readonly consumer: Waker;
  readonly flush: Flushing;
  /** The first reason counts. Ends the download that is under way. */
  readonly stop: (stopped: Stopped) => void;
  readonly stopped: () => Stopped | null;
  /** Also while somebody wants the run to pause. */
  readonly isStopped: () => boolean;
  /** Ends the download that is under way. */
  abort: (() => void) | null;
}

export interface CoolingJob {
  job: Job;
  /** Goes back into the queue with it. */
  overlay: Job | null;
  until: number;
}

/** When the family is told of what has landed. */
export interface Flushing {
  isWanted: boolean;
  /** Uploads since the last look at what is ready. */
  landed: number;
  /** Also of a few: the dates were read, or a part has ended. */
  isSoon: boolean;
  /** Not before. */
  notBefore: number;
  failures: number;
}

/** A part, for the log. */
export function called({ num }: Pick<StreamPart, 'num'>): string {
  return `part ${num ?? '?'}`;
}

/** At most every so often, and less often for a long run, which takes longer to tell. */
export function sometimes(ms: number, act: () => void): () => void {
  let next = -Infinity;
  return () => {
    const from = performance.now();
    if (from < next) return;
    act();
    next = from + Math.max(ms, (performance.now() - from) * 20);
  };
}

/** Memories that wait for a parent take up the room, and only with them it can go on. */
export function stopForHeld({ run, stop }: Pass): void {
  const held = run.items.find((item) => item.st === 'held' && _srSpoolKept(item));
  stop({ stop: (held?.reason ?? 'interrupted') as Stopped['stop'] });
}

/** In another family, or in none, nothing of this run will ever be taken. */
export function hasLeft({ ctx }: Passing): boolean {
  try {
    ctx.check();
    return false;
  } catch {
    return true;
  }
}
