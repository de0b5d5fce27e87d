// Letters and cards with their folders, and the learned sender rules: the list changes whose stores are maps.

import { isAtLeastAsNew, stampOwner, type AddEffect } from './fold';
import { asId, ensureMap, isRecord, listIn, mapIn, own, put, type Fields } from './foreign';

export function applyLettersOp(
  state: Fields,
  op: Fields,
  now: () => number,
  effect: AddEffect,
  myRole: string,
): boolean {
  switch (op.op) {
    case 'item':
      return write(state, 'items', op.item, op, myRole);
    case 'folder':
      return write(state, 'folders', op.folder, op, myRole);
    case 'del':
      if (!drop(mapIn(mapIn(state, 'lettersCards'), 'items'), asId(op.itemId))) return false;
      unlinkMoment(state, asId(op.itemId), now, effect);
      return true;
    case 'delFolder':
      return drop(mapIn(mapIn(state, 'lettersCards'), 'folders'), asId(op.folderId));
    default:
      return false;
  }
}

export function applyMemoryOp(state: Fields, op: Fields): boolean {
  if (op.op === 'memrule' && isRecord(op.rule)) {
    const email = asId(op.rule.email);
    if (!email) return false;
    const rules = ensureMap(ensureMap(state, 'memory'), 'senderRules');
    const held = own(rules, email);
    if (isRecord(held) && !isAtLeastAsNew(op.rule, held)) return false;
    put(rules, email, { ...op.rule });
    return true;
  }
  return op.op === 'memdel' && drop(mapIn(mapIn(state, 'memory'), 'senderRules'), asId(op.email));
}

function write(
  state: Fields,
  store: 'items' | 'folders',
  incoming: unknown,
  op: Fields,
  myRole: string,
): boolean {
  const id = isRecord(incoming) ? asId(incoming.id) : '';
  if (!id || !isRecord(incoming)) return false;
  const letters = ensureMap(state, 'lettersCards');
  ensureMap(letters, 'folders');
  ensureMap(letters, 'items');
  const records = letters[store] as Fields;
  const found = own(records, id);
  const held = isRecord(found) ? found : undefined;
  if (held && !isAtLeastAsNew(incoming, held)) return false;
  put(records, id, stampOwner(incoming, held, op, myRole));
  return true;
}

function drop(records: Fields, id: string): boolean {
  return id !== '' && Object.hasOwn(records, id) && delete records[id];
}

/** The moment that showed the letter stays, outside the letters folder. */
function unlinkMoment(state: Fields, letterId: string, now: () => number, effect: AddEffect): void {
  const moment = listIn(state, 'events').find(
    (entry): entry is Fields => isRecord(entry) && asId(entry.lcItemId) === letterId,
  );
  if (!moment) return;
  delete moment.lcItemId;
  if (moment.folderId === 'letters') moment.folderId = null;
  moment.updatedAt = now();
  effect({ persist: 'events' });
  effect({ render: 'timeline' });
}
