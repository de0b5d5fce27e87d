// The form for a child: name, birthday, picture, and what is handy to remember.

import type { Child } from '../../shared/document';
import { $, toast, valueOf } from '../core/basics';
import { dateField, datesAreWhole, dayIn } from '../core/forms/date-field';
import { openConfirm, titled, type Dialog } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { html, render, type Html } from '../core/markup';
import { mediaUrl } from '../core/media-url';
import { state } from '../core/state';
import { _shrinkDataUrl, readPicture } from '../photo-editor/canvas';
import { addChild, changeChild, removeChild } from './children';
import { openForm } from './typed';

/** The picture travels inside the record, to the phones too. */
const LONGEST_SIDE = 512;
const QUALITY = 0.85;

let dialog: Dialog | null = null;
/** Null for a new child. */
let _editingChildId: string | null = null;
/** A data URL; blank without one. */
let _childEditorPhoto = '';
/** What the form said at first. Only what differs is the parent's to save: another device may have changed the rest. */
let shown = { name: '', dob: '', notes: '', photoData: '' };

export function openChildEditor(id = ''): void {
  closeChildEditor();
  const child = childOf(id);
  _editingChildId = child?.id ?? null;
  _childEditorPhoto = child?.photoData ?? '';
  dialog = openForm(frame(child), {
    width: 560,
    read: () => [typed(), _childEditorPhoto],
    onClose() {
      dialog = _editingChildId = null;
      _childEditorPhoto = '';
    },
  });
  dialog.veil.id = 'childVeil';
  shown = { ...typed(), photoData: _childEditorPhoto };
  renderChildEditorPhoto();
}

export function closeChildEditor(): void {
  dialog?.close();
}

export function pickChildEditorPhoto(): void {
  $('childPhotoFile')?.click();
}

/** Kept whole while the form is open: the picture may still be cropped. */
export async function childPhotoPicked(field: HTMLInputElement): Promise<void> {
  const asking = dialog;
  const [file] = field.files ?? [];
  if (!file) return;
  const picture = await readWhole(file).catch(() => '');
  // Else the same file couldn't be chosen again.
  field.value = '';
  if (!(await readPicture(picture))) return toast('This picture can’t be shown here. A JPEG or PNG works.');
  if (dialog !== asking) return;
  _childEditorPhoto = picture;
  renderChildEditorPhoto();
}

export async function editChildEditorPhoto(): Promise<void> {
  const asking = dialog;
  const edited = await call('_editPickedDataUrl', sourceOf());
  if (!edited) return;
  const small = await _shrinkDataUrl(edited, LONGEST_SIDE, QUALITY);
  if (dialog !== asking) return;
  _childEditorPhoto = small;
  renderChildEditorPhoto();
}

export async function saveChildFromModal(): Promise<void> {
  const asking = dialog;
  const fields = typed();
  if (!fields.name) return toast('Give the child a name');
  if (!datesAreWhole(dialog?.card)) return;
  const isNewPhoto = _childEditorPhoto !== shown.photoData;
  const photoData = isNewPhoto ? await _shrinkDataUrl(_childEditorPhoto, LONGEST_SIDE, QUALITY) : '';
  // A second press came while the picture was made small.
  if (!asking || dialog !== asking) return;
  const id = _editingChildId;
  const child = childOf(id);
  // What was written stays in sight.
  if (id && !child) return toast('This child was removed on another device, so nothing was saved');
  closeChildEditor();
  if (child) await changeChild(child, { ...fields, photoData }, shown);
  else await addChild({ ...fields, photoData });
}

export function deleteChildFromModal(): void {
  const id = _editingChildId;
  if (!id) return;
  const remove = async (): Promise<void> => {
    closeChildEditor();
    await removeChild(id);
  };
  const name = childOf(id)?.name || 'this child';
  openConfirm(`Remove ${name}? Their moments stay in the archive, just untagged.`, remove, 'Remove');
}

function renderChildEditorPhoto(): void {
  const source = sourceOf();
  render(
    $('childPhotoBox'),
    source ? html`<img src="${source}" alt="" />` : html`<i aria-hidden="true">📷</i>photo`,
  );
  $('childPhotoEditBtn')!.hidden = !source;
}

function sourceOf(): string {
  return _childEditorPhoto || mediaUrl(childOf(_editingChildId)?.photo);
}

function childOf(id: string | null): Child | undefined {
  return state.family.find((child) => child.id === id);
}

function typed(): { name: string; dob: string; notes: string } {
  return { name: valueOf('childName'), dob: dayIn('childDob'), notes: valueOf('childNotes') };
}

function readWhole(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error ?? new Error('The picture can’t be read'));
    reader.readAsDataURL(file);
  });
}

function frame(child: Child | undefined): Html {
  return html`${titled(child ? 'Edit child' : 'Add a child', 'childModalTitle')}
    <div class="child-form">
      <div>
        <button
          id="childPhotoBox"
          class="child-photo"
          data-do="pickChildEditorPhoto"
          title="Add a profile picture"
        ></button>
        <input id="childPhotoFile" type="file" accept="image/*" data-on-change="childPhotoPicked" hidden />
        <button
          id="childPhotoEditBtn"
          class="button bare small"
          data-do="editChildEditorPhoto"
          title="Crop, brighten, or enhance the profile picture"
          hidden
        >
          ✏️ Edit picture
        </button>
      </div>
      <div class="stack">
        <label class="labelled">
          <span>Name</span>
          <input id="childName" class="field" placeholder="First name" value="${child?.name}" autofocus />
        </label>
        <label class="labelled">
          <span>Date of birth (optional — powers age & birthdays)</span>
          ${dateField({ id: 'childDob', value: child?.dob, isBirthday: true })}
        </label>
        <label class="labelled">
          <span>Notes (allergies, school, sizes…)</span>
          <textarea id="childNotes" class="field" rows="3" placeholder="Anything handy to remember">
${child?.notes}</textarea>
        </label>
      </div>
    </div>
    <div class="end">
      ${child && html`<button id="childDeleteBtn" class="button bad first" data-do="deleteChildFromModal">Remove</button>`}
      <button class="button bare" data-do="closeDialog">Cancel</button>
      <button class="button gold" data-do="saveChildFromModal">Save</button>
    </div>`;
}
