// The Lists view: its tabs, and the body of the one that is open.

import { $ } from '../core/basics';
import { html, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { renderCustomListView } from './custom-view';
import { renderNotes } from './notes-view';
import { archiveLine, head } from './parts';
import { renderShopping } from './shopping-view';
import { renderTodo } from './todo-view';

const TABS = { todo: '✅ To-Do', shopping: '🛒 Shopping', notes: '🗒 Notes' };

export function renderLists(): void {
  // Recipes stood here once.
  if (!state.listsTab || state.listsTab === 'recipes') state.listsTab = 'todo';
  update(
    $('view-lists'),
    html`${head('Lists', 'to-dos, shopping & quick notes')} ${archiveLine('add or tick off')}
      <nav class="list-tabs" id="listsTabs" aria-label="Lists" data-live></nav>
      <div id="listsBody" data-live></div>`,
  );
  renderCustomListsTabs();
  if (state.listsTab === 'todo') renderTodo();
  else if (state.listsTab === 'shopping') renderShopping();
  else if (state.listsTab === 'notes') renderNotes();
  else renderCustomListView();
}

export function renderCustomListsTabs(): void {
  // Beside the lists stands what a phone tells of lists of its own: no list here shows it.
  const custom = Object.keys(state.lists.custom)
    .filter((id) => id.startsWith('custom-'))
    .toSorted();
  update(
    $('listsTabs'),
    html`${Object.entries(TABS).map(([id, label]) => tab(id, label))}
      ${custom.map((id) => customTab(id, state.lists.custom[id]?.name || id))}
      <button
        data-do="openNewCustomListModal"
        title="Create a new list type"
        aria-label="Create a new list type"
      >
        ＋
      </button>`,
  );
}

export function setListsTab(tab: string): void {
  state.listsTab = tab;
  renderLists();
}

function tab(id: string, label: string): Html {
  const on = state.listsTab === id;
  return html`<button
    id="ltab-${id}"
    class="${on && 'on'}"
    ${on && html`aria-current="true"`}
    data-do="setListsTab"
    data-id="${id}"
  >
    ${label}
  </button>`;
}

/** The open one can be deleted. */
function customTab(id: string, name: string): Html {
  return html`${tab(id, name)}
  ${
    state.listsTab === id &&
    html`<button
      id="ltab-delete"
      class="delete"
      data-do="deleteCustomList"
      data-id="${id}"
      title="Delete this list"
      aria-label="Delete this list"
    >
      ×
    </button>`
  }`;
}
