// What the family's phones, or one of them, don't get to see. A snapshot takes a moment to make, and a parent may hide
// something in that time.

import { state } from '../../core/state';
import { mayLeave, sharedCalendarForSync } from '../../sharing/push-set';
import { isShared } from '../../sharing/scopes';
import { snapshotLists } from './lists';

/** Another one whenever something was hidden. New moments of the family leave it as it is: an import adds them for hours. */
export function withheld(): string {
  const { folderVisibility, folderReach, healthShare } = state.config;
  const moments = state.events.filter((moment) => !mayLeave(moment) || !isShared(moment));
  return JSON.stringify([
    moments.map(({ id }) => id),
    sharedCalendarForSync().map(({ id }) => id),
    snapshotLists(),
    [folderVisibility, folderReach, healthShare],
  ]);
}
