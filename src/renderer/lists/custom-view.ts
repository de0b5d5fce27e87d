// The tab of a list of the parents' own making.

import { $ } from '../core/basics';
import { html } from '../core/markup';
import { state } from '../core/state';
import { addToCustomList, curCustomList } from './custom';
import { drawLists, listCard, listRow } from './parts';

export function renderCustomListView(): void {
  const list = curCustomList();
  if (!list) return;
  const items = list.items.toReversed().toSorted((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
  drawLists(
    $('listsBody'),
    listCard(
      state.listsTab ?? '',
      html`<div class="list-add">
          <input
            id="customText"
            class="field"
            data-on-enter="addCustomListItem"
            placeholder="Add an item…"
            aria-label="Add an item"
          />
          <button class="button gold" data-do="addCustomListItem">Add</button>
        </div>
        ${
          items.length
            ? html`<ul>
                ${items.map(({ id, text }) =>
                  listRow({ id, text, remove: 'deleteCustomListItem', removeTitle: 'Delete' }),
                )}
              </ul>`
            : html`<p class="empty">No items yet</p>`
        }
        <p class="small quiet reach">💻 On this computer only</p>`,
    ),
  );
}

export function addCustomListItem(): void {
  const field = $<HTMLInputElement>('customText');
  const text = field?.value.trim();
  field?.focus();
  if (!field || !text) return;
  field.value = '';
  void addToCustomList(text);
}
