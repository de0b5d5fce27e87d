// Moments that arrive, change and go. Deletes overtake their moments and moments are delivered again, so whatever
// the order is, the same ones must be left.

import type { FilingMeta } from '../document';
import { append, find, remove } from './by-id';
import { keepInBin } from './bin';
import { applyFilingMeta } from './filing';
import { isFromCoParent, isFromOtherParent, isInsideLock, isMadeByCoParent, type Fold } from './fold';
import {
  asId,
  asText,
  asTime,
  ensureList,
  ensureMap,
  isRecord,
  listIn,
  mapIn,
  own,
  put,
  type Fields,
} from './foreign';
import { enter } from './times';

const DELETED_MOMENTS_CAP = 400;
const PENDING_DELETES_CAP = 200;

export function isMedia(moment: { photo?: unknown; video?: unknown }): boolean {
  return Boolean(moment.photo || moment.video);
}

/** When the moment entered the family's archive. One that doesn't tell counts as the oldest possible. */
export function addedAt(moment: { addedAt?: unknown; created_ts?: unknown; ts?: unknown }): number {
  return asTime(moment.addedAt) || dateOf(moment.created_ts) || dateOf(moment.ts);
}

function dateOf(value: unknown): number {
  return typeof value === 'string' ? Date.parse(value) || 0 : asTime(value);
}

export function deleteMoment(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const now = fold.now();
  const victim = find(listIn(state, 'events'), id);
  if (isFromCoParent(op)) {
    if (!victim) {
      // Whether he may is only known once the moment is here.
      const pending = ensureMap(ensureMap(state, 'config'), '_pendingCpDeletes');
      enter(pending, id, now, { now, cap: PENDING_DELETES_CAP });
      fold.effect({ persist: 'config' });
      return true;
    }
    if (!mayCoParentDelete(victim, fold)) {
      fold.effect({ deleteBlocked: id });
      return false;
    }
  }

  const deleted = ensureMap(ensureMap(state, 'config'), 'deletedMoments');
  enter(deleted, id, now, { now, cap: DELETED_MOMENTS_CAP });
  fold.effect({ persist: 'config' });
  if (!victim) return true;
  if (!isFromCoParent(op) && !op.noBin) keepInBin(state, fold, id, { kind: 'moment', ev: victim });
  remove(listIn(state, 'events'), id);
  fold.effect({ persist: 'events' }, { render: 'timeline' });
  return true;
}

/** Only what he added himself, and photos and videos only for a while. */
function mayCoParentDelete(moment: Fields, fold: Fold): boolean {
  return isMadeByCoParent(moment) && (!isMedia(moment) || isInsideLock(addedAt(moment), fold));
}

/** A moment travels as itself: this one is new, or delivered again. */
export function addMoment(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const events = ensureList(state, 'events');
  const held = find(events, id);
  if (held) return attachMedia(held, op, fold);

  const config = mapIn(state, 'config');
  if (Object.hasOwn(mapIn(config, 'deletedMoments'), id)) return false;
  if (isDeletedInAdvance(config, op, fold, id)) return false;

  const moment = { ...op };
  if (op._videoRef && !op.video) moment._videoPending = true;
  append(events, moment);
  fold.effect({ persist: 'events' }, { render: 'timeline' });
  if (op.source !== 'import') {
    if (isFromOtherParent(op, fold.myRole)) fold.effect({ notify: { type: 'moment' } });
    else if (op._role) fold.effect({ notify: { type: 'own' } });
  }
  fileAsAskedBefore(config, moment, fold, id);
  return true;
}

/** A moment that came without its media gets them from a later delivery; media that are there stay. */
function attachMedia(held: Fields, op: Fields, fold: Fold): boolean {
  if (isMedia(held) || !isMedia(op)) return false;
  if (op.photo) held.photo = op.photo;
  else held.video = op.video;
  held.updatedAt = fold.now();
  fold.effect({ persist: 'events' }, { render: 'timeline' });
  return true;
}

/** Judges a co-parent's delete that was here before its moment. */
function isDeletedInAdvance(config: Fields, op: Fields, fold: Fold, id: string): boolean {
  const pending = mapIn(config, '_pendingCpDeletes');
  if (!Object.hasOwn(pending, id)) return false;
  delete pending[id];
  fold.effect({ persist: 'config' });
  if (!mayCoParentDelete(op, fold)) {
    fold.effect({ deleteBlocked: id });
    return false;
  }
  put(ensureMap(config, 'deletedMoments'), id, fold.now());
  fold.effect({ persist: 'config' });
  return true;
}

function fileAsAskedBefore(config: Fields, moment: Fields, fold: Fold, id: string): void {
  const pending = mapIn(config, '_pendingFolderFiles');
  const filing = own(pending, id);
  if (!isRecord(filing)) return;
  const meta = isRecord(filing.meta) ? filing.meta : null;
  applyFilingMeta(moment, meta);
  delete pending[id];
  fold.effect(
    { fileMoment: { eventId: id, folderId: asId(filing.folderId) || null, meta: meta as FilingMeta | null } },
    { persist: 'config' },
  );
}

export function captionOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  return change(state, fold, id, { text: asText(op.text) });
}

export function momentNewsletterOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const { exclude, published } = op;
  if (!published) return change(state, fold, id, { newsletterExclude: Boolean(exclude) });
  const isHere = change(state, fold, id, {
    newsletterPublished: true,
    ...(exclude !== undefined && { newsletterExclude: Boolean(exclude) }),
  });
  const config = ensureMap(state, 'config');
  const sentAt = Math.min(asTime(op.ts) || fold.now(), fold.now());
  if (isHere && sentAt > asTime(config.lastNewsletterAt)) {
    config.lastNewsletterAt = sentAt;
    fold.effect({ persist: 'config' });
  }
  return isHere;
}

function change(state: Fields, fold: Fold, id: string, fields: Fields): boolean {
  const moment = find(listIn(state, 'events'), id);
  if (!moment) return false;
  Object.assign(moment, fields, { updatedAt: fold.now() });
  fold.effect({ persist: 'events' }, { render: 'timeline' });
  return true;
}
