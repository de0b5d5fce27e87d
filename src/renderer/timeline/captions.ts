// Writing what is happening in a photo, and changing it later. Another device may change the same caption meanwhile: what
// is written on both stays.

import { toast, valueOf } from '../core/basics';
import { titled, type Dialog } from '../core/forms/dialogs';
import { html } from '../core/markup';
import { askText } from '../core/forms/small-forms';
import { openWriting } from '../core/forms/writing-dialog';
import { wordsOf } from '../moments/moment';
import { DELETED_MEANWHILE, momentById, updateEventText } from '../moments/store';

let editing: { id: string; shown: string; dialog: Dialog } | null = null;

export async function addContext(id: string): Promise<void> {
  const shown = wordsOf(momentById(id) ?? {});
  const answer = await askText(
    "What's happening in this photo?",
    'A caption lets it go in the newsletter',
    shown,
  );
  if (answer !== null) await keep(id, answer.trim(), shown);
}

export function editEvent(id: string): void {
  const moment = momentById(id);
  if (!moment) return;
  closeEditEventModal();
  const dialog = openWriting(
    html`${titled('Edit Description')}
      <textarea id="eventText" class="field caption" rows="4" aria-label="Description" autofocus>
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
  // What was written stays in sight.
  if (text === shown || momentById(id)) dialog.close();
  await keep(id, text, shown);
}

async function keep(id: string, text: string, shown: string): Promise<void> {
  if (text === shown) return;
  if (momentById(id)) await updateEventText(id, text, shown);
  else toast(DELETED_MEANWHILE);
}

export function closeEditEventModal(): void {
  editing?.dialog.close();
}

function typed(): string {
  return valueOf('eventText');
}
