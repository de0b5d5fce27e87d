// What folders bring to the page.

import { actions, withId } from '../core/actions';
import { $ } from '../core/basics';
import { call, provide } from '../core/hooks';
import { state } from '../core/state';
import { switchView } from '../core/views';
import { openFolderFile } from './cards';
import { deleteFolderDirect, deleteFolderRequest } from './delete';
import './folders.css';
import { folderById } from '../sharing/folders';
import { addNewFolder, openFolderManager, renderFolderList } from './manager';
import {
  createFolderFromModal,
  newFolderIconAuto,
  openNewFolderModal,
  openNewGalleryFolder,
  pickNewFolderIcon,
} from './new-folder';
import type { Year } from './order';
import { _newFolderFromSaveTo, openSaveToFolder, saveEventToFolder } from './save-to';
import { addFolderTab, renderFolderStrip, renderFolderTabs } from './tabs';
import { ensureFolderView, folderDrillDesk, renderFolderView, showInFolder } from './view';
import { confirmFolderReachFlip, openFolderReachModal } from './where-lives';
import {
  editFolderVisibility,
  saveFolderVisModal,
  setFolderVisModal,
  toggleFolderVisPerson,
} from './who-sees';

export function folders(): void {
  provide({
    renderFolderTabs,
    ensureFolderView,
    renderFolderView,
    addFolderTab,
    folderRemoved,
    renderFolderStrip,
    openFolderManager,
    showInFolder,
    openSaveToFolder,
  });
  actions({
    renderFolderTabs,
    openNewFolderModal,
    openNewGalleryFolder,
    newFolderIconAuto,
    createFolderFromModal,
    pickNewFolderIcon: ({ dataset }) => pickNewFolderIcon(dataset['icon'] ?? ''),
    openFolderComposer: onFolder(openFolderComposer),
    deleteFolderRequest: onFolder(deleteFolderRequest),
    folderDrillDesk: ({ dataset: { folder = '', year, month } }) =>
      folderDrillDesk(folder, yearOf(year), month ? Number(month) : null),
    openFolderFile: withId(openFolderFile),
    openSaveToFolder: withId(openSaveToFolder),
    saveEventToFolder: onFolder(saveEventToFolder),
    _newFolderFromSaveTo,
    openFolderManager,
    addNewFolder,
    deleteFolderDirect: onFolder(deleteFolderDirect),
    editFolderVisibility: onFolder(editFolderVisibility),
    setFolderVisModal: withId(setFolderVisModal),
    toggleFolderVisPerson: withId(toggleFolderVisPerson),
    saveFolderVisModal,
    openFolderReachModal: onFolder(openFolderReachModal),
    confirmFolderReachFlip: ({ dataset: { folder = '', reach } }) =>
      confirmFolderReachFlip(folder, reach === 'local' ? 'local' : 'cloud'),
  });
}

/** What is captured from a folder's own view is filed there, and still shows on the timeline. */
export function openFolderComposer(folderId: string): void {
  if (folderById(folderId)) call('openComposer', folderId);
}

export function folderRemoved(folderId: string): void {
  if (state.view === `folder-${folderId}`) switchView('timeline');
  $(`nav-folder-${folderId}`)?.remove();
  $(`view-folder-${folderId}`)?.remove();
  renderFolderTabs();
  renderFolderStrip();
  renderFolderList();
}

function onFolder(run: (folderId: string) => unknown): (element: HTMLElement) => unknown {
  return ({ dataset }) => run(dataset['folder'] ?? '');
}

function yearOf(text: string | undefined): Year {
  return text === 'u' ? 'u' : text ? Number(text) : null;
}
