// Every step of a run from one state to the next is made here. What a state means, and who leaves it, stands at `SnapRunState`.

import type { DiskShortage } from '../../shared/bridge/snap-run';
import { isWaiting } from './before-sending';
import type { Engine } from './tools/engine';
import type { PauseReason, Stopped } from './tools/pass-tools';
import type { SnapRun } from './tools/records';
import { SR_HEADROOM } from './tools/tuning';

/** Why a run was interrupted whose pass wrote no end. */
export const QUIT = 'quit';

/** How a pass has ended; null when it came to its end. */
export interface Ended {
  stop: Stopped['stop'] | 'admin-only-folder';
  /** What the journal says in place of the stop. */
  reason?: string;
  /** What the relay wrote. */
  body?: Stopped['body'];
  /** For the parent who pressed the button. */
  failure?: string;
}

export type Happening =
  | 'pass-begins'
  | 'parent-pauses'
  | 'window-opens'
  /** Its window was open when the app ended. */
  | 'window-is-gone'
  /** The app ended in the middle of its pass. */
  | 'pass-is-gone'
  /** It comes out of a backup, and goes on only when a parent says so. */
  | 'restored'
  | { ended: Ended | null; pausedBy: PauseReason | null };

/** What of a run holds from then on. */
export function step(run: SnapRun, happening: Happening): Partial<SnapRun> {
  const { state } = run;
  switch (happening) {
    case 'pass-begins':
      return { state: 'running', reason: null, paused: false, autoPaused: null, disk: null };
    case 'parent-pauses':
      return { state: 'paused', paused: true, autoPaused: null };
    case 'window-opens':
      return {
        windowOpen: true,
        closedAt: 0,
        ...((state === 'needs-click' || state === 'interrupted') && { state: 'awaiting-parts' }),
      };
    case 'window-is-gone':
      return { windowOpen: false, ...(state === 'awaiting-parts' && { state: 'interrupted' }) };
    case 'pass-is-gone':
      return { state: 'interrupted', reason: QUIT };
    case 'restored':
      return ['new', 'held', 'done'].includes(state)
        ? {}
        : { state: 'paused', paused: true, autoPaused: null };
  }
  const { ended, pausedBy } = happening;
  const next = ended ? stoppedBy(ended) : atItsEnd(run);
  return {
    ...next,
    paused: next.state === 'paused',
    autoPaused: ended?.stop === 'paused' && pausedBy !== 'person' ? pausedBy : null,
  };
}

type Rest = Pick<SnapRun, 'state' | 'reason'>;

function stoppedBy({ stop, reason = stop }: Ended): Rest {
  if (stop === 'paused' || stop === 'no-disk-space') return { state: 'paused', reason };
  return { state: stop === 'interrupted' ? 'interrupted' : 'held', reason };
}

function atItsEnd(run: SnapRun): Rest {
  const { items, parts, mode, windowOpen } = run;
  const waiting = items.filter(isWaiting);
  const isStream = mode === 'stream';
  const lacksList = isStream && !run.rows;
  // One that couldn't be read is asked for like one whose link has expired. Of a parent's own files nobody misses one that
  // never held anything.
  const lacksPart = isStream
    ? parts.some(({ st }) => st === 'needs-click' || st === 'error')
    : waiting.some(({ pt }) => parts[pt]?.st === 'needs-click');
  if (windowOpen) {
    const reason = lacksPart ? 'needs-click' : lacksList && items.length > 0 ? 'waiting-json' : null;
    return { state: 'awaiting-parts', reason };
  }
  if (lacksList && waiting.length > 0) return { state: 'needs-click', reason: 'waiting-json' };
  if (lacksPart) return { state: 'needs-click', reason: 'needs-click' };
  return waiting.length > 0
    ? { state: 'interrupted', reason: 'interrupted' }
    : { state: 'done', reason: null };
}

/** Writes down how a pass has ended. */
export function settle(
  engine: Engine,
  run: SnapRun,
  ended: Ended | null,
  pausedBy: PauseReason | null = null,
): void {
  engine._srWrite(run, {
    r: {
      ...step(run, { ended, pausedBy }),
      disk: ended?.stop === 'no-disk-space' ? shortageOf(engine, run) : run.disk,
      ...(ended?.body && { refusal: { ...ended.body, at: engine.now() } }),
    },
  });
}

/** It may have run full in the middle of a memory, and a parent asks how much is missing. */
function shortageOf({ now, _srFreeBytes }: Engine, { disk, parts }: SnapRun): DiskShortage {
  const part = parts.findIndex(({ st }) => st === 'reading' || st === 'streaming');
  return disk ?? { free: _srFreeBytes() ?? 0, need: SR_HEADROOM, at: now(), part };
}
