// Opening what is attached to a health record.

import { toast } from '../core/basics';
import { openDialog, titled } from '../core/forms/dialogs';
import { html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { pictureOf } from '../moments/picture';
import { momentById } from '../moments/store';

export async function openHealthPhoto(id: string): Promise<void> {
  const photo = _photoSrc(momentById(id)?.photo);
  // A phone's photo may stand in the record itself: there is no file to open.
  if (photo.startsWith('data:'))
    openDialog(html`${titled('Photo')}${pictureOf(photo, 'Photo')}`, {
      width: 760,
      className: 'health-photo',
    });
  else await open(photo);
}

export async function openHealthDocument(id: string): Promise<void> {
  await open(momentById(id)?.attachment?.path);
}

async function open(path: string | undefined): Promise<void> {
  const problem = path && (await kinhaven.openPath(path));
  if (problem) toast(problem);
}
