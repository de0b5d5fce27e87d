// Opens a recipe: to read, or to write as long as there is nothing to read.

import type { RecipeItem } from '../../shared/document';
import { _photoSrc } from '../core/outbox';
import { _recipeEditDesk } from './form';
import { _recipeReadDesk } from './read-card';
import { recipeById } from './store';

export function viewRecipeDesktop(id: string, { edit = false } = {}): void {
  const item = recipeById(id);
  if (!item) return;
  if (edit || !_recipeHasContentDesk(item)) _recipeEditDesk(item);
  else _recipeReadDesk(item);
}

export function _recipeHasContentDesk({ ingredients, method, photo }: RecipeItem): boolean {
  return !!(ingredients?.trim() || method?.trim() || _photoSrc(photo));
}
