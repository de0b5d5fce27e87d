// What the family's phones, or one of them, don't get to see. A snapshot takes a moment to make, and a parent may hide
// something in that time.

import type { Leaving } from '../../../shared/leaving';
import { state } from '../../core/state';
import { markOfPicture } from '../../core/text-mark';
import { mayLeave, sharedCalendarForSync } from '../../sharing/push-set';
import { isShared } from '../../sharing/scopes';
import { snapshotLists } from './lists';

/**
 * What the phones get, unless a parent has hidden something while it was made. Comparing takes a moment itself: without a
 * change since there is nothing to compare.
 */
export async function forPhones<Copy>(
  make: () => Promise<Copy>,
  hasChanged = () => true,
): Promise<Leaving<Copy> | null> {
  const hidden = withheld();
  const copy = await make();
  return hasChanged() && withheld() !== hidden ? null : (copy as Leaving<Copy>);
}

/** Another one whenever something was hidden or deleted. New moments of the family leave it as it is: an import adds them for hours. */
function withheld(): string {
  const { folderVisibility, folderReach, healthShare, deletedMoments } = state.config;
  const moments = state.events.filter((moment) => !mayLeave(moment, 'both parents') || !isShared(moment));
  return JSON.stringify([
    moments.map(({ id }) => id),
    sharedCalendarForSync().map(({ id }) => id),
    JSON.stringify(snapshotLists(), inShort),
    [folderVisibility, folderReach, healthShare, deletedMoments],
  ]);
}

/** Written out, the photos of a well-filled recipe book would hold the page up at every change. */
function inShort(_name: string, value: unknown): unknown {
  return typeof value === 'string' && value.startsWith('data:') ? markOfPicture(value) : value;
}
