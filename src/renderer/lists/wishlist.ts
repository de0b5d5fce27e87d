// One list of gift ideas for each person. The ids of the members' own lists come from the family, so that the lists which
// two devices begin with are the same ones.

import type { ListContainer, WishlistItem } from '../../shared/document';
import { ask } from '../core/forms/dialogs';
import { _lid, emitListOp } from '../core/outbox';
import { openMiniForm } from '../core/forms/small-forms';
import { state } from '../core/state';
import { dropTyped } from '../core/forms/writing';
import { keepChange, stamp } from '../sharing/change';
import { isFamilyOnItsWay, tellOfFirstList } from '../sharing/first-lists';
import { deleteWholeList, toggleListScope } from '../sharing/whole-list';
import { wishlistChanged } from './changed';

/** The parent's own list, as long as nobody has said her name. */
const NAMELESS = 'My wishlist';

interface Member {
  id: string;
  name: string;
}

/** Whom a new family gets a list for. */
export function _wishlistSeedMembersDesk(): Member[] {
  const { parentNames, admin } = state.config ?? {};
  const partner = parentNames?.coparent?.trim();
  const children = state.family.map(({ id, name }) => ({ id, name: name?.trim().split(/\s/)[0] ?? '' }));
  return [
    { id: 'wl-seed-admin', name: (parentNames?.admin || admin?.name || '').trim() || NAMELESS },
    ...(partner ? [{ id: 'wl-seed-cp', name: partner }] : []),
    ...children.filter(({ id, name }) => id && name).map(({ id, name }) => ({ id: `wl-seed-${id}`, name })),
  ];
}

/** Once for each family; answers whether it was now. */
export function _wishlistSeedDefaultsDesk(): boolean {
  const { config } = state;
  if (!config || config.wishlistSeeded) return false;
  const { lists } = state.lists.wishlist;
  const isNew = !lists.length;
  if (isNew && isFamilyOnItsWay()) return false;
  config.wishlistSeeded = true;
  if (isNew) {
    const now = Date.now();
    const seeded = _wishlistSeedMembersDesk().map((member, i) => newList(member, now + i));
    lists.push(...seeded);
    state.wishlistListId = seeded[0]!.id;
    for (const container of seeded) tellOfFirstList('wishlist', container);
  }
  void keepChange(isNew ? ['config', 'lists'] : 'config', { say: '' });
  return isNew;
}

/** The other parent reads "My wishlist" too, and would take it for his own. */
export function nameParentsList(): void {
  const { id, name } = _wishlistSeedMembersDesk()[0]!;
  const list = listById(id);
  if (list?.name !== NAMELESS || name === NAMELESS) return;
  list.name = name;
  tellOfList(list);
  void keepChange('lists', { say: '' });
}

/** The list on show. */
export function curWishlistList(): ListContainer | null {
  const { lists } = state.lists.wishlist;
  const current = lists.find(({ id }) => id === state.wishlistListId) ?? lists[0];
  if (current) state.wishlistListId = current.id;
  return current ?? null;
}

export function giftsOf(listId: string): WishlistItem[] {
  return state.lists.wishlist.items.filter((item) => item.listId === listId);
}

export function newWishlistList(): void {
  openMiniForm({
    title: 'New wishlist',
    rows: [{ key: 'name', label: 'Whose list?', placeholder: 'Dad, Grandma, Mia…' }],
    okLabel: 'Create',
    onSave: ({ name = '' }) => addWishlist({ id: _lid('wl'), name }),
  });
}

/** The list of a member who has none yet. */
export async function addWishlistMemberFolderDesk(id: string): Promise<void> {
  const member = _wishlistSeedMembersDesk().find((each) => each.id === id);
  await addWishlist(member ?? { id, name: 'Wishlist' });
}

export function renameWishlistList(id: string): void {
  openMiniForm({
    title: 'Rename wishlist',
    rows: [{ key: 'name', label: 'Whose list?', value: listById(id)?.name ?? '' }],
    async onSave({ name }) {
      const list = listById(id);
      if (!list || !name) return;
      list.name = name;
      tellOfList(list);
      await wishlistChanged();
    },
  });
}

export async function deleteWishlistList(id: string): Promise<void> {
  const list = listById(id);
  if (!list) return;
  const count = giftsOf(id).length;
  const ideas = count ? ` and its ${count} ${count === 1 ? 'idea' : 'ideas'}` : '';
  const name = list.name ? `"${list.name}"` : 'this wishlist';
  if (!(await ask(`Delete ${name}${ideas}? This can't be undone.`, 'Delete')) || !listById(id)) return;
  dropTyped(id);
  deleteWholeList('wishlist', id);
  delete state.wishlistListId;
  await wishlistChanged();
}

export async function toggleWishlistScope(id: string): Promise<void> {
  if (listById(id)) await wishlistChanged(toggleListScope('wishlist', id));
}

export async function addGift(listId: string, text: string, note: string): Promise<void> {
  const now = Date.now();
  const stamps = { done: false, doneAt: 0, createdAt: now, updatedAt: now };
  const item: WishlistItem = { id: _lid('wi'), listId, text, note, ...stamps };
  state.lists.wishlist.items.push(item);
  tellOfGift(item);
  await wishlistChanged();
}

export async function toggleWishlistItem(id: string): Promise<void> {
  const item = state.lists.wishlist.items.find((each) => each.id === id);
  if (!item) return;
  item.done = !item.done;
  item.doneAt = item.done ? Date.now() : 0;
  tellOfGift(stamp(item));
  await wishlistChanged();
}

export async function deleteWishlistItem(id: string): Promise<void> {
  const { wishlist } = state.lists;
  if (!wishlist.items.some((item) => item.id === id)) return;
  emitListOp({ domain: 'wishlist', op: 'del', itemId: id });
  wishlist.items = wishlist.items.filter((item) => item.id !== id);
  await wishlistChanged();
}

async function addWishlist(member: Member): Promise<void> {
  if (!member.name) return;
  state.wishlistListId = member.id;
  if (!listById(member.id)) {
    const list = newList(member, Date.now());
    state.lists.wishlist.lists.push(list);
    tellOfList(list);
  }
  await wishlistChanged();
}

function newList({ id, name }: Member, createdAt: number): ListContainer {
  return { id, name, icon: '🎁', scope: 'shared', createdAt };
}

function listById(id: string): ListContainer | undefined {
  return state.lists.wishlist.lists.find((list) => list.id === id);
}

function tellOfList(container: ListContainer): void {
  emitListOp({ domain: 'wishlist', op: 'container', container });
}

function tellOfGift(item: WishlistItem): void {
  emitListOp({ domain: 'wishlist', op: 'item', item });
}
