// The shopping lists: a pill for each, and the one on show with what is still to get and what is in the basket.

import type { ListContainer, ShoppingItem } from '../../shared/document';
import { $ } from '../core/basics';
import { chip } from '../core/forms/fields';
import { html, type Html } from '../core/markup';
import { state } from '../core/state';
import { drawLists, leftOver, listCard, listRow, pillLabel, scopeButton } from './parts';
import { addToShopCat, curShopCat, itemsOfShopCat } from './shopping';

const SCOPE_TITLES = {
  shared: 'Shared with the family. Tap to keep on this computer only.',
  private: 'Private — only on this computer. Tap to share.',
};

export function renderShopping(): void {
  const current = curShopCat();
  const { cats, items } = state.lists.shopping;
  drawLists(
    $('listsBody'),
    html`<div class="chips" role="group" aria-label="Shopping lists" data-key="shopping lists">
        ${cats.map((cat) => chip('openShopCat', cat.id, pillOf(cat), cat.id === current?.id))}
        <button class="chip new" data-do="newShopCat">＋ New list</button>
      </div>
      ${current ? shopCat(current) : noShopCat()} ${leftOver(cats, items, ({ catId }) => catId, itemRow)}`,
  );
}

export function openShopCat(id: string): void {
  state.shopCatId = id;
  renderShopping();
}

export function addShopItem(): void {
  const current = curShopCat();
  const field = $<HTMLInputElement>('shopText');
  const text = field?.value.trim();
  if (!current || !field) return;
  field.focus();
  if (!text) return;
  field.value = '';
  void addToShopCat(current.id, text);
}

function shopCat(cat: ListContainer): Html {
  const { id, name = '' } = cat;
  const items = itemsOfShopCat(id);
  const open = items.filter(({ done }) => !done).toSorted((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0));
  const done = items.filter((item) => item.done).toSorted((a, b) => (b.doneAt ?? 0) - (a.doneAt ?? 0));
  return listCard(
    id,
    html`<div class="list-add">
        <input
          id="shopText"
          class="field"
          data-on-enter="addShopItem"
          placeholder="Add to ${name}…"
          aria-label="Add to ${name}"
        />
        <button class="button gold" data-do="addShopItem">Add</button>
        <div class="row">
          ${scopeButton('toggleShopCatScope', cat, SCOPE_TITLES)}
          <button class="button bare small delete" data-do="deleteShopCat" data-id="${id}">
            🗑 Delete "${name}" list
          </button>
        </div>
      </div>
      ${
        open.length
          ? html`<ul>
              ${open.map(itemRow)}
            </ul>`
          : html`<p class="empty">
              Nothing on the ${name.toLowerCase()} list.<br />Add items above — or say them on your phone.
            </p>`
      }`,
    done.length > 0 &&
      html`<h2>
          <span>In the basket · ${done.length}</span>
          <button class="button bare small" data-do="clearShopGot" data-id="${id}">Clear</button>
        </h2>
        <ul>
          ${done.map(itemRow)}
        </ul>`,
  );
}

function noShopCat(): Html {
  return html`<div class="empty" data-key="no shopping list">
    <p>
      No shopping lists yet.<br />Make one — "Groceries", "Hardware", "Pharmacy" — and add to it here, or just
      say it on your phone.
    </p>
    <button class="button gold" data-do="newShopCat">＋ New list</button>
  </div>`;
}

function itemRow({ id, text = '', done }: ShoppingItem): Html {
  return listRow({ id, text, done, tick: 'toggleShop', remove: 'deleteShop', removeTitle: 'Remove' });
}

function pillOf({ id, icon, name }: ListContainer): Html {
  return pillLabel(icon || '🛒', name, itemsOfShopCat(id).filter(({ done }) => !done).length);
}
