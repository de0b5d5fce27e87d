// The family's lists, letters and cards for its phones: what is shared, and of what piles up the newest.

import type { ListContainer, SharedListItems } from '../../../shared/document';
import { _lcFolderPrivate, _photoSrc } from '../../core/outbox';
import { state } from '../../core/state';
import { isShared } from '../../sharing/scopes';

const DONE_TODOS = 80;
const SHOPPING_ITEMS = 400;
const HIDDEN = 400;
const NOTES = 200;
const LETTERS = 200;

export function snapshotLists() {
  const { recipes, wishlist, notes } = state.lists;
  return {
    todo: todos(),
    shopping: shopping(),
    recipes: collection(recipes.lists, recipes.items, '🍳'),
    wishlist: collection(wishlist.lists, wishlist.items, '🎁'),
    notes: { items: newest(notes.items.filter(isShared)).slice(0, NOTES) },
    letters: letters(),
  } satisfies { [List in keyof SharedListItems | 'letters']: object };
}

function todos() {
  const lists = state.lists.todo.lists.filter(isShared);
  const items = within(lists, state.lists.todo.items).toSorted(
    (a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0),
  );
  return {
    lists: lists.map((list) => ({ ...named(list, '✅'), purpose: list.purpose || '' })),
    items: [...items.filter(({ done }) => !done), ...items.filter(({ done }) => done).slice(0, DONE_TODOS)],
  };
}

function shopping() {
  const cats: (ListContainer & { hidden?: unknown[] })[] = state.lists.shopping.cats.filter(isShared);
  const ids = idsOf(cats);
  const items = state.lists.shopping.items.filter(({ catId = '' }) => ids.has(catId));
  // A basket that nobody clears must not take the place of what is still to be bought.
  const basketFirst = items.toSorted((a, b) => Number(!a.done) - Number(!b.done));
  const kept = new Set(basketFirst.slice(-SHOPPING_ITEMS));
  return {
    cats: cats.map((cat) => ({
      ...named(cat, '🛒'),
      ...(cat.hidden?.length && { hidden: cat.hidden.slice(0, HIDDEN) }),
    })),
    items: items.filter((item) => kept.has(item)),
  };
}

function collection<Item extends { listId?: string; createdAt?: number }>(
  all: readonly ListContainer[],
  items: readonly Item[],
  icon: string,
) {
  const lists = all.filter(isShared);
  return { lists: lists.map((list) => named(list, icon)), items: newest(within(lists, items)) };
}

function letters() {
  const { folders, items } = state.lettersCards;
  const open = Object.values(folders).filter((folder) => !_lcFolderPrivate(folder.id));
  const ids = idsOf(open);
  const shown = Object.values(items).filter(
    (item) => isShared(item) && (!item.folderId || ids.has(item.folderId)),
  );
  return {
    folders: open.map(({ id, name, parentId }) => ({ id, name, parentId: parentId || null })),
    items: newest(shown)
      .slice(0, LETTERS)
      .map((item) => ({
        id: item.id,
        kind: item.kind,
        folderId: item.folderId || null,
        from: item.from || '',
        kidId: item.kidId || null,
        occasion: item.occasion || '',
        subject: item.subject || '',
        text: item.text || '',
        photo: _photoSrc(item.photo),
        createdAt: item.createdAt,
        updatedAt: item.updatedAt,
      })),
  };
}

function within<Item extends { listId?: string }>(
  lists: readonly ListContainer[],
  items: readonly Item[],
): Item[] {
  const ids = idsOf(lists);
  return items.filter(({ listId = '' }) => ids.has(listId));
}

function idsOf(records: readonly { id: string }[]): Set<string> {
  return new Set(records.map(({ id }) => id));
}

function newest<Item extends { createdAt?: number }>(items: readonly Item[]): Item[] {
  return items.toSorted((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
}

function named({ id, name, icon }: ListContainer, otherwise: string) {
  return { id, name, icon: icon || otherwise };
}
