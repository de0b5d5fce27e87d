// Where what was filed of an e-mail lies now: a parent may have moved it since.

import type { Folder, InboxItem, Moment } from '../../shared/document';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { switchView } from '../core/views';
import { isGalleryFolderId } from '../folders/rules';
import { _folderOnlyHomeless } from '../moments/moment';
import { momentById } from '../moments/store';
import { recipeById, recipeFolder } from '../recipes/store';
import { heldMoment } from '../sharing/about';
import { folderById } from '../sharing/folders';
import { emailEventId } from './entries';

/** The first of its moments that is there; a picture rather than a paper. */
export function filedMoment({ relayId = '', attachments = [] }: InboxItem): Moment | undefined {
  if (!relayId) return undefined;
  const slots = ['note', ...attachments.map(({ id }, i) => `a${id ?? i}`)];
  const there = slots.flatMap((slot) => heldMoment(emailEventId(relayId, slot)) ?? []);
  return there.find(({ type }) => type === 'photo') ?? there[0];
}

/** A recipe that is made of an e-mail is the same one on all of the family's computers. */
export function recipeIdOf({ relayId, id }: Pick<InboxItem, 'relayId' | 'id'>): string {
  return `ri-${emailEventId(relayId || id, 'recipe')}`;
}

/** The folder of a filed e-mail as it is now; nothing once it is gone. */
export function folderOfMail(item: InboxItem): Pick<Folder, 'icon' | 'name'> | undefined {
  const { folderId, status } = item;
  // The search asks for thousands of e-mails at each letter.
  if (folderId || status !== 'filed') return folderById(folderId);
  const list = recipeFolder(recipeById(recipeIdOf(item))?.listId);
  return list && { icon: list.icon || '🍳', name: list.name };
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
