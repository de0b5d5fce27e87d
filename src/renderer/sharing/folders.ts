// Who sees a folder, and whether its moments leave this computer. Whatever sends something to another device asks here
// first.

import type { Folder, FolderVisibility } from '../../shared/document';
import { folderIsAdminOnly } from '../../shared/ops-reducer/visibility';
import { BUILT_IN_PLACES } from '../core/folder-types';
import { state } from '../core/state';

/**
 * True when the folder's moments must not reach the co-parent. Sharing needs evidence: an id that this computer knows
 * nothing of may be a folder that is kept from it.
 */
export function _folderIsAdminOnly(folderId: string | null | undefined, config = state.config): boolean {
  if (!folderId) return false;
  if (isKeptToAdmin(folderId, config)) return true;
  if (BUILT_IN_PLACES.has(folderId) || folderById(folderId, config)) return false;
  // The moments of a family folder went back to the timeline when it was deleted.
  return !has(config.deletedFolders, folderId);
}

/** True when the folder's moments never leave this computer. */
export function _folderIsLocalOnly(folderId: string | null | undefined, config = state.config): boolean {
  return !!folderId && has(config.folderReach, folderId) && config.folderReach?.[folderId] === 'local';
}

/** The folders that a co-parent is given, built-in and computer-only ones included. */
export function _cpSharedFolders(config = state.config): Folder[] {
  return (config.folders ?? []).filter(({ id }) => !isKeptToAdmin(id, config));
}

/** Whether the folder's own record keeps it to the admin. The record of such a folder outlives it. */
export function isKeptToAdmin(folderId: string, config = state.config): boolean {
  return folderIsAdminOnly({ config }, folderId);
}

/** Who sees the folder; a folder without a record is the family's. */
export function folderVisibility(folderId: string, config = state.config): FolderVisibility {
  return (has(config.folderVisibility, folderId) && config.folderVisibility?.[folderId]) || {};
}

export function folderById(folderId: string | null | undefined, config = state.config): Folder | undefined {
  return folderId ? config.folders?.find((folder) => folder.id === folderId) : undefined;
}

function has(map: object | undefined, id: string): boolean {
  return !!map && Object.hasOwn(map, id);
}
