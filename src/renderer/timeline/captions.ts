// Writing what is happening in a photo, and changing it later. Another device may change the same caption meanwhile: only
// what a parent has really written takes its place.

import { $, toast } from '../core/basics';
import { titled } from '../core/dialog-title';
import type { Dialog } from '../core/dialogs';
import { html } from '../core/markup';
import { openWriting } from '../core/writing-dialog';
import { wordsOf } from '../moments/moment';
import { DELETED_MEANWHILE, momentById, updateEventText } from '../moments/store';

let editing: { id: string; shown: string; dialog: Dialog } | null = null;

export function addContext(id: string): void {
  write(id, "What's happening in this photo?", 'A caption lets it go in the newsletter');
}

export function editEvent(id: string): void {
  write(id, 'Edit Description');
}

function write(id: string, title: string, placeholder = ''): void {
  const moment = momentById(id);
  if (!moment) return;
  closeEditEventModal();
  const dialog = openWriting(
    html`${titled(title)}
      <textarea
        id="eventText"
        class="field caption"
        rows="4"
        aria-label="Description"
        placeholder="${placeholder}"
        autofocus
      >
${wordsOf(moment)}</textarea>
      <div class="end">
        <button class="button bare" data-do="closeDialog">Cancel</button>
        <button class="button gold" data-do="saveEventEdit">Save</button>
      </div>`,
    { width: 480, read: typed, onClose: () => (editing = null) },
  );
  editing = { id, shown: typed(), dialog };
}

export async function saveEventEdit(): Promise<void> {
  if (!editing) return;
  const { id, shown, dialog } = editing;
  const text = typed();
  const isNew = text !== shown;
  if (isNew && !momentById(id)) return toast(DELETED_MEANWHILE);
  dialog.close();
  if (isNew) await updateEventText(id, text);
}

export function closeEditEventModal(): void {
  editing?.dialog.close();
}

function typed(): string {
  return $<HTMLTextAreaElement>('eventText')?.value.trim() ?? '';
}
