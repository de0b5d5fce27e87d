// The calendar as a search finds it: each event once, at the next day on which it falls, and everybody's next birthday.

import { getTodayStr, numberOfDay } from '../../shared/days';
import type { CalendarEvent, DayText } from '../../shared/document';
import { occurrencesInRange } from '../../shared/recur';
import { childOf } from '../calendar/owners';
import { kidById } from '../core/basics';
import { writeDate, type DateForm } from '../core/dates';
import { state } from '../core/state';
import { birthdayCalendarEvents } from '../people/birthdays';
import { _sStr, hayOf, madeOnce, type SearchRecord } from './records';

const FULL: DateForm = { weekday: 'short', day: 'numeric', month: 'short', year: 'numeric' };
const LONG: DateForm = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' };
const SHORT: DateForm = { weekday: 'short', day: 'numeric', month: 'short' };

export function calendarRecords(
  events: readonly CalendarEvent[] = state.calendar.events,
  now = new Date(),
): SearchRecord[] {
  const [year, month, date] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const ahead = [new Date(year, month, date), new Date(year, month, date + 365)] as const;
  return events.map((event) => eventRecord(event, nextDay(event, ahead)));
}

export function birthdayRecords(now = new Date()): SearchRecord[] {
  try {
    const today = numberOfDay(getTodayStr(now));
    return birthdayCalendarEvents(now).map(({ id, title, date }) => {
      const words = title.replace(/^🎂\s*/u, '');
      const days = numberOfDay(date) - today;
      const away = days === 0 ? 'today' : days === 1 ? 'tomorrow' : `in ${days} days`;
      return {
        kind: 'calendar',
        ts: midnight(date),
        icon: '🎂',
        title: words || 'Birthday',
        subtitle: `${writeDate(date, FULL)} · ${away}`,
        snippet: '',
        hay: hayOf(
          title,
          words.replace(/['’]s birthday.*$/i, ''),
          'birthday bday born turns cake coming upcoming soon next',
          inWords(date),
        ),
        nav: { view: 'calendar', calDate: date, id },
      };
    });
  } catch (error) {
    console.error('Birthdays in the search:', error);
    return [];
  }
}

/** The day on which an event is looked for: of a series the next one, when there is one within a year. */
function nextDay(event: CalendarEvent, [from, to]: readonly [Date, Date]): DayText {
  return (event.recurring && occurrencesInRange(event, from, to)[0]) || event.date || '';
}

/** There may be thousands. */
const known = madeOnce<SearchRecord>();

function eventRecord(event: CalendarEvent, day: DayText): SearchRecord {
  const { title, notes, time, type, recurring, date } = event;
  const child = kidById(childOf(event))?.name;
  const words = [title, notes, time, type, recurring, date, day, child];
  return known(event, words, () => recordOf(event, day, child));
}

function recordOf(event: CalendarEvent, day: DayText, child: string | undefined): SearchRecord {
  const { id, title, notes, time, type, recurring, date = '' } = event;
  const when = day && writeDate(day, FULL);
  return {
    kind: 'calendar',
    ts: midnight(day),
    icon: '📅',
    title: title || '(untitled event)',
    subtitle: _sStr(
      day === date ? when : `Next: ${when}`,
      time,
      child && `· ${child}`,
      recurring && `· repeats ${recurring}`,
    ),
    snippet: notes ?? '',
    hay: hayOf(title, notes, child, type, recurring, when, inWords(day)),
    nav: { view: 'calendar', calDate: day, id },
  };
}

/** A day as somebody may type it, in full and in short. */
function inWords(day: DayText): string {
  return day && `${writeDate(day, LONG)} ${writeDate(day, SHORT)}`;
}

function midnight(day: DayText): number {
  return (day && new Date(`${day}T00:00:00`).getTime()) || 0;
}
