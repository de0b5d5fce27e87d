// Asks before a folder is deleted, from its own view and from the list of all folders.

import { toast } from '../core/basics';
import { call } from '../core/hooks';
import { NOT_SAVED } from '../sharing/change';
import { folderById } from '../sharing/folders';
import { deleteFolder } from './actions';

export function deleteFolderRequest(folderId: string): Promise<void> {
  return ask(folderId, 'Events will not be deleted, just the folder.');
}

export function deleteFolderDirect(folderId: string): Promise<void> {
  return ask(folderId, 'Events will stay in your archive, just not grouped here.');
}

async function ask(folderId: string, whatStays: string): Promise<void> {
  const folder = folderById(folderId);
  if (!folder || !confirm(`Delete "${folder.name}" folder? ${whatStays}`)) return;
  const saved = await deleteFolder(folderId);
  call('folderRemoved', folderId);
  toast(saved ? 'Folder deleted ✓' : NOT_SAVED);
}
