// What every change of a list ends with. Its op is queued before: `emitListOp`, then `listsChanged`.

import { refresh } from '../core/views';
import { keepChange } from '../sharing/change';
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
  await keepChange('lists', { say: '' });
}

async function changed(view: string, done = ''): Promise<void> {
  await keepChange('lists', { draw: () => refresh(view), say: saidHere(done) });
}
