// The folders of letters and cards as a tree.

import type { LettersFolder, LettersItem } from '../../shared/document';
import { state } from '../core/state';

const DEEPEST = 50;

/** The folders in a folder, by name; null for the top. */
export function _lcFolders(parentId: string | null): LettersFolder[] {
  return Object.values(state.lettersCards.folders)
    .filter((folder) => placeOf(folder.parentId) === parentId)
    .toSorted((a, b) => (a.name ?? '').localeCompare(b.name ?? ''));
}

/** The letters and cards in a folder, the newest first; null for the top. */
export function _lcItems(folderId: string | null): LettersItem[] {
  return Object.values(state.lettersCards.items)
    .filter((item) => placeOf(item.folderId) === folderId)
    .toSorted((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
}

/** From the top down to the folder. */
export function _lcCrumbs(folderId: string | null | undefined): LettersFolder[] {
  const crumbs: LettersFolder[] = [];
  let folder = lettersFolder(folderId);
  while (folder && crumbs.length < DEEPEST) {
    crumbs.unshift(folder);
    folder = lettersFolder(folder.parentId);
  }
  return crumbs;
}

/** "From Nana › Birthday cards" */
export function pathOf(folderId: string | null | undefined): string {
  return _lcCrumbs(folderId)
    .map(({ name }) => name)
    .join(' › ');
}

/** How many letters and cards the folder and all folders below it hold. */
export function _lcCount(folderId: string): number {
  return itemsWithin(foldersWithin(folderId)).length;
}

/** The folder, then all below it. */
export function foldersWithin(folderId: string, found = new Set<string>()): Set<string> {
  if (found.has(folderId)) return found;
  found.add(folderId);
  for (const { id } of _lcFolders(folderId)) foldersWithin(id, found);
  return found;
}

export function itemsWithin(folders: ReadonlySet<string>): LettersItem[] {
  return Object.values(state.lettersCards.items).filter(({ folderId }) => folders.has(folderId ?? ''));
}

export function lettersFolder(id: string | null | undefined): LettersFolder | undefined {
  const { folders } = state.lettersCards;
  return id && Object.hasOwn(folders, id) ? folders[id] : undefined;
}

export function lettersItem(id: string | null | undefined): LettersItem | undefined {
  const { items } = state.lettersCards;
  return id && Object.hasOwn(items, id) ? items[id] : undefined;
}

/** What was put into a folder while the other parent deleted it stands at the top, or nobody would find it again. */
function placeOf(folderId: string | null | undefined): string | null {
  return lettersFolder(folderId)?.id ?? null;
}
