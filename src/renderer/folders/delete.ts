// Asks before a folder is deleted, from its own view and from the list of all folders.

import { counted } from '../../shared/counts';
import type { Folder } from '../../shared/document';
import { _otherParentName, toast } from '../core/basics';
import { ask } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { MEDIA_LOCK_MS } from '../../shared/ops-reducer/fold';
import { NOT_SAVED } from '../sharing/change';
import { _folderIsLocalOnly, folderById } from '../sharing/folders';
import { saidHere, unseenInFolderBy } from '../sharing/stays-here';
import { deleteFolder } from './actions';
import { folderEvents } from './rules';

export function deleteFolderRequest(folderId: string): Promise<void> {
  return request(folderId, 'Events will not be deleted, just the folder.');
}

export function deleteFolderDirect(folderId: string): Promise<void> {
  return request(folderId, 'Events will stay in your archive, just not grouped here.');
}

async function request(folderId: string, whatStays: string): Promise<void> {
  const name = folderById(folderId)?.name;
  if (name === undefined) return;
  // An import's thousands would lie over whatever the family wrote before it, and nothing takes them off again at once.
  const freed = folderEvents(folderId).filter(({ folderOnly }) => folderOnly).length;
  const onTimeline = freed
    ? ` Your timeline then shows what was only in it: ${counted(freed, 'moment')}.`
    : '';
  if (!(await ask(`Delete "${name}" folder? ${whatStays}${onTimeline}`, 'Delete'))) return;
  const folder = folderById(folderId);
  if (!folder) return;
  const saved = await deleteFolder(folderId);
  call('folderRemoved', folderId);
  const said = staysElsewhere(folder)
    ? `Folder deleted here ✓ — ${_otherParentName()} keeps it`
    : `Folder deleted ✓${stillHidden(folderId)}`;
  toast(saved ? saidHere(said) : NOT_SAVED);
}

/** What was said of the folder holds on for what was in it, and nothing else shows that. */
function stillHidden(folderId: string): string {
  if (_folderIsLocalOnly(folderId)) return ' — what was in it stays on this computer';
  const unseenBy = unseenInFolderBy({ id: '', folderId });
  return unseenBy && ` — what was in it still isn’t sent to ${unseenBy}`;
}

/** For the whole family the co-parent deletes only what is his, and new. */
function staysElsewhere({ createdAt, created_ts, _role }: Folder): boolean {
  const isHis = !!createdAt || _role === 'coparent';
  const age = Date.now() - Date.parse(createdAt || created_ts || '');
  return !!state.config.isCoParent && !(isHis && age <= MEDIA_LOCK_MS);
}
