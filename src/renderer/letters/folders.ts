// The folders of letters and cards: made, renamed, shared and deleted.

import type { LettersFolder } from '../../shared/document';
import { ask } from '../core/forms/dialogs';
import { _lcFolderPrivate, emitListOp } from '../core/outbox';
import { askText } from '../core/forms/small-forms';
import { lettersFolderId, state } from '../core/state';
import { stamp } from '../sharing/change';
import { isShared } from '../sharing/scopes';
import { mayHide } from '../sharing/stays-here';
import { toggleScope } from '../sharing/whole-list';
import { deleteLetters, keepLetters, scopeSaid } from './store';
import { foldersWithin, itemsWithin, lettersFolder } from './tree';

export async function lcNewFolder(): Promise<void> {
  const name = (await askText('Name this folder', 'e.g. Nan, Birthdays, From school'))?.trim();
  if (!name) return;
  const now = Date.now();
  const parentId = lettersFolder(state.letterFolderId)?.id ?? null;
  const scope = _lcFolderPrivate(parentId) ? 'private' : 'shared';
  const folder: LettersFolder = {
    id: lettersFolderId(now),
    name,
    parentId,
    scope,
    createdAt: now,
    updatedAt: now,
  };
  state.lettersCards.folders[folder.id] = folder;
  await keepLetters({ tell: () => tellOfFolder(folder) });
}

export async function lcRenameFolder(id: string): Promise<void> {
  const name = (await askText('Rename folder', '', lettersFolder(id)?.name))?.trim();
  const folder = lettersFolder(id);
  if (!name || !folder) return;
  folder.name = name;
  stamp(folder);
  await keepLetters({ tell: () => tellOfFolder(folder) });
}

export async function lcDeleteFolder(id: string): Promise<void> {
  const shown = lettersFolder(id);
  if (!shown) return;
  const count = itemsWithin(foldersWithin(id)).length;
  const more = count ? ` and its ${count} ${count === 1 ? 'item' : 'items'} (and any subfolders)` : '';
  if (!(await ask(`Delete the "${shown.name}" folder${more}?`, 'Delete'))) return;
  const folder = lettersFolder(id);
  if (!folder) return;
  const folders = foldersWithin(id);
  state.letterFolderId = lettersFolder(folder.parentId)?.id ?? null;
  await deleteLetters(itemsWithin(folders), [...folders]);
}

export async function lcToggleFolderScope(id: string): Promise<void> {
  const folder = lettersFolder(id);
  if (!folder || !mayHide(folder)) return;
  const scope = isShared(folder) ? 'private' : 'shared';
  const tell = () => toggleScope({ domain: 'letters', op: 'folder', folder });
  await keepLetters({ tell, ...scopeSaid(scope, folder.parentId) });
}

function tellOfFolder(folder: LettersFolder): void {
  emitListOp({ domain: 'letters', op: 'folder', folder });
}
