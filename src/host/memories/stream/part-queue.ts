// Which part of an export is read next, and which one a parent is asked for.

import type { QueueHead } from '../../../shared/bridge/snap-run';
import type { Engine } from '../engine';
import type { Reporting } from '../passing';
import type { SnapRun, StreamPart } from '../records';

export interface HeadPart extends Omit<QueueHead, 'autoStop'> {
  pt: number;
  label: string;
}

/** The part whose turn it is. */
export function _srHeadOf(_engine: Engine, _run: SnapRun): HeadPart | null {
  return null;
}

/** The part to be read next, of those that have a link. */
export function _srNextPart(_engine: Engine, _run: SnapRun): StreamPart | null {
  return null;
}

/** Whether a part that was cut off has room enough to be fetched again. */
export function _srResumeRoom(
  _engine: Engine,
  _run: SnapRun,
  _part: StreamPart,
): { ok: boolean; room: number; need: number; cap: number } {
  return { ok: true, room: 0, need: 0, cap: 0 };
}

/** Has the part fetched whose turn it is. Never fails. */
export function _srAskHead(_reporting: Reporting, _run: SnapRun): void {}
