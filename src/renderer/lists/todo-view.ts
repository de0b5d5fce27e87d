// The to-dos of all lists as one, by importance and date.

import type { TodoItem } from '../../shared/document';
import { calWhoLabel, firstName } from '../calendar/owners';
import { $, _whoName } from '../core/basics';
import { dateField, datesAreWhole, dayIn } from '../core/forms/date-field';
import { html, type Html } from '../core/markup';
import { state } from '../core/state';
import { isFamilyOnItsWay } from '../sharing/first-lists';
import { drawLists, listCard, listRow } from './parts';
import { _colorHex, _colorRank, _ensureTodoList, addTodo, DONE_KEEP, fmtDue, TODO_COLORS } from './todo';

/** The next to-do's. It stays as chosen. */
let addColor = 'white';

export function renderTodo(): void {
  // On the phones a second list would show beside the family's.
  if (!isFamilyOnItsWay()) _ensureTodoList();
  const { items } = state.lists.todo;
  const open = items.filter(({ done }) => !done).toSorted(byImportance);
  const done = items.filter((item) => item.done).toSorted((a, b) => (b.doneAt ?? 0) - (a.doneAt ?? 0));
  drawLists(
    $('listsBody'),
    listCard(
      'todo',
      html`${addRow()}
      ${TODO_COLORS.map(({ label }, rank) =>
        group(
          label,
          open.filter(({ color }) => _colorRank(color) === rank),
        ),
      )}
      ${
        !open.length &&
        html`<p class="empty">
          ${items.length ? 'All done here 🎉' : 'Nothing yet — add your first to-do above.'}
        </p>`
      }`,
      done.length > 0 &&
        html`<h2>Done · ${done.length}${done.length >= DONE_KEEP && ` (keeping latest ${DONE_KEEP})`}</h2>
          <ul>
            ${done.map(todoRow)}
          </ul>`,
    ),
  );
  markUnset();
}

/** An empty date shows what it is for, not its pattern. */
export function markUnset(): void {
  for (const field of document.querySelectorAll<HTMLInputElement>('#listsBody [data-hint]'))
    field.classList.toggle('unset', !field.value);
}

export function setTodoAddColor(id: string, swatch: HTMLElement): void {
  addColor = id;
  for (const each of swatch.parentElement?.children ?? [])
    each.setAttribute('aria-pressed', String(each === swatch));
}

export function addTodoItem(): void {
  if (!datesAreWhole($('listsBody'))) return;
  const fields = ['Text', 'Due', 'Time', 'Who'].map((name) => $<HTMLInputElement>(`todo${name}`));
  const [text = '', , time = '', who = ''] = fields.map((field) => field?.value.trim());
  const due = dayIn('todoDue');
  fields[0]?.focus();
  if (!text) return;
  // Before the calendar has its date: the parent may be typing the next one by then.
  for (const field of fields) if (field) field.value = '';
  markUnset();
  void addTodo({ text, due, time: time.slice(0, 5), who, color: addColor });
}

function byImportance(a: TodoItem, b: TodoItem): number {
  const [due, other] = [a.due || '9999', b.due || '9999'];
  if (due !== other) return due < other ? -1 : 1;
  return (a.createdAt ?? 0) - (b.createdAt ?? 0);
}

function group(label: string, items: readonly TodoItem[]): Html | null {
  if (!items.length) return null;
  return html`<h2 data-key="${label}">${label}</h2>
    <ul data-key="${label} rows">
      ${items.map(todoRow)}
    </ul>`;
}

function addRow(): Html {
  const parents = (['admin', 'coparent'] as const).map((role) => ({
    id: role as string,
    name: _whoName(role),
  }));
  const children = state.family.map((child) => ({ id: `kid:${child.id}`, name: firstName(child) }));
  return html`<div class="list-add">
    <input
      id="todoText"
      class="field whole"
      data-on-enter="addTodoItem"
      placeholder="Add a to-do…"
      aria-label="Add a to-do"
    />
    ${dateField(
      { id: 'todoDue', className: 'detail unset' },
      html`data-on-input="todoDetail" data-on-enter="addTodoItem" data-hint="Due date" title="Due date
      (optional)" aria-label="Due date (optional)"`,
    )}
    <input
      id="todoTime"
      class="field detail unset"
      type="time"
      step="60"
      data-on-input="todoDetail"
      data-on-enter="addTodoItem"
      data-hint="Time"
      title="Time (optional)"
      aria-label="Time (optional)"
    />
    <select id="todoWho" class="field detail" title="Whose to-do?" aria-label="Whose to-do?">
      <option value="">👪 Anyone</option>
      ${[...parents, ...children].map(({ id, name }) => html`<option value="${id}">${name}</option>`)}
    </select>
    <div role="group" aria-label="Priority">
      ${TODO_COLORS.map(
        ({ id, label, swatch }) =>
          html`<button
            class="list-swatch"
            style="--dot: ${swatch}"
            data-do="setTodoAddColor"
            data-id="${id}"
            title="${label}"
            aria-label="${label}"
            aria-pressed="${String(id === addColor)}"
          ></button>`,
      )}
    </div>
    <button class="button gold small" data-do="addTodoItem">Add</button>
  </div>`;
}

function todoRow(todo: TodoItem): Html {
  const { id, text = '', due, time, color, done } = todo;
  const person = calWhoLabel(todo);
  const when = due ? `📅 ${fmtDue(due, time)}` : time && `🕘 ${time}`;
  const details = [when, person && `👤 ${person}`].filter(Boolean);
  return listRow({
    id,
    text,
    done,
    tick: 'toggleTodo',
    remove: 'deleteTodo',
    removeTitle: 'Delete',
    sign: html`<button
      class="list-swatch"
      style="--dot: ${_colorHex(color)}"
      data-do="cycleTodoColor"
      data-id="${id}"
      title="Priority — click to change"
      aria-label="Priority of ${text}: ${TODO_COLORS[_colorRank(color)]?.label}"
    ></button>`,
    details: details.length > 0 && html`<small>${details.join(' · ')}</small>`,
  });
}
