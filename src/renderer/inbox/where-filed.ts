// Where what was filed of an e-mail lies now: a parent may have moved it since.

import type { InboxItem, Moment } from '../../shared/document';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { switchView } from '../core/views';
import { isGalleryFolderId } from '../folders/rules';
import { _folderOnlyHomeless } from '../moments/moment';
import { momentById } from '../moments/store';
import { heldMoment } from '../sharing/about';
import { emailEventId } from './mail/filed-moments';

/** The first of its moments that is there; a picture rather than a paper. */
export function filedMoment({ relayId = '', attachments = [] }: InboxItem): Moment | undefined {
  if (!relayId) return undefined;
  const slots = ['note', ...attachments.map(({ id }, i) => `a${id ?? i}`)];
  const there = slots.flatMap((slot) => heldMoment(emailEventId(relayId, slot)) ?? []);
  return there.find(({ type }) => type === 'photo') ?? there[0];
}

/** Opens the folder, or the timeline where only that shows the moment. */
export function openFolder(folderId: string, momentId?: string): void {
  const moment = momentById(momentId);
  if (moment && _folderOnlyHomeless(moment)) return void call('showMoment', moment.id);
  if (!isGalleryFolderId(folderId)) return switchView(`folder-${folderId}`);
  // It begins with the drawings of a child.
  state.galleryKid = folderId;
  switchView('gallery');
}
