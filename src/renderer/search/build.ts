// All that can be found, made anew for each letter typed: so a search never misses what has just changed.

import { breathe } from '../core/breath';
import { state } from '../core/state';
import { helpRecords } from '../help/records';
import { birthdayRecords, calendarRecords } from './calendar';
import { momentRecords } from './moments';
import type { SearchRecord } from './records';
import { hitsAmong, queryOf } from './score';
import {
  contactRecords,
  folderRecords,
  letterRecords,
  listRecords,
  mailRecords,
  newsletterRecords,
} from './stores';

/** Records that are made at a time. */
const PART = 1000;
/** Nearly everything holds this letter. */
const USUAL = queryOf('e');

/** Between equal hits this order decides. */
const stores: readonly (() => SearchRecord[])[] = [
  momentRecords,
  calendarRecords,
  birthdayRecords,
  mailRecords,
  letterRecords,
  listRecords,
  contactRecords,
  folderRecords,
  newsletterRecords,
  helpRecords,
];

/** A big family's first letter is then as quick as the next. */
export async function prepareSearch(): Promise<void> {
  await inParts(state.events, momentRecords);
  await inParts(state.calendar.events, calendarRecords);
  await inParts(state.inbox, mailRecords);
}

async function inParts<T>(all: readonly T[], read: (part: readonly T[]) => SearchRecord[]): Promise<void> {
  for (let from = 0; from < all.length; from += PART) {
    await breathe();
    hitsAmong(read(all.slice(from, from + PART)), USUAL);
  }
}

export function buildSearchIndex(): SearchRecord[] {
  return stores.flatMap((read) => {
    try {
      return read();
    } catch (error) {
      // One damaged record must not hide everything else.
      console.error('A part of the search:', error);
      return [];
    }
  });
}
