// What becomes of an overlay that arrives after its photo or video went up.

import type { Engine } from './engine';
import type { SnapItem, SnapRun } from './records';

/**
 * `upload` attaches it, and answers why the run must stop, if it must. It isn't called for a memory that the family has
 * already been told of.
 */
export async function _srAttachOv<Stop>(
  { _srWrite }: Pick<Engine, '_srWrite'>,
  run: SnapRun,
  { i, st, tiers }: SnapItem,
  upload: () => Promise<Stop | null>,
): Promise<Stop | null> {
  if (tiers.ov) return null;
  if (st === 'media') return upload();
  if (st === 'sent') _srWrite(run, { i, p: { ovMiss: 'late' } });
  return null;
}
