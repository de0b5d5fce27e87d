// What a change is about, and what this computer knows of that: when it changed last, when it was deleted, and whether it
// is kept from the other parent.

import type { CalendarEvent, Moment, Times } from '../../shared/document';
import { find } from '../../shared/ops-reducer/by-id';
import { isFromCoParent } from '../../shared/ops-reducer/fold';
import { asId, asText, asTime, isRecord, mapIn, own, type Fields } from '../../shared/ops-reducer/foreign';
import { inSlices } from '../core/breath';
import { state } from '../core/state';
import { isKeptToAdmin } from './folders';
import { goneAt } from './gone';
import { isSharedEvent, isSharedMoment } from './push-set';
import { _healthDefaultScope, HEALTH_SCOPED } from './scopes';

/** A record that remembers when each of its fields changed, since each has a latest writer of its own. */
export interface Timed {
  _at?: Times;
}

export interface About {
  /** When the change was made. Infinity when it doesn't say: then it counts as made on its arrival. */
  at: number;
  deletedAt?: number;
  /** When the record changed as a whole. */
  changedAt?: number;
  /** Keeps the times of its fields; absent while it isn't here. */
  home?: Timed | undefined;
  /** Tells its times from those of others that share the home. */
  id?: string;
  /** It is here, and the other parent may not see it. */
  isHidden?: boolean;
}

/** A full copy tells how things are; nobody changed them with it. */
export function isOfFullCopy(op: Fields): boolean {
  return asId(op.id).startsWith('seed-');
}

/** The first time that is given. A full copy that knows none tells of something old. */
export function timeIn(op: Fields, ...given: unknown[]): number {
  return given.map(asTime).find(Boolean) ?? (isOfFullCopy(op) ? 0 : Infinity);
}

/** Whether a change of a picture tells when it was taken, and nothing of the picture. */
export function bringsDay({ kind, takenAt }: Fields): boolean {
  return kind === 'photo-edit' && takenAt !== undefined;
}

export function aboutNothing(op: Fields): About {
  return { at: timeIn(op, op.ts, op.updatedAt) };
}

export function aboutMoment(op: Fields): About {
  const known = momentBy(asId(op.eventId) || asId(op.targetId));
  // A phone writes a health record as a whole, but for its photo.
  const writtenAt = op.kind === 'photo-edit' ? 0 : asTime(known.home?._healthUpdatedAt);
  const sharedAt = op.kind === 'event-del' ? saidWhoSees({ ...known.home }) : 0;
  // One that a phone has deleted may only be private, and comes back with all that was ever written about it. Whoever deletes it
  // for good has the last word.
  const isBack = op.kind === 'event-del' || !!known.home;
  const deletedAt = isBack && !known.finalAt ? 0 : known.deletedAt;
  return { ...known, deletedAt, at: timeIn(op, op.ts), changedAt: Math.max(writtenAt, sharedAt) };
}

/** A moment travels as itself. */
export function aboutNewMoment(op: Fields): About {
  const id = asId(op.id);
  const known = momentBy(id);
  const isRecord = HEALTH_SCOPED.includes(asText(op.type));
  const changes = isRecord ? [recordChangedAt(op)] : Object.values(mapIn(op, '_at')).map(asTime);
  const at = timeIn(op, Math.max(asTime(op.addedAt), ...changes));
  return { ...known, at, deletedAt: outlastsDeletion(op) ? 0 : known.deletedAt };
}

function momentBy(id: string) {
  const home = heldMoment(id);
  const finalAt = asTime(own(state.config.deletedMoments ?? {}, id));
  const deletedAt = goneAt(id) || finalAt;
  return { deletedAt, finalAt, home, isHidden: !!home && isHiddenMoment(home) };
}

export function heldMoment(id: string): Moment | undefined {
  return find(state.events, id) as Moment | undefined;
}

/**
 * The moments that `isWanted` picks, looked at in slices: those that are here once all of them have been looked at. Whether they
 * may leave is asked after that.
 */
export async function pickMoments(isWanted: (moment: Moment) => boolean): Promise<Moment[]> {
  const pick = (moment: Moment) => (isWanted(moment) ? moment.id : []);
  const last = state.events.at(-1);
  const found = await inSlices(state.events, pick);
  const added = last ? state.events.slice(state.events.lastIndexOf(last) + 1) : state.events;
  return [...new Set([...found, ...added.flatMap(pick)])].flatMap((id) => heldMoment(id) ?? []);
}

export function isHiddenMoment(moment: Moment): boolean {
  return (!!moment.folderId && isKeptToAdmin(moment.folderId)) || !isSharedMoment(moment);
}

