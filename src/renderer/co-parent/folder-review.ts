// What the second parent will see, to be checked and changed folder by folder before the invitation goes out.

import type { Folder } from '../../shared/document';
import { $, toast } from '../core/basics';
import { ensureFolders } from '../core/records/ensure-folders';
import { html, render, type Html } from '../core/markup';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { setFolderVisibility } from '../folders/actions';
import { NOT_SAVED } from '../sharing/change';
import { _folderIsLocalOnly, isKeptToAdmin } from '../sharing/folders';

export function folderReview(): Html {
  return html`<section class="card review">
    <h3 id="cpReviewHead" aria-live="polite"></h3>
    <div id="cpReview"></div>
    <div class="later">
      <p>Tap any folder to flip it. You can change all of this later in Settings → Folder sharing.</p>
      <p>
        <b>You stay in control, always:</b> you can remove their access at any time (Settings → 👪 Co-parent →
        Remove access), and sharing stops within minutes. What is already on their computer stays theirs. Flip
        any folder here whenever you like. What you add to an admin-only folder is left out of what is sent to
        them, not merely hidden. Mail to your family’s address reaches you both, wherever you file it.
      </p>
    </div>
  </section>`;
}

export function _renderCpFolderReview(): void {
  const folders = ensureFolders(state.config);
  const shared = folders.filter(({ id }) => !isKeptToAdmin(id));
  const kept = folders.filter(({ id }) => isKeptToAdmin(id));
  const names = shared.filter(({ id }) => _folderIsLocalOnly(id)).map(({ name }) => name);
  const head = $('cpReviewHead');
  if (head) head.textContent = `Check before you send — they will see ${counted(shared.length)}:`;
  render(
    $('cpReview'),
    html`${
      shared.length
        ? html`<div class="chips">${shared.map((folder) => chipOf(folder, 'Tap to make Admin only'))}</div>`
        : html`<p>Nothing shared — they’d get the calendar and lists only.</p>`
    }
    ${
      names.length > 0 &&
      html`<p class="here-only quiet small">
        💻 Kept on this computer only, so they get just the name: ${names.join(', ')}
      </p>`
    }
    ${
      kept.length > 0 &&
      html`<div class="kept">
        <p>Staying 🔒 admin-only (tap any to share):</p>
        <div class="chips">${kept.map((folder) => chipOf(folder, 'Tap to share'))}</div>
      </div>`
    }`,
  );
}

export async function cpToggleShare(folderId: string): Promise<void> {
  const saving = setFolderVisibility(folderId, { visibility: isKeptToAdmin(folderId) ? 'family' : 'custom' });
  _renderCpFolderReview();
  refresh('settings');
  if (!(await saving)) toast(NOT_SAVED);
}

function chipOf({ id, icon, name }: Folder, hint: string): Html {
  return html`<button class="chip" data-do="cpToggleShare" data-id="${id}" title="${hint}">
    <span>${icon || '📁'} ${name}</span>
  </button>`;
}

function counted(count: number): string {
  if (count === 0) return 'NO folders yet';
  return count === 1 ? 'these folder' : `these ${count} folders`;
}
