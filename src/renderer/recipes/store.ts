// The family's recipes as records: what a parent does with them, without the screen. Each of these changes the records and
// queues the op; `recipesChanged` then saves and shows them, once for all that belongs together:
//
//   addRecipe({ listId, text: 'Pancakes', ingredients, method });
//   await recipesChanged('Saved ✓');

import type { ListContainer, RecipeItem } from '../../shared/document';
import { letGo } from '../core/records/loose-files';
import { _lid, emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { keepChange, stamp } from '../sharing/change';
import { tellOfFirstList } from '../sharing/first-lists';
import { saidHere } from '../sharing/stays-here';
import { deleteWholeList, toggleListScope } from '../sharing/whole-list';

/** What a parent writes in a recipe. */
export type RecipeFields = Partial<Pick<RecipeItem, 'listId' | 'text' | 'ingredients' | 'method' | 'photo'>>;

/** The folders that a new family begins with. Their ids are the same everywhere, so two devices begin with the same three. */
export const _RECIPE_SEEDS_DESK = [
  { id: 'rl-seed-your', name: 'Your recipes', icon: '🍳' },
  { id: 'rl-seed-cooking', name: 'Cooking recipes', icon: '🍳' },
  { id: 'rl-seed-baking', name: 'Baking recipes', icon: '🧁' },
] as const;

/** Ends every change of recipes and their folders. Says `done` once it is on disk, and a refusal in any case. */
export function recipesChanged(done = ''): Promise<boolean> {
  return keepChange('lists', { draw: () => refresh('recipes'), say: saidHere(done) });
}

/** Once for each family; answers whether it was now. */
export function _recipeSeedDefaultsDesk(): boolean {
  const { config } = state;
  if (!config || config.recipesSeeded) return false;
  const { lists } = state.lists.recipes;
  const isNew = !lists.length;
  config.recipesSeeded = true;
  if (isNew) {
    const now = Date.now();
    _RECIPE_SEEDS_DESK.forEach((seed, i) => putFolder({ ...seed, scope: 'shared', createdAt: now + i }));
    state.recipeListId = _RECIPE_SEEDS_DESK[0].id;
  }
  void keepChange(isNew ? ['config', 'lists'] : 'config', { say: '' });
  return isNew;
}

/** The folder on show, also while the recipes of all folders are: new ones go there. */
export function curRecipeList(): ListContainer | null {
  const { lists } = state.lists.recipes;
  const current = recipeFolder(state.recipeListId) ?? lists[0];
  if (current) state.recipeListId = current.id;
  return current ?? null;
}

export function recipeFolder(id: string | undefined): ListContainer | undefined {
  return state.lists.recipes.lists.find((list) => list.id === id);
}

/** For a recipe that comes from elsewhere: the folder asked for, else the family's first. A family without any gets one. */
export function folderForRecipe(id?: string): ListContainer {
  const [your] = _RECIPE_SEEDS_DESK;
  const held = recipeFolder(id) ?? recipeFolder(your.id) ?? state.lists.recipes.lists[0];
  return held ?? putFolder({ ...your, scope: 'shared', createdAt: Date.now() });
}

export function recipeById(id: string): RecipeItem | undefined {
  return state.lists.recipes.items.find((item) => item.id === id);
}

export function recipesIn(folderId: string): RecipeItem[] {
  return state.lists.recipes.items.filter(({ listId }) => listId === folderId);
}

/** The new folder is the one on show. */
export function addRecipeFolder(name: string): ListContainer {
  const folder = putFolder({ id: _lid('rl'), name, icon: '🍳', scope: 'shared', createdAt: Date.now() });
  state.recipeListId = folder.id;
  return folder;
}

/** `id`: for one that is to be known again on each of the family's computers. */
export function addRecipe(fields: RecipeFields & { listId: string; id?: string }): RecipeItem {
  const now = Date.now();
  const item: RecipeItem = { id: _lid('ri'), ...fields, createdAt: now, updatedAt: now };
  state.lists.recipes.items.push(item);
  tellOfRecipe(item);
  return item;
}

/** Nothing, when another device has deleted it since. Without fields it is no change, and takes no other one's place. */
export function changeRecipe(id: string, fields: RecipeFields): RecipeItem | undefined {
  const item = recipeById(id);
  if (!item || !Object.keys(fields).length) return item;
  const { updatedAt } = stamp(Object.assign(item, fields));
  if (fields.photo === '' && updatedAt) item.photoOutAt = updatedAt;
  tellOfRecipe(item);
  return item;
}

export async function deleteRecipeItem(id: string): Promise<void> {
  const { recipes } = state.lists;
  const deleted = recipeById(id);
  if (!deleted) return;
  emitListOp({ domain: 'recipes', op: 'del', itemId: id });
  recipes.items = recipes.items.filter((item) => item.id !== id);
  await recipesChanged();
  void letGo([deleted.photo]);
}

export async function renameFolder(id: string, name: string): Promise<void> {
  const folder = recipeFolder(id);
  if (!folder || !name) return;
  folder.name = name;
  tellOfFolder(folder);
  await recipesChanged();
}

/** With all its recipes. */
export async function removeFolder(id: string): Promise<void> {
  const photos = recipesIn(id).map(({ photo }) => photo);
  deleteWholeList('recipes', id);
  delete state.recipeListId;
  await recipesChanged();
  void letGo(photos);
}

export async function toggleRecipeListScope(id: string): Promise<void> {
  if (recipeFolder(id)) await recipesChanged(toggleListScope('recipes', id));
}

function putFolder(folder: ListContainer): ListContainer {
  state.lists.recipes.lists.push(folder);
  if (_RECIPE_SEEDS_DESK.some(({ id }) => id === folder.id)) tellOfFirstList('recipes', folder);
  else tellOfFolder(folder);
  return folder;
}

function tellOfFolder(container: ListContainer): void {
  emitListOp({ domain: 'recipes', op: 'container', container });
}

function tellOfRecipe(item: RecipeItem): void {
  emitListOp({ domain: 'recipes', op: 'item', item });
}
