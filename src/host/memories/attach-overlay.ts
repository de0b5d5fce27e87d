import type { Engine } from './engine';
import type { SnapItem, SnapRun } from './records';

/**
 * For an overlay whose photo or video went up before it. `upload` attaches it, and answers why the run must stop, if it
 * must; it isn't called for a memory that the family has already been told of.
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
