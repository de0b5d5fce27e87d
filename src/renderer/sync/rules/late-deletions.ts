// Deletions of lists and folders that arrive out of turn. The shared rules delete or free what is in them at that moment:
// here that is also what was there before and arrives later, and never what was changed since.

import type { Milliseconds } from '../../../shared/document';
import { isFromCoParent } from '../../../shared/ops-reducer/fold';
import { asId, asTime, isRecord, mapIn, own, type Fields } from '../../../shared/ops-reducer/foreign';
import { _opIsPrivate, emitListOp } from '../../core/outbox';
import { state } from '../../core/state';
import { _sync, activeTransport } from '../../core/sync-state';
import { toSave } from '../../core/records/to-save';
import { _tombstoneFolder, freeMoments } from '../../folders/actions';
import { letterCardId } from '../../folders/filing';
import { filesOf } from '../../moments/media-files';
import { heldMoment, isOfFullCopy } from '../../sharing/about';
import { aboutList, itemsOnList } from '../../sharing/about-lists';
import { syncPushSoon } from '../../sharing/ask-for-pass';
import { folderById, isFolderGone, isHiding, isMakerKnown } from '../../sharing/folders';
import { CARD_GOES, deletedBy, goneAt, noteGone } from '../../sharing/gone';
import { changeTime, noteChange } from '../../sharing/latest';
import { asWrittenSince, tellAsWritten } from '../../sharing/list-words';
import { forgetMedia } from '../effects/deletions';
import { takeOff } from './kept-from-shared-rules';
import { letWait } from './waiting-changes';

/** A change as it is to be taken when what it belongs to was deleted since. */
export function afterDeletions(op: Fields): Fields {
  const { kind, domain, item } = op;
  if (kind === undefined || kind === 'event-folder') {
    const folderId = asId(op.folderId);
    const isFreed = !!folderId && isFolderGone(folderId) && !isHiding(folderId);
    return isFreed ? { ...op, folderId: null } : op;
  }
  if (kind !== 'list-op' || op.op !== 'item' || !isRecord(item)) return op;
  const deletedAt = goneAt(asId(item.listId ?? item.catId));
  if (!deletedAt || aboutList(op).at > deletedAt) return asWrittenSince(op);
  return { kind, domain, op: 'del', itemId: item.id, id: op.id, ts: deletedAt, _role: op._role };
}

/**
 * By what time the shared rules judge a change. The other parent deletes photos and folders of his own for a day, and his deletion
 * may have waited since this computer was on last; no longer than that, whatever time it gives.
 */
export function judgedAt(op: Fields): Milliseconds {
  const now = Date.now();
  const ahead = own(state.config._pendingCpDeletes ?? {}, asId(op.id));
  const deletedAt = asTime(deletedBy(op) ? op.ts : !op.kind && ahead);
  if (!deletedAt || !isFromCoParent(op)) return now;
  const heardAt = Date.parse(_sync[activeTransport() ?? 'relay'].lastPull ?? '') || now;
  return Math.min(now, Math.max(deletedAt, heardAt));
}

/** Answers whether the op deletes a folder that isn't here, which is then remembered. */
export function buryUnknownFolder(op: Fields): boolean {
  const id = op.kind === 'folder-op' ? deletedBy(op) : '';
  if (!id || folderById(id) || isFolderGone(id)) return false;
  freeMoments(id);
  _tombstoneFolder(id);
  return true;
}

/**
 * Deletes what was in a list when it was deleted. One that was changed since stays with all that is on it, and whoever
 * heard of the deletion first gets that again. Answers whether anything changed.
 */
export function emptyDeletedList(op: Fields): boolean {
  if (op.kind !== 'list-op' || op.op !== 'delContainer') return false;
  const { at, changedAt = 0, deletedAt = 0 } = aboutList(op);
  if (deletedAt >= at) return false;
  const older = itemsOnList(op).filter((item) => asTime(item.updatedAt) <= at);
  if (changedAt > at) {
    // What was on it then and arrives later is gone all the same.
    toSave(...noteChange(op));
    for (const item of older) tellAsWritten({ domain: op.domain, op: 'item', item });
    syncPushSoon();
    return false;
  }
  takeOff(op, older);
  return older.length > 0;
}

/**
 * Somebody filed a moment that isn't here, or no more. Whoever had it then has made a card of it or taken one away, and here
 * it ends the same. Answers whether a card went.
 */
export function settleCard(op: Fields): boolean {
  const { kind, eventId, folderId, ts } = op;
  const id = asId(eventId);
  if (kind !== 'event-folder' || !id || heldMoment(id) || isOfFullCopy(op)) return false;
  const itemId = letterCardId({ id });
  const { items } = state.lettersCards;
  const card = Object.hasOwn(items, itemId) ? items[itemId] : undefined;
  if (folderId === 'letters') {
    const isDeleted = Object.hasOwn(state.config.deletedMoments ?? {}, id);
    // A card that went before this filing has been made anew by it.
    if (!isDeleted || card || goneAt(itemId) > asTime(ts)) return false;
    const at = changeTime(ts);
    noteGone(itemId, at, CARD_GOES);
    toSave('config');
    emitListOp({ domain: 'letters', op: 'del', itemId }, at);
    syncPushSoon();
    return false;
  }
  noteGone(itemId, asTime(ts), CARD_GOES);
  toSave('config');
  const isNewer = asTime(card?.updatedAt) > asTime(ts);
  if (!card || isNewer || _opIsPrivate({ domain: 'letters', op: 'item', item: card })) return false;
  forgetMedia({ id: itemId, held: true, files: filesOf(itemId) });
  delete items[itemId];
  return true;
}

/**
 * The shared rules take whoever changed a folder first for the one who made it, and the co-parent could then not delete his own. Answers
 * whether that was put right: his deletion waits for it.
 */
export function noteMaker(op: Fields): boolean {
  const { kind, folder, _role } = op;
  const made = kind === 'folder-op' && isRecord(folder) ? folderById(asId(folder.id)) : undefined;
  if (!made || _role !== 'coparent' || made._role || made.createdAt) return false;
  // He says who sees a folder only when he makes it.
  const isTold = !!mapIn(op, 'folder').visibility && !isOfFullCopy(op);
  if (!isTold && isMakerKnown(made)) return false;
  made._role = 'coparent';
  const { id } = made;
  const ts = goneAt(id);
  if (ts) letWait({ kind: 'folder-op', id: `gone-${id}`, folder: { id, _deleted: true }, ts, _role });
  return true;
}
