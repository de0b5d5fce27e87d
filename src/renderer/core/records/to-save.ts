// Records that have to go on disk beside the one that somebody is saving: what arrived, and what the settings remember of a change.
// Each stays noted until the disk has it, over as many passes as that takes.

import { savers, type Store } from '../state';

const noted = new Set<Store>();

export function toSave(...stores: readonly Store[]): void {
  for (const store of stores) noted.add(store);
}

/** Answers whether the disk has all that was noted until now. */
export async function saveNoted(): Promise<boolean> {
  const stores = [...noted];
  // Before the writes: what changes while they are under way needs another one.
  noted.clear();
  const refused: Store[] = [];
  for (const store of stores) if (!(await savers[store]())) refused.push(store);
  toSave(...refused);
  return !refused.length;
}
