// The photo or document in the health form. The record gets it when the form is saved.

import type { HealthAttachment, PhotoField } from '../../shared/document';
import { editName } from '../../shared/media-objects';
import { $, toast } from '../core/basics';
import { call } from '../core/hooks';
import { takeIn } from '../core/records/loose-files';
import { html, render, type Html } from '../core/markup';
import { _photoFlag, _photoSrc } from '../core/outbox';
import { pictureOf } from '../moments/picture';

export interface AttachedFile {
  /** The record's, of a new one too: an edited photo is called by it. */
  id: string;
  photo: PhotoField;
  /** The photo as it was attached, once it has been edited. */
  origPhoto: PhotoField | undefined;
  attachment: HealthAttachment | null;
  /** A file is on its way into the form. */
  isAttaching: boolean;
}

type File = Pick<AttachedFile, 'photo' | 'origPhoto' | 'attachment'>;

let held: AttachedFile | null = null;

/** The form that is open, null once it isn't. */
export function holdFile(form: AttachedFile | null): void {
  held = form;
  renderHrAttachPrev();
}

export function pickHealthAttachment(): Promise<void> {
  return attach((asking) =>
    takeIn(kinhaven.health.pickAttachment($<HTMLSelectElement>('hrKid')?.value ?? ''), (answer) => {
      if (!answer.ok) {
        if (answer.error) toast(answer.error);
        return;
      }
      const { path, name, mime, isImage } = answer;
      const file = isImage ? { photo: path } : { attachment: { path, name, mime } };
      hold(asking, { ...NOTHING, ...file });
    }),
  );
}

export function editHrPhoto(): Promise<void> {
  return attach(async (asking) => {
    const { id, photo, origPhoto } = asking;
    const edited = await call('openPhotoEditor', _photoSrc(photo));
    if (!edited) return;
    await takeIn(kinhaven.photos.saveDataUrl(edited.dataUrl, editName(id, Date.now())), (saved) => {
      if (saved.ok) hold(asking, { ...NOTHING, photo: saved.path, origPhoto: origPhoto || photo });
      else toast(`Could not save the edit: ${saved.error ?? ''}`);
    });
  });
}

export function removeHrAttachment(): void {
  if (held) hold(held, NOTHING);
}

const NOTHING: File = { photo: null, origPhoto: undefined, attachment: null };

async function attach(bring: (asking: AttachedFile) => Promise<void>): Promise<void> {
  const asking = held;
  if (!asking) return;
  asking.isAttaching = true;
  try {
    await bring(asking);
  } finally {
    asking.isAttaching = false;
  }
}

function hold(holder: AttachedFile, file: File): void {
  if (held !== holder) return;
  Object.assign(holder, file);
  renderHrAttachPrev();
}

export function renderHrAttachPrev(): void {
  if (!held) return;
  const { photo, attachment } = held;
  const remove = html`<button class="button bare small" data-do="removeHrAttachment">remove</button>`;
  const pick = html`<button class="button" data-do="pickHealthAttachment">
    📎 Attach a photo or document
  </button>`;
  let file: Html | null = null;
  if (_photoSrc(photo))
    file = html`<span id="hrPhoto" class="quiet">Loading preview…</span>
      <button class="button bare small" data-do="editHrPhoto">✏️ edit</button>
      ${remove}`;
  else if (_photoFlag(photo)) file = html`<span class="quiet">📷 photo on its way</span>`;
  else if (attachment) file = html`<span>📄 ${attachment.name || 'document'}</span>${remove}`;
  render($('hrAttachPrev'), html`${file}${pick}`);
  if (_photoSrc(photo)) void showPhoto(held, _photoSrc(photo));
}

async function showPhoto(shownIn: AttachedFile, photo: string): Promise<void> {
  const answer = photo.startsWith('data:')
    ? { ok: true as const, dataUrl: photo }
    : await kinhaven.imageDataUrl(photo);
  if (held !== shownIn || _photoSrc(held.photo) !== photo) return;
  render(
    $('hrPhoto'),
    answer.ok ? pictureOf(answer.dataUrl, 'Attached photo') : html`📷 This picture can’t be shown.`,
  );
}
