// A newsletter's item on disk. Its photos lie in the archive already and are only named: forty of a phone would be some two
// hundred megabytes, for each draft and each issue.

import type { NewsletterItem } from '../../shared/document';
import { _photoSrc } from '../core/outbox';
import { momentById } from '../moments/store';
import { withPhotos, type DraftItem } from './draft';
import { photosOf } from './issue';

/** A photo that lies nowhere else stays in it. */
export function keptItem(item: NewsletterItem): NewsletterItem {
  return { ...item, img: '', imgs: photosOf(item).map((photo, i) => (item.files?.[i] ? '' : photo)) };
}

export async function readBack(kept: NewsletterItem): Promise<DraftItem> {
  const { text = '', when = '' } = kept;
  const places = photosOf(kept).map((photo, i) => kept.files?.[i] || photo);
  const item = await withPhotos({ ...kept, text, when: new Date(when) }, places);
  const moment = momentById(kept.id);
  // An edited photo takes the place of the one that was there.
  if (places.length !== 1 || item.imgs.length || !moment) return item;
  return withPhotos(item, [_photoSrc(moment.photo)]);
}
