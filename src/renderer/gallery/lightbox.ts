// One picture of the gallery, large, with its title.

import type { Moment } from '../../shared/document';
import { hasAction } from '../core/actions';
import { kidById } from '../core/basics';
import { fmtWhen } from '../core/dates';
import { titled } from '../core/dialog-title';
import { openDialog, type Dialog } from '../core/dialogs';
import { wordsWritten } from '../core/dictation';
import { call } from '../core/hooks';
import { html, type Html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { deleteEventConfirm } from '../moments/delete';
import { wordsOf } from '../moments/moment';
import { pictureOf } from '../moments/picture';
import { momentById, redrawMoments, tellCaption } from '../moments/store';
import { keepChange } from '../sharing/change';
import { folderById } from '../sharing/folders';

let _drawId: string | null = null;
let dialog: Dialog | null = null;

export function openDrawing(id: string): void {
  const moment = momentById(id);
  if (!moment) return;
  closeDrawing();
  const { ts, text, photo, kidId, type } = moment;
  const child = kidById(kidId)?.name;
  dialog = openDialog(
    html`${titled(`${child ? `${child}'s` : 'A'} ${type === 'drawing' ? 'drawing' : 'photo'}`)}
      <p class="faint small">${ts && fmtWhen(ts)}</p>
      <div class="picture">${pictureOf(_photoSrc(photo), text ?? '')}</div>
      ${titleField(text)}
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
      holdsWork: isTitleTyped,
      onClose: () => (dialog = _drawId = null),
    },
  );
  _drawId = id;
  const field = titleIn(dialog);
  setTimeout(() => field?.focus(), 50);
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
  const saving = isTitleTyped() ? keepTitle() : closeDrawing();
  if (id) call('openSaveToFolder', id);
  await saving;
}

async function keepTitle(): Promise<void> {
  const moment = momentById(_drawId ?? undefined);
  const title = typedTitle();
  closeDrawing();
  if (!moment) return;
  moment.text = title;
  await keepChange('events', { tell: () => tellCaption(moment), draw: redrawMoments, say: 'Saved ✓' });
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

function titleField(text: string | undefined): Html {
  const placeholder = "What is it? a title or a few words — e.g. 'Our family with the dog, age 4'";
  return html`<div class="dictated">
    <textarea id="drawTitle" class="field caption" rows="2" aria-label="Title" placeholder="${placeholder}">
${text}</textarea>
    ${
      hasAction('dictate') &&
      html`<button
        id="drawTitleMic"
        class="mic"
        data-do="dictate"
        data-field="drawTitle"
        title="Speak the title"
        aria-label="Speak the title"
      >
        🎙
      </button>`
    }
  </div>`;
}

function isTitleTyped(): boolean {
  const moment = momentById(_drawId ?? undefined);
  return !!moment && typedTitle() !== wordsOf(moment);
}

function typedTitle(): string {
  return (dialog && titleIn(dialog)?.value.trim()) ?? '';
}

function titleIn({ card }: Dialog): HTMLTextAreaElement | null {
  return card.querySelector('textarea');
}
