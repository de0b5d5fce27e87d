// Quick notes. A private one leaves the other devices and goes on here.

import { getTodayStr } from '../../shared/days';
import type { NoteItem } from '../../shared/document';
import { addCalendarEvent } from '../calendar/store';
import { toast } from '../core/basics';
import { letGo } from '../core/records/loose-files';
import { _lid, emitListOp } from '../core/outbox';
import { openMiniForm } from '../core/forms/small-forms';
import { state, writeLater } from '../core/state';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { NOT_SAVED, stamp } from '../sharing/change';
import { isShared } from '../sharing/scopes';
import { mayHide, saidHere } from '../sharing/stays-here';
import { toggleScope } from '../sharing/whole-list';
import { changedInPlace, listsChanged } from './changed';
import { rememberLines } from './note-words';

export async function writeNote(text: string): Promise<void> {
  const now = Date.now();
  const item = { id: _lid('nt'), text, createdAt: now, updatedAt: now };
  state.lists.notes.items.push(item);
  emitListOp({ domain: 'notes', op: 'item', item });
  await listsChanged();
}

/** An emptied note is a deleted one. One that was deleted elsewhere while a parent wrote in it becomes a new one. */
export async function editNote(id: string, typed: string): Promise<void> {
  const note = noteById(id);
  const text = typed.trim();
  if (!note && text) return writeNote(text);
  if (!note || text === note.text?.trim()) return;
  if (!text) return deleteNote(id);
  rememberLines(note, text);
  note.text = text;
  emitListOp({ domain: 'notes', op: 'item', item: stamp(note) });
  await changedInPlace();
}

export async function deleteNote(id: string): Promise<void> {
  const deleted = noteById(id);
  if (!deleted) return;
  const { notes } = state.lists;
  emitListOp({ domain: 'notes', op: 'del', itemId: id });
  notes.items = notes.items.filter((note) => note.id !== id);
  await listsChanged();
  void letGo([deleted.photo]);
}

export async function toggleNoteScope(id: string): Promise<void> {
  const item = noteById(id);
  if (!item || !mayHide(item)) return;
  toggleScope({ domain: 'notes', op: 'item', item });
  await listsChanged();
}

export function noteToCalendar(id: string): void {
  const note = noteById(id);
  if (!note) return;
  openMiniForm({
    title: 'Add note to calendar',
    rows: [
      { key: 'title', label: 'Title', value: (note.text ?? '').replace(/\s*\n\s*/g, ' ') },
      { key: 'date', label: 'Date', type: 'date', value: getTodayStr() },
      { key: 'time', label: 'Time (optional)', type: 'time' },
    ],
    okLabel: 'Add to calendar',
    async onSave({ title, date, time = '' }) {
      if (!title || !date) return;
      const add = async (): Promise<true> => {
        await addCalendarEvent({
          title,
          date,
          time: time.slice(0, 5),
          type: 'note',
          notes: 'From Notes',
          scope: isShared(note) ? 'shared' : 'private',
        });
        syncPushSoon();
        return true;
      };
      try {
        await add();
        toast(saidHere('📅 Added to calendar'));
      } catch (error) {
        console.error('A note’s date in the calendar:', error);
        writeLater(`${title} on ${date}`, add);
        toast(NOT_SAVED);
      }
    },
  });
}

export function noteById(id: string): NoteItem | undefined {
  return state.lists.notes.items.find((note) => note.id === id);
}
