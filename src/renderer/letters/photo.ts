// The photo of a letter or card. A phone's reaches every computer through the relay. What a parent picks on a computer
// stays there, and the others learn whose computer that is.

import type { LettersItem } from '../../shared/document';
import { _otherParentName, myRole } from '../core/basics';
import { _photoFlag } from '../core/outbox';

type Photo = Pick<LettersItem, 'photo' | '_photoRef' | 'photoChosen'>;

export function isPhotoOnItsWay({ photo, _photoRef }: Photo): boolean {
  return _photoFlag(photo) || (!photo && !!_photoRef);
}

/** Where a photo is that isn't here, as a parent would say it; blank when it is here or on its way, or there is none. */
export function photoElsewhere(item: Photo): string {
  const { photo, photoChosen } = item;
  if (photo || isPhotoOnItsWay(item) || !photoChosen?.by) return '';
  if (photoChosen.by === myRole()) return 'another computer of yours';
  return `${_otherParentName().replace(/^Your /, 'your ')}’s computer`;
}

/** Takes the picture that a parent chose; the empty text for none. */
export function choosePhoto(item: Photo, photo: string): void {
  // Later than the last choice, whatever the clock of that computer said.
  const at = Math.max(Date.now(), (item.photoChosen?.at ?? 0) + 1);
  item.photo = photo;
  item.photoChosen = { at, ...(photo && { by: myRole() }) };
  delete item._photoRef;
}
