// The form in which a recipe is written.

import type { RecipeItem } from '../../shared/document';
import { valueOf } from '../core/basics';
import { changedFields } from '../core/forms/changed-fields';
import { titled, type Dialog } from '../core/forms/dialogs';
import { html, type Html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { openWriting } from '../core/forms/writing-dialog';
import { isShared } from '../sharing/scopes';
import { _rcDeskPhoto, drawPhoto, holdPhoto, photoPicked } from './form-photo';
import { newRecipeList } from './folder-dialogs';
import {
  addRecipe,
  changeRecipe,
  curRecipeList,
  deleteRecipeItem,
  folderForRecipe,
  recipeById,
  recipeFolder,
  recipesChanged,
} from './store';

const NEW_FOLDER = '__new';

let dialog: Dialog | null = null;
/** What the form began with. */
let shown: Typed;

export type Next = (id: string) => void;

interface Typed {
  /** Its folder. */
  listId: string;
  text: string;
  ingredients: string;
  method: string;
  photo: string;
}

export function _recipeEditDesk(item: RecipeItem): void {
  const { id, text = '', ingredients = '', method = '' } = item;
  dialog?.close();
  holdPhoto(_photoSrc(item.photo));
  shown = { listId: recipeFolder(item.listId)?.id ?? '', text, ingredients, method, photo: _rcDeskPhoto };
  dialog = openWriting(
    html`${titled('🍳 Recipe')}
      <div class="recipe-form">
        <label class="labelled">
          <span>Name</span>
          <input id="rcdName" class="field" value="${text}" autofocus />
        </label>
        ${_rcdDestSelHtml(item)}
        <div class="photo-line">
          <div id="rcdPhotoPrev"></div>
          <button id="rcdPickBtn" class="button small" data-do="rcdPickPhoto"></button>
          <button
            id="rcdEditBtn"
            class="button small"
            data-do="rcdEditPhoto"
            title="Crop, brighten, or enhance this photo"
          >
            ✏️ Edit photo
          </button>
        </div>
        <label class="labelled">
          <span>🧺 Ingredients (one per line)</span>
          <textarea id="rcdIng" class="field">${ingredients}</textarea>
        </label>
        <label class="labelled">
          <span>👩‍🍳 Method</span>
          <textarea id="rcdMethod" class="field">${method}</textarea>
        </label>
      </div>
      <div class="end">
        <button
          class="button"
          data-do="saveRecipe"
          data-id="${id}"
          data-then="share"
          title="Save, then share, email or print"
        >
          📤 Share / print
        </button>
        <button class="button bad" data-do="deleteEditedRecipe" data-id="${id}">Delete</button>
        <button class="button gold" data-do="saveRecipe" data-id="${id}" data-then="view">Save</button>
      </div>`,
    {
      width: 600,
      level: 200,
      read: typed,
      files: () => [shown.photo],
      onClose: () => (dialog = null),
    },
  );
  drawPhoto();
}

export function _rcdDestSelHtml({ listId }: RecipeItem): Html {
  const chosen = (recipeFolder(listId) ?? curRecipeList())?.id;
  return html`<label class="labelled">
    <span>Folder</span>
    <select id="rcdDest" class="field">
      ${state.lists.recipes.lists.map(
        (folder) =>
          html`<option value="${folder.id}" ${folder.id === chosen && 'selected'}>
            ${folder.icon || '🍳'} ${folder.name}${!isShared(folder) && ' 🔒'}
          </option>`,
      )}
      <option value="${NEW_FOLDER}">➕ New folder…</option>
    </select>
  </label>`;
}

/** `then` goes on with the saved recipe. */
export async function saveRecipeDesktop(id: string, then?: Next, folderId = ''): Promise<void> {
  const form = dialog;
  await photoPicked();
  // Saved by a first press, or closed, while the photo was on its way.
  if (!form || form !== dialog) return;
  const written = typed();
  const held = recipeById(id);
  const now = { ingredients: held?.ingredients, method: held?.method };
  const { listId, ...fields } = changedFields(written, shown, now);
  const wanted = folderId || listId;
  if (wanted === NEW_FOLDER) return newRecipeList((made) => saveRecipeDesktop(id, then, made));

  const folder = recipeFolder(wanted) ?? (held ? recipeFolder(held.listId) : folderForRecipe(shown.listId));
  const isMoved = !!held && !!folder && folder.id !== held.listId;
  // The photo's focal point belongs to the photo that it was set on.
  if (held && 'photo' in fields) delete held.photoPos;
  // Deleted on another device in the meantime, it becomes a new one: what was written here isn't lost.
  const item =
    changeRecipe(id, { ...fields, ...(isMoved && { listId: folder.id }) }) ??
    addRecipe({ ...written, listId: folder?.id ?? '' });
  if (folder) state.recipeListId = folder.id;
  form.close();
  const said = isMoved ? `Moved to ${folder.name} ✓` : 'Recipe saved ✓';
  const stays = folder && !isShared(folder) ? ' 🔒 — private, so it stays on this computer' : '';
  const saving = recipesChanged(`${said}${stays}`);
  then?.(item.id);
  await saving;
}

export async function deleteEditedRecipe(id: string): Promise<void> {
  dialog?.close();
  await deleteRecipeItem(id);
}

function typed(): Typed {
  return {
    listId: valueOf('rcdDest'),
    text: valueOf('rcdName') || 'Recipe',
    ingredients: valueOf('rcdIng'),
    method: valueOf('rcdMethod'),
    photo: _rcDeskPhoto,
  };
}
