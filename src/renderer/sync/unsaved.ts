// What arrived and isn't on disk yet. It stays noted here until the disk has it, over as many passes as that takes: the
// relay keeps its copy only until this computer acknowledges it.

import { savers, type Store } from '../core/state';
import { calendarWritten } from './calendar-writes';

const unsaved = new Set<Store>();

export function toSave(...stores: readonly Store[]): void {
  for (const store of stores) unsaved.add(store);
}

/** Answers whether everything that ever arrived is on disk now. */
export async function saveArrived(): Promise<boolean> {
  const stores = [...unsaved];
  // Before the writes: what changes while they are under way needs another one.
  unsaved.clear();
  for (const store of stores) if (!(await savers[store]())) unsaved.add(store);
  return (await calendarWritten()) && unsaved.size === 0;
}
