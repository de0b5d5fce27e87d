// A list with all that is on it: a wishlist, a folder of recipes, a shopping list. A note is a list by itself.
//
// One that is made private goes on here. The others lose a shopping list or a note, and keep their copy of any other. Once it
// is shared again the latest word of each thing on it counts, whoever wrote it.

import type { ListChange, NoteItem } from '../../shared/document';
import { asId, asTime, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import { containersIn } from '../../shared/ops-reducer/shared-records';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { aboutList, heldInList, itemsOnList, listOf } from './about-lists';
import { activeTransport, syncPushSoon } from './ask-for-pass';
import { deletedBy, goneAt, noteGone, noteShut, shutAt } from './gone';
import { isDeletion } from './kinds';
import { changeTime, settingsChanged } from './latest';
import { isShared } from './scopes';
import { privateFromNow } from './stays-here';

type Domain = 'shopping' | 'recipes' | 'wishlist';

/** Whoever calls this saves and draws afterwards. */
export function deleteWholeList(domain: Domain, id: string): void {
  // Told while it is still here: a change is stamped later than what it changes.
  emitListOp({ domain, op: 'delContainer', containerId: id });
  if (domain === 'shopping') {
    const { shopping } = state.lists;
    shopping.items = shopping.items.filter(({ catId }) => catId !== id);
    shopping.cats = shopping.cats.filter((cat) => cat.id !== id);
    return;
  }
  const store: { lists: { id: string }[]; items: { listId?: string }[] } = state.lists[domain];
  store.items = store.items.filter(({ listId }) => listId !== id);
  store.lists = store.lists.filter((list) => list.id !== id);
}

/** Shares a list, or keeps it to this parent. Answers what the parent hears, if anything. */
export function toggleListScope(domain: Domain, id: string): string | undefined {
  const container = containersIn(state.lists[domain]).find((list) => list.id === id);
  if (!container) return undefined;
  const items = itemsOnList({ domain, containerId: id });
  container.scope = isShared(container) ? 'private' : 'shared';
  if (isShared(container)) {
    emitListOp({ domain, op: 'container', container, again: shutAt(id) || 1 });
    for (const item of items) tellOfItem({ domain, op: 'item', item });
    return undefined;
  }
  const at = shut(id, items);
  if (domain !== 'shopping') return `🔒 ${privateFromNow()}`;
  emitListOp({ domain, op: 'delContainer', containerId: id }, at);
  return undefined;
}

export function toggleNoteScope(note: NoteItem): void {
  note.scope = isShared(note) ? 'private' : 'shared';
  if (isShared(note)) tellOfItem({ domain: 'notes', op: 'item', item: note, again: shutAt(note.id) || 1 });
  else emitListOp({ domain: 'notes', op: 'del', itemId: note.id }, shut(note.id, [note]));
}

function shut(id: string, changed: readonly { updatedAt?: unknown }[]): number {
  const at = changeTime(...changed.map(({ updatedAt }) => updatedAt));
  noteShut(id, at);
  settingsChanged();
  return at;
}

/** Somebody deleted an own copy of what goes on here in private. Once it is shared again it is later than that. */
export function noteRefusedDeletion(op: Fields): boolean {
  if (op.kind !== 'list-op' || !isDeletion(op) || op.domain === 'letters') return false;
  const { at, isHidden } = aboutList(op);
  if (!isHidden || !Number.isFinite(at)) return false;
  const id = deletedBy(op);
  if (id === listOf(op)?.id) noteShut(id, at);
  else noteGone(id, at, op);
  return true;
}

/**
 * An item that was written before its list was made private, and arrives once that is shared again. The others have deleted it
 * with the list or know an older one, so that it counts as written right after.
 */
export function asWrittenSince(op: Fields): Fields {
  const { item } = op;
  const list = op.op === 'item' && isRecord(item) ? listOf(op) : undefined;
  const { at, deletedAt = 0 } = aboutList(op);
  const sharedSince = asId(list?.id) && isShared(list!) ? shutAt(asId(list!.id)) : 0;
  if (at > sharedSince || deletedAt >= at) return op;
  const held = heldInList(op);
  if (held && writtenAt(held) >= at) return op;
  const updatedAt = Math.max(sharedSince, asTime(held?.updatedAt)) + 1;
  return { ...op, ts: updatedAt, writtenAt: at, item: { ...(item as Fields), updatedAt } };
}

/** To call once a change of a list is folded: tells others what they lack of what is here. */
export function tellBack(op: Fields): void {
  if (op.kind !== 'list-op') return;
  const { domain, writtenAt } = op;
  const lacked = writtenAt ? [heldInList(op)!] : writtenInVain(op);
  for (const item of lacked) tellOfItem({ domain, op: 'item', item, ...(!!writtenAt && { writtenAt }) });
  if (lacked.length) syncPushSoon();
}

/** What was written here about a list or note while it was kept from this computer. */
function writtenInVain(op: Fields): Fields[] {
  const held = heldInList(op);
  // A shared folder has all of it, and brings the same changes at each pass.
  if (!op.again || !held || activeTransport() === 'folder') return [];
  const isList = op.op === 'container';
  const since = isList ? asTime(op.again) : aboutList(op).at;
  const items = isList ? itemsOnList({ domain: op.domain, containerId: held.id }) : [held];
  return items.filter(({ updatedAt }) => asTime(updatedAt) > since);
}

/** Tells of what is on a list as it was written last, yet later than the deletion that others heard of. */
function tellOfItem(op: Fields): void {
  const item = op.item as Fields;
  const updatedAt = Math.max(
    asTime(item.updatedAt),
    shutAt(asId(listOf(op)?.id)) + 1,
    goneAt(asId(item.id)) + 1,
  );
  const told = { writtenAt: writtenAt(item), ...op };
  item.updatedAt = updatedAt;
  emitListOp(told as object as ListChange, updatedAt);
}

/** When the words of an item were written, which may have been told as later ones. */
function writtenAt({ id, updatedAt }: Fields): number {
  const told = state.listOps.findLast((op) => 'item' in op && op.item.id === id) as Fields | undefined;
  return asTime(told?.ts === updatedAt && told?.writtenAt) || asTime(updatedAt);
}
