// The family's to-dos. They stand in lists, which the phones show one by one; here they are one. A to-do with a date has an
// entry in the calendar until it is done.

import type { ListContainer, TodoItem } from '../../shared/document';
import { addCalendarEvent, bringBackCalEvent, deleteCalendarEvent, reviseCalEvent } from '../calendar/store';
import { changedFields } from '../core/forms/changed-fields';
import { writeDate } from '../core/dates';
import { _lid, emitListOp } from '../core/outbox';
import { openMiniForm } from '../core/forms/small-forms';
import { state, writeLater } from '../core/state';
import { refresh } from '../core/views';
import { keepChange, stamp } from '../sharing/change';
import { listsChanged } from './changed';
import { entryOf, entryTimes, inCalendar, newEntryOf } from './todo-entry';
import { reworded, tellTodo, type Words } from './todo-words';

/** From important to not urgent. The phones draw the same. */
export const TODO_COLORS = [
  { id: 'red', label: 'Important', swatch: '#e26d6d' },
  { id: 'yellow', label: 'Soon', swatch: '#e3c558' },
  { id: 'green', label: 'Whenever', swatch: '#7fb98a' },
  { id: 'white', label: 'Not urgent', swatch: '#c9c4ba' },
] as const;

/** Done to-dos that each list keeps. */
export const DONE_KEEP = 50;

export function _colorRank(color: string | undefined): number {
  const rank = TODO_COLORS.findIndex(({ id }) => id === color);
  return rank < 0 ? TODO_COLORS.length - 1 : rank;
}

export function _colorHex(color: string | undefined): string {
  return TODO_COLORS[_colorRank(color)]!.swatch;
}

/** "Mon, 28 Dec · 09:30" */
export function fmtDue(due: string, time = ''): string {
  const day = writeDate(due, { weekday: 'short', day: 'numeric', month: 'short' });
  return day ? `${day}${time && ` · ${time}`}` : `${due} ${time}`;
}

/** The list that new to-dos join. */
export function curTodoList(): ListContainer | null {
  const { lists } = state.lists.todo;
  const current = lists.find(({ id }) => id === state.todoListId) ?? lists[0];
  if (current) state.todoListId = current.id;
  return current ?? null;
}

/** Makes a list when there is none. On disk at once: forgotten, it would be made again beside what the phones have. */
export function _ensureTodoList(): ListContainer {
  const current = curTodoList();
  if (current) return current;
  const container: ListContainer = {
    id: _lid('tl'),
    name: 'To-Do',
    icon: '✅',
    purpose: '',
    scope: 'shared',
    createdAt: Date.now(),
  };
  state.lists.todo.lists.push(container);
  state.todoListId = container.id;
  void keepChange('lists', { tell: () => emitListOp({ domain: 'todo', op: 'container', container }) });
  return container;
}

export type NewTodo = Required<Pick<TodoItem, 'text' | 'due' | 'time' | 'who' | 'color'>>;

/** Without its date in the calendar until the calendar can take it. */
export async function addTodo(todo: NewTodo): Promise<void> {
  const list = _ensureTodoList();
  const now = Date.now();
  const item: TodoItem = {
    id: _lid('td'),
    listId: list.id,
    ...todo,
    done: false,
    doneAt: 0,
    calEventId: null,
    createdAt: now,
    updatedAt: now,
  };
  if (todo.due) await calendarTakes(item, addDate);
  state.lists.todo.items.push(item);
  emitListOp({ domain: 'todo', op: 'item', item });
  await listsChanged();
}

export async function toggleTodo(id: string): Promise<void> {
  const item = todoById(id);
  if (!item) return;
  item.done = !item.done;
  item.doneAt = item.done ? Date.now() : 0;
  stamp(item);
  if (item.done) await dropDate(item);
  // Another device may have changed or deleted it while the calendar was written.
  if (todoById(id) === item) emitListOp({ domain: 'todo', op: 'item', item });
  if (item.done && item.listId) await pruneTodoDone(item.listId);
  await listsChanged();
}

export async function deleteTodo(id: string): Promise<void> {
  const item = todoById(id);
  if (!item) return;
  await remove([item]);
  await listsChanged();
}

/** Keeps the newest done to-dos of a list. */
export async function pruneTodoDone(listId: string): Promise<void> {
  const done = state.lists.todo.items.filter((item) => item.done && item.listId === listId);
  const old = done.toSorted((a, b) => (b.doneAt ?? 0) - (a.doneAt ?? 0)).slice(DONE_KEEP);
  await remove(old);
}

