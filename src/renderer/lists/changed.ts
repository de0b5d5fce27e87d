// What every change of a list ends with. Its op is queued before: `emitListOp`, then `listsChanged`.

import { toast } from '../core/basics';
import { refresh } from '../core/views';
import { keepChange, NOT_SAVED } from '../sharing/change';

/** After a change of to-dos, shopping, notes or custom lists. */
export function listsChanged(): Promise<void> {
  return changed('lists');
}

export function wishlistChanged(): Promise<void> {
  return changed('wishlist');
}

/** What a parent is typing into stays as it is. */
export async function changedInPlace(): Promise<void> {
  if (!(await keepChange('lists'))) toast(NOT_SAVED);
}

async function changed(view: string): Promise<void> {
  if (!(await keepChange('lists', { draw: () => refresh(view) }))) toast(NOT_SAVED);
}
