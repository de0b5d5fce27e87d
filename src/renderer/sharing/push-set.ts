// What leaves this computer on a sync pass, and what may follow a moment that already left.

import type { CalendarEvent, CalendarOp, Moment, TodoItem, TriageEntry } from '../../shared/document';
import * as rules from '../../shared/leaving';
import { TRIAGE_MAX, TRIAGE_MAX_AGE, triageTs } from '../../shared/ops-reducer/triage';
import { state } from '../core/state';
import { isShared } from './scopes';

/** Whether they may get the moment as it is here now. Asked right before it goes. */
export function mayLeave(moment: Moment, to: rules.Reader): boolean {
  return rules.mayLeave(moment, to, state);
}

/** Asked before an op tells of a change to a moment. Deletes and moves to a folder always may. */
export function _momentOpMayTravel(moment: Moment | null | undefined): boolean {
  return !!moment && mayLeave(moment, 'both parents') && state.events.includes(moment);
}

export function isSharedEvent(event: CalendarEvent, hidden = datesOfPrivateTodos()): boolean {
  return isShared(event) && !hidden.has(event.id);
}

/** The calendar's part of each push: what is shared, then what was deleted. */
export function sharedCalendarForSync(): CalendarOp[] {
  const hidden = datesOfPrivateTodos();
  const live = state.calendar.events
    .filter((event) => isSharedEvent(event, hidden))
    .map((event): CalendarOp => ({ ...event, kind: 'calendar' }));
  // The delete's own time is its revision: it decides between the delete and an edit made elsewhere.
  const deleted = state.calendar.deleted.map(({ id, at }): CalendarOp => ({
    id,
    kind: 'calendar',
    _deleted: true,
    updatedAt: at,
  }));
  return [...live, ...deleted];
}

/** When an e-mail was last dealt with. */
export const _triageTsDesk: (entry: TriageEntry | null | undefined) => number = triageTs;

/** The triage that still counts, newest first, for the phones' snapshot. */
export function _triageForWireDesk(
  triage: { [relayId: string]: TriageEntry } | null | undefined,
  now: number,
): { [relayId: string]: TriageEntry } {
  const dated = Object.entries(triage ?? {}).map((row) => ({ row, at: _triageTsDesk(row[1]) }));
  const kept = dated
    .filter(({ at }) => now - at <= TRIAGE_MAX_AGE)
    .toSorted((a, b) => b.at - a.at)
    .slice(0, TRIAGE_MAX);
  return Object.fromEntries(kept.map(({ row }) => row));
}

/** As far as its own privacy goes; its folder has another say. */
export function isSharedMoment(moment: Moment): boolean {
  return rules.isSharedMoment(moment, state);
}

/** A to-do's due date stands in the calendar too, and would tell of a private list. */
export function datesOfPrivateTodos(): Set<TodoItem['calEventId']> {
  const { lists, items } = state.lists.todo;
  const isPrivate = new Set(lists.filter((list) => !isShared(list)).map(({ id }) => id));
  return new Set(
    items.filter(({ listId }) => listId && isPrivate.has(listId)).map((item) => item.calEventId),
  );
}
