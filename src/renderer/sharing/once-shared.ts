// What goes out when a moment becomes shared. Of what happened to it while it was hidden the other parent was told nothing,
// so that is kept with the moment, and told as it is then.

import type { DocumentOp, Moment, Times } from '../../shared/document';
import { isFromCoParent } from '../../shared/ops-reducer/fold';
import { asId, asTime, type Fields } from '../../shared/ops-reducer/foreign';
import { _lcWireItem, emitListOp, emitSyncOp } from '../core/outbox';
import { saveEvents, savers, state } from '../core/state';
import { heldMoment } from './about';
import { isAllToldAnew, syncPushSoon } from './ask-for-pass';
import { asFarAsNew, isLaterHere, stampChange, timesOf } from './latest';
import { isSharedMoment, mayLeave } from './push-set';
import { HEALTH_SCOPED, isShared } from './scopes';

type Told = Extract<DocumentOp, { kind: 'event-cap' | 'event-nl' | 'event-folder' | 'photo-edit' }>;

declare module '../../shared/document/moment' {
  interface Moment {
    /** What the other parent wasn't told while it was hidden: the kinds of its changes, or `all` of it. */
    _untold?: (Told['kind'] | 'all')[];
    /** He had it before it was hidden, and what he wrote about it until he heard of that counts. */
    _wasShown?: true;
  }
}

/** The lists of those that are on their way. */
const handedOut = new WeakSet<object>();

/** The moment as it is now, in the changes that tell of it. */
const CHANGES: { readonly [K in Told['kind']]: (moment: Moment) => Told } = {
  'event-cap': ({ id, text = '' }) => ({ kind: 'event-cap', eventId: id, text }),
  'event-nl': ({ id, newsletterExclude, newsletterPublished }) => ({
    kind: 'event-nl',
    eventId: id,
    exclude: !!newsletterExclude,
    ...(newsletterPublished && { published: true }),
  }),
  'event-folder': ({ id, folderId = null, type, kidId = null, from, occasion, subject }) => ({
    kind: 'event-folder',
    eventId: id,
    folderId,
    meta: {
      ...(type && { type }),
      kidId,
      ...(from && { from }),
      ...(occasion && { occasion }),
      ...(subject && { subject }),
    },
  }),
  'photo-edit': ({ id, photo, photoEdited, photoEditedAt }) => ({
    kind: 'photo-edit',
    eventId: id,
    photo: photo!,
    editedAt: photoEditedAt!,
    ...(!photoEdited && { revert: true }),
  }),
};

/** Which field of a moment says that it was changed, by the change that tells of it. */
const CHANGED: { readonly [K in Told['kind']]: readonly string[] } = {
  'event-cap': ['text'],
  'event-nl': ['newsletterExclude', 'newsletterPublished'],
  'event-folder': ['folderId', 'type', 'kidId', 'from', 'occasion', 'subject'],
  'photo-edit': [],
};

/** All that was ever changed about a moment, as it is now. */
export function asItIsNow(moment: Moment): Told[] {
  const times = moment._at ?? {};
  const kinds = (Object.keys(CHANGES) as Told['kind'][]).filter((kind) =>
    kind === 'photo-edit' ? moment.photoEditedAt : CHANGED[kind].some((field) => times[field]),
  );
  return kinds.map((kind) => CHANGES[kind](moment));
}

/**
 * Tells of a change that was made to a moment here, now or once it is shared. Answers whether it is now. `changed`: the one
 * part that was, where the change tells of more.
 */
export function tellOfMoment(moment: Moment, kind: Told['kind'], changed = ''): boolean {
  const op = CHANGES[kind](moment);
  if (changed) op._at = writtenTimes(op, moment, changed);
  if (isShared(moment) && mayLeave(moment, 'both parents')) {
    emitSyncOp(op);
    return true;
  }
  stampChange(op);
  noteUntold(moment, kind);
  return false;
}

/** Has a moment travel whole once more, with the next pass or once it is shared. */
export function tellAgain(moment: Moment): void {
  noteUntold(moment, 'all');
}

/** What this parent's own phone did to a moment that is hidden here: the phone told nobody else. */
export function noteHiddenChange({ kind, eventId, id }: Fields): void {
  const moment = heldMoment(asId(eventId) || asId(id));
  if (!moment || mayLeave(moment, 'both parents')) return;
  if (!kind || kind === 'health-op') noteUntold(moment, 'all');
  else if (Object.hasOwn(CHANGES, asId(kind))) noteUntold(moment, kind as Told['kind']);
}

/** To call before something hides them. */
export function noteShown(moments: readonly Moment[]): void {
  for (const moment of moments) if (mayLeave(moment, 'both parents')) moment._wasShown = true;
}

export function noteShownIn(folderId: string): void {
  noteShown(state.events.filter((moment) => moment.folderId === folderId));
}

/** Whether somebody changed a hidden moment that he had before. It is judged once the moment is shown again. */
export function isOfShownBefore({ kind, eventId }: Fields): boolean {
  const moment = Object.hasOwn(CHANGES, asId(kind)) ? heldMoment(asId(eventId)) : undefined;
  if (!moment || mayLeave(moment, 'both parents')) return false;
  return !!moment._wasShown || moment._role === 'coparent';
}

