// Lists of the parents' own making. They stay on this computer, so nothing here queues an op.

import type { CustomList } from '../../shared/document';
import { ask } from '../core/forms/dialogs';
import { _lid } from '../core/outbox';
import { askText } from '../core/forms/small-forms';
import { state } from '../core/state';
import { dropTyped } from '../core/forms/writing';
import { listsChanged } from './changed';

/** The one on show. */
export function curCustomList(): CustomList | undefined {
  const { listsTab = '' } = state;
  return Object.hasOwn(state.lists.custom, listsTab) ? state.lists.custom[listsTab] : undefined;
}

export async function openNewCustomListModal(): Promise<void> {
  const name = (await askText('Name for this list', 'e.g. Books, Wishlist, Projects'))?.trim();
  if (name) await createCustomList(name);
}

export async function createCustomList(name: string): Promise<void> {
  const now = Date.now();
  const id = `custom-${now}`;
  state.lists.custom[id] = { name, items: [], createdAt: now };
  state.listsTab = id;
  await listsChanged(`📝 "${name}" list created`);
}

export async function deleteCustomList(id: string): Promise<void> {
  const isSure = await ask('Delete this list and all its items?', 'Delete');
  if (!isSure || !Object.hasOwn(state.lists.custom, id)) return;
  dropTyped(id);
  delete state.lists.custom[id];
  state.listsTab = 'todo';
  await listsChanged('List deleted');
}

export async function addToCustomList(text: string): Promise<void> {
  const list = curCustomList();
  if (!list) return;
  const now = Date.now();
  list.items.push({ id: _lid('ci'), text, createdAt: now, updatedAt: now });
  await listsChanged();
}

export async function deleteCustomListItem(id: string): Promise<void> {
  const list = curCustomList();
  if (!list) return;
  list.items = list.items.filter((item) => item.id !== id);
  await listsChanged();
}
