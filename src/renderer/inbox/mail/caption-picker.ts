// A relative answers the newsletter with a word about a photo: it becomes part of the photo's caption.

import type { Moment } from '../../../shared/document';
import { cleanEmailContent } from '../../../shared/mail-text';
import { $, toast } from '../../core/basics';
import { openDialog, titled } from '../../core/forms/dialogs';
import { bringPages } from '../../core/records/mail-pages';
import { html, render, type Html } from '../../core/markup';
import { _photoSrc } from '../../core/outbox';
import { momentById, redrawMoments } from '../../moments/store';
import { state } from '../../core/state';
import { keepChange } from '../../sharing/change';
import { tellOfMoment } from '../../sharing/once-shared';
import { openInboxItem } from './opened';

const VEIL = 'capPickVeil';
const COMMENT = 500;
const MOST_PHOTOS = 30;
const CAPTION = 60;

let _capPickText = '';

export async function useEmailAsCaption(): Promise<void> {
  const item = openInboxItem();
  if (!item) return toast('Open an email first');
  await bringPages(item);
  const words = cleanEmailContent(item).trim();
  if (!words) return toast('This email has no text to use');
  _capPickText = words.slice(0, COMMENT);
  closeCapPick();
  const photos = newestPhotos();
  const { veil } = openDialog(
    html`${titled('💬 Add this comment to a photo')}
      <p id="capPickComment" class="caption" tabindex="0">${_capPickText}</p>
      <p class="quiet">Tap a moment to add this comment to its caption.</p>
      <div id="capPickGrid">
        ${photos.length ? photos.map(tileOf) : html`<p class="quiet">No photos yet to add a caption to.</p>`}
      </div>
      <div class="end"><button class="button" data-do="closeDialog">Done</button></div>`,
    { width: 560, className: 'caption-picker' },
  );
  veil.id = VEIL;
  for (const moment of photos) void drawPhoto(moment);
}

export function closeCapPick(): void {
  $(VEIL)?.click();
}

export async function applyCaption(momentId: string): Promise<void> {
  const moment = momentById(momentId);
  if (!moment) return;
  const comment = _capPickText;
  const held = moment.text?.trim();
  moment.text = held ? `${held}\n\n💬 ${comment}` : comment;
  moment.editedTs = new Date().toISOString();
  closeCapPick();
  await keepChange('events', {
    tell: () => tellOfMoment(moment, 'event-cap'),
    draw: redrawMoments,
    say: '✓ Comment added to the caption',
  });
}

function newestPhotos(): Moment[] {
  const at = ({ ts }: Moment): number => Date.parse(ts ?? '') || 0;
  const photos = state.events.filter(({ photo, type }) => photo && type !== 'document');
  return photos.toSorted((a, b) => at(b) - at(a)).slice(0, MOST_PHOTOS);
}

function tileOf({ id, text }: Moment): Html {
  return html`<button data-do="applyCaption" data-id="${id}">
    <span id="cap-thumb-${id}"></span>
    ${text?.trim().slice(0, CAPTION) || '(no caption yet)'}
  </button>`;
}

/** Small: thirty photos as they were taken would be some hundred megabytes. One that isn't here leaves its place empty. */
async function drawPhoto({ id, photo }: Moment): Promise<void> {
  const answer = await kinhaven.photos.thumb(_photoSrc(photo), { max: 320 }).catch(() => null);
  if (answer?.ok) render($(`cap-thumb-${id}`), html`<img src="${answer.dataUrl}" alt="" />`);
}
