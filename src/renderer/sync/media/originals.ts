// A moment's photo or clip in full size: whom it is for, which file of this computer it is, and its way to the relay.

import type { PublishEntry, PublishOptions } from '../../../shared/bridge/relay-media';
import type { Moment } from '../../../shared/document';
import { mediaBaseId, mediaKey } from '../../../shared/media-objects';
import { keyOfFile, fileIn, type DrainLedger } from '../../moments/drain-ledger';
import { _clipWaiting } from '../../moments/waiting-clip';
import { thatMayGo } from '../../sharing/door';
import { _folderIsAdminOnly, _folderIsLocalOnly, isKeptToAdmin } from '../../sharing/folders';
import { isShared } from '../../sharing/scopes';
import { checkStamps } from './reconcile';
import { _withVis } from './visibility';

/** Whether the relay keeps it in full size for both parents. */
export function isForFamily(moment: Moment): boolean {
  return !isKeptBack(moment) && !_folderIsAdminOnly(moment.folderId);
}

/** Whether it is known to stay with its parent. Of a folder that isn't known here nobody can say. */
export function isKeptBack(moment: Moment): boolean {
  const { type, folderId } = moment;
  const isHidden = !!folderId && (isKeptToAdmin(folderId) || _folderIsLocalOnly(folderId));
  return isHidden || !isShared(moment) || type === 'health-record';
}

/**
 * What the relay is to hold of a moment: under its own id the clip, or the photo as it was taken; under a key of its own the
 * photo as it was edited. Null where that file isn't here. A phone's smaller picture never stands in for one.
 */
export function originalsOf(
  moment: Moment,
  ledger: DrainLedger,
): { original: PublishEntry | null; edit: PublishEntry | null } {
  const { id, video, photo, photoEdited, origPhoto } = moment;
  const entry = (eventId: string, field: Moment['photo'], isClip = false): PublishEntry | null => {
    const path = fileIn(field);
    const isFullSize = path && !keyOfFile(path, id, ledger).endsWith('-px');
    return isFullSize ? { eventId, path, video: isClip, folderId: moment.folderId } : null;
  };
  if (video) return { original: entry(id, video, true), edit: null };
  // The photo is a picture from the clip.
  if (_clipWaiting(moment)) return { original: null, edit: null };
  // The untouched photo can come home before its edit.
  const showsEdit = photoEdited && keyOfFile(fileIn(photo), id, ledger) !== id;
  return showsEdit
    ? { original: entry(id, origPhoto), edit: entry(mediaKey.edited(id), photo) }
    : { original: entry(id, photo), edit: null };
}

/** Hands files to the relay, each with its stamp. */
export async function sendOriginals(
  entries: readonly PublishEntry[],
  noPrune: boolean,
  options: PublishOptions,
) {
  // Others may have taken a while before: a parent can have kept one of them to this computer since.
  const stamped = thatMayGo(_withVis(entries), ({ eventId }) => mediaBaseId(eventId), 'own devices');
  const answer = await kinhaven.relay.mediaSync(stamped, noPrune, options);
  checkStamps(stamped);
  return answer;
}
