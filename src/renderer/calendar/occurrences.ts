// What the calendar shows in a span of time: stored events on each of their days, birthdays and public holidays.

import { _ymdLocal } from '../../shared/days';
import type { CalendarEvent, DayText } from '../../shared/document';
import { canonRecur, occurrencesInRange } from '../../shared/recur';
import { toDate } from '../core/dates';
import { state } from '../core/state';
import { birthdayCalendarEvents } from '../people/birthdays';
import { holidayCalendarEvents } from './holidays';
import { titleKey } from './store';

/**
 * An event on one of its days. On its own day it is the stored record itself; on the other days of a series a copy. A
 * copy's id holds only until the next drawing: whoever acts on an occurrence looks the event up by `_calEventById`.
 */
export interface Occurrence extends CalendarEvent {
  date: DayText;
  _isRecurringInstance?: true;
  _isBirthday?: true;
  _isHoliday?: true;
}

/** All that falls between two moments, by day and time, all-day entries first. Twins of one day show once. */
export function expandCalEvents(start: Date, end: Date): Occurrence[] {
  const found: Occurrence[] = [];
  for (const event of state.calendar.events) {
    if (!event.date) continue;
    const mark = canonRecur(event.recurring) === 'weekdays' ? '_wd' : '_';
    let copies = 0;
    for (const date of occurrencesInRange(event, start, end)) {
      if (date === event.date) found.push(event as Occurrence);
      else found.push({ ...event, id: `${event.id}${mark}${++copies}`, date, _isRecurringInstance: true });
    }
  }
  for (const birthday of birthdayCalendarEvents()) {
    const midnight = toDate(birthday.date).setHours(0, 0, 0, 0);
    if (midnight >= start.getTime() && midnight <= end.getTime()) found.push(birthday);
  }
  found.push(...holidayCalendarEvents(_ymdLocal(start), _ymdLocal(end)));

  // An import run twice leaves twins under different ids: what they say makes them one.
  const byContent = new Map<string, Occurrence>();
  for (const each of found) {
    const key = `${each.date}T${each.time || ''} ${titleKey(each)}`;
    if (!byContent.has(key)) byContent.set(key, each);
  }
  return [...byContent.values()]
    .map((each) => ({ each, at: `${each.date}T${each.time || '00:00'}` }))
    .toSorted((a, b) => (a.at < b.at ? -1 : a.at > b.at ? 1 : 0))
    .map(({ each }) => each);
}

/** The id of the event behind an occurrence. */
export function _calBaseId(id: string): string {
  return id.replace(/_(?:wd)?\d+$/, '');
}

/** The stored event behind an occurrence; none for birthdays, holidays and what was deleted meanwhile. */
export function _calEventById(id: string): CalendarEvent | undefined {
  const base = _calBaseId(id);
  return state.calendar.events.find((event) => event.id === base);
}

/** Whether it is ticked off; each day of a series for itself. */
export function _calDoneOn({ recurring, doneDates, done, date }: CalendarEvent): boolean {
  return recurring ? !!doneDates?.includes(date ?? '') : !!done;
}
