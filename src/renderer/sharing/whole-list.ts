// A list with all that is on it: a wishlist, a folder of recipes, a shopping list.

import type { ListChange } from '../../shared/document';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { isShared } from './scopes';
import { privateFromNow } from './stays-here';

/** Whoever calls this saves and draws afterwards. */
export function deleteWholeList(domain: 'shopping' | 'recipes' | 'wishlist', id: string): void {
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

/**
 * Shares a list, or keeps it to this parent; made private it goes on here, and what the others have of it stays with them.
 * Answers what the parent hears, if anything.
 */
export function toggleListScope(domain: 'recipes' | 'wishlist', id: string): string | undefined {
  const container = state.lists[domain].lists.find((list) => list.id === id);
  if (!container) return undefined;
  container.scope = isShared(container) ? 'private' : 'shared';
  emitListOp({ domain, op: 'container', container });
  if (!isShared(container)) return `🔒 ${privateFromNow()}`;
  // While it was private nobody heard of what is on it.
  for (const item of state.lists[domain].items)
    if (item.listId === id) emitListOp({ domain, op: 'item', item } as ListChange);
  return undefined;
}
