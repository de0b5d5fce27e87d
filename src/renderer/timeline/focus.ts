// "Today's Focus" beside the timeline: what the calendar holds for today, and the to-dos that are marked important.

import { getTodayStr } from '../../shared/days';
import type { TodoItem } from '../../shared/document';
import { _calEventById, expandCalEvents, type Occurrence } from '../calendar/occurrences';
import { _calWhoVisible, calWhoLabel, childOf } from '../calendar/owners';
import { _sameCalEvent } from '../calendar/store';
import { kidById } from '../core/basics';
import { writeDate } from '../core/dates';
import { html, type Html } from '../core/markup';
import { state } from '../core/state';

declare module '../core/hooks' {
  interface Hooks {
    openCalEventModal(options: { eventId: string }): unknown;
    toggleTodoItem(listId: string, itemId: string): unknown;
    editTodoItem(listId: string, itemId: string): unknown;
    deleteTodoItem(listId: string, itemId: string): unknown;
  }
}

const MOST_TODOS = 6;

export function focusPanel(now = new Date()): Html {
  const today = getTodayStr(now);
  const events = eventsOf(today);
  const todos = importantTodos(state.lists.todo.items, today);
  return html`<section class="card panel">
    <h2>
      📌 Today's Focus <small>${writeDate(now, { weekday: 'short', day: 'numeric', month: 'short' })}</small>
    </h2>
    <div>
      <h3>📅 Calendar</h3>
      ${events.length ? events.map((event) => eventRow(event, events)) : html`<p class="faint small">No events today</p>`}
    </div>
    <div>
      <h3>🔴 Important TODOs</h3>
      ${
        todos.length
          ? todos.map((todo) => todoRow(todo, today))
          : html`<p class="faint small">
              None — mark a to-do 🔴 red and it shows here, same as on the phones' Today.
            </p>`
      }
    </div>
  </section>`;
}

/** Overdue ones and today's first; each group in the order of its lists. */
export function importantTodos(items: readonly TodoItem[], today: string): TodoItem[] {
  const open = items.filter(({ done, color }) => !done && color === 'red');
  const isPressing = (item: TodoItem): boolean => !!dayOf(item) && dayOf(item) <= today;
  return [...open.filter(isPressing), ...open.filter((item) => !isPressing(item))].slice(0, MOST_TODOS);
}

function eventsOf(today: string): Occurrence[] {
  try {
    return expandCalEvents(new Date(`${today}T00:00:00`), new Date(`${today}T23:59:59`)).filter(
      (event) => event.date === today && _calWhoVisible(event),
    );
  } catch (error) {
    console.error('The calendar for today:', error);
    return [];
  }
}

function eventRow(event: Occurrence, events: readonly Occurrence[]): Html {
  const id = _calEventById(event.id)?.id;
  // Two children at one training, both parents at work: whose is this one, to change or delete?
  const isTwin = events.some((other) => other !== event && _sameCalEvent(other, event));
  const owner = isTwin && (kidById(childOf(event))?.name || calWhoLabel(event));
  return html`<div class="today-row" data-key="${event.id}">
    <time>${clock(event.time)}</time>
    <b>${event.title || '(untitled)'}${owner && ` · ${owner}`}</b>
    ${
      id &&
      html`<span class="tools">
        ${tool('editFocusEvent', '✏️', 'Edit event', id)} ${tool('deleteFocusEvent', '🗑', 'Delete event', id)}
      </span>`
    }
  </div>`;
}

function todoRow(todo: TodoItem, today: string): Html {
  const { id, listId = '' } = todo;
  return html`<div class="today-row todo" data-key="${id}">
    <input
      type="checkbox"
      data-on-change="tickFocusTodo"
      data-id="${id}"
      data-list="${listId}"
      title="Mark as done"
      aria-label="Mark as done"
    />
    <span><b>${todo.text || '(untitled)'}</b>${dueLine(todo, today)}</span>
    <span class="tools">
      ${tool('editFocusTodo', '✏️', 'Edit todo', id, listId)}
      ${tool('deleteFocusTodo', '🗑', 'Delete todo', id, listId)}
    </span>
  </div>`;
}

function tool(action: string, sign: string, what: string, id: string, listId?: string): Html {
  return html`<button
    class="sign"
    data-do="${action}"
    data-id="${id}"
    data-list="${listId}"
    title="${what}"
    aria-label="${what}"
  >
    ${sign}
  </button>`;
}

function dueLine(todo: TodoItem, today: string): Html | null {
  const day = dayOf(todo);
  if (!day) return null;
  if (day < today) return html`<small class="bad">Overdue</small>`;
  if (day === today) return html`<small>Today</small>`;
  const written = writeDate(day, { weekday: 'short', day: 'numeric', month: 'short' });
  return html`<small>${written}${todo.time && ` · ${todo.time}`}</small>`;
}

function dayOf({ due }: TodoItem): string {
  return (due ?? '').slice(0, 10);
}

/** "9:30am", "3:00pm" */
function clock(time: string | null | undefined): string {
  if (!time) return 'All day';
  const [hours = 0, minutes = 0] = time.split(':').map(Number);
  return `${hours % 12 || 12}:${String(minutes).padStart(2, '0')}${hours < 12 ? 'am' : 'pm'}`;
}
