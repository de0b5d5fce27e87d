// Lists that stay here although another device deleted or changed them.

import type { ListChange, ListContainer } from '../../shared/document';
import { asId, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { isShared } from '../sharing/scopes';

interface Held {
  list: ListContainer;
  items: readonly object[];
}

/** A private list is this computer's own: what others do with their old copy of it neither deletes nor shares it. */
export function isPrivateList(op: Fields): boolean {
  const held = heldList(op);
  return !!held && !isShared(held.list);
}

/**
 * A list that one device deleted and another changed later, before it heard of that, stays. But whoever heard of the
 * deletion first has nothing left on it: what was on it goes out again. To be called with a deletion that came too late.
 */
export function sendKeptList(op: Fields): void {
  const held = op.op === 'delContainer' && heldList(op);
  if (!held) return;
  for (const item of held.items) emitListOp({ domain: op.domain, op: 'item', item } as ListChange);
  syncPushSoon();
}

/** The list that the op is about as a whole. */
function heldList({ kind, domain, container, containerId }: Fields): Held | null {
  const id = asId(isRecord(container) ? container.id : containerId);
  if (kind !== 'list-op' || !id) return null;
  const { todo, shopping, recipes, wishlist } = state.lists;
  const stores = { todo, shopping: { lists: shopping.cats, items: shopping.items }, recipes, wishlist };
  const store = Object.hasOwn(stores, asId(domain)) ? stores[domain as keyof typeof stores] : null;
  const list = store?.lists.find((each) => each.id === id);
  if (!store || !list) return null;
  const items: readonly { listId?: string; catId?: string }[] = store.items;
  return { list, items: items.filter(({ listId, catId }) => (listId ?? catId) === id) };
}
