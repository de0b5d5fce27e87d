// What is asked before a folder of recipes is made, renamed or deleted.

import { ask } from '../core/forms/dialogs';
import { openMiniForm } from '../core/forms/small-forms';
import {
  addRecipeFolder,
  recipeFolder,
  recipesChanged,
  recipesIn,
  removeFolder,
  renameFolder,
} from './store';

/** `then` goes on with the new folder. */
export function newRecipeList(then?: (id: string) => unknown): void {
  openMiniForm({
    title: 'New recipe folder',
    rows: [
      {
        key: 'name',
        label: 'Folder name',
        placeholder: "Nan's recipes, Weeknight dinners, Desserts…",
      },
    ],
    okLabel: 'Create',
    async onSave({ name }) {
      if (!name) return;
      const { id } = addRecipeFolder(name);
      const saving = recipesChanged();
      await then?.(id);
      await saving;
    },
  });
}

export function renameRecipeList(id: string): void {
  const folder = recipeFolder(id);
  if (!folder) return;
  openMiniForm({
    title: 'Rename folder',
    rows: [{ key: 'name', label: 'Folder name', placeholder: "Nan's recipes", value: folder.name ?? '' }],
    okLabel: 'Save',
    onSave: ({ name = '' }) => renameFolder(id, name),
  });
}

export async function deleteRecipeList(id: string): Promise<void> {
  const folder = recipeFolder(id);
  const count = recipesIn(id).length;
  const recipes = count ? ` and its ${count} ${count === 1 ? 'recipe' : 'recipes'}` : '';
  const name = folder ? `"${folder.name}"` : 'this folder';
  if (await ask(`Delete ${name}${recipes}? This can't be undone.`, 'Delete')) await removeFolder(id);
}
