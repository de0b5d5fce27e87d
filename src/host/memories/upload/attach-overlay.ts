// What becomes of an overlay that arrives after its photo or video went up.

import type { Engine } from '../tools/engine';
import type { SnapItem, SnapRun } from '../tools/records';

/** Whether the family has heard of a memory without its overlay: from this run, or from the one that it repeats. */
export function isTooLate(
  { _srLoad }: Pick<Engine, '_srLoad'>,
  { st, tiers, snapId, dupOf }: Pick<SnapItem, 'st' | 'tiers' | 'snapId' | 'dupOf'>,
): boolean {
  if (st === 'sent') return !tiers.ov;
  if (st !== 'dup' || typeof dupOf !== 'string') return false;
  const before = _srLoad(dupOf)?.items.find((item) => item.snapId === snapId && item.st === 'sent');
  return before !== undefined && !before.tiers.ov;
}

/**
 * `upload` attaches it, and answers why the run must stop, if it must. It isn't called for a memory that the family has
 * already been told of.
 */
export async function _srAttachOv<Stop>(
  engine: Pick<Engine, '_srWrite' | '_srLoad'>,
  run: SnapRun,
  item: SnapItem,
  upload: () => Promise<Stop | null>,
): Promise<Stop | null> {
  if (item.tiers.ov) return null;
  if (item.st === 'media') return upload();
  if (isTooLate(engine, item)) engine._srWrite(run, { i: item.i, p: { ovMiss: 'late' } });
  return null;
}
