// The public holidays of the family's region, as the calendar shows them.

import type { DayText } from '../../shared/document';
import { clean, guessRegion, holidayEntries, NONE, type HolidayEntry } from '../../shared/holidays';
import { state } from '../core/state';

/** A region's code, `none` when the family wants no holidays, blank when nobody was asked. */
export function holidayRegion(): string {
  return clean(state.config?.holidayRegion);
}

/** From one day to another, both included. */
export function holidayCalendarEvents(startYmd: DayText, endYmd: DayText): HolidayEntry[] {
  return holidayEntries(holidayRegion(), startYmd, endYmd);
}

/**
 * Whether `2/11` is in February where the family lives. One that has chosen no region lives where this computer's clock says; its
 * language proves nothing.
 */
export function isMonthFirst(): boolean {
  const region = holidayRegion();
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  return (region && region !== NONE ? region : guessRegion(timeZone, '')) === 'US';
}

/** Where this computer seems to be: the region that a picker offers first. Blank when there is no telling. */
export function guessHolidayRegion(): string {
  return guessRegion(Intl.DateTimeFormat().resolvedOptions().timeZone, navigator.language);
}
