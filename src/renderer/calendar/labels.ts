// How often an event repeats, in words.

import { dayParts, WEEKDAYS } from '../../shared/days';
import type { CalendarEvent } from '../../shared/document';
import { writeDate } from '../core/dates';

export const WD_SHORT = WEEKDAYS.map((day) => day.slice(0, 3));

/** "every Tuesday", "every Mon & Wed every 2 weeks", "yearly" */
export function recurringLabel(event: Partial<CalendarEvent>): string {
  const { recurring, dayOfWeek, byWeekday, recEvery } = event;
  switch (recurring) {
    case 'daily':
      return 'every day';
    case 'weekly':
      return `every ${dayOfWeek || 'week'}`;
    case 'fortnightly':
    case 'every-other-week':
      return 'every other week';
    case 'annually':
      return 'yearly';
    case 'weekdays': {
      if (!byWeekday?.length) return 'weekly';
      const days = byWeekday.toSorted((a, b) => a - b).map((day) => WD_SHORT[day]);
      return `every ${days.join(' & ')}${recEvery === 2 ? ' every 2 weeks' : recEvery === 4 ? ' monthly' : ''}`;
    }
    default:
      return recurring ?? '';
  }
}

/** A cadence that only calendar files bring, as the event form names it: "Monthly · the 2nd Tuesday". */
export function _calRecLabel({ recurring, date = '' }: Partial<CalendarEvent>): string {
  const weekday = writeDate(date, { weekday: 'long' }) || 'weekday';
  if (recurring === 'monthly-weekday-last') return `Monthly · the last ${weekday}`;
  if (recurring !== 'monthly-weekday') return `Repeats: ${recurring}`;
  const week = Math.min(4, Math.ceil(dayParts(date).date / 7)) || 4;
  return `Monthly · the ${['1st', '2nd', '3rd', '4th'][week - 1]} ${weekday}`;
}
