// Writes down how a pass over chosen files has ended.

import type { SnapRunState } from '../../shared/bridge/snap-run';
import { isWaiting } from './begin-pass';
import type { Engine } from './engine';
import type { PauseReason, Stopped } from './passing';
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

export function settle(
  { now, _srWrite, _srFreeBytes }: Engine,
  run: SnapRun,
  ended: Ended | null,
  pausedBy: PauseReason | null = null,
): void {
  const lacksPart = run.parts.some(({ st }) => st === 'needs-click');
  const stop = ended?.stop ?? (!run.items.some(isWaiting) ? null : lacksPart ? 'needs-click' : 'interrupted');
  const state = stop === null ? 'done' : (STATES[stop] ?? 'held');
  const at = now();
  // It ran full in the middle of a memory, and a parent asks how much is missing.
  const disk =
    stop === 'no-disk-space' && !run.disk
      ? {
          free: _srFreeBytes() ?? 0,
          need: SR_HEADROOM,
          at,
          part: run.parts.findIndex(({ st }) => st === 'reading'),
        }
      : run.disk;
  _srWrite(run, {
    r: {
      state,
      reason: ended?.reason ?? stop,
      paused: state === 'paused',
      autoPaused: stop === 'paused' && pausedBy !== 'person' ? pausedBy : null,
      disk,
      ...(ended?.body && { refusal: { ...ended.body, at } }),
    },
  });
}
