// Puts the family's photos and clips on the relay for its phones, and says there who may see them.

import { provide } from '../../core/hooks';
import { backfillArchiveOriginals, backfillArchiveProxies, backfillSoon, cloudBacklog } from './backfill';
import { _drainPendingVideos, watchPhoneClips } from './phone-clips';
import { publishRequestedThumbs } from './pictures';
import { mediaReachChanged, publishRecentMedia } from './recent';
import { _mediaVisReconcileDesk } from './reconcile';

export function mediaPublishing(): void {
  watchPhoneClips();
  provide({
    _drainPendingVideos,
    _mediaVisReconcileDesk,
    mediaReachChanged() {
      mediaReachChanged();
      backfillSoon();
    },
    publishRecentMedia,
    publishRequestedThumbs,
    backfillArchiveProxies,
    backfillArchiveOriginals,
    cloudBacklog,
  });
}
