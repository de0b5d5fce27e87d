// All that can be found, made anew for each letter typed: so a search never misses what has just changed.

import { helpRecords } from '../help/records';
import { birthdayRecords, calendarRecords } from './calendar';
import { momentRecords } from './moments';
import type { SearchRecord } from './records';
import {
  contactRecords,
  folderRecords,
  letterRecords,
  listRecords,
  mailRecords,
  newsletterRecords,
} from './stores';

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
