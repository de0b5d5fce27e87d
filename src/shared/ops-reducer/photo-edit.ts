// Edited pictures, and the way back to the unedited one.

import type { PhotoField } from '../document';
import { find } from './by-id';
import type { Fold } from './fold';
import { asTime, listIn, type Fields } from './foreign';
import { folderIsAdminOnly } from './visibility';

export function photoEditOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const moment = find(listIn(state, 'events'), id);
  if (!moment) return false;
  const changed = op.revertReq ? serveRevertRequest(state, moment, op, fold, id) : takeEdit(moment, op, fold);
  if (changed) fold.effect({ mediaRefresh: id }, { persist: 'events' }, { render: 'timeline' });
  return changed;
}

/** The phone that asks doesn't hold the unedited picture; whoever does restores it and sends it to everybody. */
function serveRevertRequest(state: Fields, moment: Fields, op: Fields, fold: Fold, id: string): boolean {
  if (!moment.origPhoto || asTime(op.editedAt) < asTime(moment.photoEditedAt)) return false;
  const now = fold.now();
  const photo = moment.origPhoto;
  Object.assign(moment, { photo, photoEdited: false, photoEditedAt: now, updatedAt: now });
  delete moment.origPhoto;
  const isShared = !moment.scope || moment.scope === 'shared';
  if (isShared && !folderIsAdminOnly(state, moment.folderId)) {
    fold.effect({
      broadcast: { kind: 'photo-edit', eventId: id, photo: photo as PhotoField, editedAt: now, revert: true },
    });
  }
  return true;
}

function takeEdit(moment: Fields, op: Fields, fold: Fold): boolean {
  const editedAt = asTime(op.editedAt);
  if (!op.photo || editedAt <= asTime(moment.photoEditedAt)) return false;
  if (op.revert) delete moment.origPhoto;
  else moment.origPhoto ||= moment.photo;
  Object.assign(moment, {
    photo: op.photo,
    photoEdited: !op.revert,
    photoEditedAt: editedAt || fold.now(),
    updatedAt: fold.now(),
  });
  return true;
}
