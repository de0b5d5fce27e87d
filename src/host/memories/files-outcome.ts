// Writes down how a pass over chosen files has ended.

import type { DiskShortage, SnapRunState } from '../../shared/bridge/snap-run';
import { isWaiting } from './before-sending';
import type { Engine } from './engine';
import type { PauseReason, Stopped } from './pass-tools';
import type { SnapRun } from './records';
import { SR_HEADROOM } from './tuning';

export interface Ended {
  stop: Stopped['stop'] | 'admin-only-folder';
  /** What the journal says in place of the stop. */
  reason?: string;
  /** What the relay wrote. */
  body?: Stopped['body'];
  /** For the parent who pressed the button. */
  failure?: string;
}

const STATES: Partial<Record<string, SnapRunState>> = {
  paused: 'paused',
  'no-disk-space': 'paused',
  interrupted: 'interrupted',
  'needs-click': 'needs-click',
};

/** It may have run full in the middle of a memory, and a parent asks how much is missing. */
export function shortageOf({ now, _srFreeBytes }: Engine, { disk, parts }: SnapRun): DiskShortage {
  const part = parts.findIndex(({ st }) => st === 'reading' || st === 'streaming');
  return disk ?? { free: _srFreeBytes() ?? 0, need: SR_HEADROOM, at: now(), part };
}

export function settle(
  engine: Engine,
  run: SnapRun,
  ended: Ended | null,
  pausedBy: PauseReason | null = null,
): void {
  const { now, _srWrite } = engine;
  // Nobody misses a part that never held anything.
  const lacksPart = run.items.some((item) => isWaiting(item) && run.parts[item.pt]?.st === 'needs-click');
  const stop = ended?.stop ?? (!run.items.some(isWaiting) ? null : lacksPart ? 'needs-click' : 'interrupted');
  const state = stop === null ? 'done' : (STATES[stop] ?? 'held');
  _srWrite(run, {
    r: {
      state,
      reason: ended?.reason ?? stop,
      paused: state === 'paused',
      autoPaused: stop === 'paused' && pausedBy !== 'person' ? pausedBy : null,
      disk: stop === 'no-disk-space' ? shortageOf(engine, run) : run.disk,
      ...(ended?.body && { refusal: { ...ended.body, at: now() } }),
    },
  });
}
