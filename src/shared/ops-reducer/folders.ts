// Folders, who sees them, and whether their media leave the computer.

import type { Folder } from '../document';
import { keepInBin } from './bin';
import { append, find, remove, removeWhere } from './by-id';
import { CP_WITHDRAWN_TTL_MS } from './filing';
import { isFromCoParent, isInsideLock, isMadeByCoParent, type Fold } from './fold';
import {
  asId,
  asText,
  ensureList,
  ensureMap,
  isRecord,
  listIn,
  mapIn,
  own,
  put,
  type Fields,
} from './foreign';
import { enter } from './times';
import { folderIsAdminOnly } from './visibility';

const CP_WITHDRAWN_FOLDERS_CAP = 200;
const FOLDER_NAME_LENGTH = 60;

export function folderOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const folder = op.folder as Fields;
  if (folder._deleted) return deleteFolder(state, op, fold, id);
  const config = mapIn(state, 'config');
  if (Object.hasOwn(mapIn(config, 'deletedFolders'), id)) return false;
  const held = find(listIn(config, 'folders'), id);
  return held ? updateFolder(state, held, op, fold, id) : createFolder(state, op, fold, id);
}

function deleteFolder(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const config = mapIn(state, 'config');
  const folders = listIn(config, 'folders');
  const held = find(folders, id);
  if (!held) return false;
  if (isFromCoParent(op)) {
    const createdAt = Date.parse(asText(held.created_ts));
    // A folder whose age can't be shown is an old one.
    if (!isMadeByCoParent(held) || !createdAt || !isInsideLock(createdAt, fold)) {
      fold.effect({ deleteBlocked: id });
      return false;
    }
  } else {
    const vis = own(mapIn(config, 'folderVisibility'), id) ?? null;
    keepInBin(state, fold, `f:${id}`, { kind: 'folder', folder: { ...held }, vis });
  }

  // The moments of a folder that was kept to the admin stay with its id and its record, and so out of the
  // co-parent's sight. Those of a family folder go back to the timeline.
  const wasAdminOnly = folderIsAdminOnly(state, id);
  remove(folders, id);
  delete mapIn(config, 'folderReach')[id];
  put(ensureMap(config, 'deletedFolders'), id, fold.now());
  if (!wasAdminOnly) {
    delete mapIn(config, 'folderVisibility')[id];
    for (const moment of listIn(state, 'events')) {
      if (isRecord(moment) && asId(moment.folderId) === id) moment.folderId = null;
    }
  }
  fold.effect(
    { persist: 'config' },
    { persist: 'events' },
    { render: 'folderStrip' },
    { render: 'settings' },
    { folderRemoved: id },
  );
  return true;
}

function createFolder(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const wanted = op.folder as Fields;
  const config = ensureMap(state, 'config');
  const folder: Folder = {
    id,
    name: asText(wanted.name) || 'Folder',
    type: 'custom',
    icon: asText(wanted.icon) || '📁',
    created_ts: new Date(fold.now()).toISOString(),
  };
  if (op._role === 'coparent') folder._role = 'coparent';
  if (own(mapIn(config, 'folderReach'), id) === 'local') folder.reach = 'local';
  append(ensureList(config, 'folders'), folder);
  put(ensureMap(config, 'folderVisibility'), id, visibilityFor(wanted.visibility));
  fold.effect(
    { persist: 'config' },
    { render: 'folderStrip' },
    { render: 'settings' },
    { folderTab: folder },
  );
  return true;
}

/** Either parent renames a folder and gives it an icon; sharing it is the admin's. */
function updateFolder(state: Fields, held: Fields, op: Fields, fold: Fold, id: string): boolean {
  const wanted = op.folder as Fields;
  let changed = false;
  const name = asText(wanted.name).trim();
  if (name && name !== held.name) {
    held.name = name.slice(0, FOLDER_NAME_LENGTH);
    changed = true;
  }
  const icon = asText(wanted.icon);
  if (icon && icon !== held.icon) {
    held.icon = icon;
    changed = true;
  }
  if (wanted.visibility && !isFromCoParent(op)) {
    const records = ensureMap(ensureMap(state, 'config'), 'folderVisibility');
    const record = visibilityFor(wanted.visibility);
    const before = own(records, id);
    if (!isRecord(before) || before.visibility !== record.visibility) {
      noteCpFolderWithdrawn(state, id, record.visibility === 'family', fold);
      put(records, id, record);
      changed = true;
    }
  }
  if (changed) fold.effect({ persist: 'config' }, { render: 'folderStrip' }, { render: 'settings' });
  return changed;
}

function visibilityFor(wanted: unknown): Fields {
  return wanted === 'custom' ? { visibility: 'custom', parentIds: [] } : { visibility: 'family' };
}

export function folderVisibilityOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  if (isFromCoParent(op)) return false;
  const toFamily = op.visibility === 'family';
  noteCpFolderWithdrawn(state, id, toFamily, fold);
  const records = ensureMap(ensureMap(state, 'config'), 'folderVisibility');
  const parentIds = toFamily ? [] : listIn(mapIn(records, id), 'parentIds');
  put(records, id, { visibility: toFamily ? 'family' : 'custom', parentIds });
  fold.effect({ persist: 'config' }, { render: 'settings' });
  return true;
}

/** Marks a folder that leaves the co-parent's sight, so that his devices drop it with what they had filed there. */
function noteCpFolderWithdrawn(state: Fields, id: string, toFamily: boolean, fold: Fold): void {
  const config = ensureMap(state, 'config');
  if (toFamily) {
    const withdrawn = mapIn(config, 'cpWithdrawnFolders');
    if (!Object.hasOwn(withdrawn, id)) return;
    delete withdrawn[id];
  } else {
    if (!find(listIn(config, 'folders'), id) || folderIsAdminOnly(state, id)) return;
    const now = fold.now();
    const bounds = { now, cap: CP_WITHDRAWN_FOLDERS_CAP, keepFor: CP_WITHDRAWN_TTL_MS };
    enter(ensureMap(config, 'cpWithdrawnFolders'), id, now, bounds);
  }
  fold.effect({ persist: 'config' });
}

export function folderReachOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const config = ensureMap(state, 'config');
  const folder = find(listIn(config, 'folders'), id);
  if (op.reach === 'local') {
    put(ensureMap(config, 'folderReach'), id, 'local');
    if (folder) folder.reach = 'local';
  } else {
    delete mapIn(config, 'folderReach')[id];
    delete folder?.reach;
  }
  // Devices that didn't know this kind have kept such ops as moments.
  if (removeWhere(listIn(state, 'events'), (entry) => entry.kind === 'folder-reach-op') > 0) {
    fold.effect({ persist: 'events' }, { render: 'timeline' });
  }
  fold.effect({ persist: 'config' }, { render: 'folderStrip' }, { render: 'settings' });
  return true;
}
