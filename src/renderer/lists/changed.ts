// What every change of a list ends with. Its op is queued before: `emitListOp`, then `listsChanged`.

import { toast } from '../core/basics';
import { refresh } from '../core/views';
import { keepChange, NOT_SAVED } from '../sharing/change';
import { saidHere } from '../sharing/stays-here';

/** After a change of to-dos, shopping, notes or custom lists. `done` is said once it is on disk. */
export function listsChanged(done?: string): Promise<void> {
  return changed('lists', done);
}

export function wishlistChanged(done?: string): Promise<void> {
  return changed('wishlist', done);
}

/** What a parent is typing into stays as it is. */
export async function changedInPlace(): Promise<void> {
  if (!(await keepChange('lists'))) toast(NOT_SAVED);
}

async function changed(view: string, done?: string): Promise<void> {
  const saved = await keepChange('lists', { draw: () => refresh(view) });
  if (!saved) toast(NOT_SAVED);
  else if (done) toast(saidHere(done));
}
