// Changes to folders: making one, saying who sees it and where it lives, deleting it. Each is saved and told to the
// family's other devices.

import type { Folder, FolderVisibility } from '../../shared/document';
import { ensureFolders } from '../core/records/ensure-folders';
import { guessFolderIcon } from '../core/records/folder-types';
import { call } from '../core/hooks';
import { emitSyncOp } from '../core/outbox';
import { saveConfig, state } from '../core/state';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { keepChange } from '../sharing/change';
import { folderById, isHiding, isKeptToAdmin } from '../sharing/folders';
import { timesOf } from '../sharing/latest';
import { noteShownIn } from '../sharing/once-shared';
import { folderItemCount } from './rules';

interface Making {
  /** It was made under this one elsewhere, and nobody need hear of it from here. */
  id?: string;
  /** With both parents, from the start. */
  isShared?: boolean;
}

/** Makes a folder, or answers the one that has this name already; null for a blank name and for a full disk. */
export async function createCustomFolder(
  name: string,
  icon = '',
  kind?: 'gallery',
  { id = '', isShared = !!state.config.isCoParent }: Making = {},
): Promise<Folder | null> {
  const { config } = state;
  const wanted = name.trim();
  if (!wanted) return null;
  const folders = ensureFolders(config);
  const held = folders.find((folder) => folder.name?.toLowerCase() === wanted.toLowerCase());
  if (held) {
    if (kind && held.kind !== kind) {
      held.kind = kind;
      call('renderFolderTabs');
      call('renderFolderStrip');
      await saveConfig();
    }
    return held;
  }

  const folder: Folder = {
    id: id || newFolderId(),
    name: wanted,
    type: 'custom',
    icon: icon || guessFolderIcon(wanted),
    createdAt: new Date().toISOString(),
    ...(kind && { kind }),
  };
  folders.push(folder);
  // The co-parent has no sharing controls, so all that he makes is the family's. Elsewhere sharing is a choice.
  const visibilities = (config.folderVisibility ??= {});
  // The admin may have said so before this computer heard of the folder.
  const said = Object.hasOwn(visibilities, folder.id);
  if (!said) visibilities[folder.id] = { visibility: isShared ? 'family' : 'custom' };
  if (!(await saveConfig())) {
    folders.splice(folders.indexOf(folder), 1);
    if (!said) delete visibilities[folder.id];
    return null;
  }
  if (isShared && !id) tellFolder(folder);
  syncPushSoon();
  if (kind !== 'gallery') call('addFolderTab', folder);
  call('renderFolderStrip');
  return folder;
}

/** Answers whether the disk took it. Unless `isTold` is false, the other devices hear of it by itself. */
export async function setFolderVisibility(
  folderId: string,
  visibility: FolderVisibility,
  { isTold = true }: { isTold?: boolean } = {},
): Promise<boolean> {
  noteShownIn(folderId);
  (state.config.folderVisibility ??= {})[folderId] = visibility;
  return keepChange('config', isTold ? { tell: () => _emitFolderVis(folderId) } : {});
}

/** Tells the other computer who sees a folder; and what the folder is, for it may never have heard of it. */
export function _emitFolderVis(folderId: string): void {
  if (state.config.isCoParent) return;
  const isFamily = !isKeptToAdmin(folderId);
  emitSyncOp({ kind: 'folder-vis-op', folderId, visibility: isFamily ? 'family' : 'custom' });
  const folder = folderById(folderId);
  if (isFamily && folder) tellFolder(folder, 1);
}

/** Says whether a folder's moments may leave this computer. The caller saves the settings. */
export function _setFolderReach(
  folderId: string | null | undefined,
  reach: 'local' | 'cloud',
  { emit = true }: { emit?: boolean } = {},
): void {
  if (!folderId) return;
  noteShownIn(folderId);
  const reaches = (state.config.folderReach ??= {});
  if (reach === 'local') reaches[folderId] = 'local';
  else delete reaches[folderId];
  if (emit) emitSyncOp({ kind: 'folder-reach-op', folderId, reach });
}

/** Deletes a folder; its moments stay, on the timeline or under its id. Answers whether the disk took it. */
export async function deleteFolder(folderId: string): Promise<boolean> {
  freeMoments(folderId);
  buryFolder(folderId);
  return keepChange(['config', 'events']);
}

/** Takes back a folder that an import made and then had nothing to put into. */
export async function _removeEmptyImportFolder(folderId: string): Promise<void> {
  if (!folderById(folderId) || folderItemCount(folderId) > 0) return;
  buryFolder(folderId);
  await keepChange('config');
  call('folderRemoved', folderId);
}

/** The moments of a folder that is deleted go back to the timeline, but for those that are kept from anybody. */
export function freeMoments(folderId: string): void {
  if (isHiding(folderId)) return;
  for (const moment of state.events) if (moment.folderId === folderId) moment.folderId = null;
}

/** Remembers that a folder is dead, so that no late change of another device brings it back. */
export function _tombstoneFolder(folderId: string): void {
  const { config } = state;
  (config.deletedFolders ??= {})[folderId] = Date.now();
  if (!isKeptToAdmin(folderId)) delete config.folderVisibility?.[folderId];
}

function buryFolder(folderId: string): void {
  const folders = ensureFolders(state.config);
  const at = folders.findIndex((folder) => folder.id === folderId);
  if (at >= 0) folders.splice(at, 1);
  _tombstoneFolder(folderId);
  emitSyncOp({ kind: 'folder-op', folder: { id: folderId, _deleted: true } });
}

/** `again`: it was hidden until now, and may have been named anew elsewhere. */
function tellFolder({ id, name = '', icon, createdAt = '' }: Folder, again = 0): void {
  const folder = { id, name, icon: icon || '📁', visibility: 'family' } as const;
  const op = { kind: 'folder-op', folder } as const;
  if (!again) return emitSyncOp(op);
  const { 'folder.name': named, 'folder.icon': drawn } = timesOf(op);
  const madeAt = Date.parse(createdAt) || 1;
  emitSyncOp({ ...op, again, _at: { 'folder.name': named || madeAt, 'folder.icon': drawn || madeAt } });
}

function newFolderId(): string {
  const random = Math.floor(Math.random() * 36 ** 4);
  return `f_${Date.now().toString(36)}${random.toString(36).padStart(4, '0')}`;
}
