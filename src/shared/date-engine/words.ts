// The names of weekdays and months as letters write them, and the pieces of pattern made from them. Of the short forms
// only those of three letters count, and `sept`.
import { MONTHS, WEEKDAYS } from '../days';

const WEEKDAY_INDEX = indexOf(WEEKDAYS);
const MONTH_INDEX = indexOf(MONTHS).set('sept', 8);

export const WEEKDAY = `\\b(?:${[...WEEKDAY_INDEX.keys()].join('|')})\\b`;
export const MONTH = `\\b(?:${[...MONTH_INDEX.keys()].join('|')})\\b`;

export const STREET =
  '(?:street|st|road|rd|avenue|ave|lane|ln|drive|dr|court|ct|place|pl|way|crescent|cres|parade|pde|boulevard|blvd|highway|hwy|terrace|tce|close|cl)\\b';

// prettier-ignore
export const NUMBERS = [
  'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten', 'eleven', 'twelve',
];

/** 0 (Sunday) to 6, or -1 for another word. */
export function getWeekdayIndex(word: string): number {
  return WEEKDAY_INDEX.get(word.toLowerCase()) ?? -1;
}

/** 0 (January) to 11, or -1 for another word. */
export function getMonthIndex(word: string): number {
  return MONTH_INDEX.get(word.toLowerCase()) ?? -1;
}

function indexOf(names: readonly string[]): Map<string, number> {
  return new Map(
    names.flatMap((name, index) => [
      [name.toLowerCase(), index],
      [name.slice(0, 3).toLowerCase(), index],
    ]),
  );
}
