// Editing the photo of a saved moment. The edit is a new file; the untouched original stays in the archive and can be
// put back, here and on every device that holds the moment.

import type { Moment, PhotoField } from '../../shared/document';
import { editName } from '../../shared/media-objects';
import { attempt, toast } from '../core/basics';
import { ask } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { takeIn } from '../core/records/loose-files';
import { _photoSrc } from '../core/outbox';
import { momentById, redrawMoments } from '../moments/store';
import { keepChange } from '../sharing/change';
import { tellOfMoment } from '../sharing/once-shared';
import { isShared } from '../sharing/scopes';
import { openPhotoEditor } from './editor';

export async function editMomentPhoto(id: string, edit = openPhotoEditor): Promise<void> {
  const photo = momentById(id)?.photo;
  if (!photo) return;
  const edited = await edit(_photoSrc(photo));
  if (!edited) return;
  await takeIn(kinhaven.photos.saveDataUrl(edited.dataUrl, editName(id, Date.now())), async (saved) => {
    if (!saved.ok) return toast(`Could not save the edit: ${saved.error ?? ''}`);

    // Editing takes its time: another device may have changed or deleted the moment since.
    const moment = momentById(id);
    if (!moment) return toast('This moment was deleted while you edited its photo');
    moment.origPhoto ||= moment.photo ?? photo;
    await change(moment, saved.path, true);
  });
}

export async function revertMomentPhoto(id: string): Promise<void> {
  const original = momentById(id)?.origPhoto;
  if (!original) return;
  if (!(await isHere(original))) return toast('The original isn’t on this computer, so the edit stays');
  const question = 'Put back the original photo? The edited version is replaced everywhere it synced.';
  if (!(await ask(question, 'Put back'))) return;
  // A second click, or another device, may have put it back in the meantime.
  const moment = momentById(id);
  if (moment?.origPhoto !== original) return;
  delete moment.origPhoto;
  await change(moment, original, false);
}

/**
 * Makes the relay forget the old edit of each moment and publishes its small pictures anew. What the relay holds under
 * the moment's own id is the original, which no edit changes.
 */
export async function _photoEditRefresh(ids: readonly string[]): Promise<void> {
  for (const id of ids) await kinhaven.relay.mediaRefresh(`${id}-ed`).catch(() => undefined);
  await call('publishRequestedThumbs', ids, { refresh: true });
}

/** A path that leads nowhere would replace the photo on every device. */
async function isHere(photo: PhotoField): Promise<boolean> {
  const path = _photoSrc(photo);
  if (!path || path.startsWith('data:')) return !!path;
  const answer = await kinhaven.media.statPaths([path]);
  return answer.ok && answer.present === 1;
}

async function change(moment: Moment, photo: PhotoField, photoEdited: boolean): Promise<void> {
  const now = Date.now();
  // Later than an edit from a device whose clock runs ahead: else the others would think this one the older.
  const editedAt = Math.max(now, (moment.photoEditedAt ?? 0) + 1);
  Object.assign(moment, { photo, photoEdited, photoEditedAt: editedAt, updatedAt: now });
  await keepChange('events', {
    tell: () => tell(moment),
    draw: redrawMoments,
    say: photoEdited ? 'Photo updated ✓ — ↩ original brings the untouched one back' : 'Original restored ✓',
    sync: isShared(moment),
  });
}

/** The op carries the picture itself, so that a device that never had the original gets it back too. */
function tell(moment: Moment): void {
  if (tellOfMoment(moment, 'photo-edit'))
    void attempt('Publishing an edited photo', () => _photoEditRefresh([moment.id]));
}
