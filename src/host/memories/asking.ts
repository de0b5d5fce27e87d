// What a run does when the download window or a part of the export needs a parent.

import type { AutoStopReason } from '../../shared/bridge/snap-window';
import type { Reporting } from './tools/pass-tools';
import { isStreamPart, type SnapRun } from './tools/records';

type Asking = Pick<Reporting, '_srWrite' | '_srLoad' | '_srLog' | '_srProgress'>;

/** A part must be fetched again. Nobody is asked for it before its turn. */
export function _srNeedsClick(
  { _srWrite, _srLog, _srProgress }: Asking,
  run: SnapRun,
  pt: number,
  reason: string,
): void {
  const part = run.parts[pt];
  _srWrite(run, { pt, pp: { st: 'needs-click', reason } });
  _srLog(`part ${(isStreamPart(part) ? part.num : null) ?? '?'}: needs a click (${reason})`);
  _srProgress(run);
}

/** The window has stopped pressing "Download" by itself. */
export function _srAutoStopped(
  { _srLoad, _srLog, _srProgress }: Asking,
  runId: string,
  { reason, n }: { reason: AutoStopReason; n: number | null },
): void {
  const run = _srLoad(runId);
  if (!run) return;
  _srLog(`auto-press stopped (${reason})${n === null ? '' : ` at part ${n}`} — the person is asked`);
  _srProgress(run);
}

export function _srAutoResumed({ _srLoad, _srProgress }: Asking, runId: string): void {
  const run = _srLoad(runId);
  if (run) _srProgress(run);
}
