// The dialog in which a letter or card is photographed, written down and changed.

import type { LettersItem, Scope } from '../../shared/document';
import { $, kidById, toast, valueOf } from '../core/basics';
import { changedFields } from '../core/forms/changed-fields';
import type { Dialog } from '../core/forms/dialogs';
import { takeIn } from '../core/records/loose-files';
import { html, update, type Html } from '../core/markup';
import { _lcFolderPrivate, _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { openWriting } from '../core/forms/writing-dialog';
import { isShared } from '../sharing/scopes';
import { mayHide, privateFromNow, saidHere, sharedRecordWords } from '../sharing/stays-here';
import { isPhotoOnItsWay, photoElsewhere } from './photo';
import { pictureIn } from './picture';
import { addLettersItem, changeLettersItem } from './store';
import { lettersFolder, lettersItem } from './tree';

type Kind = 'letter' | 'card';

interface Editor {
  dialog: Dialog;
  /** What is being changed; undefined for a new one. */
  item: LettersItem | undefined;
  /** What the fields said at first. */
  shown: ReturnType<typeof written>;
  folderId: string | null;
  kind: Kind;
  scope: Scope;
  /** The picture that a parent picked, blank once it was taken out, undefined while nobody touched it. */
  photo: string | undefined;
  /** A picture is on its way into the archive. */
  picking: Promise<void> | undefined;
}

const OCCASIONS = ['Birthday', 'Christmas', 'Get well soon', 'Easter', 'Congratulations', 'Just because'];

let editor: Editor | null = null;

/** With an item's id it changes that, else it begins a new one in the folder that the view shows. */
export function lcAddItem(kind?: string, itemId?: string, kidId?: string): void {
  closeLetter();
  const item = lettersItem(itemId);
  const folderId = lettersFolder(item ? item.folderId : state.letterFolderId)?.id ?? null;
  const isClosed = item ? !isShared(item) : _lcFolderPrivate(folderId);
  const begun: Omit<Editor, 'dialog' | 'shown'> = {
    item,
    folderId,
    kind: (item?.kind ?? kind) === 'card' ? 'card' : 'letter',
    scope: isClosed ? 'private' : 'shared',
    photo: undefined,
    picking: undefined,
  };
  const dialog = openWriting(frame(begun, item ? item.kidId : kidId), {
    width: 690,
    className: 'letter-form',
    read() {
      const { kidId: child, kind: chosen, scope, ...words } = written(begun);
      return [words, begun.photo, item && [child, chosen, scope]];
    },
    files: () => [begun.photo, item?.photo],
    onClose: () => (editor = null),
  });
  editor = Object.assign(begun, { dialog, shown: written(begun) });
  lcSetKind(editor.kind);
  lcRenderModalScope();
  setTimeout(() => $('lcSubject')?.focus(), 50);
}

export function openWriteLetterModal(): void {
  lcAddItem('letter');
}

/** A new letter to this child, if there is one. */
export function openLetterModal(kidId: string): void {
  lcAddItem('letter', undefined, kidId);
}

export function closeLetter(): void {
  editor?.dialog.close();
}

export function lcSetKind(kind: string): void {
  if (!editor) return;
  editor.kind = kind === 'card' ? 'card' : 'letter';
  const isCard = editor.kind === 'card';
  editor.dialog.card.classList.toggle('for-card', isCard);
  $('lcTitle')!.textContent = headOf(editor);
  $('lcTextLabel')!.textContent = isCard ? 'Notes about this card (optional)' : 'Letter text (optional)';
  $('lcPhotoLabel')!.textContent = isCard ? 'Photo of the card' : 'Photo of the letter (optional)';
  update($('lcKinds'), html`${kindButton('letter', '✉ Letter')}${kindButton('card', '🎴 Card')}`);
  lcRenderModalPhoto();
}

export function lcRenderModalPhoto(): void {
  if (editor) update($('lcPhoto'), photoBox(editor));
}

export function lcPickPhoto(): Promise<void> | undefined {
  const asked = editor;
  if (!asked || asked.picking) return asked?.picking;
  asked.picking = pick(asked).finally(() => {
    asked.picking = undefined;
    lcRenderModalPhoto();
  });
  lcRenderModalPhoto();
  return asked.picking;
}

export function lcRemovePhoto(): void {
  if (!editor) return;
  editor.photo = '';
  lcRenderModalPhoto();
}

export function lcToggleModalScope(): void {
  if (!editor || !mayHide(editor.item)) return;
  editor.scope = editor.scope === 'shared' ? 'private' : 'shared';
  lcRenderModalScope();
}

export function lcRenderModalScope(): void {
  const button = $('lcScope');
  if (!editor || !button) return;
  const isOpen = editor.scope === 'shared';
  button.textContent = isOpen
    ? sharedRecordWords('👪 Shared with co-parent', editor.item)
    : '🔒 Private to you';
  $('lcScopeNote')!.hidden = !isOpen || !_lcFolderPrivate(editor.folderId);
}

export async function lcSaveItem(): Promise<void> {
  const saved = editor;
  await saved?.picking;
  // Saved by a first press, or closed, while the picture was on its way.
  if (!saved || editor !== saved) return;
  const { item, folderId, kind, scope, photo, shown } = saved;
  const words = written(saved);
  const hasPhoto =
    photo ?? (item && (_photoSrc(item.photo) || isPhotoOnItsWay(item) || photoElsewhere(item)));
  if (!hasPhoto && !words.text && !words.subject) return toast('Add a photo, a subject, or some text');

  // Another device may have deleted it meanwhile.
  const held = lettersItem(item?.id);
  const closes = held && isShared(held) && scope === 'private' && !_lcFolderPrivate(held.folderId);
  const say = `${kind === 'card' ? '🎴 Card' : '✉ Letter'} saved${closes ? `. ${privateFromNow()}` : ''}`;
  saved.dialog.close();
  if (!held) {
    // It stays a letter of its day.
    const createdAt = item?.createdAt ?? Date.now();
    await addLettersItem({ ...words, createdAt, photo: photo ?? _photoSrc(item?.photo), folderId }, { say });
    return;
  }
  const changed = {
    ...changedFields(words, shown, { text: held.text }),
    ...(photo !== undefined && { photo }),
  };
  if (Object.keys(changed).length) await changeLettersItem(held, changed, { say });
  else toast(saidHere(say));
}

function pick(asked: Editor): Promise<void> {
  return takeIn(kinhaven.photos.pickAndImport(), (answer) => {
    const [picked, ...more] = answer.ok ? answer.photos : [];
    if (picked) asked.photo = picked.path;
    else if (answer.ok || !answer.canceled) toast('Could not add that photo');
    if (more.length) toast(`A ${asked.kind} has one photo: the first one was taken`);
  });
}

function written({ kind, scope }: Pick<Editor, 'kind' | 'scope'>) {
  return {
    from: valueOf('lcFrom'),
    kidId: valueOf('lcKid') || null,
    subject: valueOf('lcSubject'),
    occasion: valueOf('lcOccasion'),
    text: valueOf('lcText'),
    kind,
    scope,
  };
}

function headOf({ item, kind }: Pick<Editor, 'item' | 'kind'>): string {
  return `${item ? 'Edit' : 'Add'} ${kind}`;
}

function frame(begun: Pick<Editor, 'item' | 'kind'>, kidId: string | null | undefined): Html {
  const { item } = begun;
  return html`<div class="titled">
      <h2 id="lcTitle">${headOf(begun)}</h2>
      <div id="lcKinds" class="segments" role="group" aria-label="Letter or card"></div>
      <button class="sign" data-do="closeDialog" aria-label="Close">×</button>
    </div>
    <div class="beside">
      <div class="labelled photo">
        <span id="lcPhotoLabel"></span>
        <div id="lcPhoto"></div>
      </div>
      <div class="fields">
        ${field('lcFrom', 'From (who)', 'e.g. Nan, Grandpa', item?.from, senders())}
        <label class="labelled">
          <span>For (child)</span>
          <select id="lcKid" class="field">
            <option value="">— any —</option>
            ${children(kidId)}
          </select>
        </label>
        ${field('lcSubject', 'Subject / Title', 'e.g. A special memory', item?.subject)}
        ${field('lcOccasion', 'Occasion', 'Birthday, Christmas…', item?.occasion, OCCASIONS)}
        <label class="labelled whole">
          <span id="lcTextLabel"></span>
          <textarea
            id="lcText"
            class="field caption"
            placeholder="Type the letter, or notes about this card…"
          >
${item?.text}</textarea>
        </label>
      </div>
    </div>
    <div class="end">
      <div class="first">
        <span class="field-label">Sharing</span>
        <button id="lcScope" class="button small" data-do="lcToggleModalScope"></button>
        <small id="lcScopeNote" class="faint" hidden>once its folder is</small>
      </div>
      <button class="button bare" data-do="closeDialog">Cancel</button>
      <button class="button gold" data-do="lcSaveItem">Save</button>
    </div>`;
}

function field(
  id: string,
  label: string,
  placeholder: string,
  value: string | undefined,
  offered?: readonly string[],
): Html {
  return html`<label class="labelled" id="${id}Row">
    <span>${label}</span>
    <input
      id="${id}"
      class="field"
      placeholder="${placeholder}"
      value="${value}"
      autocomplete="off"
      ${offered && html`list="${id}s"`}
    />
    ${
      offered &&
      html`<datalist id="${id}s">${offered.map((each) => html`<option value="${each}"></option>`)}</datalist>`
    }
  </label>`;
}

/** The contacts, and whoever has written before. */
function senders(): string[] {
  const written = Object.values(state.lettersCards.items).map(({ from }) => from);
  return [
    ...new Set([...state.people.map(({ name }) => name), ...written].filter((name) => !!name)),
  ] as string[];
}

/** A card that was made of a moment can be about a parent. */
function children(chosen: string | null | undefined): Html[] {
  const other = state.family.some(({ id }) => id === chosen) ? undefined : kidById(chosen);
  return [...state.family, ...(other ? [other] : [])].map(
    ({ id, name }) => html`<option value="${id}" ${id === chosen && 'selected'}>${name}</option>`,
  );
}

function kindButton(kind: Kind, label: string): Html {
  const isOn = editor?.kind === kind;
  return html`<button
    class="${isOn && 'on'}"
    data-do="lcSetKind"
    data-id="${kind}"
    aria-pressed="${String(isOn)}"
  >
    ${label}
  </button>`;
}

function photoBox({ item, kind, photo, picking }: Editor): Html {
  const shown = photo ?? _photoSrc(item?.photo);
  const missing = photo === undefined && item ? whereIs(item) : '';
  const box = (content: string | Html): Html =>
    html`<button class="photo-box" data-do="lcPickPhoto" title="Choose a photo">${content}</button>`;
  if (picking) return html`<div class="photo-box"><span class="spinner"></span></div>`;
  if (!shown && !missing) return box(`📷 Add a photo of the ${kind}`);
  return html`${box(shown ? pictureIn(shown, `Photo of the ${kind}`) : missing)}
    <button class="button bare small" data-do="lcRemovePhoto">Remove</button>`;
}

function whereIs(item: LettersItem): string {
  if (isPhotoOnItsWay(item)) return '📷 Photo saved on a phone — it reaches this computer with the next sync';
  const computer = photoElsewhere(item);
  return computer && `📷 The photo is on ${computer}`;
}
