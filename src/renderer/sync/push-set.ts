// What leaves this computer on a sync pass, what may follow a moment that already left, and the quiet pass that every
// local change asks for.

import type { CalendarOp, ListChange, Moment, QueuedOp, TodoItem, TriageEntry } from '../../shared/document';
import { isRecord, own, type Fields } from '../../shared/ops-reducer/foreign';
import { TRIAGE_MAX, TRIAGE_MAX_AGE, triageTs } from '../../shared/ops-reducer/triage';
import { attempt } from '../core/basics';
import { call, provide } from '../core/hooks';
import { _opIsPrivate } from '../core/outbox';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { _folderIsAdminOnly, _folderIsLocalOnly, isKeptToAdmin } from '../folders/rules';
import { _healthDefaultScope } from '../health/people';
import { HEALTH_SCOPED } from '../timeline/moment';

const PUSH_WAIT = 1500;

/** Whether the phones' snapshot must be written again. A page begins with a stale one. */
export let _snapDirty = true;

let _pushTimer: ReturnType<typeof setTimeout> | undefined;

/** Joins the page: others ask for a pass by name. */
export function pushSet(): void {
  provide({ activeTransport, syncPushSoon });
}

export function setSnapDirty(dirty: boolean): void {
  _snapDirty = dirty;
}

/** The moments that the other parent's devices may get, as far as their own privacy goes. */
export function sharedEvents(): Moment[] {
  return state.events.filter(isShared);
}

/** Whether the next push takes the moment: shared, and not in a folder that is kept from the others. */
export function mayLeave(moment: Moment): boolean {
  return !isKeptBack(moment.folderId) && isShared(moment);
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
    default:
      return true;
  }
}

/** The calendar's part of each push: what is shared, then what was deleted. */
export function sharedCalendarForSync(): CalendarOp[] {
  const hidden = datesOfPrivateTodos();
  const live = state.calendar.events
    .filter((event) => (event.scope || 'shared') === 'shared' && !hidden.has(event.id))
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

export function activeTransport(): 'relay' | 'folder' | null {
  if (_sync.relay.paired) return 'relay';
  return _sync.folder.paired && _sync.folder.folder ? 'folder' : null;
}

/** Called after each change that the family shares: one quiet pass once the changes pause. */
export function syncPushSoon(): void {
  if (!activeTransport()) return;
  _snapDirty = true;
  clearTimeout(_pushTimer);
  _pushTimer = setTimeout(() => void attempt('Sync', () => call('syncNow', false)), PUSH_WAIT);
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

function isShared(moment: Moment): boolean {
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
  const isPrivate = new Set(
    lists.filter(({ scope }) => (scope || 'shared') !== 'shared').map(({ id }) => id),
  );
  return new Set(
    items.filter(({ listId }) => listId && isPrivate.has(listId)).map((item) => item.calEventId),
  );
}
