// An answer to a newsletter, kept as a letter to the child that it was about.

import type { Moment } from '../../shared/document';
import { toast, uid, valueOf } from '../core/basics';
import { writeDate } from '../core/dates';
import { titled, type Dialog } from '../core/forms/dialogs';
import { html } from '../core/markup';
import { state } from '../core/state';
import { openWriting } from '../core/forms/writing-dialog';
import { redrawMoments } from '../moments/store';
import { keepChange } from '../sharing/change';

let reply: { kidId: string; monthYear: string; dialog: Dialog } | null = null;

/** The newsletter's link names its month as `2026-05`. */
export function openReplyModal(month: string, kidId: string): void {
  const child = childById(kidId);
  if (!child) return;
  const day = /^\d{4}-\d{2}$/.test(month) ? `${month}-01` : '';
  const monthYear = writeDate(day, { month: 'long', year: 'numeric' }) || month;
  closeReply();
  const dialog = openWriting(
    html`${titled('Reply to Newsletter')}
      <p class="quiet">RE: ${monthYear} Newsletter for ${child.name}</p>
      <label class="labelled">
        <span>Your comment or message</span>
        <textarea
          id="replyText"
          class="field caption"
          rows="6"
          placeholder="Share your thoughts, memories, or updates..."
          autofocus
        ></textarea>
      </label>
      <div class="end">
        <button class="button bare" data-do="closeDialog">Cancel</button>
        <button class="button gold" data-do="sendReply">Save as Letter</button>
      </div>`,
    { read: message, onClose: () => (reply = null) },
  );
  reply = { kidId, monthYear, dialog };
}

export function closeReply(): void {
  reply?.dialog.close();
}

export async function sendReply(): Promise<void> {
  if (!reply) return;
  const { kidId, monthYear } = reply;
  const text = message();
  if (!text) return toast('Write something!');
  closeReply();
  await saveFamilyLetter(kidId, `RE: ${monthYear} Newsletter`, text);
}

/** Keeps a letter to a child among the family's moments; nothing when there is no such child. */
export async function saveFamilyLetter(
  toKidId: string,
  subject: string,
  body: string,
): Promise<Moment | undefined> {
  const letter = saveLetter(toKidId, subject, body);
  if (!letter) return undefined;
  const say = `Letter saved to ${childById(toKidId)?.name}'s folder`;
  await keepChange('events', { draw: redrawMoments, say, sync: true });
  return letter;
}

/** The caller saves it. */
export function saveLetter(toKidId: string, subject: string, body: string): Moment | null {
  if (!subject || !body || !childById(toKidId)) return null;
  const letter: Moment = {
    id: uid(),
    type: 'letter',
    kidId: toKidId,
    folderId: 'letters',
    subject,
    text: body,
    ts: new Date().toISOString(),
    addedAt: Date.now(),
    read: false,
    scope: 'shared',
  };
  state.events.push(letter);
  return letter;
}

function childById(id: string) {
  return state.family.find((child) => child.id === id);
}

function message(): string {
  return valueOf('replyText');
}
