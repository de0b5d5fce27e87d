// Maps of what happened to records and when. They travel with the document, so they are kept from growing.

import { asTime, isRecord, put, type Fields } from './foreign';

export interface Bounds {
  now: number;
  cap: number;
  /** Milliseconds after which an entry goes, whatever the count. */
  keepFor?: number;
}

/** Enters the value, a time or a record with its time in `at`, and lets the oldest entries go. */
export function enter(map: Fields, key: string, value: unknown, { now, cap, keepFor }: Bounds): void {
  put(map, key, value);
  if (keepFor !== undefined) {
    for (const old of Object.keys(map)) if (now - timeOf(map[old]) > keepFor) delete map[old];
  }
  const keys = Object.keys(map);
  if (keys.length <= cap) return;
  const oldestFirst = keys.toSorted((a, b) => timeOf(map[a]) - timeOf(map[b]));
  for (const old of oldestFirst.slice(0, keys.length - cap)) delete map[old];
}

function timeOf(value: unknown): number {
  return asTime(isRecord(value) ? value.at : value);
}
