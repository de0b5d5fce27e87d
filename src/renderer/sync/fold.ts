// Folds one op of another device into the family document, by the rules that all devices share, and does for it what only
// this computer can do.

import type { CalendarOp, Effect, Moment } from '../../shared/document';
import { applyOp } from '../../shared/ops-reducer';
import { isFromCoParent, isFromOtherParent } from '../../shared/ops-reducer/fold';
import { asId, type Fields } from '../../shared/ops-reducer/foreign';
import { attempt, uid } from '../core/basics';
import { call } from '../core/hooks';
import { emitSyncOp } from '../core/outbox';
import { state } from '../core/state';
import { _setFolderReach } from '../folders/actions';
import { fileMomentToFolder, hasCard } from '../folders/filing';
import { isPrivateLetter, withOwnPhoto } from '../letters/received';
import { MEDIA_LOCK_MS } from '../moments/delete';
import { momentById } from '../moments/store';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { _folderIsLocalOnly } from '../sharing/folders';
import { deletedBy, noteGone } from '../sharing/gone';
import { _momentOpMayTravel } from '../sharing/push-set';
import type { Arrivals } from './arrivals';
import { isKnownToCalendar, writeCalendarOp } from './calendar-writes';
import { doomedBy, forgetMedia } from './deletions';
import { changesOf, waitsForMoment } from './early-changes';
import { isPrivateList, sendKeptList } from './kept-lists';
import { isOutdated, noteChange, noteOwnChanges } from './latest-writer';
import { doNewsletterWork } from './newsletter-work';
import { toSave } from './unsaved';

type Payload<Key extends string> = Extract<Effect, { [K in Key]: unknown }>[Key];

/** `silent`: it tells of the past, and is no news. */
export async function foldOp(op: Fields, arrivals: Arrivals, { silent = false } = {}): Promise<void> {
  noteOwnChanges(state.listOps);
  if (isOutdated(op)) {
    sendKeptList(op);
    return dropStrayCard(op, arrivals);
  }
  if (waitsForMoment(op) || isPrivateList(op) || isPrivateLetter(op)) return;
  if (op.kind === 'folder-reach-op' && asId(op.folderId)) return setReach(op, arrivals);
  const event = op.kind === 'calendar' && asId(op.id) ? (op as Fields & CalendarOp) : null;
  if (event && isKnownToCalendar(event)) return;

  const doomed = op.kind === 'event-del' ? doomedBy(op) : null;
  const { myRole, news } = arrivals;
  const told = op.kind === 'list-op' ? withOwnPhoto(op) : op;
  const { changed, effects } = applyOp(state, told, {
    now: Date.now,
    uid,
    myRole,
    mediaLockMs: MEDIA_LOCK_MS,
  });
  // What was refused counts for nothing; the deletion of a list item counts before its item is here.
  if (changed || op.kind === 'list-op') {
    noteChange(op);
    noteDeletion(op);
  }
  // A co-parent's deletion of what isn't here yet is only judged when it arrives.
  if (changed && doomed && (doomed.held || !isFromCoParent(op))) forgetMedia(doomed);
  if (changed && op.kind === 'email-triage-op') arrivals.triage = true;
  for (const effect of effects)
    await attempt('What a change asks for', () => carryOut(effect, op, arrivals, silent));
  if (changed && !op.kind)
    for (const early of changesOf(asId(op.id))) await foldOp(early, arrivals, { silent });

  // A deletion of what isn't here is kept too: the event may still be on its way.
  if (!event || !(changed || event._deleted)) return;
  const isShown = await writeCalendarOp(event);
  if (!isShown && !silent && isFromOtherParent(op, myRole)) news.cal = Math.max(0, news.cal - 1);
}

/**
 * A moment that was filed as a card elsewhere, and later into another folder here: the card came as a change of its own,
 * and nothing else takes it away again.
 */
