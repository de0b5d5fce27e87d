// "Move to…": the picker that puts a letter or card into another folder.

import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { html, type Html } from '../core/markup';
import { state } from '../core/state';
import { momentOf, moveLettersItem } from './store';
import { lettersFolder, lettersItem, pathOf } from './tree';

let moving: { id: string; dialog: Dialog } | null = null;

export function lcMoveItem(id: string): void {
  const item = lettersItem(id);
  if (!item) return;
  const moment = momentOf(id);
  // It can go anywhere that a moment can, out of Letters & Cards too.
  if (moment) return call('openSaveToFolder', moment.id);
  const here = lettersFolder(item.folderId)?.id ?? '';
  const dialog = openDialog(
    html`${titled('📁 Move to…')}
      <div class="folder-choices">
        ${choice('', '🏠 All (top level)', here)}
        ${Object.keys(state.lettersCards.folders).map((each) => choice(each, `📁 ${pathOf(each)}`, here))}
      </div>`,
    { width: 420, onClose: () => (moving = null) },
  );
  moving = { id, dialog };
}

export async function moveLetterTo(folderId: string): Promise<void> {
  const { id, dialog } = moving ?? {};
  dialog?.close();
  if (id) await moveLettersItem(id, folderId || null);
}

function choice(id: string, label: string, here: string): Html {
  const isHere = id === here;
  return html`<button
    ${isHere && html`class="on" aria-current="true"`}
    data-do="moveLetterTo"
    data-id="${id}"
  >
    ${label}${isHere && ' ✓'}
  </button>`;
}
