// A recipe to read: the very page that prints and is sent.

import type { RecipeItem } from '../../shared/document';
import { $ } from '../core/basics';
import { openDialog, titled } from '../core/forms/dialogs';
import { html, type Html } from '../core/markup';
import { _recipeShareHtmlDesk } from './page/card';
import { RCD_PAGE_CONTENT_W } from './page/look';
import { _recipeInlinePhotosDesk } from './page/pictures';
import { _recipePrintDesk, paper, showPage } from './paper';
import { deleteRecipeItem, recipeById } from './store';

export function _recipeReadDesk(item: RecipeItem): void {
  const { id } = item;
  const name = item.text || 'Recipe';
  // The form's "Save" opens this card, and whoever presses it once more must not find "Delete" in its place.
  openDialog(
    html`<div class="proof">${paper('rcvPrev', name)}</div>
      ${titled(`🍳 ${name}`)}
      <div class="side">
        <div class="ways">
          ${button('editRecipe', id, '✏️ Edit')} ${button('shareOpenRecipe', id, '📤 Share')}
          ${button('deleteOpenRecipe', id, '🗑 Delete', 'bad')} ${button('printRecipe', id, '🖨 Print')}
        </div>
      </div>`,
    { level: 200, className: 'printed' },
  );
  showPage($<HTMLIFrameElement>('rcvPrev')!, pageOfRecipe(item));
}

export async function printRecipe(id: string): Promise<void> {
  const item = recipeById(id);
  if (!item) return;
  const [printed] = await _recipeInlinePhotosDesk([item]);
  await _recipePrintDesk(pageOfRecipe(printed!));
}

/** Closes the dialog that the button stands in, and takes the recipe with it. */
export async function deleteOpenRecipe(button: HTMLElement): Promise<void> {
  closeAround(button);
  await deleteRecipeItem(button.dataset['id'] ?? '');
}

export function closeAround(button: HTMLElement): void {
  button.closest<HTMLElement>('.modal-veil')?.click();
}

function pageOfRecipe(item: RecipeItem): string {
  return _recipeShareHtmlDesk(item, { pageW: RCD_PAGE_CONTENT_W });
}

function button(action: string, id: string, label: string, className = ''): Html {
  return html`<button class="button ${className}" data-do="${action}" data-id="${id}">${label}</button>`;
}
