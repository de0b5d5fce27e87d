// Filing a moment into a folder: one rule, for a parent's move here and for one that another device made.

import type { FilingMeta, LettersItem, Moment } from '../../shared/document';
import { asTime } from '../../shared/ops-reducer/foreign';
import { _opIsPrivate, _photoSrc, emitListOp, emitSyncOp } from '../core/outbox';
import { saveLetttersCards, state } from '../core/state';
import { tellOutboxOfMove } from '../moments/archive-offer';
import { _addedAt, wordsOf } from '../moments/moment';
import { goneAt } from '../sharing/gone';
import { _folderIsAdminOnly, _folderIsLocalOnly } from '../sharing/folders';
import { noteShown, tellOfMoment } from '../sharing/once-shared';
import { isSharedMoment } from '../sharing/push-set';
import { isShared } from '../sharing/scopes';

const SUBJECT_LENGTH = 60;

/**
 * Moves a moment into a folder, or out of all of them. In Letters & Cards it becomes a card, which goes again when the
 * moment leaves. The caller saves the moments; the answer says whether the cards were saved.
 *
 * `received`: another device filed it. Every computer then makes the same card by itself, so nothing is told.
 */
export async function fileMomentToFolder(
  moment: Moment,
  folderId: string | null | undefined,
  { received }: { received: boolean },
): Promise<boolean> {
  if (_folderIsAdminOnly(folderId) || _folderIsLocalOnly(folderId)) noteShown([moment]);
  // A card that was deleted since took it out of the letters again.
  const home = received && folderId === 'letters' && isCardGone(moment) ? null : folderId || null;
  const cards = home === 'letters' ? fileAsCard(moment, received) : dropCard(moment, received);
  moment.folderId = home;
  moment.updatedAt = Date.now();
  // A card is no place of a photo's: the phones get that as it lay before.
  if (!received && home !== 'letters') void tellOutboxOfMove(moment);
  return cards;
}

/**
 * Told even of a folder that the co-parent never sees: it is how the moment leaves his view. What he files where the admin
 * lets nobody look any more is told once she does. `meta`: what a parent changed about it with that.
 */
export function tellFiling(moment: Moment, folderId: string | null, meta?: FilingMeta): void {
  if (state.config.isCoParent && _folderIsAdminOnly(folderId))
    tellOfMoment(moment, 'event-folder', meta ? '' : 'folderId');
  else if (isShared(moment))
    emitSyncOp({ kind: 'event-folder', eventId: moment.id, folderId, ...(meta && { meta }) });
}

async function fileAsCard(moment: Moment, received: boolean): Promise<boolean> {
  const { items } = state.lettersCards;
  const id = moment.lcItemId || letterCardId(moment);
  const held = Object.hasOwn(items, id) ? items[id] : undefined;
  moment.lcItemId = id;
  const photo = _photoSrc(moment.photo);
  if (received && held) {
    // The card came with the words that its parent gave it, but with a picture that is on the parent's disk.
    if (photo && !held.photoChosen) held.photo = photo;
    return saveLetttersCards();
  }
  const now = Date.now();
  const card: LettersItem = {
    kind: 'card',
    folderId: null,
    // A dose follows its child, whatever it says itself, and a photo leaves the Health folder with this.
    scope:
      moment.scope === 'private' || !isSharedMoment({ ...moment, folderId: null }) ? 'private' : 'shared',
    createdAt: now,
    ...held,
    id,
    from: moment.from || '',
    kidId: moment.kidId || null,
    occasion: moment.occasion || '',
    subject: moment.subject || wordsOf(moment).split('\n', 1)[0]!.slice(0, SUBJECT_LENGTH),
    text: moment.text || '',
    // Another computer may have it.
    photo: photo || held?.photo || (received ? null : ''),
    // Older than any edit of the card that a parent makes elsewhere, so that the edit holds whenever it arrives.
    updatedAt: received ? _addedAt(moment) : now,
  };
  items[id] = card;
  const saved = saveLetttersCards();
  if (!received) emitListOp({ domain: 'letters', op: 'item', item: card });
  return saved;
}

function isCardGone(moment: Moment): boolean {
  const id = moment.lcItemId || letterCardId(moment);
  const filedAt = asTime(moment._at?.['folderId']);
  return !Object.hasOwn(state.lettersCards?.items ?? {}, id) && filedAt > 0 && goneAt(id) > filedAt;
}

async function dropCard(moment: Moment, received: boolean): Promise<boolean> {
  // Its card can be here before the filing that made it, or without it.
  const itemId = moment.lcItemId || letterCardId(moment);
  delete moment.lcItemId;
  const { items } = state.lettersCards ?? {};
  if (!items || !Object.hasOwn(items, itemId)) return true;
  // A card that is newer than the move comes from a later filing, which is still on its way.
  if (received && asTime(items[itemId]!.updatedAt) > asTime(moment._at?.['folderId'])) return true;
  // What its parent has made private is the parent's own, whatever others do with the moment.
  if (received && _opIsPrivate({ domain: 'letters', op: 'item', item: items[itemId]! })) return true;
  if (!received) emitListOp({ domain: 'letters', op: 'del', itemId });
  delete items[itemId];
  return saveLetttersCards();
}

/** The same on every computer that files the moment: one card in the family, not one for each. */
export function letterCardId({ id }: Pick<Moment, 'id'>): string {
  return `lc-${id}`;
}
