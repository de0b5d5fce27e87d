// Puts what came with an e-mail among the family's moments, where the folder that a parent chose shows it.

import type { Moment } from '../../../shared/document';
import { uid } from '../../core/basics';
import { saveEvents, saveLetttersCards } from '../../core/state';
import { fileMomentToFolder } from '../../folders/filing';
import { _folderOnlyHomeless, filedInto } from '../../moments/moment';
import { addEvent } from '../../moments/store';

/** Where the archive keeps the folder's files; the timeline's lie with the photos of the year. */
export function categoryOf(folderId: string): string | undefined {
  return folderId === 'timeline' ? undefined : `folders/${folderId}`;
}

/**
 * The moment is among the family's before this first waits, so that whoever looks for its id meanwhile finds it. `received`:
 * it repeats what another device did.
 */
export async function putInto(
  folderId: string | null,
  fields: Partial<Moment>,
  { received = false } = {},
): Promise<Moment> {
  const moment = { id: uid(), ...fields, ...placeIn(folderId, fields) };
  if (folderId) moment.category = categoryOf(folderId);
  // Letters & Cards shows cards, not moments.
  const card = folderId === 'letters' && fileMomentToFolder(moment, folderId, { received });
  const [added] = await Promise.all([addEvent(moment, { received }), card]);
  return added;
}

/**
 * Whether all that went into the folder is on disk. Only then may an e-mail count as filed: the disk may take the small inbox
 * when it has no room for the moments.
 */
export async function isOnDisk(folderId: string): Promise<boolean> {
  const saved = await Promise.all([saveEvents(), folderId !== 'letters' || saveLetttersCards()]);
  return saved.every(Boolean);
}

/** Where it shows. */
export function placeIn(folderId: string | null, moment: Partial<Moment>): ReturnType<typeof filedInto> {
  const place = filedInto(folderId === 'timeline' ? null : folderId);
  return { ...place, folderOnly: !_folderOnlyHomeless({ ...moment, ...place }) };
}
