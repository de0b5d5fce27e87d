// What leaves this computer on a sync pass, and what may follow a moment that already left.

import type { CalendarOp, ListChange, Moment, QueuedOp, TodoItem, TriageEntry } from '../../shared/document';
import { isRecord, own, type Fields } from '../../shared/ops-reducer/foreign';
import { TRIAGE_MAX, TRIAGE_MAX_AGE, triageTs } from '../../shared/ops-reducer/triage';
import { _opIsPrivate } from '../core/outbox';
import { state } from '../core/state';
import { _folderIsAdminOnly, _folderIsLocalOnly, isKeptToAdmin } from './folders';
import { _healthDefaultScope, HEALTH_SCOPED, isShared } from './scopes';

/** The moments that the other parent's devices may get, as far as their own privacy goes. */
export function sharedEvents(): Moment[] {
  return state.events.filter(isSharedMoment);
}

/** Whether the next push takes the moment: shared, and not in a folder that is kept from the others. */
export function mayLeave(moment: Moment): boolean {
  return !isKeptBack(moment.folderId) && isSharedMoment(moment);
}

/** Asked before an op tells of a change to a moment. Deletes and moves to a folder always may. */
export function _momentOpMayTravel(moment: Moment | null | undefined): boolean {
  return !!moment && mayLeave(moment) && state.events.includes(moment);
}

/**
 * Whether an op of the outbox may go out now. It can have waited there for days, and a parent has made private since then
 * what it tells of.
 */
export function opMayLeave(op: QueuedOp): boolean {
  switch (op.kind) {
    case 'event-cap':
    case 'event-nl':
    case 'photo-edit':
      return _momentOpMayTravel(state.events.find(({ id }) => id === op.eventId));
    case 'folder-op':
      return !!op.folder._deleted || !isKeptToAdmin(op.folder.id);
    case 'list-op':
      return !_opIsPrivate(op) && !_opIsPrivate(asItIsNow(op));
    // Deletes, and where a moment was filed, always may: they take something away or name no more than an id.
    case 'event-del':
    case 'event-folder':
    // What all of the family's devices share by its nature.
    case 'names-op':
    case 'family-op':
    case 'people-op':
    case 'people-nl-op':
    case 'health-share-op':
    case 'holiday-region-op':
    case 'folder-vis-op':
    case 'folder-reach-op':
    case 'email-triage-op':
    case 'file-email-op':
    case 'newsletter-op':
    case 'media-req':
    case 'thumb-req':
      return true;
  }
}

/** The calendar's part of each push: what is shared, then what was deleted. */
export function sharedCalendarForSync(): CalendarOp[] {
  const hidden = datesOfPrivateTodos();
  const live = state.calendar.events
    .filter((event) => isShared(event) && !hidden.has(event.id))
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

/** The change with the record that stands here now in place of the one that was queued. */
function asItIsNow(op: ListChange): ListChange {
  const part = op.op as 'item';
  const queued = (op as unknown as Fields)[part];
  if (!isRecord(queued) || op.domain === 'memory') return op;
  const id = String(queued.id);
  let held: unknown;
  if (op.domain === 'letters') {
    held = own(part === 'item' ? state.lettersCards.items : state.lettersCards.folders, id);
  } else {
    const { items, lists, cats } = state.lists[op.domain] as {
      [store: string]: { id: string }[] | undefined;
    };
    held = (part === 'item' ? items : (lists ?? cats))?.find((each) => each.id === id);
  }
  return held ? ({ ...op, [part]: held } as ListChange) : op;
}

function isSharedMoment(moment: Moment): boolean {
  if (HEALTH_SCOPED.includes(moment.type)) return moment.scope === 'shared';
  const isHealth = moment.folderId === 'health' || moment.type === 'medicine';
  return !isHealth || _healthDefaultScope(moment.kidId) === 'shared';
}

function isKeptBack(folderId: string | null | undefined): boolean {
  return _folderIsAdminOnly(folderId) || _folderIsLocalOnly(folderId);
}

/** A to-do's due date stands in the calendar too, and would tell of a private list. */
function datesOfPrivateTodos(): Set<TodoItem['calEventId']> {
  const { lists, items } = state.lists.todo;
  const isPrivate = new Set(lists.filter((list) => !isShared(list)).map(({ id }) => id));
  return new Set(
    items.filter(({ listId }) => listId && isPrivate.has(listId)).map((item) => item.calEventId),
  );
}
