// What was written on a list, in a note or a letter while somebody kept it to themselves. Once it is shared again the latest word
// counts, whoever wrote it: it is told as later than what others had deleted meanwhile, with the time at which it was written.

import type { ListChange } from '../../shared/document';
import { asId, asTime, isRecord, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { _opIsPrivate, emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { toSave } from '../core/records/to-save';
import { aboutList, heldInList, listOf, recordIn, whatIsOn } from './about-lists';
import { isAllToldAnew, syncPushSoon } from './ask-for-pass';
import { deletedBy, goneAt, noteGone } from './gone';
import { isDeletion } from './kinds';
import {
  noteShownAgain,
  noteShut,
  noteWrittenBefore,
  shownAgainAt,
  shutAt,
  writtenBefore,
} from './list-marks';
import { isShared } from './scopes';

/** Somebody deleted an own copy of what goes on here in private. Once it is shared again it is later than that. */
export function noteRefusedDeletion(op: Fields): boolean {
  if (op.kind !== 'list-op' || !isDeletion(op)) return false;
  const { at, isHidden } = aboutList(op);
  if (!isHidden || !Number.isFinite(at)) return false;
  const id = deletedBy(op);
  // A shared folder brings it again at each pass.
  if (at <= Math.max(shutAt(id), goneAt(id))) return false;
  // With a folder of letters nobody deletes what is in it.
  if (id === listOf(op)?.id && op.op !== 'delFolder') noteShut(id, at);
  else noteGone(id, at, op);
  return true;
}

/**
 * To call for each change once it is judged, whatever becomes of it. Remembers when a list or note was shared again: the
 * deletion by which others had lost sight of it can still be on its way.
 */
export function hearOfSharing(op: Fields): void {
  const isWhole = op.op === 'container' || op.domain === 'notes';
  const id = asId(op.kind === 'list-op' && op.again && isWhole && recordIn(op)?.id);
  const at = asTime(op.ts);
  // It can be delivered again.
  if (!id || shownAgainAt(id).some((known) => known >= at)) return;
  noteShownAgain(id, at);
  toSave('config');
}

/**
 * An item that was written before its list was made private, and arrives once that is shared again. The others have deleted it
 * with the list or know an older one, so that it counts as written right after.
 */
export function asWrittenSince(op: Fields): Fields {
  const list = op.op === 'item' && isRecord(op.item) ? listOf(op) : undefined;
  const sharedSince = list && isShared(list) ? shutAt(asId(list.id)) : 0;
  const { at, deletedAt = 0 } = aboutList(op);
  const isToldLate = !!op.writtenAt;
  const written = asTime(op.writtenAt) || at;
  const held = heldInList(op);
  const heldAt = asTime(held?.updatedAt);
  const heldWritten = held ? writtenAt(held) : 0;
  // What stands here was written later, and others are to hear that.
  if (held && isToldLate && at > heldAt && heldWritten > written)
    return { ...withTime({ ...op, item: held }, at + 1), writtenAt: heldWritten, isLate: true };
  // Two told at once of what somebody had deleted since.
  const isTied = isToldLate && at === heldAt;
  if ((at > sharedSince && !isTied) || deletedAt >= at) return op;
  if (heldWritten > written) return withTime(op, written);
  if (heldWritten === written) return op;
  return { ...withTime(op, Math.max(sharedSince, heldAt) + 1), writtenAt: written, isLate: true };
}

function withTime(op: Fields, updatedAt: number): Fields {
  return { ...op, ts: updatedAt, item: { ...mapIn(op, 'item'), updatedAt } };
}

/** To call for a change of a list that was taken: whoever tells it again says when its words were written. */
export function noteWords(op: Fields): void {
  const id = asId(op.kind === 'list-op' && op.writtenAt && recordIn(op)?.id);
  if (!id) return;
  noteWrittenBefore(id, asTime(op.ts), asTime(op.writtenAt));
  toSave('config');
}

/** To call once a change of a list is folded: tells others what they lack of what is here. */
export function tellLackedWords(op: Fields): void {
  if (op.kind !== 'list-op') return;
  const { domain, writtenAt, isLate } = op;
  const lacked = isLate ? [{ domain, op: 'item', item: heldInList(op)!, writtenAt }] : writtenInVain(op);
  lacked.forEach(tellAsWritten);
  if (lacked.length) syncPushSoon();
}

/** What was written here about a list, a note or a letter while that was kept from this computer. */
function writtenInVain(op: Fields): Fields[] {
  if (!op.again || isAllToldAnew()) return [];
  bringBackLost(op);
  const item = op.op === 'item' ? heldInList(op) : undefined;
  const since = item ? aboutList(op).at : asTime(op.again);
  const here = item ? [{ domain: op.domain, op: 'item', item }] : whatIsOn(op);
  return here.filter((each) => {
    const record = recordIn(each)!;
    const at = asTime(record.updatedAt);
    // Both had kept it to themselves, and share it again after the same deletion.
    const isTied = !!item && at === since && !!op.writtenAt && writtenAt(record) > asTime(op.writtenAt);
    return at > since || isTied;
  });
}

/**
 * What was written here on a shopping list or in a note, and went with it before anybody had heard of that: somebody had only
 * made it private. It is back now, and so are these words.
 */
function bringBackLost(op: Fields): void {
  const { domain } = op;
  const again = asTime(op.again);
  const id = asId(recordIn(op)?.id);
  const isNote = domain === 'notes';
  if (!isNote && (domain !== 'shopping' || op.op !== 'container')) return;
  const isOnIt = ({ domain: place, op: what, item }: Fields) => {
    const { id: itemId, catId } = mapIn({ item }, 'item');
    return place === domain && what === 'item' && (isNote ? itemId : catId) === id;
  };
  const changes = (state.listOps as object[] as Fields[]).filter(isOnIt);
  const latest = new Map(changes.map((own) => [asId(recordIn(own)!.id), own]));
  for (const [itemId, own] of latest) {
    // It may have been told later than it was written.
    const at = asTime(own.writtenAt) || asTime(own.ts);
    const held = heldInList(own);
    const isLost = held ? at > writtenAt(held) : !goneAt(itemId);
    if (!isLost || at > again) continue;
    const item = { ...recordIn(own), ...(isNote && { scope: held?.scope }), updatedAt: again + 1 };
    noteWrittenBefore(itemId, item.updatedAt, at);
    if (held) Object.assign(held, item);
    else state.lists[domain as 'notes'].items.push(item as never);
  }
}

/** Tells of something as it was written last, yet later than the deletion that others heard of. */
export function tellAsWritten(op: Fields): void {
  const record = recordIn(op)!;
  // Nobody is told of it now, and it goes on being as old as it is.
  if (_opIsPrivate(op as object as ListChange)) return;
  const listId = asId(listOf(op)?.id);
  const deletedAt = Math.max(shutAt(listId), goneAt(listId), goneAt(asId(record.id)));
  const updatedAt = Math.max(asTime(record.updatedAt), deletedAt + 1);
  const told = { writtenAt: writtenAt(record), ...op };
  record.updatedAt = updatedAt;
  // The outbox forgets it before a computer is back that was off for months.
  noteWrittenBefore(asId(record.id), updatedAt, asTime(told.writtenAt));
  toSave('config');
  emitListOp(told as object as ListChange, updatedAt);
}

/** When the words of a record were written, which may have been told as later ones. */
function writtenAt({ id, updatedAt }: Fields): number {
  const told = (state.listOps as object[] as Fields[]).findLast((op) => recordIn(op)?.id === id);
  const before = asTime(told?.ts === updatedAt && told?.writtenAt);
  return before || writtenBefore(asId(id), asTime(updatedAt)) || asTime(updatedAt);
}
