// Whether the sender of a change may make it. The shared rules let the other parent change whatever he can name; here he
// can't touch what is kept from him. A record that isn't here yet hides nothing: he may be the one who made it.

import { isFromCoParent } from '../../shared/ops-reducer/fold';
import { asId, asTime, isRecord, listIn, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { heldMoment, isHiddenMoment, isOfFullCopy } from './about';
import { aboutList, heldInList, listOf } from './about-lists';
import { _folderIsLocalOnly, isKeptToAdmin, shutSince } from './folders';
import { isDeletion, kindOf } from './kinds';
import { shutAt } from './list-marks';
import { HEALTH_SCOPED } from './scopes';

/** As much of the change as its sender may make; null for nothing. */
export function asAllowed(received: Fields, myRole: string): Fields | null {
  const { _made: maker, ...sent } = received;
  const op = maker && isOnlyHidden(sent, myRole) ? null : allowed(sent, myRole);
  // A full copy says whose each moment is. The co-parent's makes none his own.
  const isKnown = maker === 'admin' || (maker === 'coparent' && !isFromCoParent(sent));
  return op && !op.kind && isKnown ? { ...op, _role: maker } : op;
}

function allowed(received: Fields, myRole: string): Fields | null {
  // What its sender still has to tell others is no concern of this computer's.
  const { _untold, _wasShown, _sentAt, isLate: _isLate, isMerged: _isMerged, ...given } = received;
  let op: Fields = given;
  // A private list or letter is this computer's own: whoever changes it does so in an old copy.
  if (op.kind === 'list-op' && kindOf(op)!.about(op).isHidden) return isFromBefore(op) ? asPrivate(op) : null;
  if (!isFromCoParent(op)) return myRole === 'coparent' && isHisOwn(op) ? null : op;
  // Who sees a folder is the admin's to say, on every device.
  if (op.kind === 'folder-vis-op') return null;
  const { folder } = op;
  if (op.kind === 'folder-op' && isRecord(folder) && !folder._deleted) {
    const { visibility: _visibility, ...named } = folder;
    op = { ...op, folder: named };
  }
  if (myRole !== 'admin') return op;
  if (kindOf(op)?.about(op).isHidden) return isOfHisOwn(op) ? op : null;
  switch (op.kind) {
    case 'health-op':
      // By the shared rules it would turn any moment into a record, or delete what only she may delete.
      return isOrdinary(op.id) ? null : op;
    case 'event-folder':
      return mayFile(op) ? op : null;
    case 'thumb-req':
      return { ...op, ids: listIn(op, 'ids').filter((id) => !isHidden(id)) };
    case 'newsletter-op': {
      // The issue is laid out anew with the full-size pictures of its moments.
      const { newsletter } = op;
      if (!isRecord(newsletter)) return op;
      const items = listIn(newsletter, 'items').filter((item) => !isHidden(mapIn({ item }, 'item').eventId));
      return { ...op, newsletter: { ...newsletter, items } };
    }
    default:
      return op;
  }
}

/**
 * What was put on a list before it was made private is on it all the same. A note or letter goes on here, whoever had deleted it, and
 * so does what others lost with the list.
 */
function isFromBefore(op: Fields): boolean {
  const isDeleted = op.op === 'del' && !op.withList && !['notes', 'letters'].includes(asId(op.domain));
  const { at } = aboutList(op);
  const since = shutAt(asId(listOf(op)?.id));
  // A full copy tells what others lost with the list as deleted with it.
  return (op.op === 'item' && at <= since) || (isDeleted && at < since);
}

/** Whoever changed a note or letter before knew it as a shared one. */
function asPrivate(op: Fields): Fields {
  const { scope } = (op.op === 'item' && heldInList(op)) || {};
  return scope ? { ...op, item: { ...mapIn(op, 'item'), scope } } : op;
}

/** On his computer: what he has made private, and what the admin says of him in a full copy. */
function isHisOwn(op: Fields): boolean {
  // She keeps a child's health to herself; his doses must reach her all the same.
  if (op.kind === 'health-share-op') return isOfFullCopy(op) && op.scope !== 'shared';
  if (op.kind === 'calendar') return !!kindOf(op)!.about(op).isHidden;
  const moment = heldMoment(asId(op.eventId) || asId(op.targetId) || asId(op.id));
  return !!moment && HEALTH_SCOPED.includes(moment.type) && moment.scope !== 'shared';
}

/**
 * What never leaves this computer would by being filed elsewhere, and what he sees would vanish from him. Of a moment that
 * isn't here yet it is asked once it is.
 */
function mayFile(op: Fields): boolean {
  const moment = heldMoment(asId(op.eventId));
  return !moment || !(isKeptFrom(op) || _folderIsLocalOnly(moment.folderId));
}

/** What he filed there before she hid the folder is in it. */
function isKeptFrom(op: Fields): boolean {
  const folderId = asId(op.folderId);
  if (!isKeptToAdmin(folderId)) return false;
  const filedAt = asTime(mapIn(op, '_at').folderId) || asTime(op.ts);
  return !filedAt || filedAt >= shutSince(folderId);
}

/** What he added is his to delete, wherever it lies by now. */
function isOfHisOwn({ kind, eventId, targetId }: Fields): boolean {
  return kind === 'event-del' && heldMoment(asId(eventId) || asId(targetId))?._role === 'coparent';
}

/**
 * Of a health record that her phone deleted, or made private, while her computer was off for more than a month only a full copy
 * tells. His isn't enough to delete what is hers, and that of another computer of hers says when it has the record still.
 */
function isOnlyHidden(op: Fields, myRole: string): boolean {
  const record = heldMoment(asId(op.id));
  const isHers = myRole === 'admin' && !!record && record._role !== 'coparent';
  const isSaid = isFromCoParent(op) || op.scope === 'private';
  return isHers && isSaid && op.kind === 'health-op' && isDeletion(op);
}

function isOrdinary(id: unknown): boolean {
  const moment = heldMoment(asId(id));
  return !!moment && !HEALTH_SCOPED.includes(moment.type);
}

function isHidden(id: unknown): boolean {
  const moment = heldMoment(asId(id));
  return !!moment && isHiddenMoment(moment);
}
