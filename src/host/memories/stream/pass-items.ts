// The memories of a run as a pass looks for them.

import { baseName, snapName } from '../export/names';
import type { SnapItem, SnapRun } from '../tools/records';

export interface PassItems {
  /** By their part and name. */
  readonly byKey: Map<string, SnapItem>;
  /** By what a memory shares with its overlay. */
  readonly byMemory: Map<string, SnapItem>;
  /** The file that holds each, by its number. */
  readonly spooled: Map<number, string>;
  /** Memories whose overlay is on its way up or waits for it. */
  readonly pending: Set<string>;
  add(item: SnapItem): void;
}

export function passItems({ items }: SnapRun): PassItems {
  const found: PassItems = {
    byKey: new Map(),
    byMemory: new Map(),
    spooled: new Map(),
    pending: new Set(),
    add(item) {
      found.byKey.set(item.key, item);
      const memory = memoryKey(item);
      // Where an export holds one twice, the overlay belongs to the one that goes up.
      const other = found.byMemory.get(memory);
      if (!other || other.st === 'dup') found.byMemory.set(memory, item);
    },
  };
  for (const item of items) found.add(item);
  return found;
}

/** The name that an overlay shares with its main, as the export writes it. */
export function memoryKey({ name, fileDate, snapId }: SnapItem): string {
  return snapName(baseName(name))?.id ?? `${fileDate}_${snapId}`;
}
