// What the family's phones, or one of them, don't get to see. A snapshot takes a moment to make, and a parent may hide
// something in that time.

import type { Moment } from '../../../shared/document';
import { isCarried, lengthOfPicture } from '../../../shared/document/carried';
import type { Leaving } from '../../../shared/leaving';
import { inSlices } from '../../core/breath';
import { state } from '../../core/state';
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
  const hidden = withheld(await inSlices(state.events, (moment) => (isWithheld(moment) ? moment : [])));
  const copy = await make();
  const isStill = () => withheld(state.events.filter(isWithheld)) === hidden;
  return hasChanged() && !isStill() ? null : (copy as Leaving<Copy>);
}

/** Another one whenever something was hidden or deleted. New moments of the family leave it as it is: an import adds them for hours. */
function withheld(moments: readonly Moment[]): string {
  const { folderVisibility, folderReach, healthShare, deletedMoments } = state.config;
  return JSON.stringify([
    moments.map(({ id }) => id),
    sharedCalendarForSync().map(({ id }) => id),
    JSON.stringify(snapshotLists(), inShort),
    [folderVisibility, folderReach, healthShare, deletedMoments],
  ]);
}

function isWithheld(moment: Moment): boolean {
  return !mayLeave(moment, 'both parents') || !isShared(moment);
}

/**
 * Written out, the photos of a well-filled recipe book would hold the page up at every change. By its length a picture is the
 * same once it lies in a file.
 */
function inShort(_name: string, value: unknown): unknown {
  const isPicture = isCarried(value) || (typeof value === 'string' && value.startsWith('data:'));
  return isPicture ? lengthOfPicture(value) : value;
}
