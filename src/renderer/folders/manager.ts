// The list of all folders, with who sees each and where it lives.

import type { Folder } from '../../shared/document';
import { toast } from '../core/basics';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { ensureFolders } from '../core/records/ensure-folders';
import { FOLDER_TYPES, guessFolderIcon } from '../core/records/folder-types';
import { html, update, type Html } from '../core/markup';
import { askText } from '../core/forms/small-forms';
import { state } from '../core/state';
import { saidHere } from '../sharing/stays-here';
import { createCustomFolder } from './actions';
import { isCustomFolder, isOnlyHere, whoSees } from './rules';

let manager: Dialog | null = null;

export function openFolderManager(): void {
  closeFolderManager();
  manager = openDialog(
    html`${titled('Manage Folders')}
      <div class="folder-list"></div>
      <div class="end"><button class="button" data-do="addNewFolder">+ Add new folder</button></div>`,
    { width: 560, onClose: () => (manager = null) },
  );
  renderFolderList();
}

export function closeFolderManager(): void {
  manager?.close();
}

export function isManagerOpen(): boolean {
  return !!manager;
}

export function renderFolderList(): void {
  if (!manager) return;
  const folders = ensureFolders(state.config);
  const custom = folders.filter(isCustomFolder);
  const system = folders.filter((folder) => !isCustomFolder(folder));
  update(
    manager.card.querySelector('.folder-list'),
    html`<h3 data-key="system">System Folders</h3>
      ${system.map((folder) => html`<section data-key="${folder.id}">${nameAndKind(folder)}</section>`)}
      ${custom.length > 0 && html`<h3 data-key="custom">Custom Folders (${custom.length})</h3>`}
      ${custom.map(customRow)}`,
  );
}

export async function addNewFolder(): Promise<void> {
  const name = (await askText('Folder name', 'e.g. Holidays, School, Grandma’s house'))?.trim();
  if (!name) return;
  const folder = await createCustomFolder(name, guessFolderIcon(name));
  renderFolderList();
  toast(folder ? saidHere(`${folder.name} folder created ✓`) : 'Could not create that folder');
}

function customRow(folder: Folder): Html {
  const { id } = folder;
  return html`<section data-key="${id}">
    ${nameAndKind(folder)}
    <button class="button small bad" data-do="deleteFolderDirect" data-folder="${id}">Delete</button>
    <p>
      ${whoSees(id)}
      <button class="button small" data-do="editFolderVisibility" data-folder="${id}">Edit</button>
    </p>
    <p>
      ${isOnlyHere(id) ? '💻 On this computer only' : '☁️ Syncs to phones'}
      <button class="button small" data-do="openFolderReachModal" data-folder="${id}">Change</button>
    </p>
  </section>`;
}

function nameAndKind({ icon, name, type = '' }: Folder): Html {
  const { description } = (Object.hasOwn(FOLDER_TYPES, type) && FOLDER_TYPES[type]) || { description: type };
  return html`<span class="folder-sign">${icon || '📁'}</span>
    <div><b>${name}</b><small>${description}</small></div>`;
}
