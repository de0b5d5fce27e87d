// The Letters & Cards view: where one is, what can be added, the folders there, then the letters and cards.

import type { LettersFolder } from '../../shared/document';
import { $ } from '../core/basics';
import { html, update, type Html } from '../core/markup';
import { _lcFolderPrivate } from '../core/outbox';
import { state } from '../core/state';
import { isShared } from '../sharing/scopes';
import { hidingWords, isMadeHere } from '../sharing/stays-here';
import { itemCard } from './item-card';
import { _lcCount, _lcCrumbs, _lcFolders, _lcItems, lettersFolder } from './tree';

export function renderLetters(): void {
  const here = lettersFolder(state.letterFolderId);
  const folderId = here?.id ?? null;
  state.letterFolderId = folderId;
  const folders = _lcFolders(folderId);
  const items = _lcItems(folderId);
  update(
    $('view-letters'),
    html`<header class="head">
        <div>
          <h1>Letters &amp; Cards</h1>
          <p>treasured messages — freeze a moment in time</p>
        </div>
        <div class="go">
          <button class="button" data-do="openPhone">📱 Add from phone</button>
          <button class="button gold" data-do="openWriteLetterModal">✉ Write a letter</button>
        </div>
      </header>
      <nav class="folder-levels" aria-label="Folders">${crumbs(folderId)}</nav>
      <div class="deeds">
        <button class="button small" data-do="lcNewFolder">📁 New folder</button>
        <button class="button small" data-do="lcAddItem" data-kind="letter">✉ Add letter</button>
        <button class="button small" data-do="lcAddItem" data-kind="card">🎴 Add card</button>
        ${
          here &&
          html`<div class="apart">
            <button class="button bare small" data-do="lcRenameFolder" data-id="${here.id}">✏️ Rename</button>
            <button class="button bare small" data-do="lcDeleteFolder" data-id="${here.id}">
              🗑 Delete folder
            </button>
          </div>`
        }
      </div>
      ${folders.length > 0 && html`<div class="shelves" data-key="folders">${folders.map(tile)}</div>`}
      ${items.length > 0 && html`<div class="keepsakes" data-key="items">${items.map(itemCard)}</div>`}
      ${
        !folders.length &&
        !items.length &&
        html`<div class="empty" data-key="empty">
          <p class="caption">
            Keep the letters and cards your children are given: Nan’s birthday card, a note from a teacher,
            the postcard that came a month late. Make a folder for each person or occasion.
          </p>
        </div>`
      }`,
  );
}

/** Opens a folder; null for the top. */
export function lcGo(folderId: string | null): void {
  state.letterFolderId = folderId;
  renderLetters();
  $('mainview')?.scrollTo(0, 0);
  // The control that was pressed may be gone.
  $('view-letters')?.querySelector<HTMLElement>('[aria-current]')?.focus({ preventScroll: true });
}

function crumbs(folderId: string | null): Html {
  const ways = [{ id: '', name: '🏠 All' }, ..._lcCrumbs(folderId)];
  return html`<p class="crumbs">
    ${ways.map(({ id, name }, i) =>
      i === ways.length - 1
        ? html`<b tabindex="-1" aria-current="page">${name}</b>`
        : html`<button data-do="lcGo" data-id="${id}">${name}</button><span aria-hidden="true">›</span>`,
    )}
  </p>`;
}

function tile(folder: LettersFolder): Html {
  const { id, name } = folder;
  const count = _lcCount(id);
  const [sign, title] = sharingOf(folder);
  return html`<div class="card shelf" data-key="${id}">
    <button data-do="lcGo" data-id="${id}">
      <span class="thumb" aria-hidden="true">📁</span>
      <span><b>${name}</b><small>${count} ${count === 1 ? 'item' : 'items'}</small></span>
    </button>
    <button class="sign" data-do="lcToggleFolderScope" data-id="${id}" title="${title}" aria-label="${title}">
      ${sign}
    </button>
  </div>`;
}

function sharingOf(folder: LettersFolder): [sign: string, title: string] {
  if (!isShared(folder)) return ['🔒', hidingWords('Private to you', folder)];
  if (_lcFolderPrivate(folder.parentId)) return ['🔒', 'Private, like the folder that it is in'];
  return isMadeHere(folder)
    ? ['💻', 'On this computer only']
    : ['👪', hidingWords('Shared with co-parent', folder)];
}
