// "Save to…": the picker that files a moment into a folder, or takes it out again.

import type { Folder, Moment } from '../../shared/document';
import { toast } from '../core/basics';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { ensureFolders } from '../core/records/ensure-folders';
import { guessFolderIcon } from '../core/records/folder-types';
import { call } from '../core/hooks';
import { html } from '../core/markup';
import { openMiniForm } from '../core/forms/small-forms';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { _archiveOfferMoment } from '../moments/archive-offer';
import { fateOfMoment } from '../moments/newsletter';
import { isNewsletterReady } from '../moments/readiness';
import { momentById, redrawMoments, saidOf, saidOfChange } from '../moments/store';
import { activeTransport } from '../core/sync-state';
import { keepChange, NOT_SAVED } from '../sharing/change';
import { folderById } from '../sharing/folders';
import { mayLeave } from '../sharing/push-set';
import { keptByOthers, unseenInFolderBy } from '../sharing/stays-here';
import { createCustomFolder } from './actions';
import { fileMomentToFolder, tellFiling } from './filing';

let filing: { id: string; dialog: Dialog } | null = null;

export function openSaveToFolder(id: string): void {
  const moment = momentById(id);
  if (!moment) return;
  closeSaveToFolder();
  const choices = ensureFolders(state.config).filter(({ id }) => id !== 'timeline');
  const unseenBy = unseenInFolderBy(moment);
  const dialog = openDialog(
    html`${titled('📁 Save to a folder')}
      <p class="quiet">
        Filing a moment in a folder keeps it
        organised${!moment.newsletterExclude && ' — it can still appear in your newsletter'}.
      </p>
      ${
        unseenBy &&
        html`<p class="quiet">
          🔒 ${unseenBy} doesn’t see this one now, but will in a folder for both parents, or in none.
        </p>`
      }
      <div class="folder-choices">${choices.map((folder) => choiceOf(folder, moment))}</div>
      <div class="row">
        <button class="button" data-do="_newFolderFromSaveTo">＋ Create new folder…</button>
        ${
          moment.folderId &&
          html`<button class="button bare" data-do="saveEventToFolder" data-folder="">
            ✕ Remove from folder
          </button>`
        }
      </div>`,
    { width: 460, onClose: () => (filing = null) },
  );
  filing = { id, dialog };
}

export function closeSaveToFolder(): void {
  filing?.dialog.close();
}

/** Files the moment that the picker is open for; the blank id takes it out of its folder. */
export async function saveEventToFolder(folderId: string): Promise<void> {
  const moment = momentById(filing?.id);
  closeSaveToFolder();
  if (moment) await fileByHand(moment, folderId);
}

export function _newFolderFromSaveTo(): void {
  const id = filing?.id;
  closeSaveToFolder();
  openMiniForm({
    title: 'New folder',
    rows: [{ key: 'name', label: 'Folder name', placeholder: "Sports, Medical, Grandma's house…" }] as const,
    okLabel: 'Create & file here',
    async onSave({ name }) {
      const folder = await createCustomFolder(name, guessFolderIcon(name));
      const moment = momentById(id);
      if (!folder) toast('Could not create that folder');
      else if (moment) await fileByHand(moment, folder.id);
    },
  });
}

export function _folderDestinationLabel(folderId: string): string {
  if (folderId === 'letters') return '✉ Letters & Cards — it’s there now as a card';
  if (folderId === 'health') return '❤️ Health — it’s in the health notes now';
  if (folderId === 'gallery') return '🖼️ Gallery';
  const folder = folderById(folderId);
  return folder ? `${folder.icon || '📁'} ${folder.name}` : 'folder';
}

async function fileByHand(moment: Moment, folderId: string): Promise<void> {
  // Filed there once more, its card would lose what was written on it since.
  if (folderId && folderId === moment.folderId)
    return toast(saidOfChange(moment, filedWords(moment, folderId)));
  const wasShown = mayLeave(moment, 'both parents');
  const unseenBy = unseenInFolderBy(moment);
  const cards = fileMomentToFolder(moment, folderId, { received: false });
  const events = await keepChange('events', { tell: () => tellFiling(moment, folderId), draw });
  const isOffered = moment.source === 'import' && folderId !== 'letters';
  if (isOffered) void _archiveOfferMoment(moment, { moved: true }).catch(() => undefined);
  const isSeenNow = unseenBy && mayLeave(moment, 'both parents');
  const words = `${filedWords(moment, folderId, wasShown)}${isSeenNow ? ' · now 👪 Both parents' : ''}`;
  toast(events && (await cards) ? (isOffered ? saidOf : saidOfChange)(moment, words) : NOT_SAVED);
}

function draw(): void {
  redrawMoments();
  refresh('letters');
  call('renderFolderStrip');
}

function filedWords(moment: Moment, folderId: string, wasShown = false): string {
  if (!folderId) return 'Removed from folder';
  const isWaiting = fateOfMoment(moment) === 'scheduled';
  const isIn = isWaiting || isNewsletterReady(moment);
  const newsletter = isIn ? ` · still in the newsletter${isWaiting ? ' that is scheduled' : ''}` : '';
  // Whoever files it there to hide it must know that it isn't hidden.
  const isLeftBehind = wasShown && !mayLeave(moment, 'both parents') && activeTransport();
  const copy = isLeftBehind ? keptByOthers() : '';
  return `Saved to ${_folderDestinationLabel(folderId)} ✓${newsletter}${copy && ` · ${copy}`}`;
}

function choiceOf({ id, icon, name }: Folder, { folderId }: Moment) {
  const current = id === folderId;
  return html`<button
    ${current && html`class="on" aria-current="true"`}
    data-do="saveEventToFolder"
    data-folder="${id}"
  >
    ${icon || '📁'} ${name}${current && ' ✓'}
  </button>`;
}
