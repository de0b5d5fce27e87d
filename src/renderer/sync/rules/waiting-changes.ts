// Changes that overtook what they are about, because its delivery broke off and comes again. They wait here for it, on disk
// like everything that the relay no longer keeps, and are judged when it is here. So do changes of what is hidden, until it is
// shown again, and those that only a later version knows.

import type { SyncOp } from '../../../shared/document';
import { find } from '../../../shared/ops-reducer/by-id';
import { isFromCoParent } from '../../../shared/ops-reducer/fold';
import { asId, asTime, mapIn, own, type Fields } from '../../../shared/ops-reducer/foreign';
import { state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import { heldMoment, isOfFullCopy } from '../../sharing/about';
import { folderById, isMakerKnown } from '../../sharing/folders';
import { deletedBy, goneAt } from '../../sharing/gone';
import { isOfLaterVersion, kindOf } from '../../sharing/kinds';
import { isOfShownBefore } from '../../sharing/once-shared';

/** What some of them are about will never come. */
const MOST = 2000;
/** Characters of those that wait for an update. That may never come either, and the settings are saved whole each time. */
const ROOM = 2_000_000;

export function letWait(op: Fields): void {
  const waiting = (state.config._earlyChanges ?? []) as object[] as Fields[];
  const isOp = ({ id, ts, updatedAt }: Fields) => id === op.id && ts === op.ts && updatedAt === op.updatedAt;
  if (waiting.some(isOp)) return;
  const kept = isOfLaterVersion(op) ? { ...op, isOfLater: JSON.stringify(op).length } : op;
  state.config._earlyChanges = latestOf([...waiting, kept]) as object[] as SyncOp[];
  toSave('config');
}

/** What waits for an update takes the place of nothing that this version needs. */
function latestOf(waiting: Fields[]): Fields[] {
  let [left, room] = [MOST, ROOM];
  const hasPlace = ({ isOfLater: length }: Fields): boolean => {
    if (!length) return left-- > 0;
    const fits = Number(length) <= room;
    if (fits) room -= Number(length);
    return fits;
  };
  return waiting.toReversed().filter(hasPlace).toReversed();
}

/** Whether the other parent changed a moment that he hadn't been shown, and knew by its name alone. */
export function isPresumed(early: Fields, moment: Fields): boolean {
  // He had it before it was hidden for a while.
  if ((moment._wasShown && !isFromCoParent(moment)) || early.kind === 'health-op') return false;
  return isFromCoParent(early) && asTime(early.ts) < asTime(moment._sentAt);
}

/**
 * What waited for the moment, folder, child or contact that came with this op, in the order of its arrival; and what was
 * changed here about a moment that was deleted elsewhere and comes back.
 */
export function changesOf(op: Fields): Fields[] {
  const isMoment = !op.kind || (op.kind === 'health-op' && !deletedBy(op));
  const id =
    isMoment || op.kind === 'calendar' ? asId(op.id) : idWithin(op) || addressOf(mapIn(op, 'person'));
  if (!id) return [];
  const isOfIt = (each: Fields) => subjectOf(each) === id;
  const found = takeOut(isOfIt);
  const own = state.listOps as object[] as Fields[];
  if (!isMoment) return found;
  // The shared rules judge the other parent's deletion once a moment arrives, but for one that a phone writes.
  const ts = asTime((state.config._pendingCpDeletes ?? {})[id]);
  const deletion = { kind: 'event-del', id: `gone-${id}`, eventId: id, ts, _role: 'coparent' };
  const changes = own.filter((each) => kindOf(each)?.waits && isOfIt(each));
  return [...found, ...changes, ...(op.kind && ts ? [deletion] : [])];
}

/** Whether a change overtook what it is about. */
export function isEarly(op: Fields): boolean {
  const { kind } = op;
  // The shared rules would make an empty moment of it, or nothing.
  if (isOfLaterVersion(op)) return true;
  const { config } = state;
  const id = subjectOf(op);
  // Only who made a folder may delete it, and that shows once it is here.
  if (kind === 'folder-op' && deletedBy(op) && isFromCoParent(op))
    return !isMakerKnown(folderById(id)) && !Object.hasOwn(config.deletedFolders ?? {}, id);
  // One that is turned on makes a contact where there is none. A full copy tells of one that somebody may have deleted since.
  if (kind === 'people-nl-op')
    return (!op.subscribed || isOfFullCopy(op)) && !state.people.some((person) => addressOf(person) === id);
  if (kind === 'family-op') {
    const { _deleted, name, dob } = mapIn(op, 'child');
    if (_deleted || state.family.some((child) => child.id === id)) return false;
    // One that was deleted here and changed elsewhere comes back whole, once that device hears of the deletion.
    return name === undefined || (dob === undefined && goneAt(id) > 0);
  }
  // What a phone wrote into a health record before it hid that comes back with it.
  const isHidden = kind === 'health-op' && !deletedBy(op) && asTime(op.updatedAt) <= goneAt(id);
  if (!id || !(isHidden || kindOf(op)?.waits)) return false;
  // A health record that a phone shares again comes back, whoever has deleted it meanwhile.
  const deletedAt = asTime(own(config.deletedMoments ?? {}, id));
  const isGone = deletedAt > 0 && asTime(op.ts) <= (goneAt(id) || deletedAt);
  return !heldMoment(id) && !isGone;
}

/**
 * Whether a change of what is hidden here waits until it is shown: whatever its sender wrote of a moment that he had, of a
 * folder or of a date. Another computer of this parent may have shown or deleted that before, and says so later.
 */
export function outlastsHiding(op: Fields): boolean {
  const isOfFolder = op.kind === 'folder-op' && !mapIn(op, 'folder')._deleted;
  // The others keep their copy of a letter, and a phone doesn't tell again what it wrote on a list.
  const isOnList = op.kind === 'list-op' && op.op === 'item';
  return isOnList || isOfFolder || op.kind === 'calendar' || isOfShownBefore(op);
}

/** What waited for moments, dates and folders that are shown again, or for the version that knows them. */
export function changesOfShown(): Fields[] {
  const isShown = (op: Fields): boolean => {
    if (op.isOfLater) return !isOfLaterVersion(op);
    if (op.kind === 'list-op') return !kindOf(op)!.about(op).isHidden;
    if (heldMoment(asId(op.eventId))) return !isOfShownBefore(op);
    const isHere =
      op.kind === 'calendar' ? find(state.calendar.events, asId(op.id)) : folderById(idWithin(op));
    return !!isHere && outlastsHiding(op) && !kindOf(op)!.about(op).isHidden;
  };
  return takeOut(isShown).map(({ isOfLater: _isOfLater, ...op }) => op);
}

/** Those of the waiting changes that are to be judged anew. */
function takeOut(isWanted: (op: Fields) => boolean): Fields[] {
  const waiting = (state.config._earlyChanges ?? []) as object[] as Fields[];
  const found = waiting.filter(isWanted);
  if (!found.length) return [];
  state.config._earlyChanges = waiting.filter((each) => !found.includes(each)) as object[] as SyncOp[];
  toSave('config');
  return found;
}

function subjectOf(op: Fields): string {
  if (op.kind === 'calendar' || op.kind === 'health-op') return asId(op.id);
  return asId(op.eventId) || idWithin(op) || addressOf(op);
}

function idWithin(op: Fields): string {
  return asId(mapIn(op, 'folder').id) || asId(mapIn(op, 'child').id);
}

function addressOf({ email }: object & { email?: unknown }): string {
  return asId(email).toLowerCase();
}
