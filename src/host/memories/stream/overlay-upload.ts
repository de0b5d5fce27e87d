// Sends what was drawn over a memory: its words become the memory's caption, and the picture lies beside the photo.

import { mediaKey } from '../../../shared/media-objects';
import type { ItemUpload, Passing, Stopped } from '../tools/pass-tools';
import { _srPut } from '../upload/put-tier';
import { readCaption } from '../upload/read-caption';
import type { SnapItem, SnapRun } from '../tools/records';
import type { OverlayInHand } from '../tools/live-state';
import { SNIFF_BYTES, sniffMedia } from '../upload/sniff';
import { whyFailed } from '../upload/upload-failure';

/** Answers why the pass must stop, if it must. A memory goes without an overlay that is refused, and says so. */
export async function _srOvUp(
  passing: Passing,
  run: SnapRun,
  item: SnapItem,
  { bytes, name, pt }: OverlayInHand,
  { headers, timings }: Pick<ItemUpload, 'headers' | 'timings'>,
): Promise<Stopped | null> {
  const { i, id } = item;
  const miss = (ovMiss: string) => passing._srWrite(run, { i, p: { ovMiss } });
  try {
    if (!sniffMedia(bytes.subarray(0, SNIFF_BYTES), 'image')) miss('not-media');
    else {
      await readCaption(passing, run, item, () => bytes, timings);
      await _srPut(passing.ctx, timings, 'ov', mediaKey.overlay(id!), bytes, 'image/png', headers);
      const ov = { pt, name, size: bytes.length };
      passing._srWrite(run, { i, t: { ov: true }, p: { ov, ovMiss: null } });
    }
    return null;
  } catch (error) {
    const failed = whyFailed(error);
    if ('stop' in failed) return failed;
    miss(failed.hold);
    return null;
  }
}
