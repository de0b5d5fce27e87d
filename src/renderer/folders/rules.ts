// What a folder is and what it holds. Who sees it stands in `sharing/folders`.

import type { Folder, Moment } from '../../shared/document';
import { ensureFolders } from '../core/records/ensure-folders';
import { SYSTEM_FOLDER_IDS } from '../core/records/folder-types';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { _folderIsLocalOnly, folderById, folderVisibility, isKeptToAdmin } from '../sharing/folders';
import { keepsArchive } from '../sharing/stays-here';

/** A deleted folder is told to the phones for this long; here it stays dead for good. */
export const DELETED_FOLDER_KEEP_MS = 60 * 24 * 60 * 60 * 1000;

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

/** Whether nobody else has what is in it: of an archive's own folder a parent may have sent some to the family. */
export function isOnlyHere(folderId: string): boolean {
  const isSent = () => keepsArchive() && (call('_icSentInto', folderId) ?? 0) > 0;
  return _folderIsLocalOnly(folderId) && !isSent();
}

/** Who sees a folder, in a few words. */
export function _folderVisLabel({ id }: Pick<Folder, 'id'>): string {
  return isOnlyHere(id) ? '💻 On this computer only' : whoSees(id);
}

/** The same wherever it lives. */
export function whoSees(folderId: string): string {
  const { isCoParent, parentNames } = state.config;
  if (!isKeptToAdmin(folderId)) return '👪 Both parents';
  if (isCoParent) return `🔒 Just ${parentNames?.admin || 'the family admin'}`;
  const people = folderVisibility(folderId).parentIds?.length ?? 0;
  if (!people) return '🔒 Just you';
  return people === 1 ? '🔒 1 person' : `🔒 ${people} people`;
}

/** How many things a folder holds: the number that this computer and the phones show. */
export function folderItemCount(folderId: string): number {
  return folderItemCounts().get(folderId) ?? 0;
}

/** The same for all folders that hold any, in one look at the moments. */
export function folderItemCounts(): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  const add = (id: string): unknown => counts.set(id, (counts.get(id) ?? 0) + 1);
  for (const { folderId, type, photo } of state.events) {
    if (!folderId && type !== 'drawing') add('timeline');
    if (photo && (type === 'drawing' || folderId === 'gallery')) add('gallery');
    if (type === 'medicine' || type === 'health-note' || folderId === 'health') add('health');
    if (folderId && !BUILT_IN.has(folderId)) add(folderId);
  }
  return counts.set('letters', Object.keys(state.lettersCards?.items ?? {}).length);
}

/** What they hold isn't only what is filed there. */
const BUILT_IN = new Set(['timeline', 'gallery', 'health']);

/** The deletes that the phones still have to hear of. */
export function _deletedFoldersForSnapshot(
  config = state.config,
  now = Date.now(),
): { [id: string]: number } {
  const deleted = Object.entries(config.deletedFolders ?? {});
  return Object.fromEntries(deleted.filter(([, at]) => at >= now - DELETED_FOLDER_KEEP_MS));
}
