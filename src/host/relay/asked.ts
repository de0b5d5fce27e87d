// What a parent asked of the relay that can't be taken back by asking again: a handover, the end of the account, a new access
// code. The relay may have done it though its answer never came, and a power cut may be all that answers. So each is noted on disk
// before the relay hears of it, and the note goes once it is known how that ended, in the same write as what came of it.

import type { SyncMeta } from '../sync/sync-meta';
import type { Binding } from './binding';

type Asked = 'flipping' | 'deletion' | 'newCode';

export const NOT_SAVED = 'This computer couldn’t save that. Check that its disk isn’t full and try again.';

/** Throws where the disk refuses: nothing may be asked then. */
export function noteAsked<What extends Asked>(
  binding: Binding,
  what: What,
  asked: NonNullable<SyncMeta[What]>,
): void {
  if (!binding.updateSyncMeta((meta) => void (meta[what] = asked as SyncMeta[What])))
    throw new Error(NOT_SAVED);
}

/** Answers whether the disk has it. */
export function settleAsked(binding: Binding, what: Asked, outcome: Partial<SyncMeta> = {}): boolean {
  return binding.updateSyncMeta((meta) => {
    delete meta[what];
    Object.assign(meta, outcome);
  });
}
