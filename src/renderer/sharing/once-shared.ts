// What goes out when a moment becomes shared. Of what happened to it while it was hidden the other parent was told nothing,
// so that is kept with the moment, and told as it is then.

import type { Moment } from '../../shared/document';
import { isFromCoParent } from '../../shared/ops-reducer/fold';
import { asId, asTime, type Fields } from '../../shared/ops-reducer/foreign';
import { emitListOp, emitSyncOp } from '../core/outbox';
import { saveEvents, savers, state } from '../core/state';
import { heldMoment } from './about';
import { isAllToldAnew, syncPushSoon } from './ask-for-pass';
import { asFarAsNew, isLaterHere, stampChange } from './latest';
import { changeIn, changeOf, everChanged, tellLater, type MomentChange } from './moment-changes';
import { isSharedMoment, mayLeave } from './push-set';
import { HEALTH_SCOPED, isShared } from './scopes';

/** The `_untold` lists of the moments that are on their way. */
const handedOut = new WeakSet<object>();

/**
 * Tells of a change that was made to a moment here, now or once it is shared. Answers whether it is now. `changed`: the one
 * part that was, where the change tells of more.
 */
export function tellOfMoment(moment: Moment, kind: MomentChange, changed = ''): boolean {
  const op = changeOf(moment, kind, changed);
  if (isShared(moment) && mayLeave(moment, 'both parents')) {
    emitSyncOp(op);
    return true;
  }
  stampChange(op);
  noteUntold(moment, kind);
  return false;
}

/** Has a moment travel whole once more, with the next pass or once it is shared. */
export function tellWhole(moment: Moment): void {
  noteUntold(moment, 'all');
}

/** What this parent's own phone did to a moment that is hidden here: the phone told nobody else. Answers whether it is. */
export function noteHiddenChange(op: Fields): boolean {
  const isWhole = !op.kind || op.kind === 'health-op';
  const { moment, kind = 'all' } = isWhole ? { moment: heldMoment(asId(op.id)) } : changeIn(op);
  const isHidden = !!moment && !mayLeave(moment, 'both parents');
  if (isHidden) noteUntold(moment, kind);
  return isHidden;
}

/** To call for changes that may not leave and never did: they stay in the outbox for a while only. */
export function noteHeldBack(unsent: readonly object[]): void {
  if (unsent.filter((op) => noteHiddenChange(op as Fields)).length) void saveEvents();
}

/** To call before something hides them. */
export function noteShown(moments: readonly Moment[]): void {
  for (const moment of moments) if (mayLeave(moment, 'both parents')) moment._wasShown = true;
}

export function noteShownIn(folderId: string): void {
  const shown = state.events.filter((moment) => moment.folderId === folderId && !moment._wasShown);
  noteShown(shown);
  if (shown.some(({ _wasShown }) => _wasShown)) void saveEvents();
}

/**
 * To call once a full copy went out: whoever got it was told nothing of what is hidden now, also where others have had it
 * before.
 */
export function noteLeftOut(): void {
  // What he made another computer of his may have lacked, also where it came here only once its folder was hidden.
  const mayBeKnown = ({ _wasShown, _role, type }: Moment) =>
    _wasShown || _role === 'coparent' || HEALTH_SCOPED.includes(type);
  const leftOut = state.events.filter((moment) => mayBeKnown(moment) && !mayLeave(moment, 'both parents'));
  for (const moment of leftOut)
    for (const what of ['all', ...everChanged(moment)] as const) noteUntold(moment, what);
  if (leftOut.length) void saveEvents();
}

/** Whether somebody changed a hidden moment that he had before. It is judged once the moment is shown again. */
export function isOfShownBefore(op: Fields): boolean {
  const { moment } = changeIn(op);
  if (!moment || mayLeave(moment, 'both parents')) return false;
  return !!moment._wasShown || moment._role === 'coparent';
}

/**
 * The other parent changed a moment in vain. Of a hidden one it is told once it is shared how it is here, and whoever has
 * written something later then says so. Of any other, which was filed where he may not look any more, his becomes what it is
 * here. Answers whether that has to be saved.
 */
export function noteRefusedChange(op: Fields): boolean {
  // A shared folder brings it again at each pass. Asked for every change: its time is heard of with that.
  const isNew = asFarAsNew(op) !== null;
  const { moment, kind } = changeIn(op);
  if (!isNew || !moment || moment._untold?.includes(kind)) return false;
  if (!mayLeave(moment, 'both parents')) noteUntold(moment, kind);
  else {
    if (kind === 'event-folder') tellCardOf(moment);
    tellOfMoment(moment, kind, 'folderId');
  }
  return true;
}

/**
 * Whoever moved it took its card away, and would make another one of it. One that is here before the filing that made it goes
 * with the move back.
 */
function tellCardOf({ id, lcItemId }: Moment): void {
  const { items } = state.lettersCards;
  const card = items[lcItemId ?? `lc-${id}`];
  if (!card) return;
  if (lcItemId) return emitListOp({ domain: 'letters', op: 'item', item: card });
  delete items[card.id];
  void savers.lettersCards();
}

/**
 * Somebody tells of a moment that was hidden there until now. What was written here since was refused then, and is told once
 * more. Answers whether that has to be saved.
 */
export function tellLaterWords(op: Fields): boolean {
  const { moment, kind } = changeIn(op);
  // It says nothing of this while it isn't so.
  const isLacked = kind === 'event-nl' && !op.published && !!moment?.newsletterPublished;
  if (!moment || !op.again || !(isLacked || isLaterHere(op)) || isAllToldAnew()) return false;
  if (mayLeave(moment, 'both parents')) tellLater(moment, kind);
  else noteUntold(moment, kind);
  syncPushSoon();
  return true;
}

/**
 * To call for a change that was taken. One that the other parent made before this computer had shown him the moment counts here,
 * and nowhere else that hears of it first. And one that nobody sent was kept here of a health record that was deleted: whoever
 * brings that back may have been off when others heard of it.
 */
export function passOnEarly(op: Fields): void {
  const { moment, kind } = changeIn(op);
  const isEarly = isFromCoParent(op) && asTime(op.ts) < asTime(moment?._sentAt);
  const isKept = op._role === undefined;
  if (moment && (isEarly || isKept) && mayLeave(moment, 'both parents')) tellLater(moment, kind);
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
    for (const kind of changes) tellLater(moment, kind, 1);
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

/** To call once they are sent. What was changed meanwhile is still to be told. */
export function toldWhole(moments: readonly Moment[]): void {
  for (const moment of moments) if (handedOut.has(moment._untold ?? [])) delete moment._untold;
  if (moments.length) void saveEvents();
}

/** Another list each time, so that `toldWhole` knows the one that it was sent with. */
function noteUntold(moment: Moment, what: MomentChange | 'all'): object {
  return (moment._untold = [...new Set([...(moment._untold ?? []), what])]);
}
