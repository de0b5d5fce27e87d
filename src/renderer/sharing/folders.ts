// Who sees a folder, and whether its moments leave this computer. Whatever sends something to another device asks here
// first.

import type { Folder, FolderVisibility, Milliseconds } from '../../shared/document';
import { isAdminsFolder, isLocalFolder } from '../../shared/leaving';
import { asTime, own } from '../../shared/ops-reducer/foreign';
import { folderIsAdminOnly } from '../../shared/ops-reducer/visibility';
import { state } from '../core/state';

/** True when the folder's moments must not reach the co-parent. */
export function _folderIsAdminOnly(folderId: string | null | undefined, config = state.config): boolean {
  return isAdminsFolder(folderId, config);
}

/** True when the folder's moments never leave this computer. */
export function _folderIsLocalOnly(folderId: string | null | undefined, config = state.config): boolean {
  return isLocalFolder(folderId, config);
}

/** The folders that a co-parent is given, built-in and computer-only ones included. */
export function _cpSharedFolders(config = state.config): Folder[] {
  return (config.folders ?? []).filter(({ id }) => !isKeptToAdmin(id, config));
}

/** Whether the folder's own record keeps it to the admin. The record of such a folder outlives it. */
export function isKeptToAdmin(folderId: string, config = state.config): boolean {
  return folderIsAdminOnly({ config }, folderId);
}

/** When the admin said last who sees the folder; 0 when she never did. */
export function shutSince(folderId: string, config = state.config): Milliseconds {
  return asTime(own(config._at ?? {}, `who sees ${folderId}`));
}

/**
 * Whether the folder's moments are kept from anybody. Then they keep its id once it is deleted, and what was said of it
 * holds on: nobody who deletes a folder means to show what was in it.
 */
export function isHiding(folderId: string): boolean {
  return isKeptToAdmin(folderId) || _folderIsLocalOnly(folderId);
}

/** Who sees the folder; a folder without a record is the family's. */
export function folderVisibility(folderId: string, config = state.config): FolderVisibility {
  return own(config.folderVisibility ?? {}, folderId) || {};
}

export function folderById(folderId: string | null | undefined, config = state.config): Folder | undefined {
  return folderId ? config.folders?.find((folder) => folder.id === folderId) : undefined;
}

/** Whether it was deleted, and nobody has made it again. */
export function isFolderGone(folderId: string): boolean {
  return Object.hasOwn(state.config.deletedFolders ?? {}, folderId) && !folderById(folderId);
}

/** A change of a folder can be here before the folder itself, and makes it. */
export function isMakerKnown(folder: Folder | undefined): boolean {
  return !!folder && !!(folder._role || folder.createdAt || shutSince(folder.id));
}