/** Red, yellow, green, white, and red again. */
export async function cycleTodoColor(id: string): Promise<void> {
  const item = todoById(id);
  if (!item) return;
  const at = TODO_COLORS.findIndex((color) => color.id === item.color);
  tellTodo(reworded(item, { color: TODO_COLORS[(at + 1) % TODO_COLORS.length]!.id }));
  await listsChanged();
}

// For those who know the list too: nothing happens when the to-do has moved.

export async function toggleTodoItem(listId: string, id: string): Promise<void> {
  if (todoById(id)?.listId === listId) await toggleTodo(id);
}

export async function deleteTodoItem(listId: string, id: string): Promise<void> {
  if (todoById(id)?.listId === listId) await deleteTodo(id);
}

/** Edits a to-do's words and date. */
export function editTodoItem(listId: string, id: string): void {
  const todo = todoById(id);
  if (todo?.listId !== listId) return;
  state.todoListId = listId;
  const { text = '', due = '', time = '', who = '', color = TODO_COLORS.at(-1)!.id } = todo;
  const shown = { text, due, time };
  openMiniForm({
    title: 'Edit to-do',
    rows: [
      { key: 'text', label: `On the list “${curTodoList()?.name ?? ''}”`, value: text },
      { key: 'due', label: 'Due date (optional)', type: 'date', value: due },
      { key: 'time', label: 'Time (optional)', type: 'time', value: time },
    ],
    async onSave({ text: words = '', due: day = '', time: clock = '' }) {
      const fields = { text: words, due: day, time: clock.slice(0, 5) };
      const changed = changedFields(fields, shown);
      if (!Object.keys(changed).length) return;
      // The other parent deleted or hid it meanwhile: what was written here isn't lost.
      if (todoById(id)) await changeTodo(id, changed, shown);
      else await addTodo({ ...fields, who, color });
    },
  });
}

function todoById(id: string): TodoItem | undefined {
  return state.lists.todo.items.find((item) => item.id === id);
}

/** Its entry in the calendar learns only what is new since `shown`: a parent may have moved it to another day there. */
export async function changeTodo(id: string, fields: Partial<Words>, shown: Words): Promise<void> {
  const item = todoById(id);
  if (!item) return;
  const { text = '', due = '', time = '', done } = reworded(item, fields);
  const news = changedFields({ text, due, time }, shown);
  const entry = entryOf(item);
  if (!due) await dropDate(item);
  else if (entry) await calendarTakes(item, () => reviseCalEvent(entry.id, () => inCalendar(news)));
  // A parent may have deleted it in the calendar: a new date puts it back there, new words alone don't.
  else if (!done && ('due' in news || 'time' in news)) {
    // The same entry as the other parent's, who may be giving it a date too. With a number at its end it would be one of a series.
    item.calEventId ??= `cal-${item.id}-due`;
    await calendarTakes(item, addDate);
  }
  if (todoById(id) === item) tellTodo(item);
  // It is edited from the timeline.
  refresh('timeline');
  await listsChanged();
}

/** On a full disk it goes in with the next save, if the to-do still wants it then. */
async function calendarTakes(item: TodoItem, write: (item: TodoItem) => Promise<unknown>): Promise<void> {
  try {
    await write(item);
  } catch (error) {
    console.error('A to-do’s date in the calendar:', error);
    writeLater(`the date of ${item.id}`, async () => {
      if (todoById(item.id) !== item || item.done || !item.due) return true;
      await write(item);
      emitListOp({ domain: 'todo', op: 'item', item: stamp(item) });
      await listsChanged();
      return true;
    });
  }
}

async function addDate(item: TodoItem): Promise<void> {
  const entry = entryOf(item) ? null : newEntryOf(item);
  if (!entry) return;
  const { calEventId: id } = item;
  item.calEventId = (
    await (id ? bringBackCalEvent({ ...entry, id }, entryTimes(item)) : addCalendarEvent(entry))
  ).id;
}

/** All at once: thousands may go that were ticked on phones, and one by one each would write the outbox anew. */
async function remove(items: readonly TodoItem[]): Promise<void> {
  // One that was ticked on a phone has lost its entry then.
  for (const item of items) if (item.calEventId && (!item.done || entryOf(item))) await dropDate(item);
  const ids = new Set(items.map(({ id }) => id));
  for (const itemId of ids) emitListOp({ domain: 'todo', op: 'del', itemId });
  const { todo } = state.lists;
  todo.items = todo.items.filter(({ id }) => !ids.has(id));
}

async function dropDate(item: TodoItem): Promise<void> {
  const id = item.calEventId;
  if (!id) return;
  item.calEventId = null;
  try {
    await deleteCalendarEvent(id);
  } catch (error) {
    console.error('A done to-do’s date in the calendar:', error);
    writeLater(`the old date of ${item.id}`, async () => (await deleteCalendarEvent(id), true));
  }
}
