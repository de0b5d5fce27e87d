// The folders that every family has, and the deletes that an older outbox still remembers.

import type { Config, Folder, FamilyDocument } from '../../../shared/document';
import { folderIsAdminOnly } from '../../../shared/ops-reducer/visibility';
import { FOLDER_TYPES, SYSTEM_FOLDER_IDS } from './folder-types';

/** The family's folders, with any missing built-in one added. The caller saves the settings when there was one. */
export function ensureFolders(config: Config, now: () => Date = () => new Date()): Folder[] {
  const folders = (config.folders ??= []);
  for (const id of SYSTEM_FOLDER_IDS) {
    if (folders.some((folder) => folder.id === id)) continue;
    const { label: name, icon } = FOLDER_TYPES[id]!;
    folders.push({ id, name, type: id, icon, isSystem: true, createdAt: now().toISOString() });
  }
  return folders;
}

/**
 * Remembers each folder delete that the outbox holds and the tombstones lack, so that the folder can't come back.
 * Answers whether there was one.
 */
export function _backfillFolderTombstones(
  { config, listOps }: Pick<FamilyDocument, 'config' | 'listOps'>,
  now: () => number = Date.now,
): boolean {
  const deleted = (config.deletedFolders ??= {});
  let added = false;
  for (const op of listOps) {
    if (op.kind !== 'folder-op' || !op.folder?._deleted) continue;
    const { id } = op.folder;
    if (!id || Object.hasOwn(deleted, id) || config.folders?.some((folder) => folder.id === id)) continue;
    deleted[id] = op.ts || now();
    // The record of a folder that was kept to the admin goes on keeping its moments from the co-parent.
    if (!folderIsAdminOnly({ config }, id)) delete config.folderVisibility?.[id];
    added = true;
  }
  return added;
}
