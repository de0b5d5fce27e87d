// What is true of a folder: who may see it, whether its moments leave this computer, what it holds. Whatever sends
// something to another device asks here first.

import type { Folder, FolderVisibility, Moment } from '../../shared/document';
import { folderIsAdminOnly } from '../../shared/ops-reducer/visibility';
import { state } from '../core/state';
import { ensureFolders } from './ensure';
import { BUILT_IN_PLACES, SYSTEM_FOLDER_IDS } from './types';

/** A deleted folder is told to the phones for so long; here it stays dead for good. */
export const DELETED_FOLDER_KEEP_MS = 60 * 24 * 60 * 60 * 1000;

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

export function isCustomFolder(folder: Pick<Folder, 'id'>): boolean {
  return !SYSTEM_FOLDER_IDS.includes(folder.id);
}

/** The collections of the drawings gallery and the gallery itself. */
export function galleryFolders(config = state.config): Folder[] {
  return ensureFolders(config).filter((folder) => folder.kind === 'gallery' || folder.id === 'gallery');
}

export function isGalleryFolderId(folderId: string | null | undefined, config = state.config): boolean {
  return !!folderId && galleryFolders(config).some((folder) => folder.id === folderId);
}

/** The moments filed in a folder, in the order in which they are stored. */
export function folderEvents(folderId: string): Moment[] {
  return folderById(folderId) ? state.events.filter((moment) => moment.folderId === folderId) : [];
}

/** How many things a folder holds: the number that this computer and the phones show. */
export function folderItemCount(folderId: string): number {
  if (folderId === 'letters') return Object.keys(state.lettersCards?.items ?? {}).length;
  const belongs = contents.get(folderId) ?? ((moment: Moment) => moment.folderId === folderId);
  return state.events.reduce((count, moment) => count + (belongs(moment) ? 1 : 0), 0);
}

const contents = new Map<string, (moment: Moment) => boolean>([
  ['timeline', ({ folderId, type }) => !folderId && type !== 'drawing'],
  ['gallery', ({ folderId, type, photo }) => !!photo && (type === 'drawing' || folderId === 'gallery')],
  ['health', ({ folderId, type }) => type === 'medicine' || type === 'health-note' || folderId === 'health'],
]);

/** The deletes that the phones still have to hear of. */
export function _deletedFoldersForSnapshot(
  config = state.config,
  now = Date.now(),
): { [id: string]: number } {
  const deleted = Object.entries(config.deletedFolders ?? {});
  return Object.fromEntries(deleted.filter(([, at]) => at >= now - DELETED_FOLDER_KEEP_MS));
}

function has(map: object | undefined, id: string): boolean {
  return !!map && Object.hasOwn(map, id);
}
