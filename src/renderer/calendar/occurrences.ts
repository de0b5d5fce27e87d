// What the calendar shows in a span of time: stored events on each of their days, birthdays and public holidays.

import { _ymdLocal } from '../../shared/days';
import type { CalendarEvent, DayText } from '../../shared/document';
import { canonRecur, occurrencesInRange } from '../../shared/recur';
import { toDate } from '../core/dates';
import { state } from '../core/state';
import { birthdayCalendarEvents } from '../people/birthdays';
import { holidayCalendarEvents } from './holidays';
import { areParents, areSiblings, ownerOf } from './owners';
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

/**
 * All that falls between two moments, by day and time, all-day entries first. Entries of one day that say the same show
 * once: an import that ran twice leaves twins under different ids. But two children may go to the same training, and each
 * parent to work. `wanted` picks entries by anything but their day.
 */
export function expandCalEvents(
  start: Date,
  end: Date,
  wanted: (entry: CalendarEvent) => boolean = () => true,
): Occurrence[] {
  const found = new Map<string, Occurrence>();
  const add = (entry: Occurrence, title = titleKey(entry)): void => {
    const key = `${entry.date}T${entry.time || ''} ${title}`;
    const twin = found.get(key);
    if (!twin) found.set(key, entry);
    else if (isStored(twin) && isStored(entry) && (areSiblings(twin, entry) || areParents(twin, entry))) {
      const own = `${key} ${ownerOf(entry)}`;
      if (!found.has(own)) found.set(own, entry);
    }
  };

  const [first, last] = [_ymdLocal(start), _ymdLocal(end)];
  for (const event of state.calendar.events) {
    const { date, recurring } = event;
    // Most are of one day, and that is long past.
    if (!date || (!recurring && (date < first || date > last)) || !wanted(event)) continue;
    const title = titleKey(event);
    for (const occurrence of occurrencesOf(event, first, last)) add(occurrence, title);
  }
  for (const birthday of birthdayCalendarEvents()) {
    const midnight = toDate(birthday.date).setHours(0, 0, 0, 0);
    if (midnight >= start.getTime() && midnight <= end.getTime() && wanted(birthday)) add(birthday);
  }
  for (const holiday of holidayCalendarEvents(first, last)) if (wanted(holiday)) add(holiday);

  return [...found.values()].toSorted(
    (a, b) => compare(a.date, b.date) || compare(a.time || '00:00', b.time || '00:00'),
  );
}

/** One event on each of its days from one to another. */
export function occurrencesOf(event: CalendarEvent, first: DayText, last: DayText): Occurrence[] {
  const mark = canonRecur(event.recurring) === 'weekdays' ? '_wd' : '_';
  let copies = 0;
  return occurrencesInRange(event, first, last).map((date) =>
    date === event.date
      ? (event as Occurrence)
      : { ...event, id: `${event.id}${mark}${++copies}`, date, _isRecurringInstance: true },
  );
}

/** Birthdays and holidays are only worked out: there is nothing behind them to open, tick off or delete. */
export function isStored({ _isBirthday, _isHoliday }: Occurrence): boolean {
  return !_isBirthday && !_isHoliday;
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

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
