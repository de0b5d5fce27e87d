// The Wishlist view: a pill for each person, and the gift ideas of the one on show.

import type { ListContainer, WishlistItem } from '../../shared/document';
import { _wishlistNoteHtml, _wlLinkCard, titleFor } from '../../shared/wishlist-link';
import { $ } from '../core/basics';
import { chip } from '../core/forms/fields';
import { html, ownMarkup, type Html } from '../core/markup';
import { saveConfig, state } from '../core/state';
import { keepsArchive } from '../sharing/stays-here';
import { archiveLine, drawLists, head, leftOver, listCard, listRow, pillLabel, scopeButton } from './parts';
import {
  _wishlistSeedDefaultsDesk,
  _wishlistSeedMembersDesk,
  addGift,
  curWishlistList,
  giftsOf,
  nameParentsList,
} from './wishlist';

export function renderWishlistView(): void {
  _wishlistSeedDefaultsDesk();
  nameParentsList();
  const { lists, items } = state.lists.wishlist;
  const current = curWishlistList();
  drawLists(
    $('view-wishlist'),
    html`${head('🎁 Wishlist', 'one gift list per person')} ${archiveLine('add or cross off')}
      <div id="wishlistBody">
        ${_wishlistIntroHtmlDesk()}
        <div class="chips" role="group" aria-label="Wishlists" data-key="wishlists">
          ${lists.map((list) => chip('openWishlist', list.id, pillOf(list), list.id === current?.id))}
          <button class="chip new" data-do="newWishlistList">＋ New</button>
          ${current && membersWithout(lists).map(memberChip)}
        </div>
        ${current ? wishlist(current) : noWishlist()}
        ${leftOver(lists, items, ({ listId }) => listId, giftRow)}
      </div>`,
  );
}

export function openWishlist(id: string): void {
  state.wishlistListId = id;
  renderWishlistView();
}

export function addWishlistItem(): void {
  const current = curWishlistList();
  const [gift, note] = [$<HTMLInputElement>('wishText'), $<HTMLInputElement>('wishNote')];
  const text = gift?.value.trim();
  if (!current || !gift || !note) return;
  gift.focus();
  if (!text) return;
  const more = note.value.trim();
  gift.value = note.value = '';
  void addGift(current.id, text, more);
}

export function _wishlistIntroHtmlDesk(): Html | null {
  if (state.config?.wishlistIntroSeen) return null;
  return html`<aside class="banner" id="wishlistIntro">
    <div>
      <h2>🎁 One wishlist per person</h2>
      <p>
        Jot gift ideas down all through the year, whoever hears them first. Click a gift to cross it
        off${keepsArchive() ? '.' : ', and your partner knows that it is sorted.'}
      </p>
    </div>
    <div class="row">
      <button class="sign" data-do="_wishlistDismissIntroDesk" title="Close" aria-label="Close">✕</button>
    </div>
  </aside>`;
}

export function _wishlistDismissIntroDesk(): void {
  if (state.config) {
    state.config.wishlistIntroSeen = true;
    void saveConfig();
  }
  $('wishlistIntro')?.remove();
}

export function _wishlistNoteHtmlDesk(note: string | undefined): Html {
  return ownMarkup(_wishlistNoteHtml(note));
}

function wishlist(list: ListContainer): Html {
  const { id, name = '' } = list;
  const gifts = giftsOf(id);
  const open = gifts.filter(({ done }) => !done).toSorted((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
  const done = gifts.filter((gift) => gift.done).toSorted((a, b) => (b.doneAt ?? 0) - (a.doneAt ?? 0));
  return listCard(
    id,
    html`<div class="list-add">
        <input
          id="wishText"
          class="field whole"
          data-on-enter="addWishlistItem"
          placeholder="Add a gift idea to ${name}…"
          aria-label="Add a gift idea to ${name}"
        />
        <input
          id="wishNote"
          class="field"
          data-on-enter="addWishlistItem"
          placeholder="Size, colour or a link (optional)"
          aria-label="Size, colour or a link (optional)"
        />
        <button class="button gold" data-do="addWishlistItem">Add</button>
        <div class="row">
          <button class="button bare small" data-do="renameWishlistList" data-id="${id}">✏️ Rename</button>
          ${scopeButton('toggleWishlistScope', list)}
          <button class="button bare small delete" data-do="deleteWishlistList" data-id="${id}">
            🗑 Delete list
          </button>
        </div>
      </div>
      ${
        open.length
          ? html`<ul>
              ${open.map(giftRow)}
            </ul>`
          : html`<p class="empty">
              ${
                done.length
                  ? 'Everything on this list is sorted 🎉'
                  : `Nothing on ${name}'s list yet — add the first idea above.`
              }
            </p>`
      }`,
    done.length > 0 &&
      html`<h2>Sorted · ${done.length}</h2>
        <ul>
          ${done.map(giftRow)}
        </ul>`,
  );
}

function noWishlist(): Html {
  return html`<div class="empty" data-key="no wishlist">
    <p>
      No wishlists yet.<br />Make one per person — yours, your partner's, each child's — and jot ideas down
      through the year.
    </p>
    <button class="button gold" data-do="newWishlistList">＋ New wishlist</button>
  </div>`;
}

function giftRow({ id, text, note, done }: WishlistItem): Html {
  const { label, url } = titleFor(text);
  return listRow({
    id,
    text: label,
    done,
    className: 'gift',
    tick: 'toggleWishlistItem',
    remove: 'deleteWishlistItem',
    removeTitle: 'Remove',
    details: html`${ownMarkup(_wlLinkCard(url))}
    ${note && html`<div class="note-of-gift">${_wishlistNoteHtmlDesk(note)}</div>`}
    ${done && html`<small class="good">✓ sorted</small>`}`,
  });
}

/** A child that was added after the first lists, or one whose list was deleted. */
function membersWithout(lists: readonly ListContainer[]) {
  return _wishlistSeedMembersDesk().filter((member) => !lists.some(({ id }) => id === member.id));
}

function memberChip({ id, name }: { id: string; name: string }): Html {
  return html`<button class="chip new" data-do="addWishlistMemberFolderDesk" data-id="${id}">
    <span>＋ ${name}'s list</span>
  </button>`;
}

function pillOf({ id, icon, name }: ListContainer): Html {
  return pillLabel(icon || '🎁', name, giftsOf(id).filter(({ done }) => !done).length);
}
