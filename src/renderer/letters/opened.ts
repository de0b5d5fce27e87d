// A letter or card, opened to be read.

import { _ymdLocal } from '../../shared/days';
import type { LettersItem } from '../../shared/document';
import { isCarried } from '../../shared/document/carried';
import { toast } from '../core/basics';
import { openDialog, titled } from '../core/forms/dialogs';
import { html, type Html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { isPhotoOnItsWay, photoElsewhere } from './photo';
import { pictureIn } from './picture';
import { lettersItem } from './tree';
import { aboutOf, kindOf, titleOf } from './words';

export function lcView(id: string): void {
  const item = lettersItem(id);
  if (!item) return;
  const { sign, name } = kindOf(item);
  const day = item.createdAt ? _ymdLocal(new Date(item.createdAt)).split('-').reverse().join('/') : '';
  const line = [`${sign} ${name}`, ...aboutOf(item), day].filter(Boolean).join(' · ');
  openDialog(
    html`${titled(titleOf(item))}
      <p class="kind">${line}</p>
      ${photo(item)} ${item.text && html`<p class="words">${item.text}</p>`}`,
    { width: 560, className: 'letter' },
  );
}

/** In the program that shows pictures, as large as it was taken: handwriting is hard to read any smaller. */
export async function lcOpenPhoto(id: string): Promise<void> {
  const file = _photoSrc(lettersItem(id)?.photo);
  const problem = file && (await kinhaven.openPath(file).catch(() => 'This photo couldn’t be opened'));
  if (problem) toast(problem);
}

function photo(item: LettersItem): Html | null {
  const file = _photoSrc(item.photo);
  const shown = file && pictureIn(file, `Photo of this ${item.kind === 'card' ? 'card' : 'letter'}`);
  if (shown)
    return file.startsWith('data:') || isCarried(file)
      ? shown
      : html`<button data-do="lcOpenPhoto" data-id="${item.id}" title="Open full size">${shown}</button>`;
  if (isPhotoOnItsWay(item))
    return html`<p class="missing">
      📷 This photo hasn't reached this computer yet — it arrives with the next sync.
    </p>`;
  const where = photoElsewhere(item);
  return where ? html`<p class="missing">📷 The photo is on ${where}.</p>` : null;
}
