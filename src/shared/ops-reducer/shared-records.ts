// What of the family's lists and children travels to its other devices, a line each. Whatever carries them asks here: the
// rules, full copies, the phones’ copy and deletions. A new field of a child is a line here, a type in the document, and its
// editor. A new list is the same, and the compiler names the copies that have to say how it looks in them.

import type { Child, ListContainer, SharedListItems } from '../document';

export interface SharedList {
  /** Where its lists or categories stand, and which field of an item names one. None for notes. */
  containers?: 'lists' | 'cats';
  itemField?: 'listId' | 'catId';
}

export const SHARED_LISTS: { readonly [D in keyof SharedListItems]: SharedList } = {
  todo: { containers: 'lists', itemField: 'listId' },
  shopping: { containers: 'cats', itemField: 'catId' },
  notes: {},
  recipes: { containers: 'lists', itemField: 'listId' },
  wishlist: { containers: 'lists', itemField: 'listId' },
};

export const sharedLists = Object.entries(SHARED_LISTS) as [keyof SharedListItems, SharedList][];

/** The lists or categories of one domain, whatever they are called there. */
export function containersIn(
  store: { items: unknown; lists?: ListContainer[]; cats?: ListContainer[] } | undefined,
): ListContainer[] {
  return store?.lists ?? store?.cats ?? [];
}

/** What a parent writes about a child. Each has a latest writer of its own. */
export const CHILD_FIELDS = ['name', 'dob', 'notes', 'photoData'] as const;

export type ChildFields = { [F in (typeof CHILD_FIELDS)[number]]: string };

/** The child as another device is told of it whole. */
export function wholeChild(child: Child, photoData = child.photoData): Child & ChildFields {
  const fields = Object.fromEntries(CHILD_FIELDS.map((field) => [field, child[field] ?? '']));
  return { id: child.id, ...(fields as ChildFields), photoData: photoData ?? '' };
}
