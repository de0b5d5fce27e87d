// What others hear in return for a change: what is known here, and they may lack.

import { asId, asTime, mapIn, type Fields } from '../../../shared/ops-reducer/foreign';
import { wholeChild } from '../../../shared/ops-reducer/shared-records';
import { emitListOp, emitSyncOp } from '../../core/outbox';
import { state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import { tellWhatIsFollowed } from '../../lists/todo-entry';
import { aboutChild } from '../../sharing/about';
import { heldInList, itemsOnList, listOf } from '../../sharing/about-lists';
import { isAllToldAnew, syncPushSoon } from '../../sharing/ask-for-pass';
import { folderById, isFolderGone, isKeptToAdmin, shutSince } from '../../sharing/folders';
import { deletedBy, goneAt } from '../../sharing/gone';
import { isDeletion } from '../../sharing/kinds';
import { noteChange, timesOf } from '../../sharing/latest';
import { tellLaterWords } from '../../sharing/once-shared';
import { tellLackedWords } from '../../sharing/list-words';

/** To call once a change was folded, or wasn't for being old. `isNew`: whether it changed anything here. */
export function answer(received: Fields, op: Fields, isNew: boolean): void {
  tellGoneItem(received, op);
  tellFollowing(op);
  tellLackedWords(op);
  if (tellLaterWords(op)) toSave('events');
  tellFolderGone(op, isNew);
  tellNewName(received, isNew);
  tellChangedChild(op);
}

/**
 * What was on a list when that was deleted is gone, also where the list has come back since. Phones don't know that of what
 * was put on it after an earlier deletion.
 */
function tellGoneItem(received: Fields, { op, domain, itemId, ts }: Fields): void {
  if (received.op !== 'item' || op !== 'del' || !listOf(received)) return;
  emitListOp({ domain, op, itemId, withList: true } as never, asTime(ts));
}

/**
 * A deleted to-do stays if its date in the calendar was renamed later. Every computer takes the new words from that date by itself,
 * so nobody has told them, and whoever has deleted both can't look there any more.
 */
function tellFollowing(op: Fields): void {
  if (op.domain !== 'todo' || !isDeletion(op)) return;
  const held = op.op === 'del' ? [heldInList(op)] : itemsOnList(op);
  for (const item of held) tellWhatIsFollowed(asId(item?.calEventId));
}

/**
 * A folder that was deleted here while it was hidden there, and is shared again: its deletion was refused then. And one of his
 * own that the other parent deleted: one of her computers that heard who sees it before it heard of the folder can't tell whose
 * it was, and takes her word.
 */
function tellFolderGone(op: Fields, isNew: boolean): void {
  if (op.kind !== 'folder-op') return;
  const id = asId(mapIn(op, 'folder').id);
  const isShownInVain = !!op.again && isFolderGone(id) && !isAllToldAnew();
  const isHis = isNew && !!deletedBy(op) && op._role === 'coparent' && !state.config.isCoParent;
  if (!isShownInVain && !isHis) return;
  emitSyncOp({ kind: 'folder-op', folder: { id, _deleted: true } });
  syncPushSoon();
}

/**
 * Phones take the name of a folder that they hear last: an older one, when it is shown again where nobody knew the new one yet.
 * They hear the new one once more.
 */
function tellNewName(op: Fields, isNew: boolean): void {
  const told = op.kind === 'folder-op' ? mapIn(op, 'folder') : {};
  const held = told._deleted ? undefined : folderById(asId(told.id));
  if (!held || isKeptToAdmin(held.id)) return;
  const { id, name, icon } = held;
  const _at = timesOf({ kind: op.kind, folder: { id, name, icon } });
  const [toldAt, shownAt] = [asTime(op.ts), shutSince(id)];
  const known = (['name', 'icon'] as const).filter((field) => _at[`folder.${field}`]);
  const isLacked = (field: 'name' | 'icon') => {
    if (!told[field] || told[field] === held[field]) return isNew && !!told[field] && toldAt < shownAt;
    const knownAt = _at[`folder.${field}`]!;
    return toldAt > knownAt && (asTime(mapIn(op, '_at')[`folder.${field}`]) || toldAt) < knownAt;
  };
  // Right after that one: somebody else may have given it a still newer name.
  const at = Math.max(toldAt, shownAt) + 1;
  const answer = `named-${id}-${at}-${Object.values(_at).join('-')}`;
  if (!known.some(isLacked) || state.listOps.some((each) => each.id === answer)) return;
  const named = { ...(known.includes('name') && { name }), ...(known.includes('icon') && { icon }) };
  emitSyncOp({ id: answer, kind: 'folder-op', folder: { id, ...named }, _at }, at);
  syncPushSoon();
}

/**
 * A child that was changed here since it was deleted elsewhere stays. Whoever heard of the deletion first has nothing of it
 * but that change, and gets the rest again.
 */
function tellChangedChild(op: Fields): void {
  const deleted = op.kind === 'family-op' ? mapIn(op, 'child') : {};
  const child = state.family.find(({ id }) => id === deleted.id);
  if (!deleted._deleted || !child || aboutChild(op).at <= goneAt(child.id)) return;
  toSave(...noteChange(op));
  emitSyncOp({ kind: 'family-op', child: wholeChild(child) });
  syncPushSoon();
}
