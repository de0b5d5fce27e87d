// Writing what is happening in a photo, and changing it later.

import { askText, openDialog, type Dialog } from '../core/dialogs';
import { html } from '../core/markup';
import { momentById, updateEventText } from '../moments/store';

let editing: { id: string; dialog: Dialog } | null = null;

export async function addContext(id: string): Promise<void> {
  const answer = await askText(
    "What's happening in this photo?",
    'A caption lets it go in the newsletter',
    momentById(id)?.text ?? '',
  );
  if (answer !== null) await updateEventText(id, answer.trim());
}

export function editEvent(id: string): void {
  const moment = momentById(id);
  if (!moment) return;
  closeEditEventModal();
  const dialog = openDialog(
    html`<div class="row">
        <h2>Edit Description</h2>
        <button class="sign close" data-do="closeEditEventModal" aria-label="Close">×</button>
      </div>
      <textarea class="field caption" rows="4" aria-label="Description" autofocus>${moment.text}</textarea>
      <div class="end">
        <button class="button bare" data-do="closeEditEventModal">Cancel</button>
        <button class="button gold" data-do="saveEventEdit">Save</button>
      </div>`,
    { width: 480, onClose: () => (editing = null) },
  );
  editing = { id, dialog };
}

export async function saveEventEdit(): Promise<void> {
  if (!editing) return;
  const { id, dialog } = editing;
  const text = dialog.card.querySelector('textarea')?.value.trim() ?? '';
  dialog.close();
  await updateEventText(id, text);
}

export function closeEditEventModal(): void {
  editing?.dialog.close();
}
