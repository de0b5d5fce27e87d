// Health records made on the phones. Each is a moment with fields of its own.

import { append, find, remove } from './by-id';
import { isFromCoParent, type Fold } from './fold';
import {
  asId,
  asTime,
  ensureList,
  ensureMap,
  isRecord,
  listIn,
  mapIn,
  own,
  put,
  type Fields,
} from './foreign';

export function healthOp(state: Fields, op: Fields, fold: Fold): boolean {
  if (!applyHealthOp(state, op, fold.now)) return false;
  fold.effect({ persist: 'events' }, { render: 'health' });
  return true;
}

/** The rule alone, for devices that tell of the change in their own way. */
export function applyHealthOp(state: object, op: unknown, now: () => number): boolean {
  const id = isRecord(op) ? asId(op.id) : '';
  if (!isRecord(op) || !id) return false;
  const document = state as Fields;
  const held = find(listIn(document, 'events'), id);
  const at = asTime(op.updatedAt);
  const heldAt = asTime(held?._healthUpdatedAt);
  if (op.op === 'delete' || op._deleted) {
    // A record that turns private is deleted and written again at nearly the same time: the newer write stays.
    if (at && heldAt > at) return false;
    return remove(listIn(document, 'events'), id);
  }
  if (at < heldAt) return false;

  const record = held ?? { id };
  Object.assign(record, {
    type: 'health-record',
    folderId: 'health',
    newsletterExclude: true,
    scope: scopeOf(op, held),
    kidId: op.kidId || null,
    hkind: op.hkind || 'other',
    ts: op.ts || record.ts || new Date(now()).toISOString(),
    title: op.title || '',
    text: op.text || '',
    growth: op.growth || null,
    vaccine: op.vaccine || '',
    nextDue: op.nextDue || '',
    severity: op.severity || '',
    _healthUpdatedAt: at || now(),
  });
  if (op.photo) record.photo = op.photo;
  if (!held) append(ensureList(document, 'events'), record);
  return true;
}

/** Only the admin changes who sees a record, and only by saying so. */
function scopeOf(op: Fields, held: Fields | undefined): unknown {
  if (held && (isFromCoParent(op) || !op.scope)) return held.scope || 'private';
  return op.scope === 'shared' ? 'shared' : 'private';
}

/** The scope that new records of a child start with. */
export function healthShareOp(state: Fields, op: Fields, fold: Fold, kidKey: string): boolean {
  if (own(mapIn(mapIn(state, 'config'), 'healthShare'), kidKey) === op.scope) return false;
  put(ensureMap(ensureMap(state, 'config'), 'healthShare'), kidKey, op.scope);
  fold.effect({ persist: 'config' });
  return true;
}
