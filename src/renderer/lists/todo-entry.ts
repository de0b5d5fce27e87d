// A to-do with a date and its entry in the calendar say the same, whichever of the two a parent changes, on whichever device.

import type { CalendarEvent, Milliseconds, TodoItem } from '../../shared/document';
import { asId, asTime, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { changedFields } from '../core/changed-fields';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { isOfFullCopy } from '../sharing/about';
import { stamp } from '../sharing/change';
import { isShared } from '../sharing/scopes';
import { listsChanged } from './changed';

/** Changes that a phone may have missed. */
const REMEMBERED = 10;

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
  const { item, news } = todoOf(entry, before);
  if (!item || !news) return;
  emitListOp({ domain: 'todo', op: 'item', item: reworded(item, news) });
  void listsChanged();
}

/**
 * What a change of an entry that has arrived makes of its to-do: a phone moves the one and leaves the other as it is. Each
 * computer takes it from there by itself. Null when the to-do stays, as one does that was changed later.
 */
export function todoAfter(before: CalendarEvent): Fields | null {
  const entry = entryOf({ id: '', calEventId: before.id });
  const { item, news } = entry ? todoOf(entry, before) : {};
  const at = entry?.updatedAt ?? 0;
  if (!item || !news || at <= (item.updatedAt ?? 0)) return null;
  const changed = { ...item, ...news, was: wasOf(item, at), updatedAt: at };
  return { kind: 'list-op', domain: 'todo', op: 'item', item: changed, ts: at };
}

/** The entry of a to-do that is only now arriving, as the to-do knows it: it can have been changed here since. */
export function entryBefore(op: Fields): CalendarEvent | undefined {
  const { item, held } = todoIn(op);
  const entry = held || isOfFullCopy(op) ? undefined : entryOf({ id: '', ...item });
  return entry && { ...entry, ...inCalendar(saidIn({ id: '', ...item })) };
}

/** The to-do of an entry, and what it says otherwise once the entry has changed. */
function todoOf(entry: CalendarEvent, before: CalendarEvent): { item?: TodoItem; news?: Partial<Words> } {
  const item = state.lists.todo.items.find(({ calEventId }) => calEventId === entry.id);
  if (!item) return {};
  const list = state.lists.todo.lists.find(({ id }) => id === item.listId);
  // A to-do of both would tell what is private, and learns it once the entry is shared again.
  if (isShared(list ?? {}) && !isShared(entry)) return {};
  const { text, ...date } = changedFields(wordsOf(entry), isShared(before) ? wordsOf(before) : item);
  const { due, time } = wordsOf(entry);
  const isMoved = !!due && !entry.recurring && Object.keys(date).length > 0;
  const says = { ...(text && { text }), ...(isMoved && { due, time }) };
  const news = changedFields(says, { due: '', time: '', ...item });
  return Object.keys(news).length ? { item, news } : {};
}

/** Gives a to-do other words or another date. */
export function reworded(item: TodoItem, news: Partial<Words>): TodoItem {
  const { updatedAt = 0 } = stamp(item);
  return Object.assign(item, news, { was: wasOf(item, updatedAt) });
}

/** With what it says until `at`. */
function wasOf({ text = '', due = '', time = '', was = [] }: TodoItem, at: Milliseconds): TodoItem['was'] {
  return [...was, { text, due, time, at }].slice(-REMEMBERED);
}

/**
 * A to-do travels whole: a phone on which it gets another colour sends its old date along, and may not have heard of the new
 * one. What was left alone there stays as it is here; the answer is another op then, which the others are to hear.
 */
export function withNewWords(op: Fields): Fields {
  const { item, held } = todoIn(op);
  const heardOf = asTime(item.was?.at(-1)?.at);
  const shown = held?.was?.find(({ at }) => asTime(at) > heardOf);
  if (!held || !shown) return op;
  const mine = (['text', 'due', 'time'] as const).filter(
    (name) => (item[name] ?? '') === shown[name] && (held[name] ?? '') !== shown[name],
  );
  if (!mine.length) return op;
  const kept = Object.fromEntries(mine.map((name) => [name, held[name]]));
  return { ...op, item: { ...item, ...kept, was: held.was, updatedAt: asTime(item.updatedAt) + 1 } };
}

/** Tells a change again as it was folded here, no later than it was made. */
export function tellAgain({ item }: Fields): void {
  const todo = item as TodoItem;
  emitListOp({ domain: 'todo', op: 'item', item: todo }, todo.updatedAt);
}

/**
 * What a change of a to-do that arrives makes of its entry; null when that stays as it is. To ask before the change is
 * folded. It is hardly later than what it changes: whatever was really done to the entry itself stands.
 */
export function entryAfter(op: Fields): Fields | null {
  const { item, held } = todoIn(op);
  if (!held || item.done) return null;
  const now = { ...held, ...item };
  const news = changedFields(saidIn(now), saidIn(held));
  const entry = entryOf(held);
  if (!entry) return 'due' in news || 'time' in news ? deletedEntryOf(now, op) : null;
  if (entry.recurring) return null;
  if (!Object.keys(changedFields({ ...wordsOf(entry), ...news }, wordsOf(entry))).length) return null;
  if (news.due === '')
    return { kind: 'calendar', id: entry.id, _deleted: true, updatedAt: op.ts, _role: op._role };
  const changed = { ...entry, ...inCalendar(news), updatedAt: (entry.updatedAt ?? 0) + 1 };
  return { ...changed, kind: 'calendar', _role: op._role };
}

/** As the to-do says it now. One that was never seen deleted is on its way, with all that a parent wrote into it. */
function deletedEntryOf(item: TodoItem, { _role }: Fields): Fields | null {
  const entry = item.due ? newEntryOf(item) : null;
  const isDeleted = state.calendar.deleted.some(({ id }) => id === item.calEventId);
  if (!entry || !isDeleted) return null;
  return { ...entry, id: item.calEventId, updatedAt: item.updatedAt, kind: 'calendar', _role };
}

/** What the calendar gets of a to-do with a date; null while its list isn't here. */
export function newEntryOf({
  text = '',
  due = '',
  time = '',
  who,
  listId,
}: TodoItem): Partial<CalendarEvent> | null {
  const list = state.lists.todo.lists.find(({ id }) => id === listId);
  if (!list) return null;
  return {
    ...inCalendar({ text, due, time }),
    type: 'todo',
    notes: `To-do · ${list.name}`,
    scope: isShared(list) ? 'shared' : 'private',
    ...(who && { who }),
  };
}

/** The to-do that an op brings, and the one that is here. */
function todoIn(op: Fields): { item: Partial<TodoItem>; held?: TodoItem | undefined } {
  if (op.kind !== 'list-op' || op.domain !== 'todo' || op.op !== 'item') return { item: {} };
  const item = mapIn(op, 'item') as Partial<TodoItem>;
  return { item, held: state.lists.todo.items.find(({ id }) => id === asId(item.id)) };
}

export function inCalendar({ text, due, time }: Partial<Words>): Partial<CalendarEvent> {
  return {
    ...(text !== undefined && { title: text }),
    ...(due !== undefined && { date: due }),
    ...(time !== undefined && { time }),
  };
}

/** Phones leave out what is blank. */
function saidIn({ text, due, time }: TodoItem): Words {
  return { text: text || '', due: due || '', time: time || '' };
}

function wordsOf({ title, date, time }: CalendarEvent): Words {
  return { text: title ?? '', due: date ?? '', time: time ?? '' };
}