async function dropStrayCard({ kind, eventId }: Fields, arrivals: Arrivals): Promise<void> {
  const moment = kind === 'event-folder' ? momentById(asId(eventId)) : undefined;
  if (!moment || moment.folderId === 'letters' || !hasCard(moment)) return;
  noteStore('lists', arrivals);
  noteStore('events', arrivals);
  await fileMomentToFolder(moment, moment.folderId, { received: true });
}

function noteDeletion(op: Fields): void {
  const id = deletedBy(op);
  if (!id) return;
  noteGone(id);
  toSave('config');
}

function setReach(op: Fields, arrivals: Arrivals): void {
  const folderId = asId(op.folderId);
  const toLocal = op.reach === 'local';
  noteChange(op);
  if (toLocal === _folderIsLocalOnly(folderId)) return;
  _setFolderReach(folderId, toLocal ? 'local' : 'cloud', { emit: false });
  arrivals.settings = true;
  toSave('config');
  call('mediaReachChanged');
}

async function carryOut(effect: Effect, op: Fields, arrivals: Arrivals, silent: boolean): Promise<void> {
  if ('persist' in effect) noteStore(effect.persist, arrivals);
  else if ('notify' in effect && !silent) noteNews(effect.notify, arrivals);
  else if ('folderTab' in effect) call('addFolderTab', effect.folderTab);
  else if ('folderRemoved' in effect) call('folderRemoved', effect.folderRemoved);
  else if ('calEventDelete' in effect) await deleteLinkedEvent(effect.calEventDelete, arrivals);
  else if ('deleteBlocked' in effect)
    console.warn('The other parent may not delete this:', effect.deleteBlocked);
  else if ('fileMoment' in effect) await fileMoment(effect.fileMoment);
  else if ('mediaRefresh' in effect) arrivals.edited.add(effect.mediaRefresh);
  else if ('broadcast' in effect) passOn(effect.broadcast);
  else if ('newsletter' in effect) await doNewsletterWork(effect.newsletter, op, arrivals);
  else if ('mediaReq' in effect) noteRequest(effect.mediaReq, arrivals);
  else if ('thumbReq' in effect)
    void attempt('Requested thumbnails', () => call('publishRequestedThumbs', effect.thumbReq));
  else if ('fileEmail' in effect) await call('applyFileEmailOp', effect.fileEmail);
}

function noteStore(store: Payload<'persist'>, arrivals: Arrivals): void {
  if (store === 'calendar') {
    arrivals.calendar++;
  } else if (store === 'lists') {
    arrivals.lists++;
    toSave('lists', 'lettersCards', 'memory');
  } else if (store === 'events' || store === 'newsletters') {
    arrivals[store] = true;
    toSave(store);
  } else {
    arrivals.settings = true;
    toSave('family', 'people', 'config');
  }
}

function noteNews({ type, text }: Payload<'notify'>, { news }: Arrivals): void {
  if (type === 'todoDone') news.todoDone.push(text || 'a to-do');
  else if (type === 'moment') news.moments++;
  else news[type]++;
}

/** A to-do was ticked off or deleted elsewhere, and its date with it. */
async function deleteLinkedEvent(id: string, arrivals: Arrivals): Promise<void> {
  arrivals.calendar++;
  await writeCalendarOp({ kind: 'calendar', id, _deleted: true, updatedAt: Date.now() });
}

async function fileMoment({ eventId, folderId }: Payload<'fileMoment'>): Promise<void> {
  const moment = state.events.find(({ id }) => id === eventId);
  if (!moment) return;
  if (!(await fileMomentToFolder(moment, folderId, { received: true }))) toSave('lettersCards');
}

function passOn(op: Payload<'broadcast'>): void {
  const { eventId } = op as { eventId?: string };
  const moment: Moment | undefined = state.events.find(({ id }) => id === eventId);
  if (!_momentOpMayTravel(moment)) return;
  emitSyncOp(op);
  syncPushSoon();
}

/** A phone wants a full-size picture that only this computer has. */
function noteRequest(id: string, arrivals: Arrivals): void {
  const requests = (state.config.mediaRequests ??= {});
  if (Object.hasOwn(requests, id)) return;
  requests[id] = Date.now();
  arrivals.settings = true;
  toSave('config');
}
