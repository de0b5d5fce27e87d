// A to-do with a date and its entry in the calendar say the same, whichever of the two a parent changes, on whichever device.

import type { CalendarEvent, Times, TodoItem } from '../../shared/document';
import { find } from '../../shared/ops-reducer/by-id';
import { asId, asTime, type Fields } from '../../shared/ops-reducer/foreign';
import { changedFields } from '../core/forms/changed-fields';
import { state } from '../core/state';
import { keepTimes, partAt, wordsAt } from '../sharing/calendar-words';
import { isShared } from '../sharing/scopes';
import { listsChanged } from './changed';
import { reworded, saidIn, saying, tellTodo, todoIn, saidSince, type Words } from './todo-words';

/** What a to-do's words are called in the calendar. */
const PARTS = { text: 'title', due: 'date', time: 'time' } as const;
const NAMES = Object.keys(PARTS) as (keyof Words)[];

/** The entry as it is now; none when it was deleted in the calendar, is on its way, or is the other parent's alone. */
export function entryOf({ calEventId }: Partial<TodoItem>): CalendarEvent | undefined {
  return entryById(calEventId ?? '');
}

function entryById(id: string): CalendarEvent | undefined {
  return find(state.calendar.events, id) as CalendarEvent | undefined;
}

export function todoWith(entryId: string): TodoItem | undefined {
  return state.lists.todo.items.find(({ calEventId }) => calEventId === entryId);
}

/**
 * A parent has changed an entry in the calendar: its to-do follows, and the others are told. Phones know nothing but the
 * to-do's own words and date. An entry that repeats has many dates, and the to-do keeps its one.
 */
export function followEntry(entry: CalendarEvent, before: CalendarEvent): void {
  const { item, news } = todoOf(entry, before);
  if (!item || !news) return;
  if (wordsAt(entry) < (entry.updatedAt ?? 0)) {
    // It was only shown again, say, and its words are older than that.
    const older = todoAfter(before);
    if (!older) return;
    Object.assign(item, older);
  } else reworded(item, news);
  tellTodo(item);
  void listsChanged();
}

/**
 * What a change of an entry that has arrived makes of its to-do: a phone moves the one and leaves the other as it is. Each
 * computer takes it from there by itself. Null when the to-do stays, as one does that was changed later.
 */
export function todoAfter(before: CalendarEvent): TodoItem | null {
  const entry = entryById(before.id);
  const { item, news = {} } = entry ? todoOf(entry, before) : {};
  if (!entry || !item) return null;
  const isLater = (name: keyof Words) => partAt(entry, PARTS[name]) > saidSince(item, name, item);
  const later = pick(news, isLater);
  if (!Object.keys(later).length) return null;
  const at = Math.max(...Object.keys(later).map((name) => partAt(entry, PARTS[name as keyof Words])));
  return saying(item, later, at, Math.max(at, (item.updatedAt ?? 0) + 1));
}

/**
 * To call before an entry is deleted. What its to-do says only since the entry did was told to nobody, for each computer took it
 * from there; one that gets the to-do later can't any more.
 */
export function tellWhatIsFollowed(entryId: string): void {
  const entry = entryById(entryId);
  const item = todoWith(entryId);
  const isFollowing = (part: string) => item?.updatedAt === partAt(entry!, part);
  if (entry && item?.was && Object.values(PARTS).some(isFollowing)) tellTodo(item);
}

/**
 * To ask before a change of an entry or a to-do is folded: the entry as its to-do knows it. One of the two can have been changed
 * since, where the other arrives only now.
 */
export function entryBefore(op: Fields): CalendarEvent | undefined {
  if (op.kind === 'calendar') {
    const id = asId(op.id);
    const entry = entryById(id);
    if (entry) return structuredClone(entry);
    const todo = op._deleted ? undefined : todoWith(id);
    return todo && { id, ...inCalendar(saidIn(todo)) };
  }
  const { item, held } = todoIn(op);
  const entry = entryOf({ ...held, ...item });
  const said = saidIn({ id: '', ...held, ...item });
  const isKnown = held && held.calEventId === entry?.id;
  return entry && { ...entry, ...inCalendar(isKnown ? changedFields(said, saidIn(held)) : said) };
}

/** The to-do of an entry, and what it says otherwise once the entry has changed. */
function todoOf(entry: CalendarEvent, before: CalendarEvent): { item?: TodoItem; news?: Partial<Words> } {
  const item = todoWith(entry.id);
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

/**
 * What a change of a to-do that arrives makes of its entry; null when that stays as it is. To ask before the change is
 * folded. It is hardly later than what it changes: whatever was really done to the entry itself stands.
 */
export function entryAfter(op: Fields): Fields | null {
  const { item, held } = todoIn(op);
  if (!held || item.done) return null;
  const now = { ...held, ...item };
  const entry = entryOf(held);
  const at = (name: keyof Words) => saidSince(now, name, held);
  // What a parent has written into the entry since stands.
  const isNews = (name: keyof Words) => !entry || at(name) > partAt(entry, PARTS[name]);
  const news = pick(changedFields(saidIn(now), saidIn(held)), isNews);
  if (!entry) return 'due' in news || 'time' in news ? deletedEntryOf(now, op) : null;
  if (entry.recurring) return null;
  if (!Object.keys(changedFields({ ...wordsOf(entry), ...news }, wordsOf(entry))).length) return null;
  if (news.due === '')
    return { kind: 'calendar', id: entry.id, _deleted: true, updatedAt: op.ts, _role: op._role };
  const revised = { ...entry, ...inCalendar(news), updatedAt: (entry.updatedAt ?? 0) + 1 };
  keepTimes(revised, entry, (part) => at(NAMES.find((name) => PARTS[name] === part)!));
  return { ...revised, kind: 'calendar', _role: op._role };
}

/**
 * A to-do was ticked off or deleted elsewhere, and its entry with it, unless that is kept from whoever did it or has got something
 * of its own since: what the to-do was given meanwhile goes too.
 */
export function entryGone(id: string, { ts, _role }: Fields): Fields {
  const at = asTime(ts) || Date.now();
  const entry = entryById(id);
  const isOwn = !!entry && wordsAt(entry, ...Object.values(PARTS)) > at;
  const updatedAt = isOwn ? at : Math.max(at, (entry?.updatedAt ?? 0) + 1);
  return { kind: 'calendar', id, _deleted: true, updatedAt, _role };
}

/** As the to-do says it now. One that was never seen deleted is on its way, with all that a parent wrote into it. */
function deletedEntryOf(item: TodoItem, { _role }: Fields): Fields | null {
  const entry = item.due ? newEntryOf(item) : null;
  const isDeleted = state.calendar.deleted.some(({ id }) => id === item.calEventId);
  if (!entry || !isDeleted) return null;
  const { calEventId: id, updatedAt = 0 } = item;
  const _at = { ...entryTimes(item), rest: updatedAt, revision: updatedAt };
  return { ...entry, id, updatedAt, _at, kind: 'calendar', _role };
}

/** When what the calendar gets of a to-do was written. */
export function entryTimes(item: TodoItem): Times {
  return Object.fromEntries(NAMES.map((name) => [PARTS[name], saidSince(item, name, item)]));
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

function pick(words: Partial<Words>, isIn: (name: keyof Words) => boolean): Partial<Words> {
  return Object.fromEntries(Object.entries(words).filter(([name]) => isIn(name as keyof Words)));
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
