// A to-do with a date and its entry in the calendar say the same, whichever of the two a parent changes, on whichever device.

import type { CalendarEvent, Milliseconds, Times, TodoItem } from '../../shared/document';
import { asId, asTime, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { changedFields, contentOf } from '../core/changed-fields';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { isOfFullCopy } from '../sharing/about';
import { keepTimes, partAt, wordsAt } from '../sharing/calendar-words';
import { stampChange } from '../sharing/latest';
import { isShared } from '../sharing/scopes';
import { listsChanged } from './changed';

/** Changes that a phone may have missed. */
const REMEMBERED = 10;

export type Words = Required<Pick<TodoItem, 'text' | 'due' | 'time'>>;
type Told = Words & { color: string };
/** What they are called in the calendar. */
const PARTS = { text: 'title', due: 'date', time: 'time' } as const;
const NAMES = Object.keys(PARTS) as (keyof Words)[];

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
  const isSaidBefore = wordsAt(entry) < (entry.updatedAt ?? 0);
  const older = isSaidBefore ? todoAfter(before) : null;
  if (isSaidBefore && !older) return;
  tellAgain({ item: older ? Object.assign(item, older.item) : reworded(item, news) });
  void listsChanged();
}

/**
 * What a change of an entry that has arrived makes of its to-do: a phone moves the one and leaves the other as it is. Each
 * computer takes it from there by itself. Null when the to-do stays, as one does that was changed later.
 */
export function todoAfter(before: CalendarEvent): Fields | null {
  const entry = entryOf({ id: '', calEventId: before.id });
  const { item, news = {} } = entry ? todoOf(entry, before) : {};
  if (!entry || !item) return null;
  const isLater = (name: keyof Words) => partAt(entry, PARTS[name]) > writtenAt(item, name, item);
  const later = pick(news, isLater);
  if (!Object.keys(later).length) return null;
  const at = wordsAt(entry);
  const updatedAt = Math.max(at, (item.updatedAt ?? 0) + 1);
  const _at = { words: updatedAt, rest: restAt(item) };
  const changed = { ...item, ...later, was: wasOf(item, later, at), updatedAt, _at };
  return { kind: 'list-op', domain: 'todo', op: 'item', item: changed, ts: updatedAt };
}

/**
 * To call before an entry is deleted. What its to-do says only since the entry did was told to nobody, for each computer took it
 * from there; one that gets the to-do later can't any more.
 */
export function tellWhatIsFollowed(entryId: string): void {
  const entry = entryOf({ id: '', calEventId: entryId });
  const item = state.lists.todo.items.find(({ calEventId }) => calEventId === entryId);
  if (entry && item?.was && item.updatedAt === wordsAt(entry)) tellAgain({ item });
}

/**
 * To ask before a change of an entry or a to-do is folded: the entry as its to-do knows it. One of the two can have been changed
 * since, where the other arrives only now.
 */
