// The one door for a parent's change. The records in memory say already what they should; here the others are told, the
// screen is drawn, the disk is asked and the parent hears how it went:
//
//   item.text = text;
//   await keepChange('lists', { tell: () => emitListOp({ … }), draw: listsChanged, say: 'Saved ✓' });
//
// Told first, and not once the disk has it: an older change that arrives during the save would take this one's place.

import type { Milliseconds } from '../../shared/document';
import { toast } from '../core/basics';
import { savers, type Store } from '../core/state';
import { syncPushSoon } from './ask-for-pass';
import { changeTime } from './latest';
import { saidHere } from './stays-here';

/** What a parent is told in place of "saved" when the disk took nothing. */
export const NOT_SAVED =
  '⚠️ Couldn’t write to this computer’s disk. Make some room, then save anything else: it all goes in together.';

export interface Change {
  /** Queues the ops by which the family's other devices learn it. */
  tell?: () => void;
  /** Shows it, whatever the disk says: it holds until the page ends, and goes in with the next save. */
  draw?: () => void;
  /** What the parent hears once it is on disk, blank where they see it; a refusal is told too. Without it the caller says both. */
  say?: string;
  /** `say` tells that the family has it. While this computer has lost access, the message takes it back. */
  sync?: boolean;
}

/** Answers whether all of it is on disk. */
export async function keepChange(
  stores: Store | readonly Store[],
  { tell, draw, say, sync = false }: Change = {},
): Promise<boolean> {
  tell?.();
  draw?.();
  const saving = [stores].flat().map((store) => savers[store]());
  syncPushSoon();
  const saved = (await Promise.all(saving)).every(Boolean);
  if (say !== undefined && (say || !saved))
    toast(saved ? (tell || sync ? saidHere(say) : say) : NOT_SAVED, { sync: saved && sync });
  return saved;
}

/** Stamps a record that changes now: the latest change of each stands. */
export function stamp<R extends { updatedAt?: Milliseconds }>(record: R): R {
  record.updatedAt = changeTime(record.updatedAt);
  return record;
}
