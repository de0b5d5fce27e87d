// A to-do with a date and its entry in the calendar say the same, whichever of the two a parent changes, on whichever device.

import type { CalendarEvent, TodoItem } from '../../shared/document';
import { asId, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { changedFields } from '../core/changed-fields';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { stamp } from '../sharing/change';
import { isShared } from '../sharing/scopes';
import { listsChanged } from './changed';

export type Words = Required<Pick<TodoItem, 'text' | 'due' | 'time'>>;

/** The entry as it is now; none when it was deleted in the calendar, is on its way, or is the other parent's alone. */
export function entryOf({ calEventId }: TodoItem): CalendarEvent | undefined {
  return state.calendar.events.find(({ id }) => id === calEventId);
}

/**
 * A parent has changed an entry in the calendar: its to-do follows, and the others are told. Phones know nothing but the
 * to-do's own words and date. An entry that repeats has many dates, and the to-do keeps its one.
 */
export function followEntry(entry: CalendarEvent, before: CalendarEvent): void {
  const item = state.lists.todo.items.find(({ calEventId }) => calEventId === entry.id);
  if (!item) return;
  const list = state.lists.todo.lists.find(({ id }) => id === item.listId);
  // A to-do of both would tell what is private, and learns it once the entry is shared again.
  if (isShared(list ?? {}) && !isShared(entry)) return;
  const { text, ...date } = changedFields(wordsOf(entry), isShared(before) ? wordsOf(before) : item);
  const isMoved = !entry.recurring && Object.keys(date).length > 0;
  const { due, time } = wordsOf(entry);
  const says = { ...(text && { text }), ...(isMoved && { due, time }) };
  const news = changedFields(says, { due: '', time: '', ...item });
  if (!Object.keys(news).length) return;
  emitListOp({ domain: 'todo', op: 'item', item: Object.assign(stamp(item), news) });
  void listsChanged();
}

/**
 * What a change of a to-do that arrives makes of its entry; null when that stays as it is. To ask before the change is
 * folded. It is hardly later than what it changes: whatever was really done to the entry itself stands.
 */
export function entryAfter(op: Fields): Fields | null {
  if (op.kind !== 'list-op' || op.domain !== 'todo' || op.op !== 'item') return null;
  const item = mapIn(op, 'item') as Partial<TodoItem>;
  const held = state.lists.todo.items.find(({ id }) => id === asId(item.id));
  const entry = held && entryOf(held);
  if (!entry || entry.recurring || item.done) return null;
  const { text = held.text, due = held.due, time = held.time } = item;
  const news = changedFields({ text, due, time }, held);
  if (!Object.keys(news).length) return null;
  if (news.due === '')
    return { kind: 'calendar', id: entry.id, _deleted: true, updatedAt: op.ts, _role: op._role };
  const changed = { ...entry, ...inCalendar(news), updatedAt: (entry.updatedAt ?? 0) + 1 };
  return { ...changed, kind: 'calendar', _role: op._role };
}

export function inCalendar({ text, due, time }: Partial<Words>): Partial<CalendarEvent> {
  return {
    ...(text !== undefined && { title: text }),
    ...(due !== undefined && { date: due }),
    ...(time !== undefined && { time }),
  };
}

function wordsOf({ title, date, time }: CalendarEvent): Words {
  return { text: title ?? '', due: date ?? '', time: time ?? '' };
}
