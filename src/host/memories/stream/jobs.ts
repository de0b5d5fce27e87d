// What waits to go up, in its order. An overlay waits until its photo or video has landed.

import type { OverlayInHand } from '../tools/live-state';
import type { SnapItem } from '../tools/records';

export interface MainJob {
  kind: 'main';
  item: SnapItem;
  /** The file that holds it. */
  path: string;
  size: number;
}

export interface OverlayJob {
  kind: 'ov';
  item: SnapItem;
  overlay: OverlayInHand;
}

/** Says of a memory why it goes without its overlay. */
export interface MissingOverlayJob {
  kind: 'ovmiss';
  item: SnapItem;
  why: 'buffer' | 'restart';
}

export type Job = (MainJob | OverlayJob | MissingOverlayJob) & {
  /** When it came into the queue. */
  joined?: number;
};

export interface JobQueue {
  push(job: Job): void;
  /** The first that may start. */
  next(): Job | null;
  canStart(): boolean;
  hasMain(): boolean;
  /** The overlay of a memory, for the job that brings the memory up. */
  takeOverlay(item: SnapItem): (OverlayJob & Job) | null;
  /** All that is left. */
  drain(): Job[];
}

/** `running`: jobs that are under way. */
export function createQueue(running: ReadonlySet<Job>): JobQueue {
  const waiting: Job[] = [];

  const mayStart = ({ kind, item }: Job) =>
    kind === 'main' ||
    (item.st !== 'queued' && ![...running].some((other) => other.kind === 'main' && other.item === item));

  function take(fits: (job: Job) => boolean): Job | null {
    const at = waiting.findIndex(fits);
    return at < 0 ? null : waiting.splice(at, 1)[0]!;
  }

  return {
    push(job) {
      job.joined ??= performance.now();
      waiting.push(job);
    },
    next: () => take(mayStart),
    canStart: () => waiting.some(mayStart),
    hasMain: () => waiting.some(({ kind }) => kind === 'main'),
    takeOverlay: (item) => take((job) => job.kind === 'ov' && job.item === item) as OverlayJob | null,
    drain: () => waiting.splice(0),
  };
}

/** Of one job of a run, however often it is tried. */
export function jobKey({ kind, item }: Job): string {
  return `${kind}:${item.i}`;
}