/**
 * Whether a health record outlasts its deletion here: somebody has shared it since, or changed it. Where it was deleted for good only
 * a phone brings it back, by writing it anew. When it was made says nothing of that: a clock that is ahead would bring it back.
 */
export function outlastsDeletion(op: Fields): boolean {
  if (op.kind || !HEALTH_SCOPED.includes(asText(op.type))) return false;
  const id = asId(op.id);
  const known = momentBy(id);
  // The other parent's deletion may have been here before the record.
  const inAdvance = isFromCoParent(op) ? asTime(own(state.config._pendingCpDeletes ?? {}, id)) : 0;
  const deletedAt = Math.max(known.deletedAt, inAdvance);
  const finalAt = Math.max(known.finalAt, inAdvance);
  const writtenAt = asTime(op._healthUpdatedAt);
  const changedAt = finalAt && writtenAt <= finalAt ? 0 : recordChangedAt(op);
  return deletedAt > 0 && Math.max(saidWhoSees(op), changedAt) > deletedAt;
}

/** When a parent said last who sees a health record. */
function saidWhoSees({ type, _at }: Fields): number {
  return HEALTH_SCOPED.includes(asText(type)) ? asTime(mapIn({ _at }, '_at').scope) : 0;
}

/** When a health record was written last, by a phone or on a computer. */
function recordChangedAt(record: Fields): number {
  return Math.max(asTime(record._healthUpdatedAt), asTime(mapIn(record, '_at').record));
}

export function aboutHealthRecord(op: Fields): About {
  const id = asId(op.id);
  const home = heldMoment(id);
  // A record that turns private is deleted and written again at the same time, and stays.
  const isDeleted = op.op === 'delete' || !!op._deleted;
  return {
    at: timeIn(op, op.updatedAt) - (isDeleted ? 0.5 : 0),
    deletedAt: home ? 0 : goneAt(id),
    // What a phone writes is newer or older field by field.
    changedAt: isDeleted
      ? Math.max(recordChangedAt({ ...home }), saidWhoSees({ ...home }))
      : asTime(home?._healthUpdatedAt),
    home,
    isHidden: !!home && isHiddenMoment(home),
  };
}

export function aboutHealthShare(op: Fields): About {
  const id = asId(op.kidKey);
  // What each parent shares of their own health is their own to say.
  const isHidden = id !== 'adult:coparent' && _healthDefaultScope(id) !== 'shared';
  return { at: timeIn(op, op.ts), home: state.config, id, isHidden };
}

export function aboutFolder(op: Fields): About {
  const id = asId(isRecord(op.folder) ? op.folder.id : op.folderId);
  const deletedAt = asTime(own(state.config.deletedFolders ?? {}, id));
  return { at: timeIn(op, op.ts), deletedAt, home: state.config, id, isHidden: isKeptToAdmin(id) };
}

export function aboutNames(op: Fields): About {
  return { at: timeIn(op, op.ts), home: state.config };
}

export function aboutChild(op: Fields): About {
  const { id, _deleted } = mapIn(op, 'child');
  const home = state.family.find((child) => child.id === id);
  // A deletion is about the whole child, anything else about single fields.
  const changedAt = _deleted ? Math.max(0, ...Object.values(home?._at ?? {})) : 0;
  return { at: timeIn(op, op.ts), deletedAt: goneAt(asId(id)), changedAt, home };
}

export function aboutContact(op: Fields): About {
  const { id, updatedAt } = mapIn(op, 'person');
  const person = state.people.find((each) => each.id === id);
  return {
    at: timeIn(op, updatedAt, op.ts),
    deletedAt: asTime(own(state.config.deletedPeople ?? {}, asId(id))),
    changedAt: person?._at?.['rest'] ?? asTime(person?.updatedAt),
  };
}

export function aboutSubscriber(op: Fields): About {
  const email = asId(op.email).toLowerCase();
  const person = state.people.find((each) => each.email?.toLowerCase() === email);
  // Of a switch and a change of the contact in the same millisecond the switch counts.
  const changedAt = Math.max(asTime(person?._at?.['canReceive']), asTime(person?.updatedAt) - 0.5);
  return { at: timeIn(op, op.ts), changedAt };
}

export function aboutEvent(op: Fields): About {
  const id = asId(op.id);
  const { events, deleted } = state.calendar;
  const event = find(events, id) as CalendarEvent | undefined;
  return {
    at: timeIn(op, op.updatedAt),
    deletedAt: asTime(deleted.find((tombstone) => tombstone.id === id)?.at),
    changedAt: asTime(event?.updatedAt),
    isHidden: !!event && !isSharedEvent(event),
  };
}

export function aboutNewsletter(op: Fields): About {
  return { at: timeIn(op, op.ts), deletedAt: goneAt(asId(op.id) || asId(mapIn(op, 'newsletter').id)) };
}
