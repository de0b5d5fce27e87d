// How much of a part may lie on this computer at once, and whether there is room to begin one.

import type { CapMode } from '../../../shared/bridge/snap-run';
import type { Engine } from './engine';
import { isStreamPart, type SnapRun, type StreamPart } from './records';

export interface PartCap {
  cap: number;
  mode: CapMode;
  /** What it was chosen by. */
  free: number | null;
  total: number;
}

/** `held`: what the run holds already. A part of unknown size (0) may be of any. */
export function _srCapFor(
  { tuning }: Pick<Engine, 'tuning'>,
  total: number,
  free: number | null,
  held: number,
): PartCap {
  const { SNAP_BUFFER_MAX, SR_BUF_MARGIN, SR_FULL_HEADROOM } = tuning;
  if (!(total > 0) || free === null || free < total + SR_FULL_HEADROOM)
    return { cap: SNAP_BUFFER_MAX, mode: 'steady', free, total };
  return { cap: Math.max(SNAP_BUFFER_MAX, held + total + SR_BUF_MARGIN), mode: 'full', free, total };
}

/** Whether a part may begin. A link lives for minutes: it isn't spent on a download that would be held back for hours. */
export function _srHasRoom(
  engine: Pick<Engine, 'tuning' | '_srBufs' | '_srFreeBytes'>,
  { runId }: SnapRun,
  { total }: StreamPart,
): boolean {
  const { SNAP_BUFFER_MAX, SR_BUF_MARGIN } = engine.tuning;
  const held = engine._srBufs.get(runId)?.bytes ?? 0;
  if (held + SR_BUF_MARGIN <= SNAP_BUFFER_MAX) return true;
  return _srCapFor(engine, total, engine._srFreeBytes(), held).mode === 'full';
}

export function _srDownloading({ parts }: SnapRun): boolean {
  return parts.some((part) => isStreamPart(part) && part.st === 'streaming');
}

/** How the part comes down that is on its way, be it from the service or to the relay. */
export function _srModeNow({ _srBufs }: Pick<Engine, '_srBufs'>, run: SnapRun): CapMode | null {
  const buffer = _srBufs.get(run.runId);
  return buffer && (buffer.bytes > 0 || _srDownloading(run)) ? buffer.capMode : null;
}

/** Parts without a number come last. */
export function _srOrd({ num }: StreamPart): number {
  return num ?? Infinity;
}
