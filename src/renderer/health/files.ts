// Opening what is attached to a health record.

import { toast } from '../core/basics';
import { openDialog } from '../core/dialogs';
import type {} from '../core/kinhaven';
import { html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { titled } from '../folders/dialog-title';
import { pictureOf } from '../timeline/picture';
import { momentById } from '../timeline/store';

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
