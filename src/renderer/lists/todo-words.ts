// What a to-do says: its words, its date and its colour. One parent can change the one while the other changes the next or ticks it
// off, and the later of each stands. To-dos travel whole, so whoever has both makes one of them.

import type { Milliseconds, TodoItem } from '../../shared/document';
import { asId, asTime, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { contentOf } from '../core/forms/changed-fields';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { stampChange } from '../sharing/latest';

/** Changes that a phone may have missed. */
const REMEMBERED = 10;

/** What its entry in the calendar says too. */
export type Words = Required<Pick<TodoItem, 'text' | 'due' | 'time'>>;
type Told = Words & { color: string };

/** Gives a to-do other words, another date or another colour. `tellTodo` tells of it. */
export function reworded(item: TodoItem, news: Partial<Told>): TodoItem {
  const before = { ...item };
  const updatedAt = stampChange({ kind: 'list-op', domain: 'todo', op: 'item', item });
  return Object.assign(item, saying(before, news, updatedAt));
}

/** The to-do as it is once it says something else. `at`: when that was written, `updatedAt`: when it is told. */
export function saying(
  item: TodoItem,
  news: Partial<Told>,
  at: Milliseconds,
  updatedAt: Milliseconds = at,
): TodoItem {
  const said = toldIn(item);
  // What it says until then, and from then on.
  const before = item.was?.slice(0, -1) ?? [];
  const all = [...before, { ...said, at }, { ...said, ...news, at }].slice(-REMEMBERED);
  return { ...item, ...news, was: all, updatedAt, _at: { words: updatedAt, rest: restAt(item) } };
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
  const latestOf = (name: keyof Told) => latest((each, other) => saidSince(each, name, other), rest);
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

/** Since when it says one of its words. Where it doesn't say so itself the `other` one may, which somebody else tells of it. */
export function saidSince(item: Partial<TodoItem>, name: keyof Told, other: Partial<TodoItem>): number {
  const { was: said = other.was?.slice(0, 1) ?? [], updatedAt } = item;
  const latest = said.at(-1)?.[name];
  // Changed on a phone.
  if (latest !== (item[name] ?? '')) return asTime(updatedAt);
  return Math.min(asTime(said.findLast((each) => each[name] !== latest)?.at), asTime(updatedAt));
}

/** Tells others what it says here, as of when it was changed. */
export function tellTodo(item: TodoItem): void {
  emitListOp({ domain: 'todo', op: 'item', item }, item.updatedAt);
}

/** The to-do that an op brings, and the one that is here. */
export function todoIn(op: Fields): { item: Partial<TodoItem>; held?: TodoItem | undefined } {
  if (op.kind !== 'list-op' || op.domain !== 'todo' || op.op !== 'item') return { item: {} };
  const item = mapIn(op, 'item') as Partial<TodoItem>;
  return { item, held: state.lists.todo.items.find(({ id }) => id === asId(item.id)) };
}

/** What a parent changes by itself, and others may not have heard of who change the rest. */
function toldIn(item: TodoItem): Told {
  return { ...saidIn(item), color: item.color || '' };
}

/** Phones leave out what is blank. */
export function saidIn({ text, due, time }: TodoItem): Words {
  return { text: text || '', due: due || '', time: time || '' };
}
