// Moments that come back after the timeline was damaged take up the files that they had, if these are still on this computer.
// What others have of them is often smaller.

import type { Moment } from '../../../shared/document';
import { FILES, filesIn } from '../../../shared/document/files';
import { asId, asTime, type Fields } from '../../../shared/ops-reducer/foreign';
import { letGo } from '../../core/records/loose-files';
import { toSave } from '../../core/records/to-save';
import { heldMoment } from '../../sharing/about';

/** The moments among these changes that aren't here yet. To be asked before they are folded. */
export function newMoments(ops: readonly Fields[]): string[] {
  const ids = ops.flatMap(({ kind, id }) => (!kind || kind === 'health-op' ? asId(id) || [] : []));
  return ids.filter((id) => !heldMoment(id));
}

/** To call once they are folded, and before they are saved. */
export async function takeUpFormerFiles(ids: string[]): Promise<void> {
  if (!ids.length) return;
  for (const [id, former] of await kinhaven.media.formerFiles(ids)) {
    const moment = heldMoment(id);
    // Another device has edited the picture since, or taken it out.
    if (!moment || asTime(moment.photoEditedAt) !== former.photoEditedAt || isTakenOut(moment, former))
      continue;
    const came = filesIn(FILES.moment, moment);
    const { photoEdited, photoEditedAt: _same, ...files } = former;
    Object.assign(moment, files, photoEdited && { photoEdited });
    if (files.video) delete moment._videoPending;
    const kept = new Set(filesIn(FILES.moment, moment));
    const copies = came.filter((path) => !kept.has(path));
    if (copies.length) void letGo(copies);
    toSave('events');
  }
}

/** Only a health record can lose its picture and stay; null is one that was too large to come along. */
function isTakenOut({ type, photo }: Moment, former: Pick<Moment, 'photo'>): boolean {
  return type === 'health-record' && !!former.photo && !photo && photo !== null;
}