export function entryBefore(op: Fields): CalendarEvent | undefined {
  if (op.kind === 'calendar') {
    const id = asId(op.id);
    const entry = entryOf({ id: '', calEventId: id });
    if (entry) return structuredClone(entry);
    const todo = op._deleted ? undefined : state.lists.todo.items.find(({ calEventId }) => calEventId === id);
    return todo && { id, ...inCalendar(saidIn(todo)) };
  }
  const { item, held } = todoIn(op);
  const entry = isOfFullCopy(op) ? undefined : entryOf({ id: '', ...held, ...item });
  const said = saidIn({ id: '', ...held, ...item });
  const isKnown = held && held.calEventId === entry?.id;
  return entry && { ...entry, ...inCalendar(isKnown ? changedFields(said, saidIn(held)) : said) };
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

/** Gives a to-do other words, another date or another colour. `tellAgain` tells of it, with the time that it has got here. */
export function reworded(item: TodoItem, news: Partial<Told>): TodoItem {
  const rest = restAt(item);
  const updatedAt = stampChange({ kind: 'list-op', domain: 'todo', op: 'item', item });
  return Object.assign(item, news, { was: wasOf(item, news, updatedAt), _at: { words: updatedAt, rest } });
}

/** With what it says until `at`, and from then on. */
function wasOf(item: TodoItem, news: Partial<Told>, at: Milliseconds): TodoItem['was'] {
  const said = toldIn(item);
  const { was = [] } = item;
  const before = isWhole(was) ? was.slice(0, -1) : was;
  return [...before, { ...said, at }, { ...said, ...news, at }].slice(-REMEMBERED);
}

/** Whether it ends with what was said latest. Earlier versions tell only what was said before, and go by the last time too. */
function isWhole(was: NonNullable<TodoItem['was']>): boolean {
  return was.length > 1 && was.at(-1)!.at === was.at(-2)!.at;
}

const NOT_SAID = ['was', '_at', 'updatedAt', 'owner'];

/**
 * A to-do travels whole: whoever ticks it off or gives it another colour sends its words and its date along, and may not have
 * heard of the new ones. The latest of each stand, and the answer is another op then, which the others are to hear.
 */
export function withLatestWords(op: Fields): Fields {
  const { item: told, held } = todoIn(op);
  if (!held) return op;
  const item = told as TodoItem;
  const order = asTime(item.updatedAt) - asTime(held.updatedAt);
  // Of two in the same millisecond everybody keeps the same one.
  const isLater = order ? order > 0 : contentOf(item, NOT_SAID) > contentOf(held, NOT_SAID);
  const newest = isLater ? item : held;
  const latest = (at: (each: TodoItem, other: TodoItem) => number, otherwise: TodoItem) => {
    const [toldAt, heldAt] = [at(item, held), at(held, item)];
    return toldAt === heldAt ? otherwise : toldAt > heldAt ? item : held;
  };
  const rest = latest(restAt, newest);
  const latestOf = (name: keyof Told) => latest((each, other) => writtenAt(each, name, other), rest);
  const [text, due, time] = [latestOf('text'), latestOf('due'), latestOf('time')];
  const coloured = latestOf('color');
  const said = {
    text: saidIn(text).text,
    due: saidIn(due).due,
    time: saidIn(time).time,
    ...(coloured.color && { color: coloured.color }),
  };
  // Its entry came with the date.
  const both = { ...rest, ...said, calEventId: due.calEventId ?? null };
  if (contentOf(both, NOT_SAID) === contentOf(order ? newest : item, NOT_SAID)) return op;
  const updatedAt = asTime(newest.updatedAt) + 1;
  const { was } = [text, due, time, coloured].find((each) => each !== rest) ?? rest;
  const merged = { ...both, was, updatedAt, _at: { words: updatedAt, rest: restAt(rest) } };
  return { ...op, ts: updatedAt, item: merged, isMerged: true };
}

/** When anything else about it was changed. */
function restAt({ _at, updatedAt }: TodoItem): number {
  const at = asTime(updatedAt);
  return at && _at?.['words'] === at ? Math.min(asTime(_at['rest']), at) : at;
}

/** When one of its words was written. Where it doesn't say so itself the `other` one may, which somebody else tells of it. */
function writtenAt(item: Partial<TodoItem>, name: keyof Told, other: Partial<TodoItem>): number {
  const { was = [], updatedAt } = item;
  const { was: known = [] } = other;
  const heardOf = asTime(was.at(-1)?.at);
  const said = isWhole(was) ? was : known.slice(0, known.findIndex(({ at }) => asTime(at) > heardOf) + 1);
  const latest = said.at(-1)?.[name];
  // Changed on a phone.
  if (latest !== (item[name] ?? '')) return asTime(updatedAt);
  return Math.min(asTime(said.findLast((each) => each[name] !== latest)?.at), asTime(updatedAt));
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
  const entry = entryOf(held);
  const at = (name: keyof Words) => writtenAt(now, name, held);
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
  const entry = entryOf({ id: '', calEventId: id });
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
  return Object.fromEntries(NAMES.map((name) => [PARTS[name], writtenAt(item, name, item)]));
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

/** What a parent changes by itself, and others may not have heard of who change the rest. */
function toldIn(item: TodoItem): Told {
  return { ...saidIn(item), color: item.color || '' };
}

/** Phones leave out what is blank. */
function saidIn({ text, due, time }: TodoItem): Words {
  return { text: text || '', due: due || '', time: time || '' };
}

function wordsOf({ title, date, time }: CalendarEvent): Words {
  return { text: title ?? '', due: date ?? '', time: time ?? '' };
}
