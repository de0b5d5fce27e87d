// Shopping lists. A private one stays on this computer with all that is on it: the others see it go.

import type { ListContainer, ShoppingItem } from '../../shared/document';
import { openConfirm } from '../core/forms/dialogs';
import { _lid, emitListOp } from '../core/outbox';
import { openMiniForm } from '../core/forms/small-forms';
import { state } from '../core/state';
import { dropTyped } from '../core/forms/writing';
import { stamp } from '../sharing/change';
import { deleteWholeList, toggleListScope } from '../sharing/whole-list';
import { listsChanged } from './changed';

/** The list on show. */
export function curShopCat(): ListContainer | null {
  const { cats } = state.lists.shopping;
  const current = cats.find(({ id }) => id === state.shopCatId) ?? cats[0];
  if (current) state.shopCatId = current.id;
  return current ?? null;
}

export function itemsOfShopCat(catId: string): ShoppingItem[] {
  return state.lists.shopping.items.filter((item) => item.catId === catId);
}

export function newShopCat(): void {
  openMiniForm({
    title: 'New shopping list',
    rows: [{ key: 'name', label: 'List name', placeholder: 'Hardware, Pharmacy, Party…' }],
    okLabel: 'Create',
    onSave: ({ name = '' }) => addShopCat(name),
  });
}

export async function addShopCat(name: string): Promise<void> {
  if (!name) return;
  const container: ListContainer = { id: _lid('sc'), name, icon: '🛍', createdAt: Date.now() };
  state.lists.shopping.cats.push(container);
  state.shopCatId = container.id;
  emitListOp({ domain: 'shopping', op: 'container', container });
  await listsChanged();
}

export async function addToShopCat(catId: string, text: string): Promise<void> {
  const now = Date.now();
  const item = { id: _lid('sh'), catId, text, done: false, doneAt: 0, createdAt: now, updatedAt: now };
  state.lists.shopping.items.push(item);
  emitListOp({ domain: 'shopping', op: 'item', item });
  await listsChanged();
}

export async function toggleShop(id: string): Promise<void> {
  const item = state.lists.shopping.items.find((each) => each.id === id);
  if (!item) return;
  item.done = !item.done;
  item.doneAt = item.done ? Date.now() : 0;
  emitListOp({ domain: 'shopping', op: 'item', item: stamp(item) });
  await listsChanged();
}

export async function deleteShop(id: string): Promise<void> {
  await removeItems(({ id: each }) => each === id);
}

/** Empties the basket. */
export async function clearShopGot(catId: string): Promise<void> {
  await removeItems((item) => item.catId === catId && !!item.done);
}

export function deleteShopCat(id: string): void {
  const cat = catById(id);
  if (!cat) return;
  const count = itemsOfShopCat(id).length;
  const items = count ? ` and its ${count} ${count === 1 ? 'item' : 'items'}` : '';
  openConfirm(`Delete the “${cat.name ?? ''}” shopping list${items}?`, () => removeShopCat(id));
}

export async function removeShopCat(id: string): Promise<void> {
  if (!catById(id)) return;
  dropTyped(id);
  deleteWholeList('shopping', id);
  await listsChanged();
}

export async function toggleShopCatScope(id: string): Promise<void> {
  if (catById(id)) await listsChanged(toggleListScope('shopping', id));
}

function catById(id: string): ListContainer | undefined {
  return state.lists.shopping.cats.find((cat) => cat.id === id);
}

async function removeItems(isGone: (item: ShoppingItem) => boolean): Promise<void> {
  const { shopping } = state.lists;
  const gone = shopping.items.filter(isGone);
  if (!gone.length) return;
  for (const { id } of gone) emitListOp({ domain: 'shopping', op: 'del', itemId: id });
  shopping.items = shopping.items.filter((item) => !gone.includes(item));
  await listsChanged();
}
