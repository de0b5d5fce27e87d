// A list with all that is on it: a wishlist, a folder of recipes, a shopping list, a folder of letters. A note and a letter are
// one by themselves.
//
// One that is made private goes on here. The others lose a shopping list or a note, and keep their copy of any other. Once it
// is shared again the latest word of each thing on it counts, whoever wrote it.

import type { ListChange } from '../../shared/document';
import { asId, asTime, type Fields } from '../../shared/ops-reducer/foreign';
import { containersIn } from '../../shared/ops-reducer/shared-records';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { toSave } from '../core/records/to-save';
import { recordIn, whatIsOn } from './about-lists';
import { changeTime } from './latest';
import { noteShut, shutAt } from './list-marks';
import { tellAsWritten } from './list-words';
import { isShared } from './scopes';
import { mayHide, privateFromNow } from './stays-here';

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
  if (!container || !mayHide(container)) return undefined;
  toggleScope({ domain, op: 'container', container });
  return isShared(container) || domain === 'shopping' ? undefined : `🔒 ${privateFromNow()}`;
}

/** The same for a note, a letter or a folder of letters too, each in the change that tells of it. */
export function toggleScope(told: ListChange): void {
  const op = told as object as Fields;
  if (isShared(recordIn(op)!)) hide(op);
  else show(op);
}

function hide(op: Fields): void {
  const record = recordIn(op)!;
  const id = asId(record.id);
  const at = changeTime(...[op, ...whatIsOn(op)].map((each) => recordIn(each)?.updatedAt));
  record.scope = 'private';
  noteShut(id, at);
  toSave('config');
  if (op.domain === 'notes') emitListOp({ domain: 'notes', op: 'del', itemId: id }, at);
  if (op.domain === 'shopping') emitListOp({ domain: 'shopping', op: 'delContainer', containerId: id }, at);
}

function show(op: Fields): void {
  const record = recordIn(op)!;
  const again = shutAt(asId(record.id)) || 1;
  record.scope = 'shared';
  if (op.op === 'item') return tellAsWritten({ ...op, again });
  // With a new time: somebody may have deleted an own copy meanwhile. Later than its own deletion too, if a clock is behind.
  record.updatedAt = Math.max(asTime(record.updatedAt), again);
  emitListOp({ ...op, again } as object as ListChange);
  for (const each of whatIsOn(op)) tellInside(each, again);
}

/** What is private in it stays so. */
function tellInside(op: Fields, again: number): void {
  if (op.op !== 'item' && !isShared(recordIn(op)!)) return;
  tellAsWritten({ ...op, again });
  for (const each of whatIsOn(op)) tellInside(each, again);
}
