// The family's recipe book: a pill for each folder, and the recipes of the one on show, or of all.

import type { ListContainer, RecipeItem } from '../../shared/document';
import { $ } from '../core/basics';
import { chip } from '../core/forms/fields';
import { html, update, type Html } from '../core/markup';
import { saveConfig, state } from '../core/state';
import { archiveLine, head, pillLabel, scopeButton } from '../lists/parts';
import { linesOf } from './page/text';
import {
  _recipeSeedDefaultsDesk,
  addRecipe,
  changeRecipe,
  curRecipeList,
  recipeById,
  recipeFolder,
  recipesChanged,
  recipesIn,
} from './store';
import { makeThumbs, thumbOf } from './thumb';

export function renderRecipesView(): void {
  _recipeSeedDefaultsDesk();
  const { lists, items } = state.lists.recipes;
  const current = curRecipeList();
  update(
    $('view-recipes'),
    html`${head('🍳 Recipes', 'your family recipe book')} ${archiveLine('add or change')}
      <div id="recipesBody">
        ${_recipeIntroHtmlDesk()}
        <div class="chips" role="group" aria-label="Recipe folders" data-key="folders">
          ${lists.length > 0 && chip('openAllRecipes', '', pillLabel('📚', 'All', items.length), isAll())}
          ${lists.map((folder) =>
            chip('openRecipeFolder', folder.id, pillOf(folder), !isAll() && folder.id === current?.id),
          )}
          <button class="chip new" data-do="newRecipeList">＋ New folder</button>
          <button
            class="chip apart"
            data-do="openSharedLinksDesk"
            title="Every recipe link this family has published, from any device — and take one down"
          >
            🔗 Links you've published
          </button>
        </div>
        ${current ? book(current) : noFolder()}
      </div>`,
  );
  makeThumbs();
}

export function openAllRecipes(): void {
  state.recipeAll = true;
  renderRecipesView();
}

export function openRecipeFolder(id: string): void {
  state.recipeAll = false;
  state.recipeListId = id;
  renderRecipesView();
}

export async function addRecipeItem(): Promise<void> {
  const field = $<HTMLInputElement>('recipeAddText');
  const text = field?.value.trim();
  field?.focus();
  const folder = curRecipeList();
  if (!field || !text || !folder) return;
  addRecipe({ listId: folder.id, text });
  field.value = '';
  await recipesChanged();
}

export async function moveRecipeDesktop(id: string, folderId: string): Promise<void> {
  const folder = recipeFolder(folderId);
  const item = recipeById(id);
  if (!folder || !item || item.listId === folderId) return;
  changeRecipe(id, { listId: folderId });
  if (!isAll()) state.recipeListId = folderId;
  await recipesChanged(`Moved to ${folder.name} ✓`);
}

export function _recipeIntroHtmlDesk(): Html | null {
  if (state.config?.recipesIntroSeen) return null;
  return html`<aside class="banner" id="rcIntroDesk">
    <div>
      <h2>🍳 Your family recipe book</h2>
      <p>
        Recipes are kept in folders: a few are there to start with, and you can add your own. Every recipe can
        be shared, emailed or printed, and a whole folder shared at once.
      </p>
    </div>
    <div class="row">
      <button class="sign" data-do="_recipeDismissIntroDesk" title="Close" aria-label="Close">✕</button>
    </div>
  </aside>`;
}

export function _recipeDismissIntroDesk(): void {
  state.config.recipesIntroSeen = true;
  void saveConfig();
  $('rcIntroDesk')?.remove();
}

/** The current folder stays what it is: new recipes go there. */
function isAll(): boolean {
  return !!state.recipeAll;
}

function book(folder: ListContainer): Html {
  const items = isAll() ? state.lists.recipes.items : recipesIn(folder.id);
  return html`<div class="add-recipe" data-key="add">
      <input
        id="recipeAddText"
        class="field"
        data-on-enter="addRecipeItem"
        placeholder="Add a recipe…"
        aria-label="Add a recipe"
      />
      <button class="button gold" data-do="addRecipeItem">Add</button>
    </div>
    ${!isAll() && folderActions(folder)}
    ${
      items.length
        ? html`<div class="recipes" data-key="recipes">${items.map(card)}</div>`
        : html`<p class="empty" data-key="none">
            ${isAll() ? 'No recipes yet' : 'No recipes in this folder yet'}
          </p>`
    }`;
}

function folderActions(folder: ListContainer): Html {
  const { id } = folder;
  return html`<div class="deeds" data-key="deeds">
    <button class="button small" data-do="shareRecipeFolder" data-id="${id}">📤 Share this folder</button>
    <button class="button bare small" data-do="renameRecipeList" data-id="${id}">✏️ Rename</button>
    ${scopeButton('toggleRecipeListScope', folder)}
    <button class="button bare small apart" data-do="deleteRecipeList" data-id="${id}">
      🗑 Delete folder
    </button>
  </div>`;
}

function noFolder(): Html {
  return html`<div class="empty" data-key="no folder">
    <div>
      <p class="caption">No recipe folders yet.</p>
      <p>Make one — "Nan's recipes", "Weeknight dinners", "Desserts" — and start your family recipe book.</p>
    </div>
    <button class="button gold" data-do="newRecipeList">＋ New recipe folder</button>
  </div>`;
}

/** A button and its own small buttons, never a button in a button. */
function card(item: RecipeItem): Html {
  const { id, text } = item;
  const name = text || 'Recipe';
  return html`<div class="card shelf" data-key="${id}">
    <button data-do="viewRecipeDesktop" data-id="${id}">
      ${thumbOf(item)}
      <span><b>${name}</b><small>${detailsOf(item)}</small></span>
    </button>
    <span class="sign move" title="Move this recipe to another folder">
      📁
      <select
        data-on-change="moveRecipeDesktop"
        data-id="${id}"
        title="Move this recipe to another folder"
        aria-label="Move ${name} to another folder"
      >
        ${!recipeFolder(item.listId) && html`<option value="" selected disabled>No folder</option>`}
        ${state.lists.recipes.lists.map(
          (folder) =>
            html`<option value="${folder.id}" ${folder.id === item.listId && 'selected'}>
              ${folder.icon || '🍳'} ${folder.name}
            </option>`,
        )}
      </select>
    </span>
    <button
      class="sign"
      data-do="deleteRecipeItem"
      data-id="${id}"
      title="Delete"
      aria-label="Delete ${name}"
    >
      ×
    </button>
  </div>`;
}

function detailsOf({ listId, ingredients, method }: RecipeItem): string {
  const folder = recipeFolder(listId);
  const count = linesOf(ingredients).length;
  return [
    isAll() && (folder ? `${folder.icon || '🍳'} ${folder.name}` : 'No folder'),
    count > 0 && `${count} ingredient${count === 1 ? '' : 's'}`,
    method?.trim() && 'method',
  ]
    .filter(Boolean)
    .join(' · ');
}

function pillOf({ id, icon, name }: ListContainer): Html {
  return pillLabel(icon || '🍳', name, recipesIn(id).length);
}
