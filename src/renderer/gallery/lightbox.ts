// One picture of the gallery, large, with its title.

import type { Moment } from '../../shared/document';
import { kidById, toast, valueOf } from '../core/basics';
import { fmtWhen } from '../core/dates';
import { titled, type Dialog } from '../core/forms/dialogs';
import { wordsWritten } from '../core/forms/dictation';
import { dictated } from '../core/forms/fields';
import { call } from '../core/hooks';
import { html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { openWriting } from '../core/forms/writing-dialog';
import { deleteEventConfirm } from '../moments/delete';
import { wordsOf } from '../moments/moment';
import { pictureOf } from '../moments/picture';
import { DELETED_MEANWHILE, keepCaption, momentById, saidOfChange } from '../moments/store';
import { NOT_SAVED } from '../sharing/change';
import { folderById } from '../sharing/folders';

let _drawId: string | null = null;
let dialog: Dialog | null = null;
/** The title as the dialog showed it at first. */
let shown = '';

export function openDrawing(id: string): void {
  const moment = momentById(id);
  if (!moment) return;
  closeDrawing();
  const { ts, photo, kidId, type } = moment;
  shown = wordsOf(moment);
  const child = kidById(kidId)?.name;
  dialog = openWriting(
    html`${titled(`${child ? `${child}'s` : 'A'} ${type === 'drawing' ? 'drawing' : 'photo'}`)}
      <p class="faint small">${ts && fmtWhen(ts)}</p>
      <div class="picture">${pictureOf(_photoSrc(photo), shown)}</div>
      ${dictated('drawTitle', "What is it? a title or a few words — e.g. 'Our family with the dog, age 4'", shown)}
      <div class="end">
        <button class="button bad" data-do="deleteDrawing">Delete</button>
        <button
          class="button"
          data-do="moveDrawingToFolder"
          title="File this somewhere else — mis-filed things are one tap from home"
        >
          ${moveLabel(moment)}
        </button>
        <button class="button gold" data-do="saveDrawing">Save</button>
      </div>`,
    {
      width: 620,
      className: 'lightbox',
      read: typedTitle,
      onClose: () => (dialog = _drawId = null),
    },
  );
  _drawId = id;
}

export function closeDrawing(): void {
  dialog?.close();
}

export async function saveDrawing(): Promise<void> {
  if (await wordsWritten()) await keepTitle();
}

/** With the title that was typed meanwhile. */
export async function moveDrawingToFolder(): Promise<void> {
  if (!(await wordsWritten())) return;
  const id = _drawId;
  const saving = keepTitle();
  if (id) call('openSaveToFolder', id);
  await saving;
}

async function keepTitle(): Promise<void> {
  const moment = momentById(_drawId ?? undefined);
  const title = typedTitle();
  const isNew = title !== shown;
  if (isNew && !moment) return toast(DELETED_MEANWHILE);
  closeDrawing();
  if (isNew) toast((await keepCaption(moment!, title, shown)) ? saidOfChange(moment!, 'Saved ✓') : NOT_SAVED);
}

/** The same delete as everywhere: anything less, and the family's other devices would bring the drawing back. */
export async function deleteDrawing(): Promise<void> {
  const id = _drawId;
  if (!id) return;
  await deleteEventConfirm(id);
  if (!momentById(id) && _drawId === id) closeDrawing();
}

function moveLabel({ folderId }: Moment): string {
  const folder = folderById(folderId);
  return folder ? `📁 In: ${folder.name} — move…` : '📁 Save to…';
}

function typedTitle(): string {
  return valueOf('drawTitle');
}
