// Stays of some days in every second week, such as the weekends with the other parent.

import { _calAddDaysStr } from '../../shared/days';
import type { CalendarEvent, DayText } from '../../shared/document';
import { toDate } from '../core/dates';

interface Stay extends Pick<CalendarEvent, 'byWeekday' | 'recEvery'> {
  date: DayText;
}

/**
 * The calendar's weeks begin on Sunday, on phones as well. So "every 2 weeks" would take the Saturday of one weekend and the
 * Sunday of the next: what goes on after a Saturday becomes a series of its own. The first of the two has the chosen day.
 */
export function wholeStays<T extends Stay>(fields: T): [T, T?] {
  const { date, recEvery } = fields;
  const days = fields.byWeekday ?? [];
  const weekday = toDate(date).getDay();
  // From Sunday on without a gap, until the next stay would begin.
  const after = days.filter((day, i) => day === i && day < (weekday || 7));
  // Whoever begins on a Sunday and has all days means such a week.
  const isWhole = !after.length || after.length === 7 || !days.includes(6);
  if (isWhole || !recEvery || recEvery < 2) return [fields];
  const end = { ...fields, byWeekday: after };
  const [first = 0, ...others] = days.slice(after.length);
  const start = { ...fields, byWeekday: [first, ...others] };
  return weekday
    ? [start, { ...end, date: _calAddDaysStr(date, 7 - weekday) }]
    : [end, { ...start, date: _calAddDaysStr(date, 7 * (recEvery - 1) + first) }];
}
