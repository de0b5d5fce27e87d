// Finding, replacing and removing records of a list by their ids at a cost that doesn't grow with the list.
// The places are remembered beside each long list, never in the document. The page changes the same lists, so what
// is remembered is checked at every use and thrown away once the list has changed behind it.

import { asId, isRecord, type Fields } from './foreign';

/** Lists up to this length are simply searched. */
const SHORT = 32;

interface Places {
  /** The place of the first record with an id, counted as if none had been removed since. */
  at: Map<string, number>;
  /** The places of what was removed since, ascending. */
  gone: number[];
  /** Ids that more than one record has. */
  repeated: Set<string>;
  length: number;
  first: string;
  last: string;
}

const remembered = new WeakMap<unknown[], Places>();

/** The first record with the id. */
export function find(list: unknown[], id: string): Fields | undefined {
  return list[indexOf(list, id)] as Fields | undefined;
}

/** To call now and then while a long list is read: all at once this takes a while. */
export function notePlaces(list: unknown[]): void {
  if (!valid(list)) remember(list);
}

export function append(list: unknown[], record: object): void {
  const places = valid(list);
  list.push(record);
  if (places) noteNew(places, list);
}

/** Puts the record in the place of the first one with the id. It must have that id too. */
export function replace(list: unknown[], id: string, record: object): void {
  const index = indexOf(list, id);
  if (index >= 0) list[index] = record;
}

/** Removes every record with the id; false when there was none. */
export function remove(list: unknown[], id: string): boolean {
  const index = indexOf(list, id);
  if (index < 0) return false;
  const places = valid(list);
  const place = places?.at.get(id);
  if (!places || place === undefined || places.repeated.has(id)) {
    return removeWhere(list, (record) => asId(record.id) === id) > 0;
  }
  list.splice(index, 1);
  places.gone.splice(countBelow(places.gone, place), 0, place);
  places.at.delete(id);
  measure(places, list);
  if (places.gone.length > list.length / 4) remembered.delete(list);
  return true;
}

/** Removes the records that the test picks, in place; answers how many. */
export function removeWhere(list: unknown[], picks: (record: Fields) => boolean): number {
  const kept = list.filter((entry) => !(isRecord(entry) && picks(entry)));
  const removed = list.length - kept.length;
  if (removed === 0) return 0;
  kept.forEach((entry, index) => (list[index] = entry));
  list.length = kept.length;
  remembered.delete(list);
  return removed;
}

function indexOf(list: unknown[], id: string): number {
  if (id === '') return -1;
  if (list.length <= SHORT) return list.findIndex((_, index) => idAt(list, index) === id);
  const places = valid(list) ?? remember(list);
  const place = places.at.get(id);
  if (place === undefined) return -1;
  const index = place - countBelow(places.gone, place);
  return idAt(list, index) === id ? index : (remember(list).at.get(id) ?? -1);
}

/** How many of the ascending numbers are below the limit. */
function countBelow(ascending: number[], limit: number): number {
  let from = 0;
  let to = ascending.length;
  while (from < to) {
    const middle = (from + to) >> 1;
    if (ascending[middle]! < limit) from = middle + 1;
    else to = middle;
  }
  return from;
}

function idAt(list: unknown[], index: number): string {
  const record = list[index];
  return isRecord(record) ? asId(record.id) : '';
}

/** What is remembered of the list, unless somebody else has removed or moved records since. */
function valid(list: unknown[]): Places | undefined {
  const places = remembered.get(list);
  if (!places || places.length > list.length) return undefined;
  const same = places.first === idAt(list, 0) && places.last === idAt(list, places.length - 1);
  if (!same) return undefined;
  if (places.length < list.length) noteNew(places, list);
  return places;
}

function remember(list: unknown[]): Places {
  const places: Places = {
    at: new Map(),
    gone: [],
    repeated: new Set(),
    length: 0,
    first: '',
    last: '',
  };
  noteNew(places, list);
  remembered.set(list, places);
  return places;
}

/** Takes up what has joined the end of the list. */
function noteNew(places: Places, list: unknown[]): void {
  for (let index = places.length; index < list.length; index++) {
    const id = idAt(list, index);
    if (places.at.has(id)) places.repeated.add(id);
    else places.at.set(id, index + places.gone.length);
  }
  measure(places, list);
}

function measure(places: Places, list: unknown[]): void {
  places.length = list.length;
  places.first = idAt(list, 0);
  places.last = idAt(list, list.length - 1);
}
