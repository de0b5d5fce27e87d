// The dialog that makes a folder: a name, and a sign that follows the name until somebody picks one.

import { toast } from '../core/basics';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { FOLDER_ICON_CHOICES, guessFolderIcon } from '../core/records/folder-types';
import { html, update } from '../core/markup';
import { state } from '../core/state';
import { switchView } from '../core/views';
import { saidHere } from '../sharing/stays-here';
import { createCustomFolder } from './actions';

interface Draft {
  dialog: Dialog;
  icon: string;
  /** Somebody chose the sign, so the name no longer does. */
  picked: boolean;
  /** It becomes a collection of the drawings gallery. */
  gallery: boolean;
  busy: boolean;
}

let draft: Draft | null = null;

export function openNewFolderModal(): void {
  open(false);
}

export function openNewGalleryFolder(): void {
  open(true);
}

export function closeNewFolderModal(): void {
  draft?.dialog.close();
}

export function renderNewFolderIcons(): void {
  if (!draft) return;
  const { dialog, icon } = draft;
  update(
    dialog.card.querySelector('.icons'),
    html`${FOLDER_ICON_CHOICES.map(
      (each) =>
        html`<button
          class="${each === icon && 'on'}"
          aria-pressed="${String(each === icon)}"
          data-do="pickNewFolderIcon"
          data-icon="${each}"
        >
          ${each}
        </button>`,
    )}`,
  );
}

export function pickNewFolderIcon(icon: string): void {
  if (!draft) return;
  draft.icon = icon;
  draft.picked = true;
  renderNewFolderIcons();
}

export function newFolderIconAuto(): void {
  if (!draft || draft.picked) return;
  draft.icon = guessFolderIcon(nameOf(draft));
  renderNewFolderIcons();
}

export async function createFolderFromModal(): Promise<void> {
  const making = draft;
  if (!making || making.busy) return;
  const name = nameOf(making).trim();
  if (!name) {
    toast('Give the folder a name');
    return;
  }
  making.busy = true;
  const folder = await createCustomFolder(name, making.icon, making.gallery ? 'gallery' : undefined);
  making.busy = false;
  if (!folder) {
    toast('Could not create that folder');
    return;
  }
  making.dialog.close();
  if (making.gallery) {
    state.galleryKid = folder.id;
    switchView('gallery');
    toast(saidHere(`🎨 ${folder.name} added to the gallery`));
    return;
  }
  switchView(`folder-${folder.id}`);
  toast(saidHere(`📁 ${folder.name} created`));
}

function open(gallery: boolean): void {
  closeNewFolderModal();
  const dialog = openDialog(
    html`${titled('📁 New folder')}
      <p class="quiet">Name it anything — "Pictures of us", "Holiday in Spain", "Soccer season".</p>
      <label class="labelled">
        <span>Folder name</span>
        <input
          class="field"
          placeholder="e.g. Holiday in Spain"
          data-on-input="newFolderIconAuto"
          data-on-enter="createFolderFromModal"
        />
      </label>
      <div class="labelled">
        <span>Pick an icon</span>
        <div class="icons"></div>
      </div>
      <div class="end">
        <button class="button bare" data-do="closeDialog">Cancel</button>
        <button class="button gold" data-do="createFolderFromModal">Create folder</button>
      </div>`,
    { width: 440, onClose: () => (draft = null) },
  );
  draft = { dialog, icon: gallery ? '🎨' : '📁', picked: false, gallery, busy: false };
  renderNewFolderIcons();
  // Once the press that opened the dialog is over.
  setTimeout(() => dialog.card.querySelector('input')?.focus(), 50);
}

function nameOf({ dialog }: Draft): string {
  return dialog.card.querySelector('input')?.value ?? '';
}
