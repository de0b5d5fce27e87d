// The door: whatever leaves this computer passes here right before it goes, and the bridge takes nothing else. Hours can lie
// between picking something and sending it, and a parent may have hidden or deleted it since.

import { isDeleted, type Leaving, type Reader } from '../../shared/leaving';
import type { Fields } from '../../shared/ops-reducer/foreign';
import type { CalendarEvent } from '../../shared/document';
import { state } from '../core/state';
import { heldMoment } from './about';
import { opMayLeave } from './kinds';
import { datesOfPrivateTodos, isSharedEvent, mayLeave } from './push-set';

/** Moments, calendar entries and changes for the family's mailbox: as much of them as both parents may read now. */
export function forBothParents<R extends object>(records: readonly R[]): Leaving<readonly R[]> {
  const hidden = datesOfPrivateTodos();
  const may = (record: Fields) =>
    record.kind === 'calendar' && !record._deleted
      ? isSharedEvent(record as never as CalendarEvent, hidden)
      : opMayLeave(record);
  return records.filter((record) => may(record as Fields)) as readonly R[] as Leaving<readonly R[]>;
}

/**
 * Whether what was made of a moment may go. What this computer merely lacks may, and so may what no moment stands behind: a
 * parent wrote or chose it.
 */
export function mayGo(momentId: string | null | undefined, to: Reader): boolean {
  if (!momentId) return true;
  const moment = heldMoment(momentId);
  return moment ? mayLeave(moment, to) : !isDeleted(momentId, state.config);
}

/** Those of the things whose moment may go. */
export function thatMayGo<T>(
  things: readonly T[],
  momentOf: (thing: T) => string | null | undefined,
  to: Reader,
): Leaving<readonly T[]> {
  return things.filter((thing) => mayGo(momentOf(thing), to)) as readonly T[] as Leaving<readonly T[]>;
}

/** Something made of these moments; null when one of them may not go. */
export function pass<T>(
  thing: T,
  momentIds: readonly (string | null | undefined)[],
  to: Reader,
): Leaving<T> | null {
  return momentIds.every((id) => mayGo(id, to)) ? (thing as Leaving<T>) : null;
}

/** What no moment stands behind and a parent sends by hand, such as a recipe or an invitation; never a list of records. */
export function byHand<T>(thing: T extends readonly unknown[] ? never : T): Leaving<T> {
  return thing as Leaving<T>;
}
