// Phones send a long video in parts. Once the last one is here, the host joins them and the moment gets its film.

import type { Moment } from '../../../shared/document';
import { attempt } from '../../core/basics';
import { letGo } from '../../core/records/loose-files';
import { saveEvents, state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import { momentById, redrawMoments } from '../../moments/store';
import { syncPushSoon } from '../../sharing/ask-for-pass';
import { _attachDrained } from './drain-marriage';

/** How often the page asks for a clip that a parent may be waiting for, and for how long. Later each sync pass does. */
const LOOK = 8_000;
const FRESH = 15 * 60_000;

let draining = false;

export function watchPhoneClips(): void {
  setInterval(() => {
    const isFresh = ({ addedAt, ts }: Moment): boolean =>
      Date.now() - (addedAt ?? Date.parse(ts ?? '')) < FRESH;
    if (state.events.some((moment) => isInParts(moment) && isFresh(moment)))
      void attempt('Clips of the phones', _drainPendingVideos);
  }, LOOK);
}

export async function _drainPendingVideos(): Promise<void> {
  if (draining) return;
  draining = true;
  try {
    let arrived = false;
    for (const moment of state.events.filter(isInParts)) {
      if (!(await joinClip(moment))) continue;
      arrived = true;
      // The parts are gone: only the record leads to the film now.
      if (!(await saveEvents())) toSave('events');
    }
    if (!arrived) return;
    redrawMoments();
    syncPushSoon();
  } finally {
    draining = false;
  }
}

function isInParts({ video, _videoRef }: Moment): boolean {
  return !video && !!_videoRef;
}

async function joinClip({ id, _videoRef }: Moment): Promise<boolean> {
  const { mediaId, n, name } = _videoRef!;
  const answer = await kinhaven.videos.tryAssemble(mediaId, n, name).catch(() => null);
  if (!answer?.ok) return false;
  const { path, poster } = answer;
  const moment = momentById(id);
  if (!moment) {
    // Deleted meanwhile.
    void letGo([path, poster], id);
    return false;
  }
  if (!_attachDrained(id, path, 'video/mp4')) return false;
  if (poster) moment.poster = poster;
  moment.type ||= 'video';
  delete moment._videoRef;
  return true;
}
