// Whether more will come of a run, and who must do something for it. The page, the notices and the clean-up all go by this one
// answer.

import type { SnapStanding } from '../../shared/bridge/snap-run';
import type { Engine } from './tools/engine';
import type { SnapRun } from './tools/records';
import { _srHeadOf } from './stream/part-queue';

/** As long as its window is open, parts may come. */
export function standingOf(engine: Engine, run: SnapRun, isOpen = Boolean(run.windowOpen)): SnapStanding {
  const { state, autoPaused } = run;
  if (state === 'done') return 'done';
  if (run.source === 'window' && !isOpen) {
    if (!(engine.now() < goneAt(engine, run))) return 'gone';
    if (run.signInEndedAt) return 'ended';
  }
  const waits = state === 'new' || state === 'held' || (state === 'paused' && !autoPaused);
  return waits || state === 'needs-click' || _srHeadOf(engine, run)?.ask ? 'asks' : 'goes-on';
}

/** When the service has most likely deleted the export that a run fetches. */
export function goneAt({ tuning }: Pick<Engine, 'tuning'>, { createdAt }: SnapRun): number {
  return createdAt + tuning.SR_SIGNIN_MAX_MS;
}

/** No further part comes, unless a parent opens the window once more. */
export function isOver(standing: SnapStanding): boolean {
  return standing === 'done' || standing === 'ended' || standing === 'gone';
}
