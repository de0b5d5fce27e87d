// Quick notes as cards whose text is written in place.

import type { NoteItem } from '../../shared/document';
import { $ } from '../core/basics';
import { withBoth } from '../core/forms/both-texts';
import { html, type Html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { pictureOf } from '../moments/picture';
import { isShared } from '../sharing/scopes';
import { hidingWords, isMadeHere, sharedRecordWords } from '../sharing/stays-here';
import { editNote, noteById, writeNote } from './notes';
import { drawLists } from './parts';

const PAUSE_MS = 2000;
let pause: ReturnType<typeof setTimeout> | undefined;
let written: HTMLTextAreaElement | undefined;

export function renderNotes(): void {
  const caret = written && !noteById(written.dataset['id'] ?? '') ? goOnInNewNote(written) : null;
  const notes = state.lists.notes.items.toSorted((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
  drawLists(
    $('listsBody'),
    html`<div data-key="notes">
      <div class="card list-add">
        <textarea
          id="noteText"
          class="field"
          rows="2"
          data-on-keydown="noteKey"
          placeholder="Jot something down…"
          aria-label="A new note"
        ></textarea>
        <button class="button gold" data-do="addNote">Add note</button>
      </div>
      ${
        notes.length
          ? html`<ul class="cards note-cards">
              ${notes.map(noteCard)}
            </ul>`
          : html`<p class="empty">
              No notes yet.<br />A quick place for thoughts that aren't ready for a folder.
            </p>`
      }
    </div>`,
  );
  caret?.();
}

/**
 * The other parent deleted or hid the note in which somebody is writing. The words go on in a new one, and so does the
 * keyboard: what this function answers puts it there once the notes are drawn.
 */
function goOnInNewNote(field: HTMLTextAreaElement): (() => void) | null {
  const { value, selectionStart, selectionEnd } = field;
  const isHere = field === document.activeElement;
  stopWriting();
  field.defaultValue = value;
  if (!value.trim()) return null;
  void writeNote(value.trim());
  const id = state.lists.notes.items.at(-1)!.id;
  return () => {
    const next = document.querySelector<HTMLTextAreaElement>(
      `.note-card textarea[data-id="${CSS.escape(id)}"]`,
    );
    if (!next || !isHere) return;
    next.focus();
    next.setSelectionRange(selectionStart, selectionEnd);
  };
}

export function addNote(): void {
  const field = $<HTMLTextAreaElement>('noteText');
  const text = field?.value.trim();
  field?.focus();
  if (!field || !text) return;
  field.value = '';
  void writeNote(text);
}

export function noteKey(_: HTMLElement, event: Event): void {
  const { key, ctrlKey, metaKey } = event as KeyboardEvent;
  if (key === 'Enter' && (ctrlKey || metaKey)) addNote();
}

/** What is written is kept in a pause too: the computer may go off before the parent leaves the note. */
export function noteTyped(field: HTMLTextAreaElement): void {
  written = field;
  clearTimeout(pause);
  pause = setTimeout(() => void keepWritten(), PAUSE_MS);
}

/** Null when there was nothing to keep. */
export function keepWritten(): Promise<void> | null {
  if (!written?.value.trim() || written.value === written.defaultValue) return null;
  return keepTyped(written);
}

/** The parent left a note's text. */
export async function noteLeft(field: HTMLTextAreaElement): Promise<void> {
  // Before anything else: the next click may delete the note, and then it stays deleted.
  stopWriting();
  const isUntouched = field.value === field.defaultValue;
  if (!isUntouched) await keepTyped(field);
  // What another device wrote meanwhile shows now.
  if (isUntouched || noteById(field.dataset['id'] ?? '')?.text !== field.value.trim()) renderNotes();
}

function stopWriting(): void {
  clearTimeout(pause);
  written = undefined;
}

/** What another device has written meanwhile stays too. */
function keepTyped(field: HTMLTextAreaElement): Promise<void> {
  const { defaultValue: shown, value } = field;
  const { id = '' } = field.dataset;
  field.defaultValue = value;
  return editNote(id, withBoth(shown, noteById(id)?.text, value));
}

function noteCard(note: NoteItem): Html {
  const { id, text = '' } = note;
  const picture = _photoSrc(note.photo);
  const sharing = isShared(note)
    ? {
        sign: isMadeHere(note) ? '💻' : '👪',
        title: sharedRecordWords(hidingWords('Shared. Tap to keep on this computer only.', note), note),
      }
    : { sign: '🔒', title: hidingWords('Private — only on this computer. Tap to share.', note) };
  return html`<li class="card note-card" data-key="${id}">
    ${picture && pictureOf(picture, '')} ${noteField(id, typingIn(id) ?? text)}
    <div class="row">
      <button
        class="sign"
        data-do="toggleNoteScope"
        data-id="${id}"
        title="${sharing.title}"
        aria-label="${sharing.title}"
        aria-pressed="${String(!isShared(note))}"
      >
        ${sharing.sign}
      </button>
      <button
        class="sign"
        data-do="noteToCalendar"
        data-id="${id}"
        title="Add to calendar"
        aria-label="Add to calendar"
      >
        📅
      </button>
      <button class="sign delete" data-do="deleteNote" data-id="${id}" title="Delete" aria-label="Delete">
        🗑
      </button>
    </div>
  </li>`;
}

function noteField(id: string, text: string): Html {
  const listens = html`data-on-input="noteTyped" data-on-focusout="noteLeft"`;
  return html`<textarea data-id="${id}" ${listens} aria-label="Note">${text}</textarea>`;
}

/** While a parent is in a note, its text isn't changed under the hand. */
function typingIn(id: string): string | null {
  const field = document.activeElement;
  return field instanceof HTMLTextAreaElement && field.dataset['id'] === id ? field.defaultValue : null;
}
