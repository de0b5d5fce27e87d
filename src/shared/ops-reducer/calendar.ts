// Revisions and deletions of calendar events.

import { append, find, remove, replace } from './by-id';
import { isAtLeastAsNew, isFromCoParent, isFromOtherParent, type Fold } from './fold';
import { asTime, ensureList, ensureMap, own, put, type Fields } from './foreign';

/**
 * A computer's calendar lists its tombstones as records that only the host's store writes. The delete times of what
 * was folded there are kept here, by document, for as long as it is in memory.
 */
const deletedBesideList = new WeakMap<Fields, Fields>();

export function calendarOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  if (!id) return false;
  const calendar = ensureMap(state, 'calendar');
  const events = ensureList(calendar, 'events');
  const deleted = deleteTimes(state, calendar);
  const held = find(events, id);

  if (op._deleted) {
    put(deleted, id, Math.max(asTime(own(deleted, id)), asTime(op.updatedAt) || fold.now()));
    if (!held) return false;
    remove(events, id);
    fold.effect({ persist: 'calendar' }, { render: 'calendar' });
    return true;
  }

  const deletedAt = own(deleted, id);
  if (deletedAt !== undefined && asTime(op.updatedAt) <= asTime(deletedAt)) return false;
  if (held && !isAtLeastAsNew(op, held)) return false;

  const { kind: _kind, _role, _deleted, ...event } = op;
  if (held && (isFromCoParent(op) || !op.scope)) {
    if (held.scope) event.scope = held.scope;
    else delete event.scope;
  }
  if (held) replace(events, id, event);
  else append(events, event);
  fold.effect({ persist: 'calendar' }, { render: 'calendar' });
  if (isFromOtherParent(op, fold.myRole)) fold.effect({ notify: { type: 'cal' } });
  return true;
}

function deleteTimes(state: Fields, calendar: Fields): Fields {
  if (!Array.isArray(calendar.deleted)) return ensureMap(calendar, 'deleted');
  const times = deletedBesideList.get(state) ?? {};
  deletedBesideList.set(state, times);
  return times;
}
