// What every feature knows of a moment: its kinds, and whether it has a home besides the timeline.

import type { Moment } from '../../shared/document';
import { BUILT_IN_PLACES } from '../../shared/leaving';
import { fmtWhen } from '../core/dates';
import { state } from '../core/state';

export { wordsOf } from '../../shared/moment-words';
export { addedAt as _addedAt, isMedia } from '../../shared/ops-reducer/moments';

/** The kinds that the composer offers, in its order. */
export const EVENT_TYPES = [
  { id: 'moment', label: 'Moment' },
  { id: 'milestone', label: 'Milestone' },
  { id: 'first', label: 'A first' },
  { id: 'quote', label: 'Quote' },
  { id: 'school', label: 'School' },
  { id: 'letter', label: 'Letter' },
  { id: 'drawing', label: 'Drawing' },
  { id: 'health-record', label: 'Health record' },
] as const;

export function typeLabel(type: string | undefined): string {
  return EVENT_TYPES.find(({ id }) => id === type)?.label ?? type ?? '';
}

/** A health record names its day alone, which is kept as that day's noon. */
export function whenOf({ type, ts = '' }: Pick<Moment, 'type' | 'ts'>): string {
  const when = fmtWhen(ts);
  return type === 'health-record' ? when.replace(/ 12:00 pm$/, '') : when;
}

/** For what a parent files into a folder instead of capturing it: there it stays, off the timeline. */
export function filedInto(folderId?: string | null): { folderId: string | null; folderOnly: boolean } {
  return { folderId: folderId || null, folderOnly: !!folderId };
}

/**
 * Whether a moment that lives only in its folder has lost it, or isn't shown there, and must show on the timeline: the gallery
 * and its collections show pictures alone.
 */
export function _folderOnlyHomeless({
  folderId,
  type,
  photo,
}: Pick<Moment, 'folderId' | 'photo'> & Partial<Pick<Moment, 'type'>>): boolean {
  if (!folderId) return true;
  const { deletedFolders, folders, isCoParent } = state.config;
  const isGallery =
    folderId === 'gallery' || folders?.some(({ id, kind }) => id === folderId && kind === 'gallery');
  if (isGallery && (!photo || type === 'document')) return true;
  if (BUILT_IN_PLACES.has(folderId)) return false;
  if (deletedFolders && Object.hasOwn(deletedFolders, folderId)) return true;
  // A folder unknown here may be one that the admin keeps to herself, and its moments with it.
  if (isCoParent) return false;
  return !folders?.some(({ id }) => id === folderId);
}
