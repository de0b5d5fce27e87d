// "Who sees this?": the dialog in which the admin shares a folder or keeps it. Others are told who decides.

import type { FolderVisibility, Person } from '../../shared/document';
import { toast } from '../core/basics';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { chip } from '../core/forms/fields';
import { html, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { NOT_SAVED } from '../sharing/change';
import { folderById, folderVisibility, isKeptToAdmin } from '../sharing/folders';
import { keepsArchive } from '../sharing/stays-here';
import { setFolderVisibility } from './actions';
import { isManagerOpen, renderFolderList } from './manager';
import { renderFolderView } from './view';

let open: {
  folderId: string;
  choice: FolderVisibility;
  /** The choice as it was at first. */
  shown: FolderVisibility;
  dialog: Dialog;
} | null = null;

export function editFolderVisibility(folderId: string): void {
  const folder = folderById(folderId);
  if (!folder) return;
  closeFolderVisModal();
  const fromManager = isManagerOpen();
  const manages = managedElsewhere();
  const dialog = openDialog(
    html`${titled(`${folder.name} — who sees this?`)}
      <div class="stack">${manages}</div>
      <div class="end">
        ${
          manages
            ? html`<button class="button" data-do="closeDialog">Close</button>`
            : html`<button class="button bare" data-do="closeDialog">Cancel</button>
                <button class="button gold" data-do="saveFolderVisModal" data-folder="${folderId}">
                  Save
                </button>`
        }
      </div>`,
    {
      width: 480,
      onClose() {
        open = null;
        if (fromManager) renderFolderList();
        else refresh('settings');
        renderFolderView(folderId);
      },
    },
  );
  if (manages) return;
  const kept = isKeptToAdmin(folderId);
  const choice: FolderVisibility = {
    ...folderVisibility(folderId),
    visibility: kept ? 'custom' : 'family',
  };
  open = { folderId, choice, shown: choice, dialog };
  drawChoices();
}

export function closeFolderVisModal(): void {
  open?.dialog.close();
}

export function setFolderVisModal(visibility: string): void {
  if (!open) return;
  const parentIds = open.choice.parentIds ?? contributors().map(({ id }) => id);
  open.choice = visibility === 'family' ? { visibility } : { visibility: 'custom', parentIds };
  drawChoices();
}

export function toggleFolderVisPerson(personId: string): void {
  if (!open) return;
  const { parentIds = [] } = open.choice;
  const isAllowed = parentIds.includes(personId);
  open.choice = {
    ...open.choice,
    parentIds: isAllowed ? parentIds.filter((id) => id !== personId) : [...parentIds, personId],
  };
  drawChoices();
}

export async function saveFolderVisModal(): Promise<void> {
  if (!open) return;
  const { folderId, choice, shown, dialog } = open;
  // The admin's phone may have chosen meanwhile.
  if (JSON.stringify(choice) === JSON.stringify(shown)) return dialog.close();
  const saving = setFolderVisibility(folderId, choice);
  dialog.close();
  toast((await saving) ? 'Folder visibility updated ✓' : NOT_SAVED);
}

function managedElsewhere(): Html | null {
  if (state.config.isCoParent)
    return html`<p>
      Folder sharing is managed by the family admin.<br />Folders they share with both parents sync here
      automatically.
    </p>`;
  if (keepsArchive()) return html`<p>Folder sharing is managed from your phone.</p>`;
  return null;
}

function drawChoices(): void {
  if (!open) return;
  const { folderId, choice, dialog } = open;
  const isFamily = choice.visibility === 'family';
  update(
    dialog.card.querySelector('.stack'),
    html`<p class="field-label">Who can access this folder?</p>
      <div class="chips">
        ${chip('setFolderVisModal', 'family', '👪 Both parents', isFamily)}
        ${chip('setFolderVisModal', 'custom', '🔒 Admin only', !isFamily)}
      </div>
      <p class="quiet small">
        👪 Both parents = synced to your co-parent's machine too. 🔒 Admin only = what you add to it isn't
        sent to them. Mail to your family's address reaches you both, wherever you file it.
      </p>
      ${
        !isFamily &&
        !isKeptToAdmin(folderId) &&
        html`<p class="quiet small">
          What they have of it already stays on their computer. What they add to it from now on stays there
          too.
        </p>`
      }
      ${!isFamily && people(choice)}`,
  );
}

function people({ parentIds = [] }: FolderVisibility): Html {
  const allowed = contributors();
  if (!allowed.length)
    return html`<p class="quiet small">
      Just you for now. (You can also allow specific people here once you've added contacts marked “✉️ can
      reply by email”.)
    </p>`;
  return html`<p class="field-label">Optionally, allow specific people:</p>
    <div class="chips">
      ${allowed.map(({ id, name }) => chip('toggleFolderVisPerson', id, name, parentIds.includes(id)))}
    </div>`;
}

/** Contacts who can answer the family by e-mail. */
function contributors(): Person[] {
  return state.people.filter(({ canContribute }) => canContribute);
}
