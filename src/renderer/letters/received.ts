// What the family's other devices say of letters and cards, and how much of it counts here.

import type { LettersItem } from '../../shared/document';
import { isCarried } from '../../shared/document/carried';
import { asId, asTime, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import { myRole } from '../core/basics';
import { _photoFlag, _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { lettersItem } from './tree';

/**
 * The photo that another device names in a letter is a file over there, and says nothing here. The one that this computer has
 * stays until another one comes, or a parent takes it out.
 */
export function withOwnPhoto(op: Fields): Fields {
  if (op.domain !== 'letters' || !isRecord(op.item)) return op;
  const item = op.item as Fields & LettersItem;
  const { photo, photoChosen } = lettersItem(asId(item.id)) ?? {};
  const { photoChosen: chosen } = item;
  // Phones only get the admin's photo, and send it back with every change: the one that the co-parent picked here stays.
  const isOwn = !!photo && photoChosen?.by === 'coparent' && myRole() === 'coparent';
  const isLater = asTime(chosen?.at) > asTime(photoChosen?.at);
  if (item._photoRef || (isInline(item.photo) && (!isOwn || isLater))) return op;
  // One that was picked elsewhere stays there: the older one from here is shown, unless it was taken out.
  if (isLater) return { ...op, item: { ...item, photo: (chosen?.by && photo) || '' } };
  // A phone took it out, unless the co-parent picked it: phones are never shown that one.
  if (!chosen && item.photo === '' && photoChosen?.by !== 'coparent') return op;
  if (photoChosen) return { ...op, item: { ...item, photo: photo || '', photoChosen } };
  const given = _photoFlag(item.photo) ? 1 : photoOfMoment(item.id);
  return { ...op, item: { ...item, photo: photo || given || null } };
}

/** A card that was made of a moment shows its photo. */
function photoOfMoment(itemId: unknown): string {
  return _photoSrc(state.events.find(({ lcItemId }) => lcItemId === itemId)?.photo);
}

/** What came with a picture in it may have one of this computer's files by now: it has waited here, or the same one is here. */
function isInline(photo: unknown): boolean {
  return isCarried(photo) || (typeof photo === 'string' && /^(data|https?):/i.test(photo));
}