/**
 * The other parent changed a moment in vain. Of a hidden one it is told once it is shared how it is here, and whoever has
 * written something later then says so. Of any other, which was filed where he may not look any more, his becomes what it is
 * here. Answers whether that has to be saved.
 */
export function noteRefusedChange(op: Fields): boolean {
  const { kind, eventId } = op;
  // A shared folder brings it again at each pass.
  const isNew = asFarAsNew(op) !== null;
  const moment = heldMoment(asId(eventId));
  if (!isNew || !moment || !Object.hasOwn(CHANGES, asId(kind))) return false;
  if (moment._untold?.includes(kind as Told['kind'])) return false;
  if (!mayLeave(moment, 'both parents')) noteUntold(moment, kind as Told['kind']);
  else {
    tellCardOf(moment, kind);
    tellOfMoment(moment, kind as Told['kind'], 'folderId');
  }
  return true;
}

/**
 * Whoever moved it took its card away, and would make another one of it. One that is here before the filing that made it goes
 * with the move back.
 */
function tellCardOf({ id, lcItemId }: Moment, kind: unknown): void {
  if (kind !== 'event-folder') return;
  const { items } = state.lettersCards;
  const card = items[lcItemId ?? `lc-${id}`];
  if (!card) return;
  if (lcItemId) return emitListOp({ domain: 'letters', op: 'item', item: _lcWireItem(card) });
  delete items[card.id];
  void savers.lettersCards();
}

/**
 * Somebody tells of a moment that was hidden there until now. What was written here since was refused then, and is told once
 * more. Answers whether that has to be saved.
 */
export function tellLaterWords(op: Fields): boolean {
  const moment = op.again ? heldMoment(asId(op.eventId)) : undefined;
  if (!moment || !isLaterHere(op) || isAllToldAnew()) return false;
  if (mayLeave(moment, 'both parents')) tellAsWritten(moment, op.kind as Told['kind']);
  else noteUntold(moment, op.kind as Told['kind']);
  syncPushSoon();
  return true;
}

/**
 * To call for a change that was taken. One that the other parent made before this computer had shown him the moment counts here,
 * and nowhere else that hears of it first.
 */
export function passOnEarly(op: Fields): void {
  const moment = Object.hasOwn(CHANGES, asId(op.kind)) ? heldMoment(asId(op.eventId)) : undefined;
  if (!moment || !isFromCoParent(op) || asTime(op.ts) >= asTime(moment._sentAt)) return;
  if (mayLeave(moment, 'both parents')) tellAsWritten(moment, op.kind as Told['kind']);
}

/** Whether there may be more to tell of a moment than what is sent of a new one. */
export function mayBeUntold({ _untold, type }: Moment): boolean {
  return !!_untold || HEALTH_SCOPED.includes(type);
}

/**
 * Queues what has changed about moments that are shared again, and answers those that have to travel whole, whatever was
 * sent before: what came from this parent's phone, and health records, which other devices delete when they turn private.
 */
export function tellWhatBecameShared(moments: readonly Moment[] = state.events): Moment[] {
  const whole: Moment[] = [];
  let isTold = false;
  for (const moment of moments) {
    // Known again after each start, and so not worth a save of its own.
    if (HEALTH_SCOPED.includes(moment.type) && !isSharedMoment(moment)) noteUntold(moment, 'all');
    const { _untold: untold } = moment;
    if (!untold || !mayLeave(moment, 'both parents')) continue;
    const changes = untold.filter((what) => what !== 'all');
    for (const kind of changes) tellAsWritten(moment, kind, 1);
    isTold ||= changes.length > 0;
    delete moment._untold;
    if (untold.length === changes.length) continue;
    moment._sentAt = Date.now();
    handedOut.add(noteUntold(moment, 'all'));
    whole.push(moment);
  }
  if (isTold) void saveEvents();
  return whole;
}

/** What was written elsewhere since is later, whenever this is told. */
function tellAsWritten(moment: Moment, kind: Told['kind'], again = 0): void {
  const op = { ...CHANGES[kind](moment), ...(again && { again }) };
  op._at = writtenTimes(op, moment);
  // Everybody has the picture that nobody edited here.
  if (op.kind === 'photo-edit' && !moment.photoEditedAt) delete op.photo;
  emitSyncOp(op, Math.max(...Object.values(op._at), (kind === 'photo-edit' && moment.photoEditedAt) || 1));
}

/** When each part of a change was written, but for what is changed with it. What was never changed is as old as the moment. */
function writtenTimes(op: Told, { addedAt }: Moment, changed = ''): Times {
  const times = Object.entries(timesOf(op as object as Fields)).filter(([place]) => place !== changed);
  return Object.fromEntries(times.map(([place, at]) => [place, at || addedAt || 1]));
}

/** To call once they are sent. What was changed meanwhile is still to be told. */
export function toldWhole(moments: readonly Moment[]): void {
  for (const moment of moments) if (handedOut.has(moment._untold ?? [])) delete moment._untold;
  if (moments.length) void saveEvents();
}

/** Another list each time, so that `toldWhole` knows the one that it was sent with. */
function noteUntold(moment: Moment, what: Told['kind'] | 'all'): object {
  return (moment._untold = [...new Set([...(moment._untold ?? []), what])]);
}
